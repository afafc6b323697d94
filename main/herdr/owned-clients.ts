import type { HerdrSession } from '../../shared/ipc/records/herdr.ts'
import type { SignalReceipt } from '../process/index.ts'
import { awaitHerdrPromiseFixedPoint } from './receipts.ts'
import type {
  HerdrClient,
  HerdrCloseReceipt,
  HerdrShutdownCause,
  HerdrSpawner,
  HerdrSpawnHandle,
} from './types.ts'

const HERDR_CLIENT_TERMINATION_GRACE_MS = 1500

/** A herdr client that runs on, until it has certainly ended. What it watches in herdr is not touched by its end. */
export interface OwnedClient {
  readonly child: HerdrClient
  /** Asks it to end, and insists after a while. */
  readonly end: () => void
  /** Settles when the end that was asked for has come, or has failed. */
  readonly pending: Promise<unknown> | undefined
  /** Why it may still run. */
  readonly complaint: HerdrShutdownCause | undefined
}

type Role = keyof typeof WORDS

const WORDS = {
  observe: {
    noun: 'observer',
    release: 'herdr-observe-release',
    graceExpired: 'herdr-observe-grace-expired',
  },
  control: {
    noun: 'control',
    release: 'herdr-control-detach',
    graceExpired: 'herdr-control-grace-expired',
  },
}

/** The clients that one component has started, here and on other machines. */
export class OwnedClients {
  readonly #local = new Set<OwnedClient>()
  readonly #remote = new Set<OwnedClient>()
  readonly #role: Role
  readonly #spawn: HerdrSpawner

  constructor(role: Role, spawn: HerdrSpawner) {
    this.#role = role
    this.#spawn = spawn
  }

  /** Throws when it cannot be started. */
  start(hostId: string, args: readonly string[], session?: HerdrSession): OwnedClient {
    const handle = this.#spawn(hostId, args, session)
    return handle.kind === 'local-process'
      ? ownLocal(handle, this.#role, this.#local)
      : ownRemote(handle, this.#role, this.#remote)
  }

  /** Ends them all, and answers how many may still run, and why. */
  async drain(timeoutMs: number): Promise<{
    readonly retained: number
    readonly causes: readonly HerdrShutdownCause[]
  }> {
    const local = this.#local
    const remote = this.#remote
    const pending = () => [...local, ...remote].flatMap((client) => client.pending ?? [])
    for (const client of [...local, ...remote]) client.end()
    await awaitHerdrPromiseFixedPoint(pending, timeoutMs)
    const { noun } = WORDS[this.#role]
    const complaints = (clients: Set<OwnedClient>) => [...clients].flatMap((client) => client.complaint ?? [])
    const causes = [...complaints(local)]
    if (local.size > 0) {
      causes.push({
        code: `${this.#role}-local-close-retained`,
        message: `${local.size} local ${noun} client(s) lack an exact close witness`,
      })
    }
    causes.push(...complaints(remote))
    return { retained: local.size + remote.size, causes }
  }
}

function ownLocal(
  { child, terminate, forceTerminate }: Extract<HerdrSpawnHandle, { kind: 'local-process' }>,
  role: Role,
  running: Set<OwnedClient>,
): OwnedClient {
  const closed = Promise.withResolvers<void>()
  let isClosed = false
  let grace: NodeJS.Timeout | undefined
  let last: SignalReceipt | undefined
  const client: OwnedClient = {
    child,
    pending: closed.promise,
    end: () => {
      if (isClosed || grace) return
      last = terminate(WORDS[role].release)
      grace = setTimeout(() => {
        last = forceTerminate(WORDS[role].graceExpired)
      }, HERDR_CLIENT_TERMINATION_GRACE_MS).unref()
    },
    get complaint() {
      if (!last || last.attempted) return undefined
      const message = last.decision.ok
        ? 'central process plane did not attempt the requested signal'
        : last.decision.reason
      return { code: `${role}-local-signal-refused`, message }
    },
  }
  running.add(client)
  child.onClose(() => {
    isClosed = true
    clearTimeout(grace)
    running.delete(client)
    closed.resolve()
  })
  return client
}

function ownRemote(
  { child, close }: Extract<HerdrSpawnHandle, { kind: 'remote-scope' }>,
  role: Role,
  running: Set<OwnedClient>,
): OwnedClient {
  let closing: Promise<void> | undefined
  let receipt: HerdrCloseReceipt | undefined
  const end = async () => {
    receipt = await close()
    if (receipt.status === 'closed') running.delete(client)
    closing = undefined
  }
  const client: OwnedClient = {
    child,
    get pending() {
      return closing
    },
    end: () => {
      if (receipt?.status !== 'closed') closing ??= end()
    },
    get complaint() {
      return remoteComplaint(role, receipt)
    },
  }
  running.add(client)
  child.onClose(client.end)
  return client
}

function remoteComplaint(role: Role, receipt?: HerdrCloseReceipt): HerdrShutdownCause {
  const { noun } = WORDS[role]
  const code = `${role}-remote-close`
  switch (receipt?.status) {
    case 'failed':
      return { code: `${code}-failed`, message: receipt.message }
    case 'timed-out':
      return {
        code: `${code}-timed-out`,
        message: `remote ${noun} scope did not close within ${receipt.timeoutMs}ms`,
      }
    default:
      return {
        code: `${code}-retained`,
        message: `remote ${noun} scope close did not produce a bounded receipt`,
      }
  }
}
