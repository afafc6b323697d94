/*
 * Draws messages as a list of a coloured dot, a name and a text. It keeps the order in which the
 * entries come, so sorting them is up to the caller.
 */
import type { ReactNode } from 'react'
import { StatusDot } from '../../ui/captions.tsx'
import { AgentText } from './agent-text.tsx'
import { LongList } from './long-list.tsx'
import css from './thread.module.css'

export interface ThreadEntry {
  readonly id: string
  readonly tone: 'amber' | 'cyan' | 'green'
  readonly name: ReactNode
  /**
   * May be empty, as for a message that has attachments and no words; a fixed sentence then stands
   * in its place.
   */
  readonly text: string
}

const ENTRY_HEIGHT = 50

/** What was said about an item, oldest first. */
export function Thread({ entries }: { entries: readonly ThreadEntry[] }) {
  return (
    <div role="list">
      <LongList items={entries} itemHeight={ENTRY_HEIGHT}>
        {({ id, tone, name, text }) => (
          <div key={id} role="listitem" className={css.entry}>
            <StatusDot tone={tone} />
            <strong>{name}</strong>
            <p>
              <AgentText>{text || 'Attached structured context.'}</AgentText>
            </p>
          </div>
        )}
      </LongList>
    </div>
  )
}
