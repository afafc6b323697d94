/*
 * Lays out a header with a title and optional eyebrow, status and actions; an optional part that
 * is not given leaves no empty wrapper behind.
 */
import type { ComponentProps, ReactNode } from 'react'
import { Eyebrow } from './captions.tsx'
import { classNames } from './class-names.ts'
import css from './overlay-header.module.css'

/**
 * The native `title` is a plain string attribute, so it is taken out to let `title` be any node.
 */
interface OverlayHeaderProps extends Omit<ComponentProps<'header'>, 'title'> {
  eyebrow?: ReactNode
  title: ReactNode
  status?: ReactNode
  actions?: ReactNode
}

export function OverlayHeader({ eyebrow, title, status, actions, className, ...rest }: OverlayHeaderProps) {
  return (
    <header className={classNames(css.header, className)} {...rest}>
      <div className={css.text}>
        {eyebrow && <Eyebrow>{eyebrow}</Eyebrow>}
        <div className={css.title}>{title}</div>
        {status && <div className={css.status}>{status}</div>}
      </div>
      {actions && <div className={css.actions}>{actions}</div>}
    </header>
  )
}
