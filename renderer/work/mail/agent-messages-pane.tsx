import type { CanvasNode } from '../../../shared/canvas/types.ts'
import type { Message } from '../../../shared/work/types.ts'
import { Eyebrow } from '../../ui/captions.tsx'
import { AgentText } from '../items/agent-text.tsx'
import { textsOf } from '../../../shared/work/item-text.ts'
import css from './agent-messages-pane.module.css'

/** The mail of an agent, and whether it was typed to it. */
export function AgentMessagesPane({ node }: { node: CanvasNode }) {
  const messages = node.devev?.messages?.items ?? []
  return (
    <section aria-label="messages" className={css.pane}>
      {messages.length === 0 && <p className={css.nothing}>no messages</p>}
      <ol className={css.list}>
        {messages.map((message) => (
          <li key={message.messageId}>
            <Eyebrow tone={message.role === 'agent' ? 'cyan' : 'amber'}>{message.role}</Eyebrow>{' '}
            <AgentText>{textsOf(message.parts).join(' ') || '(parts)'}</AgentText>
            <small>{deliveryOf(message)}</small>
          </li>
        ))}
      </ol>
    </section>
  )
}

export function deliveryOf({ role, metadata }: Message): string {
  if (role === 'agent') return 'own'
  const at = metadata?.['deliveredAt']
  return Number.isFinite(at) ? `delivered · ${new Date(at as number).toLocaleTimeString()}` : 'pending'
}
