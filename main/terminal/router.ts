import type {
  SessionSummary,
  TerminalAttachInput,
  TerminalAttachResult,
  TerminalLease,
} from '../../shared/ipc/records/terminal.ts'
import { findHostById, hostsWithCapability } from '../hosts/index.ts'
import { spawnEnvSettled } from '../process/index.ts'
import { RemoteTerminals } from './remote-terminals.ts'
import type { ConnectTerminals } from './remote-terminals.ts'
import type {
  BootstrapAbsenceAuthority,
  RouteMaintenance,
  RouteMaintenanceLease,
} from './route-maintenance.ts'
import type {
  AgentSeatOpenInput,
  CanvasPlace,
  HostShutdownReceipt,
  LocalSessionHost,
  SessionOpenInput,
} from './session-host.ts'
import type { TerminalEventListener } from './subscriptions.ts'

/** Takes every operation on a terminal to the station where the terminal runs. */
export class TerminalRouter {
  readonly #local: LocalSessionHost
  readonly #remote = new RemoteTerminals()
  #stopping = false

  constructor(local: LocalSessionHost) {
    this.#local = local
  }

  /** Before this the terminals of other machines are out of reach. */
  reachOthers(connect: ConnectTerminals): void {
    this.#remote.connect = connect
  }

  async create(input: SessionOpenInput): Promise<SessionSummary> {
    const host = this.#admit(input.hostId)
    if (host !== undefined) return this.#remote.create(host, input)
    await spawnEnvSettled()
    this.#admit()
    return this.#local.create({ ...input, hostId: 'local' })
  }

  async createAgentSeat(input: AgentSeatOpenInput): Promise<SessionSummary> {
    const host = this.#admit(input.hostId)
    if (host !== undefined) return this.#remote.agentSeat(host, input)
    await spawnEnvSettled()
    this.#admit()
    return this.#local.createAgentSeat({ ...input, hostId: 'local' })
  }

  async bindCanvas(bindingId: string, place: CanvasPlace | null, hostId?: string): Promise<void> {
    const host = this.#admit(hostId)
    if (host === undefined) this.#local.bindCanvas(bindingId, place)
    else await this.#remote.bindCanvas(host, bindingId, place)
  }

  /** A machine that does not answer has none. */
  async list(hostId?: string): Promise<readonly SessionSummary[]> {
    const host = remoteId(hostId)
    return host === undefined ? this.#local.list() : this.#remote.list(host).catch(() => [])
  }

  async listAll(): Promise<readonly SessionSummary[]> {
    const others = new Set(
      [...hostsWithCapability('terminal'), ...hostsWithCapability('herdr')].flatMap(
        ({ id }) => remoteId(id) ?? [],
      ),
    )
    const lists = await Promise.all([undefined, ...others].map((host) => this.list(host)))
    return lists.flat()
  }

  /** Fails when its machine does not answer: the session may well run there. */
  async get(bindingId: string, hostId?: string): Promise<SessionSummary | undefined> {
    const host = remoteId(hostId)
    return host === undefined ? this.#local.get(bindingId) : this.#remote.get(host, bindingId)
  }

  /** All canvases that another machine shows, as text. Fails when it does not tell. */
  canvasesOf(hostId: string): Promise<string> {
    return this.#remote.canvases(hostId)
  }

  /** Each machine does so with the programs that run there. */
  forget(bindingId: string, card: CanvasPlace): boolean {
    return this.#local.forget(bindingId, card)
  }

  async kill(bindingId: string, hostId?: string): Promise<boolean> {
    if (this.#stopping) return false
    const host = remoteId(hostId)
    return host === undefined
      ? this.#local.kill(bindingId)
      : this.#remote.kill(host, bindingId).catch(() => false)
  }

  async attach({ hostId, ...input }: TerminalAttachInput): Promise<TerminalAttachResult> {
    try {
      const host = this.#admit(hostId)
      return host === undefined ? this.#local.attach(input) : await this.#remote.attach(host, input)
    } catch (error) {
      const isKnown = findHostById(remoteId(hostId) ?? '') !== undefined
      return { ok: false, message: (error as Error).message, ...(isKnown && { unreachable: true }) }
    }
  }

  async release(lease: TerminalLease, hostId?: string): Promise<void> {
    const host = remoteId(hostId)
    if (host === undefined) this.#local.release(lease)
    else
      await this.#remote
        .current(host)
        ?.release(lease.leaseId)
        .catch(() => {})
  }

  /** False when the text was not taken. Fails when a line broke that may have brought it: twice is worse than once. */
  async write(lease: TerminalLease, data: string, hostId?: string): Promise<boolean> {
    if (this.#stopping) return false
    const host = remoteId(hostId)
    return host === undefined ? this.#local.write(lease, data) : this.#remote.write(host, lease.leaseId, data)
  }

  async resize(lease: TerminalLease, cols: number, rows: number, hostId?: string): Promise<boolean> {
    if (this.#stopping) return false
    const host = remoteId(hostId)
    if (host === undefined) return this.#local.resize(lease, cols, rows)
    return (
      (await this.#remote
        .current(host)
        ?.resize(lease.leaseId, cols, rows)
        .catch(() => false)) ?? false
    )
  }

  /** Events of all stations; a lease tells its own by binding and epoch. */
  subscribe(listener: TerminalEventListener): () => void {
    const ends = [this.#local.subscribe(listener), this.#remote.events.add(listener)]
    return () => ends.forEach((end) => end())
  }

  runningCount(): number {
    return this.#local.runningCount()
  }

  /** Keeps this station away from the terminals of a machine, if none of them is open there. */
  async acquireRemoteHostMaintenance(hostId: string): Promise<RouteMaintenance> {
    return this.#remote.maintenance.acquire(hostId)
  }

  /** The same for a machine on which nothing is installed yet. */
  async acquireRemoteHostBootstrapMaintenance(
    hostId: string,
    authority: BootstrapAbsenceAuthority,
  ): Promise<RouteMaintenanceLease> {
    return this.#remote.maintenance.acquireBootstrap(hostId, authority)
  }

  /** The way to another machine has changed. */
  dropLine(hostId: string): void {
    this.#remote.drop(hostId)
  }

  beginShutdown(): void {
    this.closeRemotes().catch(() => {})
  }

  /** Lets go of all other machines, for good. What runs there runs on. */
  async closeRemotes(): Promise<void> {
    this.#stopping = true
    const failures = await this.#remote.closeAll()
    if (failures.length > 0) throw new Error(`terminal remote shutdown retained: ${failures.join(', ')}`)
  }

  /** For whoever ends what runs here, and knows no more than this router. */
  shutdownAllLocal(reason: string): Promise<HostShutdownReceipt> {
    return this.#local.shutdownAll(reason)
  }

  #admit(hostId?: string): string | undefined {
    if (this.#stopping) throw new Error('terminal router is stopping')
    return remoteId(hostId)
  }
}

/** Nothing for this machine. */
const remoteId = (hostId = ''): string | undefined => {
  const id = hostId.trim()
  return id === '' || id === 'local' ? undefined : id
}
