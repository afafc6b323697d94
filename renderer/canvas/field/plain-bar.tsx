/*
 * Lays out the tools and then the minimap in one labelled section.
 */
import type { CommandBarProps } from '../../cards/card-contract.ts'
import css from './plain-bar.module.css'

export function PlainBar({ minimap, tools }: CommandBarProps) {
  return (
    <section className={css.bar} aria-label="Command bar">
      {tools}
      {minimap}
    </section>
  )
}
