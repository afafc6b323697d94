import type { ComponentProps } from 'react'
import css from './kind-key.module.css'

interface KindKeyProps extends Omit<ComponentProps<'button'>, 'title' | 'className'> {
  label: string
  tooltip?: string
  /** Switched on, or open. */
  active?: boolean
  danger?: boolean
  tone?: 'steel' | 'cyan' | 'amber' | 'crimson' | 'violet'
}

/** A square key with a picture: one command for what is selected. */
export function KindKey({
  label,
  tooltip = label,
  active = false,
  danger = false,
  tone = 'steel',
  disabled,
  onClick,
  ...rest
}: KindKeyProps) {
  return (
    <button
      type="button"
      className={css.key}
      aria-label={label}
      aria-pressed={active || undefined}
      // Really disabled it would lose the focus whenever it waits for an answer.
      aria-disabled={disabled || undefined}
      data-tooltip={tooltip}
      data-tone={danger ? 'crimson' : tone}
      data-danger={danger || undefined}
      onClick={disabled ? undefined : onClick}
      {...rest}
    />
  )
}

export const KeyRule = () => <i className={css.rule} aria-hidden="true" />
