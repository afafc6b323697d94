import type { BridgeContext } from '../shared/ipc/bridge-context.ts'
import { IPC_CHANNELS } from '../shared/ipc/channels.ts'
import { createListenerSlot } from './listener-slot.ts'
import { decodeCanvasFlushRequest } from './requests.ts'

type Listener = () => Promise<unknown>

/** Before the window closes, the page saves its pending edits and the main process learns whether it could. */
export function answerCanvasFlushes(context: Pick<BridgeContext, 'on' | 'send'>) {
  const slot = createListenerSlot<Listener, string>(async (listener, requestId) => {
    let ok = true
    try {
      await listener()
    } catch {
      ok = false
    }
    context.send(IPC_CHANNELS.canvasFlushComplete, { requestId, ok })
  })

  context.on(IPC_CHANNELS.canvasFlushRequested, (payload) => {
    const requestId = decodeCanvasFlushRequest(payload)
    if (requestId !== undefined) slot.offer(requestId)
  })

  return { onCanvasFlushRequested: slot.register }
}
