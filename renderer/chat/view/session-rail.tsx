/*
 * Shows a narrow summary beside a chat: the session, the context blocks and the latest activity.
 * It holds no state and derives all of it from its props. The words for each item come from
 * activityLabel.
 */
import type { ContextBlock } from '../chat-actions.ts'
import { keyOf } from '../conversation.ts'
import type { TranscriptItem } from '../conversation.ts'
import { Eyebrow } from '../../ui/captions.tsx'
import { ContextChips } from './context-chips.tsx'
import { clockOf } from '../../ui/time.ts'
import { activityLabel } from './format.ts'
import css from './session-rail.module.css'

/**
 * How many items the activity list shows at most.
 */
const RECENT = 4

interface SessionRailProps {
  /**
   * Undefined or empty reads "not attached". Otherwise the first ten characters show, and the
   * title holds the whole.
   */
  sessionId: string | undefined
  contextBlocks: readonly ContextBlock[]
  transcript: readonly TranscriptItem[]
}

/**
 * The activity list takes the end of the transcript and turns it round: of items 1 to 6 it shows
 * 6, 5, 4, 3. Slice makes a copy, so the transcript itself keeps its order.
 */
export function SessionRail({ sessionId, contextBlocks, transcript }: SessionRailProps) {
  return (
    <aside className={css.rail} aria-label="ACP session context">
      <section>
        <Eyebrow>session</Eyebrow>
        <p title={sessionId} className={css.session}>
          {sessionId ? `${sessionId.slice(0, 10)}…` : 'not attached'}
        </p>
      </section>
      {contextBlocks.length > 0 && (
        <section>
          <Eyebrow>context</Eyebrow>
          <p>
            <ContextChips blocks={contextBlocks} />
          </p>
        </section>
      )}
      <section>
        <Eyebrow>activity</Eyebrow>
        {transcript.length === 0 && <p>No session activity yet.</p>}
        <ol>
          {transcript
            .slice(-RECENT)
            .toReversed()
            .map((item) => (
              <li key={keyOf(item)} data-kind={item.kind}>
                <time>{clockOf(item.ts)}</time>
                <span title={activityLabel(item)}>{activityLabel(item)}</span>
              </li>
            ))}
        </ol>
      </section>
    </aside>
  )
}
