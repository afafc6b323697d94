import { setTimeout as sleep } from 'node:timers/promises'
import type { ProtocolSession } from './connection.ts'

const ASK_AGAIN_MS = 1000

/** Now and then a page outlives the first time that it is asked, and never the second. */
export async function closePage(session: ProtocolSession, targetId: string): Promise<void> {
  try {
    for (;;) {
      await session.send('Target.closeTarget', { targetId })
      await sleep(ASK_AGAIN_MS, undefined, { ref: false })
    }
  } catch {
    // It has gone, or its browser has.
  }
}
