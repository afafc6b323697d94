import { subscribeRouteChanges } from '../hosts/index.ts'
import { Subscribers } from '../base/subscribers.ts'
import type { StationFleetTarget } from '../station/index.ts'
import { StationFleetPeerUnavailable } from './failures.ts'
import { FleetWorker } from './fleet-worker.ts'
import type { FleetWorkerOptions, News, StationFleetPeerStatus, StationFleetResult } from './fleet-worker.ts'

const SYNCHRONIZE_TIMEOUT_MS = 15_000
const SHUTDOWN_GRACE_MS = 2000

interface Options extends FleetWorkerOptions {
  readonly targets: () => Promise<readonly StationFleetTarget[]>
}

/** Keeps every enrolled Remote connected, once this installation is a Ruvoded Center. */
export class FleetSupervisor {
  readonly #options: Options
  readonly #workers = new Map<string, FleetWorker>()
  /** Hosts that somebody else speaks with now. */
  readonly #lent = new Set<string>()
  readonly #unsubscribe: () => void
  readonly #subscribers = new Subscribers<void>('[station-fleet] status listener failed:')
  #state: 'idle' | 'running' | 'stopped' = 'idle'
  #reconciling: Promise<void> = Promise.resolve()

  constructor(options: Options) {
    this.#options = { ...options, onStatus: () => this.#subscribers.tell() }
    this.#unsubscribe = subscribeRouteChanges((hostId) => this.reconnect(hostId))
  }

  get isRunning(): boolean {
    return this.#state === 'running'
  }

  async start(): Promise<void> {
    if (this.#state === 'stopped') return
    this.#state = 'running'
    await this.reconcile()
  }

  /** After targets came or went. */
  reconcile(): Promise<void> {
    const next = this.#reconciling.catch(() => {}).then(() => this.#reconcile())
    this.#reconciling = next
    return next
  }

  /** Leaves the Remote to the work: a station has one session at a time. */
  async lend<T>(hostId: string, work: () => Promise<T>): Promise<T> {
    this.#lent.add(hostId)
    try {
      await this.reconcile()
      return await work()
    } finally {
      this.#lent.delete(hostId)
      await this.reconcile()
    }
  }

  reconnect(hostId: string): void {
    this.#workers.get(hostId)?.reconnect()
  }

  wake(news: News, hostId?: string): void {
    const workers = hostId === undefined ? this.#workers.values() : [this.#workers.get(hostId)]
    for (const worker of workers) worker?.wake(news)
  }

  statuses(): readonly StationFleetPeerStatus[] {
    return Array.from(this.#workers.values(), ({ status }) => status)
  }

  /** "lent" while somebody else speaks with it, nothing when it is not enrolled. */
  statusOf(hostId: string): StationFleetPeerStatus | 'lent' | undefined {
    return this.#lent.has(hostId) ? 'lent' : this.#workers.get(hostId)?.status
  }

  /** Called when a Remote is in another state, or is enrolled no more. */
  subscribe(listener: () => void): () => void {
    return this.#subscribers.add(listener)
  }

  /** Brings a Remote up to date now, and answers how that went. */
  async synchronize(hostId: string): Promise<StationFleetResult> {
    const refuse = (reason: 'stopped' | 'not-enrolled', message: string): StationFleetResult => ({
      ok: false,
      error: new StationFleetPeerUnavailable({ hostId, reason, message }),
    })
    if (this.#state === 'stopped') return refuse('stopped', 'Station fleet supervisor is stopped')
    await this.start()
    const worker = this.#workers.get(hostId)
    if (!worker) return refuse('not-enrolled', 'Station host is not an enrolled fleet target')
    return worker.synchronized(SYNCHRONIZE_TIMEOUT_MS)
  }

  /** A connection that is still being dialled is left to whoever ends all processes. */
  async stop(): Promise<void> {
    this.#state = 'stopped'
    this.#unsubscribe()
    const workers = [...this.#workers.values()]
    const stopped = workers.map((worker) => worker.stop('Station fleet supervisor stopped'))
    const grace = new Promise<void>((done) => setTimeout(done, SHUTDOWN_GRACE_MS).unref())
    await Promise.race([Promise.allSettled(stopped), grace])
  }

  async #reconcile(): Promise<void> {
    if (this.#state !== 'running') return
    const targets = new Map((await this.#options.targets()).map((target) => [target.hostId, target]))
    for (const [hostId, worker] of this.#workers) {
      const isSame = targets.get(hostId)?.stationInstallationId === worker.target.stationInstallationId
      if (isSame && !this.#lent.has(hostId)) continue
      this.#workers.delete(hostId)
      void worker.stop('Station fleet target is no longer supervised')
    }
    for (const [hostId, { stationInstallationId }] of targets) {
      if (this.#state !== 'running' || this.#workers.has(hostId) || this.#lent.has(hostId)) continue
      this.#workers.set(hostId, new FleetWorker({ hostId, stationInstallationId }, this.#options))
    }
    this.#subscribers.tell()
  }
}
