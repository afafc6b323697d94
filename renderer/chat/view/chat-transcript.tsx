/*
 * Draws the transcript as a scrolling log that opens at its end. LongList gets the items and their
 * heights, while useFollowing provides both the ref for the scrolling element and the function
 * that is called after each change of the items.
 */
import { useLayoutEffect } from 'react'
import { LongList } from '../../work/items/index.ts'
import { keyOf } from '../conversation.ts'
import type { TranscriptItem } from '../conversation.ts'
import css from './chat-transcript.module.css'
import { ROW_HEIGHT, TranscriptRow } from './rows.tsx'
import type { AnswerPermission } from './rows.tsx'
import { useFollowing } from './use-following.ts'

interface ChatTranscriptProps {
  items: readonly TranscriptItem[]
  /** What came before them is gone. */
  isCut: boolean
  onAnswerPermission: AnswerPermission
}

export function ChatTranscript({ items, isCut, onAnswerPermission }: ChatTranscriptProps) {
  const { list, follow } = useFollowing()
  // A layout effect runs before the browser paints, so the old scroll position does not flash up.
  // It goes by the identity of items, which the reducer renews even when the last text merely
  // grows.
  useLayoutEffect(follow, [follow, items])
  return (
    <div
      ref={list}
      className={css.transcript}
      role="log"
      aria-live="off"
      aria-label="Transcript"
      tabIndex={0}
    >
      <div>
        {isCut && (
          <p className={css.cut}>There was more before this. Only the latest part of a long chat is kept.</p>
        )}
        <LongList items={items} itemHeight={ROW_HEIGHT} startsAt="end" className={css.stretch}>
          {(item) => <TranscriptRow key={keyOf(item)} item={item} onAnswer={onAnswerPermission} />}
        </LongList>
      </div>
    </div>
  )
}
