/*
 * Turns context blocks into chips that carry the label and keep the text as title. Labels are the
 * keys, so they must differ within one list.
 */
import { Chip } from '../../ui/captions.tsx'
import type { ContextBlock } from '../chat-actions.ts'

export function ContextChips({ blocks }: { blocks: readonly ContextBlock[] }) {
  return blocks.map(({ label, text }) => (
    <Chip key={label} tone="steel" title={text}>
      {label}
    </Chip>
  ))
}
