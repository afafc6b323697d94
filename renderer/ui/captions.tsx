/*
 * Small inline captions and marks that hold no state. Where a piece has a tone, it goes out as
 * data-tone for the stylesheet to match, while a size picks a class of the module.
 */
import type { ComponentProps, ReactNode } from 'react'
import css from './captions.module.css'
import { classNames } from './class-names.ts'

interface EyebrowProps {
  tone?: 'steel' | 'cyan' | 'amber' | 'faint'
  size?: 'sm' | 'xs'
  className?: string
  children?: ReactNode
}

/** A small caption in capitals. It never carries the only copy of something important. */
export function Eyebrow({ tone = 'steel', size = 'sm', className, children }: EyebrowProps) {
  return (
    <span className={classNames(css.eyebrow, css[size], className)} data-tone={tone}>
      {children}
    </span>
  )
}

interface StatusDotProps {
  tone: 'amber' | 'cyan' | 'crimson' | 'green' | 'violet' | 'steel' | 'dim'
  pulse?: boolean
  title?: string
}

/**
 * Hidden from assistive technology, title included, so the state it shows needs words nearby as
 * well.
 */
export function StatusDot({ tone, pulse = false, title }: StatusDotProps) {
  // The pulse class is a plain string and not a name from the module, so its rule has to be
  // global.
  return (
    <i
      aria-hidden="true"
      className={classNames(css.dot, pulse && 'orlend-status-dot-pulse')}
      data-tone={tone}
      title={title}
    />
  )
}

interface ChipProps {
  tone: 'amber' | 'cyan' | 'violet' | 'crimson' | 'steel' | 'green'
  title?: string
  children?: ReactNode
}

export function Chip({ tone, title, children }: ChipProps) {
  return (
    <span className={css.chip} data-tone={tone} title={title}>
      {children}
    </span>
  )
}

export function Kbd({ className, ...rest }: ComponentProps<'kbd'>) {
  return <kbd className={classNames(css.key, className)} {...rest} />
}
