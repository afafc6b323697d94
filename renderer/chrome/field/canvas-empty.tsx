/*
 * Draws the notice for a canvas with nothing to show. The reason, worked out by the caller, picks
 * the words and the help below them: a button that clears the filters, or the first steps on an
 * empty canvas. All cases go through one layout, which announces itself as a status.
 */
import type { ReactNode } from 'react'
import { clearGraphFilters, usePageState } from '../../app/state.ts'
import { Button } from '../../ui/button.tsx'
import { Eyebrow } from '../../ui/captions.tsx'
import css from './canvas-empty.module.css'
import type { EmptyReason } from './empty-reason.ts'

interface CanvasEmptyProps {
  reason: EmptyReason
  searchQuery: string
  /**
   * Shown only when the reason is “flag”; in the other cases it may be empty.
   */
  filterLabel: string
}

export function CanvasEmpty({ reason, searchQuery, filterLabel }: CanvasEmptyProps) {
  const isRemote = usePageState(({ settings }) => settings.station.role === 'remote')
  if (reason === 'search') {
    return (
      <Notice caption="no matching node" title="canvas quiet">
        No node matches
        <br />
        <strong>{searchQuery}</strong>.
      </Notice>
    )
  }
  if (reason === 'flag') {
    return (
      <Notice
        caption="filter returned nothing"
        title="canvas quiet"
        action={
          <Button aria-label="Clear filters" onClick={clearGraphFilters}>
            clear filters
          </Button>
        }
      >
        No nodes matched
        <br />
        <strong>{filterLabel}</strong>.
      </Notice>
    )
  }
  // Only an empty canvas gets this far, so a search or filter without a match reads the same on a
  // Remote. The first steps are left out here, since the drawing is done elsewhere.
  if (isRemote) {
    return (
      <Notice title="empty canvas">
        What is drawn on the Ruvoded Center
        <br />
        shows here a moment later.
      </Notice>
    )
  }
  return (
    <Notice title="empty canvas" action={<FirstSteps />}>
      Right-click or click Add item
      <br />
      to create your first node.
    </Notice>
  )
}

/** The whole way, for somebody who has never gone it. */
function FirstSteps() {
  return (
    <ol aria-label="How an agent gets its first task" className={css.steps}>
      <li>Add an agent, and tasks for it. Right-click a region to add an agent that works in its folder.</li>
      <li>Connect them: point at one card, and drag from a ring on its edge to the other.</li>
      <li>Double-click the tasks card and write a task.</li>
      <li>Press “paused” at the top to play: the agent takes the task.</li>
    </ol>
  )
}

interface NoticeProps {
  caption?: string
  title: string
  /** What helps, below the text. */
  action?: ReactNode
  children: ReactNode
}

function Notice({ caption, title, action, children }: NoticeProps) {
  return (
    <div role="status" className={css.notice}>
      <Reticle />
      {caption && <Eyebrow>{caption}</Eyebrow>}
      <h2>{title}</h2>
      <p>{children}</p>
      {action}
    </div>
  )
}

/**
 * Decoration, hidden from screen readers. Around the centre at 24 the ring reaches from 11 to 37,
 * and the ticks run from 3 to 13 and from 35 to 45, so each crosses the ring by 2 units.
 */
function Reticle() {
  return (
    <svg viewBox="0 0 48 48" className={css.reticle} aria-hidden="true">
      <circle cx="24" cy="24" r="13" />
      <circle cx="24" cy="24" r="1" />
      <path d="M24 3v10M24 35v10M3 24h10M35 24h10" />
    </svg>
  )
}
