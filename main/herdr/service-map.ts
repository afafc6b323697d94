/*
 * Keeps one record per pane that says whether a development server runs there and at which
 * address. Observations and requests write a record and may put the pane into a queue sorted by
 * priority. A timer for the machine takes a small batch from it, and a probe reads the processes,
 * lists their ports and writes the record again. Records pass through one store, which tells the
 * listeners of changes. A live pane is queued again later. Once shutdown has begun nothing more is
 * queued, and running probes are waited for up to a limit.
 */
import type {
  HerdrForegroundProcess,
  HerdrServiceProjection,
  HerdrSession,
} from '../../shared/ipc/records/herdr.ts'
import { Subscribers } from '../base/subscribers.ts'
import {
  composeServiceUrl,
  interestLevel,
  parseLsofListen,
  type Ports,
  portsFromCmdlineHints,
  processIdentityKey,
} from './development-servers.ts'
import { drainOnce } from './drain-once.ts'
import { NOT_INSTALLED } from './envelopes.ts'
import { Operations } from './operations.ts'
import { herdrComponentReceipt, validateHerdrShutdownTimeout } from './receipts.ts'
import type { HerdrCliResult, HerdrComponent } from './types.ts'

const BATCH_PER_TICK = 2
const TICK_INTERVAL_MS = 10_000
/**
 * Longer than the 3 minutes until a refresh plus the 10 seconds until its tick, so a server that
 * is probed on time does not turn stale in between.
 */
const STALE_AFTER_MS = 5 * 60_000
const AMBIENT_TTL_MS = 3 * 60_000
const LISTING_TIMEOUT_MS = 8000
const SHUTDOWN_DRAIN_TIMEOUT_MS = 2000

type Priority = NonNullable<HerdrServiceProjection['priority']>
/**
 * The lower number is probed first.
 */
const RANK: Record<Priority, number> = { intent: 0, change: 1, ambient: 2 }

interface Pane {
  readonly hostId: string
  readonly session?: HerdrSession
  readonly paneId: string
}

interface Probe extends Pane {
  readonly key: string
  readonly priority: Priority
  readonly enqueuedAt: number
}

/** An address under which others reach the same server. */
interface PublicAddress {
  readonly url: string
  readonly label: string
}

/**
 * What a record is made from. isPending and published shape health and address in #project and do
 * not enter the record themselves.
 */
type Facts = Pick<HerdrServiceProjection, 'processes' | 'ports' | 'checkedAt' | 'error' | 'priority'> & {
  readonly isPending?: boolean
  readonly published?: PublicAddress
}

/** The probes of one machine run one after another, and seldom unless the operator asks. */
interface Host {
  timer?: NodeJS.Timeout
  isProbing: boolean
  /**
   * Remembers a request that came while a batch was running. Its own timer finds isProbing set and
   * does nothing, so the end of the batch has to see to it.
   */
  isUrgent: boolean
}

interface Options {
  /** Runs a command on the machine itself. */
  readonly shell: (hostId: string, argv: readonly string[], timeoutMs: number) => Promise<HerdrCliResult>
  readonly fetchProcesses: (
    hostId: string,
    session: HerdrSession | undefined,
    paneId: string,
  ) => Promise<readonly HerdrForegroundProcess[]>
  readonly resolveHostBase: (hostId: string) => string | undefined
  readonly resolvePreferredServeUrl: (hostId: string, ports: readonly number[]) => PublicAddress | undefined
  readonly shutdownDrainTimeoutMs?: number
}

/** Which panes run a development server, and where it can be opened. */
export class HerdrServiceMap implements HerdrComponent {
  readonly changes = new Subscribers<HerdrServiceProjection>('[herdr] service listener failed')
  readonly #options: Options
  readonly #drainTimeoutMs: number
  /**
   * A Map keeps the place of a key that is set again, and the order of listForHost rests on that.
   */
  readonly #records = new Map<string, HerdrServiceProjection>()
  readonly #hosts = new Map<string, Host>()
  readonly #refreshTimers = new Map<string, NodeJS.Timeout>()
  readonly #drains = new Operations()
  #queue: readonly Probe[] = []
  #isStopped = false

