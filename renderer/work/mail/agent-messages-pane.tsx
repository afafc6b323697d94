/*
 * Lists the messages kept on an agent's node, with the role, the text and the state of delivery.
 * The canvas may hold a shortened message: Letter then offers a button that fetches the whole one
 * through the bridge and keeps it in its own state, so the canvas stays as it is.
 */
import { useState } from 'react'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { isCutMail } from '../../../shared/work/delivery.ts'
import type { Message } from '../../../shared/work/types.ts'
import { getOrlendApi } from '../../app/bridge.ts'
import { Button } from '../../ui/button.tsx'
import { Eyebrow } from '../../ui/captions.tsx'
import { timeOf } from '../../ui/time.ts'
import { AgentText } from '../items/agent-text.tsx'
import { LongList } from '../items/long-list.tsx'
import { canvasName } from '../items/work-calls.ts'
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
              <Letter message={message} nodeId={node.id} />
              <small>{deliveryOf(message)}</small>
            </div>
          )}
        </LongList>
      </div>
    </section>
  )
}

/** The canvas has only the beginning of a long one. */
function Letter({ message, nodeId }: { message: Message; nodeId: string }) {
  const [whole, setWhole] = useState<Message>()
  const [failed, setFailed] = useState(false)
  // Turns false as soon as the whole message is there, which takes away both the ellipsis and the
  // button.
  const isCut = isCutMail(message) && !whole
  // An empty answer, a missing bridge and a rejected call all count as failed. The beginning stays
  // readable, and the button stays in place, disabled, with the reason on it.
  const open = () =>
    Promise.resolve(getOrlendApi()?.workMail?.(canvasName(), nodeId, message.messageId)).then(
      (found) => (found ? setWhole(found) : setFailed(true)),
      () => setFailed(true),
    )
  return (
    <>
      <AgentText>{(textsOf((whole ?? message).parts).join(' ') || '(parts)') + (isCut ? '…' : '')}</AgentText>
      {isCut && (
        <Button size="xs" className={css.more} disabled={failed} onClick={open}>
          {failed ? 'It cannot be read' : 'Show all of it'}
        </Button>
      )}
    </>
  )
}

/**
 * What the agent wrote itself has no delivery, so its role decides before any time is looked at.
 */
export function deliveryOf({ role, metadata }: Message): string {
  if (role === 'agent') return 'own'
  const at = metadata?.['deliveredAt']
  // Number.isFinite converts nothing: the string "1" and a missing time both mean pending, while 0
  // is a time like any other and means delivered.
  return Number.isFinite(at) ? `delivered · ${timeOf(at as number)}` : 'pending'
}
