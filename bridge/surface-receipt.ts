import type { BridgeContext } from '../shared/ipc/bridge-context.ts'
import { IPC_CHANNELS } from '../shared/ipc/channels.ts'

/** Proves to the main process that the page has mounted: not before it has, and anew for each challenge. */
export function answerSurfaceChallenges(context: Pick<BridgeContext, 'on' | 'send'>) {
  let mounted = false
  let challenge: string | undefined

  const sendReceipt = () => {
    if (mounted && challenge !== undefined) context.send(IPC_CHANNELS.rendererSurfaceReady, challenge)
  }

  context.on(IPC_CHANNELS.rendererSurfaceChallenge, (payload) => {
    if (typeof payload !== 'string' || payload === '') return
    challenge = payload
    sendReceipt()
  })

  return {
    rendererSurfaceReady(): void {
      mounted = true
      sendReceipt()
    },
  }
}
