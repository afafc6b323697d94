/*
 * Draws one captioned part of a form. The label serves twice, as the visible caption and as the
 * accessible name, with the children below it.
 */
import type { ReactNode } from 'react'
import { Eyebrow } from '../../ui/captions.tsx'
import css from './form.module.css'

interface SectionProps {
  label: string
  alarming?: boolean
  children: ReactNode
}

/** A part of a form under its caption. */
export function Section({ label, alarming = false, children }: SectionProps) {
  return (
    <section aria-label={label} className={css.section}>
      <Eyebrow className={alarming ? css.crimson : ''}>{label}</Eyebrow>
      {children}
    </section>
  )
}
