/*
 * Keeps, for each host, the serve entries that were read last, and answers from them without
 * waiting. `refresh` runs the status command, parses its output and stores a new catalog, whether
 * or not the command succeeded. Callers that ask for the same host at the same time share one
 * load. Loads are also tracked as operations, so that the drain on quitting can wait for them and
 * report how many are left.
 */
import type { HerdrServeCatalog, HerdrServeEntry } from '../../shared/ipc/records/herdr.ts'
import { drainOnce } from './drain-once.ts'
import { Operations } from './operations.ts'
import { herdrComponentReceipt, herdrShutdownMessage, validateHerdrShutdownTimeout } from './receipts.ts'
import {
  listNamedServices,
  parseTailscaleServeStatus,
  preferredPublicUrlForLocalPorts,
} from './serve-status.ts'
import type { HerdrCliResult, HerdrComponent } from './types.ts'

const TTL_MS = 3 * 60_000
const SHUTDOWN_DRAIN_TIMEOUT_MS = 2000

/**
 * The services are left out because `refresh` derives them from the stored entries.
 */
type Catalog = Omit<HerdrServeCatalog, 'services'> & { readonly fetchedAt: number }

interface Options {
  readonly runServeStatus: (hostId: string) => Promise<HerdrCliResult>
  readonly resolveHostBase: (hostId: string) => string | undefined
  readonly shutdownDrainTimeoutMs?: number
}

/** What each machine shows of itself to the operator's private network. */
export class HostServeCatalog implements HerdrComponent {
  readonly #options: Options
  readonly #drainTimeoutMs: number
  readonly #known = new Map<string, Catalog>()
  readonly #loads = new Map<string, Promise<Catalog>>()
  readonly #operations = new Operations()
  #isShutDown = false

  constructor(options: Options) {
    this.#options = options
    this.#drainTimeoutMs = validateHerdrShutdownTimeout(
      options.shutdownDrainTimeoutMs,
      SHUTDOWN_DRAIN_TIMEOUT_MS,
    )
  }

  /** What was told last, without asking the machine. */
  peekOrEmpty(hostId: string): Pick<Catalog, 'hostId' | 'entries'> & Partial<Catalog> {
    return this.#known.get(hostId) ?? { hostId, entries: [] }
  }

  /** Its named services, as they were told last. */
  listServices(hostId: string): readonly HerdrServeEntry[] {
    return listNamedServices(this.peekOrEmpty(hostId).entries)
  }

  /** Answers at once from what is known, and has it looked up anew when that is old. */
  preferredUrl(
    hostId: string,
    localPorts: readonly number[],
  ): { readonly url: string; readonly entry: HerdrServeEntry } | undefined {
    // A host that was never asked counts as infinitely old, so its first question starts a lookup.
    const { entries, fetchedAt = -Infinity } = this.peekOrEmpty(hostId)
    // The result is not awaited: the caller gets the old answer and a later call sees the new one.
    // A failed load renews `fetchedAt` too, so after a failure this waits the full three minutes
    // before it asks again.
    if (!this.#isShutDown && Date.now() - fetchedAt > TTL_MS) void this.refresh(hostId)
    return preferredPublicUrlForLocalPorts(entries, localPorts)
  }

  async refresh(hostId: string): Promise<HerdrServeCatalog> {
    const catalog = await this.#load(hostId)
    return { ...catalog, services: this.listServices(hostId) }
  }

  beginShutdown(): void {
    this.#isShutDown = true
  }

  readonly drainOnQuit = drainOnce(async () => {
    // New loads are stopped first, otherwise the number of operations could grow while they are
    // being waited for.
    this.beginShutdown()
    const retained = await this.#operations.settle(this.#drainTimeoutMs)
    if (retained === 0) return herdrComponentReceipt(0, [])
    const message = `${retained} Serve catalog refresh operation(s) did not settle before shutdown timeout`
    return herdrComponentReceipt(retained, [{ code: 'serve-refresh-retained', message }])
  })

  #load(hostId: string): Promise<Catalog> {
    if (this.#isShutDown) {
      const error = 'Herdr Serve catalog is shutting down'
      // What is known is returned as it is; the error appears only for a host with no catalog.
      // Nothing is stored, so this does not count as a lookup.
      return Promise.resolve(this.#known.get(hostId) ?? { hostId, entries: [], fetchedAt: Date.now(), error })
    }
    const running = this.#loads.get(hostId)
    if (running) return running
    // The entry is removed after success and failure alike, or later calls would get the finished
    // load for good. The removal runs in a later microtask, so it cannot come before the `set`
    // below.
    const load = this.#operations.track(this.#loadNow(hostId)).finally(() => this.#loads.delete(hostId))
    this.#loads.set(hostId, load)
    return load
  }

  /** After a failure the last entries stay. */
  async #loadNow(hostId: string): Promise<Catalog> {
    const { runServeStatus, resolveHostBase } = this.#options
    let { entries } = this.peekOrEmpty(hostId)
    let failure: string | undefined
    try {
      const { ok, stdout, error } = await runServeStatus(hostId)
      // Output that is empty counts as a failure even when the command reports success. If parsing
      // throws, `entries` has not been assigned yet and still holds the old list.
      if (ok && stdout) entries = parseTailscaleServeStatus(JSON.parse(stdout), resolveHostBase(hostId))
      else failure = error ?? 'serve status empty'
    } catch (error) {
      failure = herdrShutdownMessage(error)
    }
    // Built anew each time, so an error from an earlier load is gone after one that succeeds.
    const catalog = {
      hostId,
      entries,
      fetchedAt: Date.now(),
      ...(failure !== undefined && { error: failure }),
    }
    this.#known.set(hostId, catalog)
    return catalog
  }
}
