import type { CanvasNode } from '../../../shared/canvas/types.ts'
import type { Message } from '../../../shared/work/types.ts'
import { Eyebrow } from '../../ui/captions.tsx'
import { timeOf } from '../../ui/time.ts'
import { AgentText } from '../items/agent-text.tsx'
import { LongList } from '../items/long-list.tsx'
import { textsOf } from '../../../shared/work/item-text.ts'
import css from './agent-messages-pane.module.css'

const MESSAGE_HEIGHT = 48

/** The mail of an agent, and whether it was typed to it. */
export function AgentMessagesPane({ node }: { node: CanvasNode }) {
  const messages = node.devev?.messages?.items ?? []
  return (
    <section aria-label="messages" className={css.pane}>
      {messages.length === 0 && <p className={css.nothing}>no messages</p>}
      <div role="list">
        <LongList items={messages} itemHeight={MESSAGE_HEIGHT}>
          {(message) => (
            <div key={message.messageId} role="listitem" className={css.message}>
              <Eyebrow tone={message.role === 'agent' ? 'cyan' : 'amber'}>{message.role}</Eyebrow>{' '}
              <AgentText>{textsOf(message.parts).join(' ') || '(parts)'}</AgentText>
              <small>{deliveryOf(message)}</small>
            </div>
          )}
        </LongList>
      </div>
    </section>
  )
}

export function deliveryOf({ role, metadata }: Message): string {
  if (role === 'agent') return 'own'
  const at = metadata?.['deliveredAt']
  return Number.isFinite(at) ? `delivered · ${timeOf(at as number)}` : 'pending'
}