  constructor(options: Options) {
    this.#options = options
    this.#drainTimeoutMs = validateHerdrShutdownTimeout(
      options.shutdownDrainTimeoutMs,
      SHUTDOWN_DRAIN_TIMEOUT_MS,
    )
  }

  get(hostId: string, session: HerdrSession | undefined, paneId: string): HerdrServiceProjection | undefined {
    return this.#records.get(keyOf({ hostId, session, paneId }))
  }

  /** All panes of a machine that are known, in the order in which they were seen first. */
  listForHost(hostId: string): readonly HerdrServiceProjection[] {
    return [...this.#records.values()].filter((record) => record.hostId === hostId)
  }

  /** Takes what somebody else has just seen in the pane. Nothing is looked up at once. */
  observeProcesses(pane: Pane, processes?: readonly HerdrForegroundProcess[]): void {
    if (this.#isStopped || !pane.paneId || !processes) return
    const known = this.#records.get(keyOf(pane))
    const interest = interestLevel(processes)
    if (interest === 'none') {
      // Ports, address and error are dropped here, while the time of the last check is kept.
      this.#write(pane, { processes, checkedAt: known?.checkedAt })
      return
    }
    // Writing the processes alone would derive the health from no ports and lose the address of a
    // running server, so the last answer stays until the next probe.
    if (known) this.#store({ ...known, processes, interesting: true })
    else this.#write(pane, { processes })
    const hasChanged =
      known?.processes && processIdentityKey(known.processes) !== processIdentityKey(processes)
    // A pane that was checked with a result is not queued again by further observations. A weak
    // one is queued after a change, not when it is first seen.
    const isUnknown = known?.checkedAt === undefined || known.health === 'unknown'
    if (hasChanged) this.#enqueue(pane, 'change')
    else if (interest === 'strong' && isUnknown) this.#enqueue(pane, 'ambient')
  }

  /** The operator wants to know. A server that is up is shown as such until the answer is there. */
  requestProbe(pane: Pane): HerdrServiceProjection {
    const known = this.#records.get(keyOf(pane))
    if (this.#isStopped) {
      // The refusal is handed back without being stored, so listeners hear nothing of it.
      return known ?? this.#project(pane, { error: 'Herdr service map is shutting down' })
    }
    const record = this.#write(pane, {
      ...lastAnswer(known),
      processes: known?.processes,
      isPending: !isUp(known?.health),
      priority: 'intent',
    })
    this.#enqueue(pane, 'intent')
    return record
  }

  /** Looks at the next panes of a machine without waiting for their time. */
  drainHostNow(hostId: string): Promise<void> {
    // Runs started by a timer come through here too, so the shutdown can wait for them.
    return this.#drains.track(this.#probeHost(hostId, this.#hostOf(hostId)))
  }

  beginShutdown(): void {
    // A running probe is not broken off. It ends by itself, and this flag keeps its batch from
    // going on to the next pane and from setting a new timer.
    this.#isStopped = true
    this.#queue = []
    for (const { timer } of this.#hosts.values()) clearTimeout(timer)
    for (const timer of this.#refreshTimers.values()) clearTimeout(timer)
  }

  readonly drainOnQuit = drainOnce(async () => {
    this.beginShutdown()
    const retained = await this.#drains.settle(this.#drainTimeoutMs)
    if (retained === 0) return herdrComponentReceipt(0, [])
    const message = `${retained} service-map probe drain(s) did not settle before shutdown timeout`
    return herdrComponentReceipt(retained, [{ code: 'service-map-probe-retained', message }])
  })

  #enqueue({ hostId, session, paneId }: Pane, priority: Priority): void {
    const key = keyOf({ hostId, session, paneId })
    const queued = this.#queue.find((probe) => probe.key === key)
    // A pane stands in the queue once, with its stronger priority and its first time. Queued as
    // ambient at second 0 and asked for at second 9, it becomes intent with the time of second 0,
    // and a change seen afterwards does not push it back.
    const probe: Probe = {
      key,
      hostId,
      session,
      paneId,
      priority: queued && RANK[queued.priority] < RANK[priority] ? queued.priority : priority,
      enqueuedAt: queued?.enqueuedAt ?? Date.now(),
    }
    this.#queue = [...this.#queue.filter((other) => other !== queued), probe].toSorted(
      (a, b) => RANK[a.priority] - RANK[b.priority] || a.enqueuedAt - b.enqueuedAt,
    )
    if (priority === 'intent') this.#hostOf(hostId).isUrgent = true
    this.#schedule(hostId, priority === 'intent' ? 0 : TICK_INTERVAL_MS)
  }

  #hostOf(hostId: string): Host {
    const host = this.#hosts.get(hostId) ?? { isProbing: false, isUrgent: false }
    // The object must be stored, as later calls have to find the same timer and flags.
    this.#hosts.set(hostId, host)
    return host
  }

  /** A later time never takes the place of an earlier one. */
  #schedule(hostId: string, delayMs: number): void {
    const host = this.#hostOf(hostId)
    // A delay of 0 replaces a waiting timer. A tick that is already set stays, or frequent
    // observations would put it off again and again.
    if (this.#isStopped || (host.timer && delayMs > 0)) return
    clearTimeout(host.timer)
    // unref lets the process end while the timer still waits.
    host.timer = setTimeout(() => {
      host.timer = undefined
      void this.drainHostNow(hostId)
    }, delayMs).unref()
  }

  async #probeHost(hostId: string, host: Host): Promise<void> {
    if (this.#isStopped || host.isProbing) return
    host.isProbing = true
    // The queue is sorted already, so these are the most pressing two. They leave it before the
    // first wait, so a pane queued anew meanwhile gets an entry of its own that is not removed
    // with them.
    const due = this.#queue.filter((probe) => probe.hostId === hostId).slice(0, BATCH_PER_TICK)
    this.#queue = this.#queue.filter((probe) => !due.includes(probe))
    for (const probe of due) {
      if (!this.#isStopped) await this.#probe(probe)
    }
    host.isProbing = false
    if (this.#queue.some((probe) => probe.hostId === hostId)) {
      // The flag is read here before it is cleared below. With five panes waiting and one request,
      // two are probed, two more follow at once, and the last comes after 10 seconds.
      this.#schedule(hostId, host.isUrgent ? 0 : TICK_INTERVAL_MS)
    }
    host.isUrgent = false
  }

  async #probe(probe: Probe): Promise<void> {
    const { hostId, session, paneId, key, priority } = probe
    const { fetchProcesses, resolvePreferredServeUrl } = this.#options
    // A server that was started anew is another process.
    const found = await fetchProcesses(hostId, session, paneId)
    // An empty answer falls back on the processes known before, so their pids are still looked for
    // and the pane can turn dead instead of skipped.
    const processes = found.length > 0 ? found : (this.#records.get(key)?.processes ?? [])
    if (interestLevel(processes) === 'none') {
      this.#write(probe, { processes, checkedAt: Date.now() })
      return
    }
    // What ran in a pane that is gone names no port any more.
    const hints = portsFromCmdlineHints(found)
    const listed = await this.#listenPorts(hostId, processes)
    if ('error' in listed) {
      // Read after the waits, since an observation may have changed the record meanwhile. The old
      // checkedAt stays, so the health is reckoned from the last listing that worked.
      const last = lastAnswer(this.#records.get(key))
      this.#write(probe, { ...last, ports: last.ports ?? hints, processes, error: listed.error, priority })
      return
    }
    // A listing without ports, also for want of a pid, leaves the word to the command line: with
    // --port 3005 the pane is live at 3005.
    const ports = listed.ports.length > 0 ? listed.ports : hints
    const published = resolvePreferredServeUrl(
      hostId,
      ports.map(({ port }) => port),
    )
    const { health } = this.#write(probe, { processes, ports, published, checkedAt: Date.now(), priority })
    // A refresh is queued as ambient. So a pane found dead after a request gets one more look, and
    // if it is still dead no further one is planned.
    if (health === 'live') this.#refreshLater(probe, AMBIENT_TTL_MS)
    // The operator may have started it just now, and it has no port yet.
    else if (priority === 'intent') this.#refreshLater(probe, TICK_INTERVAL_MS)
  }

  async #listenPorts(
    hostId: string,
    processes: readonly HerdrForegroundProcess[],
  ): Promise<{ readonly ports: Ports } | { readonly error: string }> {
    const pids = processes.flatMap(({ pid }) => (pid && pid > 0 ? [pid] : []))
    if (pids.length === 0) return { ports: [] }
    // With -a both conditions must hold; without it lsof would list the listeners of other
    // processes as well. -nP leaves addresses and ports as numbers.
    const argv = ['lsof', '-nP', '-iTCP', '-sTCP:LISTEN', '-a', '-p', pids.join(',')]
    const { ok, stdout, error } = await this.#options.shell(hostId, argv, LISTING_TIMEOUT_MS)
    // A failure without a message counts as a listing without ports, not as an error.
    if (!ok && error) return { error: NOT_INSTALLED.test(error) ? 'lsof is not installed' : error }
    return { ports: ok ? parseLsofListen(stdout, pids) : [] }
  }

  #refreshLater(pane: Probe, delayMs: number): void {
    clearTimeout(this.#refreshTimers.get(pane.key))
    if (this.#isStopped) return
    const refresh = () => {
      // Asked when the timer fires, because the pane may have gone back to a shell by then.
      if (this.#records.get(pane.key)?.interesting) this.#enqueue(pane, 'ambient')
    }
    this.#refreshTimers.set(pane.key, setTimeout(refresh, delayMs).unref())
  }

  #write(pane: Pane, facts: Facts): HerdrServiceProjection {
    return this.#store(this.#project(pane, facts))
  }

  #project(
    { hostId, session, paneId }: Pane,
    { isPending, published, ...facts }: Facts,
  ): HerdrServiceProjection {
    const { processes, ports = [], checkedAt } = facts
    const interesting = interestLevel(processes) !== 'none'
    const hostBase = this.#options.resolveHostBase(hostId)
    // The order matters: a pane without interest is skipped even while a request is pending, and
    // pending hides what older ports would say.
    const health = !interesting ? 'skipped' : isPending ? 'pending' : healthOf(ports, checkedAt)
    const record = { hostId, session, paneId, health, interesting, hostBase, ...facts } as const
    // An unknown pane can have ports from its command line after a failed listing, but it gets no
    // address.
    if (!isUp(health)) return record
    if (!published) return { ...record, url: composeServiceUrl(hostBase, ports) }
    return { ...record, url: published.url, serveJoined: true, serveLabel: published.label }
  }

  /** Tells only of what looks different from before. */
  #store(record: HerdrServiceProjection): HerdrServiceProjection {
    const key = keyOf(record)
    const known = this.#records.get(key)
    // The caller gets the stored record back, so a difference in priority alone is dropped. A
    // later checkedAt does count, so a probe that merely confirms a server is told too.
    if (known && paintOf(known) === paintOf(record)) return known
    // Stored before it is told, so a listener that calls get finds the new record.
    this.#records.set(key, record)
    this.changes.tell(record)
    return record
  }
}

