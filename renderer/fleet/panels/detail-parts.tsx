/*
 * Gives the details of a machine their common form: titled sections, lists of names with values,
 * and notes.
 */
import { Fragment, useId } from 'react'
import type { ReactNode } from 'react'
import { Eyebrow } from '../../ui/captions.tsx'
import css from './detail-parts.module.css'

/** One topic of a machine's detail. */
export function DetailSection({ title, children }: { title: string; children: ReactNode }) {
  // Ties the section to its own heading, also when several sections have the same title.
  const id = useId()
  return (
    <section aria-labelledby={id} className={css.section}>
      <h3 id={id}>
        <Eyebrow>{title}</Eyebrow>
      </h3>
      {children}
    </section>
  )
}

export type Fact = readonly [name: string, value: ReactNode]

/**
 * Rows are keyed by position, so two facts may share a name. If facts change order, any state
 * inside a value stays with the row and does not follow the fact.
 */
export function Facts({ facts }: { facts: readonly Fact[] }) {
  return (
    <dl className={css.facts}>
      {facts.map(([name, value], row) => (
        <Fragment key={row}>
          <dt>{name}</dt>
          <dd>{value}</dd>
        </Fragment>
      ))}
    </dl>
  )
}

export const DetailNote = ({ children }: { children: ReactNode }) => <p className={css.note}>{children}</p>
