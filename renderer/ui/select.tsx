import { classNames } from './class-names.ts'
import { Dropdown } from './dropdown.tsx'
import type { DropdownProps } from './dropdown.tsx'
import { FIELD_CLASS } from './fields.tsx'
import css from './select.module.css'

export const FIELD_SELECT_TRIGGER_CLASS = classNames(FIELD_CLASS, css.trigger)
export const INSPECTOR_SELECT_TRIGGER_CLASS = classNames(FIELD_CLASS, css.trigger, css.dense)

interface SelectProps extends Omit<DropdownProps, 'title' | 'menuClassName' | 'align' | 'aria-busy'> {
  dense?: boolean
}

/** A `Dropdown` that looks like a text field and takes the whole width. */
export function Select({ className, triggerClassName, dense = false, ...rest }: SelectProps) {
  return (
    <Dropdown
      // Its label stands above it already.
      data-tooltip=""
      className={classNames(css.select, className)}
      triggerClassName={classNames(
        dense ? INSPECTOR_SELECT_TRIGGER_CLASS : FIELD_SELECT_TRIGGER_CLASS,
        triggerClassName,
      )}
      {...rest}
    />
  )
}
