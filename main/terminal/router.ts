import type {
  SessionSummary,
  TerminalAttachInput,
  TerminalAttachResult,
  TerminalLease,
} from '../../shared/ipc/records/terminal.ts'
import { spawnEnvSettled } from '../process/spawn-environment.ts'
import type { AgentSeatOpenInput, CanvasPlace, LocalSessionHost, SessionOpenInput } from './session-host.ts'
import type { TerminalEventListener } from './subscriptions.ts'

/** Takes every operation on a terminal to the station where the terminal runs. */
export class TerminalRouter {
  readonly #local: LocalSessionHost
  #stopping = false

  constructor(local: LocalSessionHost) {
    this.#local = local
  }

  async create(input: SessionOpenInput): Promise<SessionSummary> {
    await spawnEnvSettled()
    return this.#openAt(input.hostId).create({ ...input, hostId: 'local' })
  }

  async createAgentSeat(input: AgentSeatOpenInput): Promise<SessionSummary> {
    await spawnEnvSettled()
    return this.#openAt(input.hostId).createAgentSeat({ ...input, hostId: 'local' })
  }

  async bindCanvas(bindingId: string, place: CanvasPlace | null, hostId?: string): Promise<void> {
    this.#openAt(hostId).bindCanvas(bindingId, place)
  }

  async list(hostId?: string): Promise<readonly SessionSummary[]> {
    return this.#at(hostId)?.list() ?? []
  }

  async listAll(): Promise<readonly SessionSummary[]> {
    return this.#local.list()
  }

  async get(bindingId: string, hostId?: string): Promise<SessionSummary | undefined> {
    return this.#at(hostId)?.get(bindingId)
  }

  async kill(bindingId: string, hostId?: string): Promise<boolean> {
    return (!this.#stopping && this.#at(hostId)?.kill(bindingId)) || false
  }

  async attach({ hostId, ...input }: TerminalAttachInput): Promise<TerminalAttachResult> {
    try {
      return this.#openAt(hostId).attach(input)
    } catch (error) {
      return { ok: false, message: (error as Error).message }
    }
  }

  async release(lease: TerminalLease, hostId?: string): Promise<void> {
    this.#at(hostId)?.release(lease)
  }

  async write(lease: TerminalLease, data: string, hostId?: string): Promise<boolean> {
    return (!this.#stopping && this.#at(hostId)?.write(lease, data)) || false
  }

  async resize(lease: TerminalLease, cols: number, rows: number, hostId?: string): Promise<boolean> {
    return (!this.#stopping && this.#at(hostId)?.resize(lease, cols, rows)) || false
  }

  /** Events of all stations; a lease tells its own by binding and epoch. */
  subscribe(listener: TerminalEventListener): () => void {
    return this.#local.subscribe(listener)
  }

  runningCount(): number {
    return this.#local.runningCount()
  }

  beginShutdown(): void {
    this.#stopping = true
  }

  #openAt(hostId?: string): LocalSessionHost {
    if (this.#stopping) throw new Error('terminal router is stopping')
    const host = this.#at(hostId)
    if (!host) throw new Error(`host ${hostId} is not a remote SSH endpoint`)
    return host
  }

  /** Other stations join here. */
  #at(hostId?: string): LocalSessionHost | undefined {
    const id = hostId?.trim() || 'local'
    return id === 'local' ? this.#local : undefined
  }
}
