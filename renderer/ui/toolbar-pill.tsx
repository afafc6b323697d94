import type { ReactNode } from 'react'
import { classNames } from './class-names.ts'
import css from './toolbar-pill.module.css'

/** "nodrag" and "nopan" keep a press inside from dragging the node or panning the field. */
export function ToolbarPill({ children }: { children?: ReactNode }) {
  return <div className={classNames(css.pill, 'nodrag nopan')}>{children}</div>
}
