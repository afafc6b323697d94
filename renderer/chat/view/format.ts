/*
 * Turns token counts, transcript items and raw tool values into short strings for display. The
 * functions share no state and work from their arguments alone.
 */
import { readableJson } from '../../../shared/foreign-json.ts'
import { writtenOut } from '../../../shared/written-out.ts'
import type { TokenUsage, TranscriptItem } from '../conversation.ts'

/**
 * Gives undefined when there is nothing to add up, so a caller can tell that from zero, which
 * reads "0 tok".
 */
export function formatUsage({ inputTokens, outputTokens, totalTokens }: TokenUsage): string | undefined {
  // One count alone gives no sum, as half a total would mislead.
  const sum = inputTokens === undefined || outputTokens === undefined ? undefined : inputTokens + outputTokens
  // A reported total wins over the sum, even when it is 0.
  const total = totalTokens ?? sum
  if (total === undefined) return undefined
  if (total < 1000) return `${total.toLocaleString()} tok`
  // 1234 reads "1.23k tok" and 12345 reads "12.3k tok".
  return `${(total / 1000).toFixed(total >= 10_000 ? 1 : 2)}k tok`
}

export function activityLabel(item: TranscriptItem): string {
  switch (item.kind) {
    case 'tool':
      return writtenOut(item.title)
    case 'permission':
      // Asked first, so a permission that is over reads as not answered whatever else it holds.
      if (item.isOver) return 'permission not answered'
      return item.answeredOptionId === undefined ? 'permission needed' : 'permission answered'
    case 'plan':
      return 'plan updated'
    case 'part':
    case 'assistant':
      return 'agent replied'
    case 'user':
      return 'prompt sent'
    case 'thought':
      return 'reasoning updated'
    case 'status':
      return item.text
    case 'earlier':
      return 'earlier conversation'
  }
}

/** What a tool was given or gave. */
export const formatRaw = (value: unknown): string => (typeof value === 'string' ? value : readableJson(value))
