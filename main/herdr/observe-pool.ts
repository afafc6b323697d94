import { parseHerdrControlInbound } from '../../shared/herdr/control-lines.ts'
import type { HerdrRetainedFrames, HerdrSession, HerdrTerminalInput } from '../../shared/ipc/records/herdr.ts'
import { drainOnce } from './drain-once.ts'
import { isKnownHerdrHost } from './known-hosts.ts'
import { makeLineFeed } from './lines.ts'
import { type OwnedClient, OwnedClients } from './owned-clients.ts'
import { herdrComponentReceipt, validateHerdrShutdownTimeout } from './receipts.ts'
import type { HerdrComponent, HerdrSpawner } from './types.ts'

const MAX_GLOBAL = 10
const MAX_PER_HOST = 5
const MAX_TERMINALS = 3 * MAX_GLOBAL
const MAX_DELTA_LENGTH = 4 * 1024 * 1024
const IDLE_LEASE_MS = 5 * 60_000
const IDLE_SWEEP_MS = 60_000
const SHUTDOWN_DRAIN_TIMEOUT_MS = 3250

interface Size {
  readonly cols: number
  readonly rows: number
}

/** A terminal that is watched, or was. Its last picture stays when nobody watches it any more. */
interface WatchedTerminal {
  readonly terminalId: string
  hostId: string
  session: HerdrSession | undefined
  /** For the next client. */
  wantedCols?: number
  wantedRows?: number
  client?: OwnedClient
  clientSize?: Size
  lastFrameAt?: number
  full?: string
  fullSize?: Size
  /** What was drawn after the full picture. */
  deltas: string[]
  deltaLength: number
}

/** Watches terminals without taking them over, so that a view can show the last picture at once. */
export class HerdrObservePool implements HerdrComponent {
  readonly #clients: OwnedClients
  readonly #drainTimeoutMs: number
  /** The one that was asked for longest ago comes first. */
  readonly #terminals = new Map<string, WatchedTerminal>()
  #isShutDown = false
  #sweeper: NodeJS.Timeout | undefined

