/*
 * Starts a herdr server and reports success only after it has been seen running. A local server is
 * spawned and then polled here, while for another machine the transport does the starting and is
 * handed the same poll to use. Errors thrown on the way become a result with `ok: false`, so
 * callers look at the result.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import type { HerdrSession } from '../../shared/ipc/records/herdr.ts'
import { appProcessPlane, resolvedSpawnEnv } from '../process/index.ts'
import { withSession } from './command-line.ts'
import { serverRunning } from './envelopes.ts'
import { isKnownHerdrHost, unknownHerdrHost } from './known-hosts.ts'
import { herdrShutdownMessage } from './receipts.ts'
import type { HerdrTransport } from './transport.ts'
import type { HerdrServerStarter } from './types.ts'

const READINESS_ATTEMPTS = 12
const READINESS_INTERVAL_MS = 250
const STATUS_TIMEOUT_MS = 6000
const NOT_READY = 'herdr server did not become ready'

/** Starts herdr's server, here or on another machine. It belongs to nobody and outlives the application. */
export function createServerStarter(
  { run, handoffServer }: HerdrTransport,
  isQuiescing: () => boolean,
): HerdrServerStarter {
  return async (hostId, session, route) => {
    // A host that is not known is accepted only when the route given is for that very host.
    if (route?.hostId !== hostId && !isKnownHerdrHost(hostId)) {
      return { ok: false, stdout: '', error: unknownHerdrHost(hostId) }
    }
    const isReady = async () => {
      // Each round sleeps before it asks, so twelve rounds take at least 3 seconds, and longer
      // when status calls are slow. Once the application is quiescing no new round begins and the
      // answer is false.
      for (let attempt = 0; attempt < READINESS_ATTEMPTS && !isQuiescing(); attempt++) {
        await sleep(READINESS_INTERVAL_MS)
        if (serverRunning(await run(hostId, ['status', '--json'], session, STATUS_TIMEOUT_MS, route)))
          return true
      }
      return false
    }
    try {
      if (hostId !== 'local') await handoffServer(hostId, session, isReady, route)
      else {
        await spawnServer(session)
        if (!(await isReady())) throw new Error(NOT_READY)
      }
      return { ok: true, stdout: '' }
    } catch (error) {
      return { ok: false, stdout: '', error: herdrShutdownMessage(error) }
    }
  }
}

async function spawnServer(session: HerdrSession): Promise<void> {
  const { readiness } = appProcessPlane.spawnOutlivingDaemon({
    source: 'herdr-server',
    purpose: 'herdr-server:daemon-outlives-app',
    command: 'herdr',
    args: withSession(['server'], session),
    env: await resolvedSpawnEnv(),
  })
  // This waits for the spawn alone; whether the server answers is found out by the poll
  // afterwards.
  await readiness
}
