import { setTimeout as sleep } from 'node:timers/promises'
import { inPlainWords } from '../base/plain-words.ts'
import { Subscribers } from '../base/subscribers.ts'
import { KNOWN_KINDS, normalizeHerdrEvent, PANE_SET_KINDS, subscriptionsFor } from './mirror-events.ts'
import { type MirrorFocus, MirrorModel } from './mirror-model.ts'
import type { HerdrRow, MirrorTransport } from './types.ts'

const DEFAULT_BACKOFF_MS = [500, 2000, 5000, 15_000]
const MOST_PUT_OFF = 10

interface MirrorOptions {
  /** The last of them is repeated. */
  readonly backoffMs?: readonly number[]
  readonly resubscribeDebounceMs?: number
  readonly changeCoalesceMs?: number
}

/**
 * Follows the default session of one host. While it is not fresh its lists answer nothing, and whoever asks takes
 * the slow way over the command line. It never gives up.
 */
export class HerdrMirror {
  lastSyncAt: number | undefined
  readonly #hostId: string
  readonly #transport: MirrorTransport
  readonly #options: Required<MirrorOptions>
  readonly #model = new MirrorModel()
  readonly #changes = new Subscribers<void>('[herdr-mirror] change listener failed:')
  /** Ends the event stream. Only a mirror that is up to date has one. */
  #closeEvents: (() => void) | undefined
  #hasSnapshot = false
  #isStopped = false
  #isConnecting = false
  #waits = 0
  #rebuildTimer: NodeJS.Timeout | undefined
  #rebuildBy: number | undefined
  #changeTimer: NodeJS.Timeout | undefined