  constructor(spawn: HerdrSpawner, options: { readonly shutdownDrainTimeoutMs?: number } = {}) {
    this.#clients = new OwnedClients('observe', spawn)
    this.#drainTimeoutMs = validateHerdrShutdownTimeout(
      options.shutdownDrainTimeoutMs,
      SHUTDOWN_DRAIN_TIMEOUT_MS,
    )
  }

  ensureObserve({ hostId, session, terminalId, cols, rows }: HerdrTerminalInput): {
    readonly pooled: boolean
  } {
    if (this.#isShutDown || !terminalId || !isKnownHerdrHost(hostId)) return { pooled: false }
    const known = this.#terminals.get(terminalId)
    const terminal = known ?? { terminalId, hostId, session, deltas: [], deltaLength: 0 }
    terminal.wantedCols = cols || terminal.wantedCols
    terminal.wantedRows = rows || terminal.wantedRows
    if (!terminal.client) {
      this.#makeRoom(hostId)
      terminal.hostId = hostId
      terminal.session = session
      if (!this.#watch(terminal)) return { pooled: false }
    }
    this.#terminals.delete(terminalId)
    this.#terminals.set(terminalId, terminal)
    this.#prune()
    this.#sweeper ??= setInterval(() => this.#sweepIdle(), IDLE_SWEEP_MS).unref()
    return { pooled: true }
  }

  retainedFrames(terminalId: string): HerdrRetainedFrames {
    const terminal = this.#terminals.get(terminalId)
    if (!terminal) return { frames: [] }
    const { full, deltas, fullSize, clientSize } = terminal
    const frames = full === undefined ? [...deltas] : [full, ...deltas]
    return frames.length > 0 ? { frames, ...(fullSize ?? clientSize) } : { frames }
  }

  /** For a terminal that an operator takes over: it is drawn anew then. */
  pauseForControl(terminalId: string): void {
    const terminal = this.#terminals.get(terminalId)
    if (terminal) stopWatching(terminal)
  }

  clearRetention(terminalId: string): void {
    const terminal = this.#terminals.get(terminalId)
    if (terminal)
      Object.assign(terminal, { full: undefined, fullSize: undefined, deltas: [], deltaLength: 0 })
  }

  releaseObserve(terminalId: string): void {
    this.pauseForControl(terminalId)
    this.#terminals.delete(terminalId)
    this.#restWhenEmpty()
  }

  /** Drops the pictures of a machine that was removed or replaced. */
  releaseByHost(hostId: string): void {
    for (const terminal of this.#terminals.values()) {
      if (terminal.hostId === hostId) this.releaseObserve(terminal.terminalId)
    }
  }

  beginShutdown(): void {
    this.#isShutDown = true
    clearInterval(this.#sweeper)
  }

  readonly drainOnQuit = drainOnce(async () => {
    this.beginShutdown()
    for (const terminalId of this.#terminals.keys()) this.releaseObserve(terminalId)
    const { retained, causes } = await this.#clients.drain(this.#drainTimeoutMs)
    return herdrComponentReceipt(retained, causes)
  })

  /** False when no client can be started. The last picture stays. */
  #watch(terminal: WatchedTerminal): boolean {
    const { terminalId, hostId, session, wantedCols = 80, wantedRows = 24 } = terminal
    const size = { cols: Math.max(20, Math.trunc(wantedCols)), rows: Math.max(5, Math.trunc(wantedRows)) }
    const geometry = ['--cols', String(size.cols), '--rows', String(size.rows)]
    let client: OwnedClient
    try {
      client = this.#clients.start(
        hostId,
        ['terminal', 'session', 'observe', terminalId, ...geometry],
        session,
      )
    } catch {
      return false
    }
    terminal.client = client
    terminal.clientSize = size
    terminal.lastFrameAt = undefined
    const { stdout, stderr, onClose, onError } = client.child
    const isCurrent = () => terminal.client === client
    const retire = () => {
      if (isCurrent()) stopWatching(terminal)
      else client.end()
    }
    const take = makeLineFeed((line) => isCurrent() && this.#take(terminal, line), retire)
    stdout.on('data', (chunk: Buffer) => isCurrent() && take(chunk))
    stderr.resume()
    stdout.on('error', retire)
    stderr.on('error', retire)
    onError(retire)
    onClose(retire)
    return isCurrent()
  }

  #take(terminal: WatchedTerminal, line: string): void {
    const message = parseHerdrControlInbound(line)
    if (message?.type === 'terminal.closed') this.releaseObserve(terminal.terminalId)
    if (message?.type !== 'terminal.frame') return
    terminal.lastFrameAt = Date.now()
    if (message.full) {
      const fullSize = terminal.clientSize
      Object.assign(terminal, { full: message.bytes, fullSize, deltas: [], deltaLength: 0 })
      return
    }
    terminal.deltas.push(message.bytes)
    terminal.deltaLength += message.bytes.length
    if (terminal.deltaLength <= MAX_DELTA_LENGTH) return
    // A new client begins with a full picture.
    stopWatching(terminal)
    this.#watch(terminal)
  }

  #makeRoom(hostId: string): void {
    const watched = () => [...this.#terminals.values()].filter(({ client }) => client)
    const onHost = watched().filter((terminal) => terminal.hostId === hostId)
    for (const terminal of onHost.slice(0, Math.max(0, onHost.length - MAX_PER_HOST + 1))) {
      stopWatching(terminal)
    }
    const all = watched()
    for (const terminal of all.slice(0, Math.max(0, all.length - MAX_GLOBAL + 1))) stopWatching(terminal)
  }

  /** A terminal that has drawn nothing since it is watched may still be starting. */
  #sweepIdle(): void {
    const oldest = Date.now() - IDLE_LEASE_MS
    for (const terminal of this.#terminals.values()) {
      if (terminal.client && terminal.lastFrameAt !== undefined && terminal.lastFrameAt <= oldest) {
        stopWatching(terminal)
      }
    }
  }

  #prune(): void {
    for (const { terminalId, client } of this.#terminals.values()) {
      if (this.#terminals.size <= MAX_TERMINALS) return
      if (!client) this.#terminals.delete(terminalId)
    }
  }

  #restWhenEmpty(): void {
    if (this.#terminals.size > 0) return
    clearInterval(this.#sweeper)
    this.#sweeper = undefined
  }
}

function stopWatching(terminal: WatchedTerminal): void {
  const { client } = terminal
  terminal.client = undefined
  client?.end()
}
