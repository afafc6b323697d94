import type { ComponentProps, ReactNode } from 'react'
import { Eyebrow } from '../../ui/captions.tsx'
import css from './bar-panel.module.css'

interface BarPanelProps extends ComponentProps<'div'> {
  label: ReactNode
  /** Beside the label, at the right. */
  meta?: ReactNode
}

/** One compartment of the command bar. */
export function BarPanel({ label, meta, children, ...rest }: BarPanelProps) {
  return (
    <div className={css.panel} {...rest}>
      <header className={css.head}>
        <Eyebrow>{label}</Eyebrow>
        {meta && <span className={css.meta}>{meta}</span>}
      </header>
      {children}
    </div>
  )
}
