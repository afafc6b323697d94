import type { BridgeContext } from '../shared/ipc/bridge-context.ts'
import { IPC_CHANNELS } from '../shared/ipc/channels.ts'
import type { QuiesceOutcome } from '../shared/ipc/page-api.ts'
import { createListenerSlot } from './listener-slot.ts'
import { decodeCanvasFlushRequest } from './requests.ts'

type Listener = (acknowledgeQuiesced: () => void) => Promise<QuiesceOutcome>

const REFUSED: QuiesceOutcome = { ok: false, quiesced: false }

/**
 * Before the application quits, the page closes itself to edits and saves. Its last writes carry the id of the
 * request, because the main process admits no others by then.
 */
export function answerCanvasQuiesces(context: Pick<BridgeContext, 'on' | 'send'>) {
  const seen = new Set<string>()
  let active: string | undefined

  const complete = (requestId: string, { ok, quiesced }: QuiesceOutcome) =>
    context.send(IPC_CHANNELS.canvasQuiesceAndFlushComplete, { requestId, ok, quiesced })

  const slot = createListenerSlot<Listener, string>(async (listener, requestId) => {
    active = requestId
    let acknowledged = false
    const outcome = await outcomeOf(listener, () => {
      if (acknowledged) return
      acknowledged = true
      context.send(IPC_CHANNELS.canvasQuiesceAndFlushStarted, { requestId })
    })
    active = undefined
    if (outcome === 'failed') complete(requestId, { ok: false, quiesced: acknowledged })
    else if (outcome === 'malformed') complete(requestId, REFUSED)
    else complete(requestId, { ok: outcome.ok, quiesced: acknowledged || outcome.quiesced })
  })

  context.on(IPC_CHANNELS.canvasQuiesceAndFlushRequested, (payload) => {
    const requestId = decodeCanvasFlushRequest(payload)
    const inFlight = active ?? slot.waiting()
    if (requestId === undefined || requestId === inFlight) return
    const refused = inFlight !== undefined || seen.has(requestId)
    seen.add(requestId)
    if (refused) complete(requestId, REFUSED)
    else slot.offer(requestId)
  })

  return {
    onCanvasQuiesceAndFlushRequested: slot.register,
    /** What a canvas write has to carry as its last argument, if anything. */
    finalWriteMetadata(operation: 'canvas.write' | 'canvas.create'): readonly unknown[] {
      return active === undefined ? [] : [{ __orlendFinalWrite: { requestId: active, operation } }]
    },
  }
}

async function outcomeOf(
  listener: Listener,
  acknowledge: () => void,
): Promise<QuiesceOutcome | 'failed' | 'malformed'> {
  try {
    const outcome = (await listener(acknowledge)) as QuiesceOutcome | undefined
    const wellFormed = typeof outcome?.ok === 'boolean' && typeof outcome.quiesced === 'boolean'
    return wellFormed ? outcome : 'malformed'
  } catch {
    return 'failed'
  }
}
