import { parseNodeRef } from '../shared/canvas/node-ref.ts'
import type { BridgeContext } from '../shared/ipc/bridge-context.ts'
import { IPC_CHANNELS } from '../shared/ipc/channels.ts'
import { exactRecord } from '../shared/ipc/exact-record.ts'
import type { OpenedNodeRef } from '../shared/ipc/page-api.ts'
import { createListenerSlot } from './listener-slot.ts'
import { isDeliveryId } from './requests.ts'

interface Delivery {
  readonly id: string
  readonly opened: OpenedNodeRef
}

type Listener = (opened: OpenedNodeRef) => Promise<unknown>

/** Shows the page a node that was opened from outside. Only the newest one is acknowledged or kept. */
export function answerNodeRefs(context: Pick<BridgeContext, 'on' | 'send'>) {
  let newest: Delivery | undefined

  const deliver = async (listener: Listener, delivery: Delivery) => {
    try {
      await listener(delivery.opened)
      if (delivery === newest) context.send(IPC_CHANNELS.nodeRefOpenedAck, delivery.id)
    } catch {
      if (delivery === newest) slot.holdForNext(delivery)
    }
  }
  const slot = createListenerSlot<Listener, Delivery>(deliver)

  context.on(IPC_CHANNELS.nodeRefOpened, (payload) => {
    const delivery = decodeNodeRefOpened(payload)
    if (delivery === undefined) return
    newest = delivery
    slot.offer(delivery)
  })

  return { onNodeRefOpened: slot.register }
}

function decodeNodeRefOpened(payload: unknown): Delivery | undefined {
  const record = exactRecord(payload, 'ref', 'canvasName', 'nodeId', 'deliveryId')
  if (record === undefined || typeof record.ref !== 'string' || !isDeliveryId(record.deliveryId)) {
    return undefined
  }
  const parsed = parseNodeRef(record.ref)
  if (!parsed.ok) return undefined
  const { canvasName, nodeId } = parsed.value
  if (canvasName !== record.canvasName || nodeId !== record.nodeId) return undefined
  return { id: record.deliveryId, opened: { ref: record.ref, canvasName, nodeId } }
}
