/*
 * Names the author of a message and keeps the name in step with the page state, so a renamed card
 * shows up here as well.
 */
import { isOperator, mailSender } from '../../../shared/work/questions.ts'
import type { Message, Task } from '../../../shared/work/types.ts'
import { usePageState } from '../../app/state.ts'
import type { PageState } from '../../app/state.ts'
import { nodeTitle } from '../../app/document/node-text.ts'
import { seatName } from './seats.ts'

/** Who said something about a task or request. */
export function Speaker({ item, message }: { item: Task; message: Message }) {
  return usePageState((state) => speakerName(state, item, message))
}

/**
 * The operator comes first, then the card that sent the mail, or its bare id if the card is no
 * longer on the canvas. A message without a sender is put down to whoever claimed the task: by
 * seat name, else by seat id, else as "Agent".
 */
function speakerName(state: PageState, { claimedBy }: Task, message: Message): string {
  if (isOperator(message)) return 'Operator'
  const from = mailSender(message)
  if (from === undefined) return seatName(state, claimedBy) ?? claimedBy ?? 'Agent'
  const sender = state.doc.nodes.find(({ id }) => id === from)
  return sender ? nodeTitle(sender) : from
}