/**
 * A missing session and an empty one give the same key. The zero character keeps 'ab' and 'c'
 * apart from 'a' and 'bc'.
 */
const keyOf = ({ hostId, session, paneId }: Pane) => [hostId, session ?? '', paneId].join('\0')

const isUp = (health?: HerdrServiceProjection['health']) => health === 'live' || health === 'stale'

function healthOf(ports: Ports, checkedAt?: number): HerdrServiceProjection['health'] {
  if (checkedAt === undefined) return 'unknown'
  if (ports.length === 0) return 'dead'
  // At exactly 5 minutes the answer still counts as live. The health is reckoned when a record is
  // written, not when it is read.
  return Date.now() - checkedAt > STALE_AFTER_MS ? 'stale' : 'live'
}

/**
 * Turns a record back into the facts it was made from, so #project gives the same address again.
 * The error is left out, and a new attempt starts without it.
 */
function lastAnswer(known?: HerdrServiceProjection): Pick<Facts, 'ports' | 'checkedAt' | 'published'> {
  if (!known) return {}
  const { ports, checkedAt, serveJoined, url, serveLabel } = known
  // #project sets url and serveLabel together with serveJoined, and the two assertions rest on
  // that.
  return { ports, checkedAt, published: serveJoined && { url: url!, label: serveLabel! } }
}

/** The same text for records that look the same. */
function paintOf(record: HerdrServiceProjection): string {
  const { health, url, hostBase, serveLabel, error, interesting, checkedAt, processes, ports } = record
  const numbers = ports?.map(({ port }) => port)
  const identity = processIdentityKey(processes)
  return JSON.stringify([health, url, hostBase, serveLabel, error, interesting, checkedAt, identity, numbers])
}
