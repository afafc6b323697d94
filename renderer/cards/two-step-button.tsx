/*
 * A button that acts on its second press, showing by label and colour that the first has armed it.
 */
import type { ReactNode } from 'react'
import css from './node-actions.module.css'
import { PressButton } from './press-button.tsx'
import type { useTwoStep } from './two-step.ts'

interface TwoStepButtonProps {
  /** Also the name of the action. */
  label: string
  steps: ReturnType<typeof useTwoStep<string>>
  onConfirm: () => void
  children: ReactNode
}

export function TwoStepButton({ label, steps: { armed, press }, onConfirm, children }: TwoStepButtonProps) {
  // Buttons that share `steps` are told apart by label alone, so each needs its own; arming one
  // disarms the others.
  const isArmed = armed === label
  return (
    <PressButton
      label={isArmed ? `confirm ${label}` : label}
      className={isArmed && css.crimson}
      data-armed={isArmed || undefined}
      onPress={() => press(label, onConfirm)}
    >
      {children}
    </PressButton>
  )
}
