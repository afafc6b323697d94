/*
 * Owns the mirrors of the hosts with herdr and makes them anew whenever the hosts change. Before
 * startAll a mirror can be made by mirrorFor but stays unstarted; after it, host changes run
 * through #reconcile, and once beginShutdown was called no mirror is handed out. Each transport is
 * wrapped so that its calls are tracked as operations, which drainOnQuit waits for. Changes within
 * a mirror and changes of the set itself reach the same listeners, told by host id.
 */
import type { HerdrMirrorState } from '../../shared/ipc/records/herdr.ts'
import type { RemoteHost } from '../../shared/ipc/records/hosts.ts'
import { Subscribers } from '../base/subscribers.ts'
import { subscribeHostsSnapshot } from '../hosts/index.ts'
import { drainOnce } from './drain-once.ts'
import { hasHerdr, isKnownHerdrHost, listHerdrHosts } from './known-hosts.ts'
import { HerdrMirror } from './mirror.ts'
import { Operations } from './operations.ts'
import { herdrComponentReceipt, validateHerdrShutdownTimeout } from './receipts.ts'
import { quietly } from './rows.ts'
import type { HerdrComponent, HerdrRevocation, MirrorTransport } from './types.ts'

interface RegistryOptions {
  readonly shutdownDrainTimeoutMs?: number
}

/** One mirror for each host that has herdr. */
export class HerdrMirrorRegistry implements HerdrComponent {
  readonly #makeTransport: (hostId: string) => MirrorTransport
  readonly #revocation: HerdrRevocation
  readonly #drainTimeoutMs: number
  readonly #mirrors = new Map<string, HerdrMirror>()
  readonly #changes = new Subscribers<string>('[herdr-mirror] change listener failed:')
  readonly #operations = new Operations()
  #state: 'idle' | 'started' | 'ending' = 'idle'
  #unsubscribeHosts = () => {}

  constructor(
    makeTransport: (hostId: string) => MirrorTransport,
    revocation: HerdrRevocation,
    { shutdownDrainTimeoutMs }: RegistryOptions = {},
  ) {
    this.#makeTransport = makeTransport
    this.#revocation = revocation
    this.#drainTimeoutMs = validateHerdrShutdownTimeout(shutdownDrainTimeoutMs, 2000)
  }

  startAll(): void {
    // Also refuses a start after the shutdown began, since the state never returns to idle.
    if (this.#state !== 'idle') return
    this.#state = 'started'
    this.#unsubscribeHosts = subscribeHostsSnapshot((hosts, previous) => this.#reconcile(hosts, previous))
    // Mirrors may have been made before the start.
    for (const mirror of this.#mirrors.values()) mirror.start()
    this.#mirrorAll()
  }

  /** Nothing for a host without herdr, and nothing any more once the application ends. */
  mirrorFor(hostId: string): HerdrMirror | undefined {
    if (this.#state === 'ending' || !isKnownHerdrHost(hostId)) return undefined
    const existing = this.#mirrors.get(hostId)
    if (existing) return existing
    const mirror = new HerdrMirror(hostId, this.#tracked(this.#makeTransport(hostId)))
    mirror.onChange(() => this.#changes.tell(hostId))
    this.#mirrors.set(hostId, mirror)
    // A mirror made while idle is started later by startAll.
    if (this.#state === 'started') mirror.start()
    return mirror
  }

  onChange(listener: (hostId: string) => void): () => void {
    return this.#changes.add(listener)
  }

  states(): readonly HerdrMirrorState[] {
    return listHerdrHosts().map(({ id: hostId }) => {
      const mirror = this.#mirrors.get(hostId)
      const lastSyncAt = mirror?.lastSyncAt
      // A host without a mirror is listed too, as not fresh, and lastSyncAt is left out until
      // there is one.
      return { hostId, fresh: mirror?.isFresh() ?? false, ...(lastSyncAt !== undefined && { lastSyncAt }) }
    })
  }

  readonly beginShutdown = () => {
    // Comes first, so that mirrorFor makes no new mirror while the rest is taken down.
    this.#state = 'ending'
    this.#unsubscribeHosts()
    this.#stopMirrors()
  }

  readonly drainOnQuit = drainOnce(async () => {
    this.beginShutdown()
    const retained = await this.#operations.settle(this.#drainTimeoutMs)
    const message = `${retained} mirror transport operation(s) did not settle before shutdown timeout`
    return herdrComponentReceipt(
      retained,
      retained > 0 ? [{ code: 'mirror-transport-retained', message }] : [],
    )
  })

  /** What ran on a host that is gone or has moved is taken back before anything new is started. */
  #reconcile(hosts: readonly RemoteHost[], previous: readonly RemoteHost[]): void {
    const { detachByHost, releaseByHost } = this.#revocation
    const revoked = revokedHosts(hosts, previous)
    // Two loops, so that every revoked host is detached before the first one is released.
    for (const { id } of revoked) quietly(() => detachByHost(id))
    for (const { id } of revoked) quietly(() => releaseByHost(id))
    const mirrored = Array.from(this.#mirrors.keys())
    // Unchanged hosts lose their mirrors too. The map must be empty after this, or mirrorFor would
    // hand back the old mirror with its old transport.
    this.#stopMirrors()
    this.#mirrorAll()
    // #mirrorAll has told of the hosts that have herdr now; these are the ones that had a mirror
    // and got no new one.
    for (const id of mirrored) if (!this.#mirrors.has(id)) this.#changes.tell(id)
  }

  #mirrorAll(): void {
    for (const { id } of listHerdrHosts()) {
      this.mirrorFor(id)
      this.#changes.tell(id)
    }
  }

  #stopMirrors(): void {
    for (const mirror of this.#mirrors.values()) mirror.stop()
    this.#mirrors.clear()
  }

  #tracked({ request, openEvents, dispose }: MirrorTransport): MirrorTransport {
    return {
      request: (...call) => this.#operations.track(request(...call)),
      // Tracked until the subscription is accepted or refused, not for as long as the stream runs.
      openEvents: (...call) => this.#operations.track(openEvents(...call)),
      dispose,
    }
  }
}

/** Those that have lost herdr, and those that are now reached elsewhere. */
function revokedHosts(hosts: readonly RemoteHost[], previous: readonly RemoteHost[]): readonly RemoteHost[] {
  return previous.filter((old) => {
    const current = hosts.find(({ id }) => id === old.id)
    // A host that had herdr is kept only with herdr and the same endpoint: going from old to new
    // revokes it, a new label does not.
    return hasHerdr(old) && !(current && hasHerdr(current) && current.sshEndpoint === old.sshEndpoint)
  })
}
