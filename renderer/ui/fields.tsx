import type { ComponentProps, ReactNode } from 'react'
import { classNames } from './class-names.ts'
import css from './fields.module.css'

export const FIELD_CLASS = css.field!

export function Input({ className, ...rest }: ComponentProps<'input'>) {
  return <input className={classNames(FIELD_CLASS, className)} {...rest} />
}

export function Textarea({ className, ...rest }: ComponentProps<'textarea'>) {
  return <textarea className={classNames(FIELD_CLASS, css.area, className)} {...rest} />
}

/** Wraps a caption text and the control that it names; the caption stands above. */
export function FieldLabel({ children }: { children?: ReactNode }) {
  return <label className={css.label}>{children}</label>
}
