/*
 * Two thin wrappers over the native button that turn their look into classes of the CSS module and
 * hand the other props through. Both default the type to 'button', because a button without a type
 * submits the form it stands in.
 */
import type { ComponentProps } from 'react'
import css from './button.module.css'
import { classNames } from './class-names.ts'

interface ButtonProps extends ComponentProps<'button'> {
  variant?: 'chrome' | 'primary' | 'subtle' | 'danger'
  size?: 'sm' | 'xs' | 'md'
}

export function Button({
  variant = 'chrome',
  size = 'sm',
  type = 'button',
  className,
  ...rest
}: ButtonProps) {
  return (
    <button type={type} className={classNames(css.button, css[variant], css[size], className)} {...rest} />
  )
}

interface IconButtonProps extends ComponentProps<'button'> {
  tone?: 'default' | 'danger' | 'accent'
  size?: 'md' | 'sm'
}

export function IconButton({
  tone = 'default',
  size = 'md',
  type = 'button',
  className,
  ...rest
}: IconButtonProps) {
  return (
    <button
      type={type}
      className={classNames(css.icon, css[`icon-${tone}`], css[`icon-${size}`], className)}
      {...rest}
    />
  )
}