  constructor(hostId: string, transport: MirrorTransport, options: MirrorOptions = {}) {
    this.#hostId = hostId
    this.#transport = transport
    this.#options = {
      backoffMs: DEFAULT_BACKOFF_MS,
      resubscribeDebounceMs: 500,
      changeCoalesceMs: 100,
      ...options,
    }
  }

  start(): void {
    void this.#connect()
  }

  /** For good. */
  stop(): void {
    this.#isStopped = true
    clearTimeout(this.#rebuildTimer)
    clearTimeout(this.#changeTimer)
    this.#endEvents()
    this.#transport.dispose()
  }

  /** At most one notice for all that changes within a moment. */
  onChange(listener: () => void): () => void {
    return this.#changes.add(listener)
  }

  isFresh(): boolean {
    return this.#closeEvents !== undefined
  }

  listWorkspaces(): readonly HerdrRow[] | undefined {
    return this.#fresh(this.#model.workspaces)
  }

  listTabs(workspaceId?: string): readonly HerdrRow[] | undefined {
    return this.#fresh(this.#model.tabs, workspaceId)
  }

  listPanes(workspaceId?: string): readonly HerdrRow[] | undefined {
    return this.#fresh(this.#model.panes, workspaceId)
  }

  listAgents(): readonly HerdrRow[] | undefined {
    return this.#fresh(this.#model.agents)
  }

  paneRecord(paneId: string): HerdrRow | undefined {
    return this.isFresh() ? this.#model.panes.get(paneId) : undefined
  }

  /** What is known best of a pane, also while the connection is away. */
  lookupPane(paneId: string): HerdrRow | undefined {
    return this.#hasSnapshot && !this.#isStopped ? this.#model.lookupPane(paneId) : undefined
  }

  /** The last that was heard of, also while the connection is away. */
  focused(): MirrorFocus {
    return this.#model.focus
  }

  #fresh(rows: ReadonlyMap<string, HerdrRow>, workspaceId?: string): readonly HerdrRow[] | undefined {
    if (!this.isFresh()) return undefined
    const all = Array.from(rows.values())
    return workspaceId ? all.filter((row) => row.workspace_id === workspaceId) : all
  }

  async #connect(): Promise<void> {
    if (this.#isConnecting) return
    this.#isConnecting = true
    while (!this.#isStopped && !(await this.#bootstrap())) await this.#backOff()
    this.#isConnecting = false
  }

  #backOff(): Promise<void> {
    const { backoffMs } = this.#options
    return sleep(backoffMs[Math.min(this.#waits++, backoffMs.length - 1)], undefined, { ref: false })
  }

  /**
   * A snapshot tells which panes to subscribe to. What happened until the subscription stood, nobody tells: a second
   * snapshot does, and what was heard while it was on its way counts after it.
   */
  async #bootstrap(): Promise<boolean> {
    clearTimeout(this.#rebuildTimer)
    this.#rebuildBy = undefined
    const stream = { state: 'catching up' as 'catching up' | 'live' | 'ended', close: () => {} }
    const early: HerdrRow[] = []
    try {
      await this.#takeSnapshot()
      const subscribed = new Set(this.#model.panes.keys())
      if (this.#isStopped) return true
      stream.close = await this.#transport.openEvents(
        subscriptionsFor(subscribed),
        (raw) => (stream.state === 'live' ? this.#hear(raw) : early.push(raw)),
        () => {
          if (stream.state === 'live') void this.#reconnect()
          stream.state = 'ended'
        },
      )
      await this.#takeSnapshot()
      if (this.#isStopped) {
        stream.close()
        return true
      }
      if (stream.state === 'ended') throw new Error('events connection closed')
      stream.state = 'live'
      this.#closeEvents = stream.close
      this.#waits = 0
      this.lastSyncAt = Date.now()
      early.forEach((raw) => this.#hear(raw))
      if (subscribed.symmetricDifference(this.#model.panes).size > 0) this.#scheduleRebuild()
      this.#emitChange()
      return true
    } catch (error) {
      stream.close()
      if (this.#waits === 0 && !this.#isStopped && !isWithoutServer(error)) {
        console.error(`[herdr-mirror] ${this.#hostId} bootstrap failed:`, inPlainWords(error))
      }
      return false
    }
  }

  async #takeSnapshot(): Promise<void> {
    const snapshot = await this.#transport.request('session.snapshot', {})
    if (this.#isStopped) return
    this.#model.load(snapshot)
    this.#hasSnapshot = true
  }

  /** Whatever is not understood may have changed anything: everything is read again. */
  #hear(raw: HerdrRow): void {
    if (this.#isStopped) return
    const event = normalizeHerdrEvent(raw)
    if (!event || !KNOWN_KINDS.has(event.kind)) return this.#scheduleRebuild()
    if (event.kind === 'pane.scroll_changed' || event.kind.startsWith('worktree.')) return
    this.#model.apply(event)
    if (PANE_SET_KINDS.has(event.kind)) this.#scheduleRebuild()
    this.#emitChange()
  }

  /** A moment after the last change of many, but panes that come and go without end do not put it off for ever. */
  #scheduleRebuild(): void {
    const { resubscribeDebounceMs } = this.#options
    const now = performance.now()
    this.#rebuildBy ??= now + MOST_PUT_OFF * resubscribeDebounceMs
    clearTimeout(this.#rebuildTimer)
    this.#rebuildTimer = setTimeout(
      () => {
        this.#endEvents()
        this.#emitChange()
        void this.#connect()
      },
      Math.max(0, Math.min(resubscribeDebounceMs, this.#rebuildBy - now)),
    ).unref()
  }

  async #reconnect(): Promise<void> {
    clearTimeout(this.#rebuildTimer)
    this.#closeEvents = undefined
    this.#emitChange()
    await this.#backOff()
    await this.#connect()
  }

  #endEvents(): void {
    this.#closeEvents?.()
    this.#closeEvents = undefined
  }

  #emitChange(): void {
    this.#changeTimer ??= setTimeout(() => {
      this.#changeTimer = undefined
      this.#changes.tell()
    }, this.#options.changeCoalesceMs).unref()
  }
}

/** Most machines never run one, and nobody has to hear of that. */
function isWithoutServer(error: unknown): boolean {
  return ['ENOENT', 'ECONNREFUSED'].includes((error as NodeJS.ErrnoException).code ?? '')
}
