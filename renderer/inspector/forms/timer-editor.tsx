/*
 * Edits a timer's interval as draft text and stores it on the node as a number once it is
 * committed.
 */
import { useState } from 'react'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { MIN_TIMER_EVERY_MINUTES, setNodeTimer } from '../../app/document/setters.ts'
import { DraftInput, useDrafts } from './draft-field.tsx'
import css from './form.module.css'
import { Section } from './section.tsx'

const DEFAULT_MINUTES = 30

export function TimerEditor({ node }: { node: CanvasNode }) {
  const stored = String(node.devev?.timer?.everyMinutes ?? DEFAULT_MINUTES)
  const [{ minutes }, change] = useDrafts({ minutes: stored })
  const [left, setLeft] = useState<string>()
  // The refusal shows while the text is still the one the field was left with, so typing further
  // hides it. The comparison is negated because NaN fails it, too: text that is no number is
  // refused like 4.6 under a minimum of 5.
  const isRefused = minutes === left && !(Number(minutes) >= MIN_TIMER_EVERY_MINUTES)
  const commit = () => {
    const everyMinutes = Number(minutes)
    // NaN is not stored either, as it fails the comparison.
    if (everyMinutes >= MIN_TIMER_EVERY_MINUTES) setNodeTimer(node.id, { everyMinutes })
  }
  return (
    <Section label="timer">
      <DraftInput
        type="number"
        min={MIN_TIMER_EVERY_MINUTES}
        step="any"
        caption="every (minutes)"
        aria-label="Timer interval minutes"
        stored={stored}
        draft={minutes}
        onDraft={(text) => change({ minutes: text })}
        onCommit={commit}
        onBlur={() => setLeft(minutes)}
      />
      {isRefused && (
        <p role="alert" className={css.refusal}>
          minimum is {MIN_TIMER_EVERY_MINUTES}m
        </p>
      )}
    </Section>
  )
}
