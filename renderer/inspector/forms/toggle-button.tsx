/*
 * Renders a button that reports its state through aria-pressed and hands its tone to the
 * stylesheet as data-tone.
 */
import type { ComponentProps } from 'react'
import css from './toggle-button.module.css'

interface ToggleButtonProps extends Omit<ComponentProps<'button'>, 'className' | 'aria-pressed'> {
  pressed: boolean
  tone: 'amber' | 'cyan' | 'crimson'
}

/** A word that is on or off. */
export function ToggleButton({ pressed, tone, ...rest }: ToggleButtonProps) {
  // The rest comes last, so a type given by the caller replaces this one.
  return <button type="button" className={css.toggle} aria-pressed={pressed} data-tone={tone} {...rest} />
}
