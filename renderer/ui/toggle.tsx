import type { ComponentProps } from 'react'
import { classNames } from './class-names.ts'
import css from './toggle.module.css'

/** A checkbox that looks like the switch it is. */
export function Toggle({ className, ...rest }: Omit<ComponentProps<'input'>, 'type'>) {
  return <input type="checkbox" className={classNames(css.toggle, className)} {...rest} />
}
