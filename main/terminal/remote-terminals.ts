import type { SessionSummary, TerminalAttachInput } from '../../shared/ipc/records/terminal.ts'
import { messageOf } from '../../shared/message-of.ts'
import type { TermControlClient } from './control-client.ts'
import { RouteMaintenanceCuts } from './route-maintenance.ts'
import type { AgentSeatOpenInput, CanvasPlace, SessionOpenInput } from './session-host.ts'
import { Subscriptions } from './subscriptions.ts'

/** The line to the terminals of one machine. */
export interface TerminalLine {
  readonly client: TermControlClient
  readonly close: () => Promise<void>
}

export type ConnectTerminals = (hostId: string) => Promise<TerminalLine>

/** The terminals of other machines. Each machine has one line, which is opened at its first use. */
export class RemoteTerminals {
  readonly events = new Subscriptions()
  readonly #lines = new Map<string, Promise<TerminalLine>>()
  readonly #open = new Map<string, TermControlClient>()
  /** Settled when nothing is left of the lines that a machine had. */
  readonly #closings = new Map<string, Promise<unknown>>()
  readonly maintenance = new RouteMaintenanceCuts({
    open: (hostId) => this.#dial(hostId),
    close: async (hostId) => {
      this.#close(hostId)
      await this.#closings.get(hostId)
    },
  })

  /** Before this is set nobody is in reach. */
  connect: ConnectTerminals = (hostId) =>
    Promise.reject(new Error(`host ${hostId} is not a remote SSH endpoint`))

  async list(hostId: string): Promise<readonly SessionSummary[]> {
    const sessions = await (await this.#line(hostId)).list()
    return sessions.map((session) => ({ ...session, hostId }))
  }

  async canvases(hostId: string): Promise<string> {
    return (await this.#line(hostId)).canvases()
  }

  async get(hostId: string, bindingId: string): Promise<SessionSummary | undefined> {
    const session = await (await this.#line(hostId)).get(bindingId)
    return session && { ...session, hostId }
  }

  async create(hostId: string, input: SessionOpenInput): Promise<SessionSummary> {
    return { ...(await (await this.#line(hostId)).create(input)), hostId }
  }

  /** An agent's seat is opened by the machine that it runs on. A plain terminal in its place would be no agent. */
  async agentSeat(hostId: string, { bindingId }: AgentSeatOpenInput): Promise<SessionSummary> {
    const seat = await this.get(hostId, bindingId)
    if (seat) return seat
    throw new Error(`This agent runs on ${hostId}, and starts there as soon as its canvas plays.`)
  }

  async kill(hostId: string, bindingId: string): Promise<boolean> {
    return (await this.#line(hostId)).kill(bindingId)
  }

  async bindCanvas(hostId: string, bindingId: string, place: CanvasPlace | null): Promise<void> {
    await (await this.#line(hostId)).bindCanvas(bindingId, place)
  }

  /** Whoever attaches is told when the lease ends with its line. */
  async attach(hostId: string, input: Omit<TerminalAttachInput, 'hostId'>) {
    const client = await this.#line(hostId)
    const result = await client.attach(input)
    if (result.ok) {
      const { leaseId, bindingId, epoch } = result.lease
      void client.whenClosed().then(() => this.events.tell({ type: 'lost', bindingId, epoch, leaseId }))
    }
    return result
  }

  /** Fails when nobody can say whether the text has arrived. A line that does not answer is given up then. */
  async write(hostId: string, leaseId: string, data: string): Promise<boolean> {
    const client = this.current(hostId)
    if (!client) return false
    try {
      return await client.write(leaseId, data)
    } catch (error) {
      client.close()
      throw error
    }
  }

  /** A lease ends with its line, so this one opens none. */
  current(hostId: string): TermControlClient | undefined {
    return this.maintenance.has(hostId) ? undefined : this.#open.get(hostId)
  }

  /** The ssh address of the machine has changed, or the machine was removed. */
  drop(hostId: string): void {
    this.maintenance.routeChanged(hostId)
    this.#close(hostId)
  }

  #close(hostId: string): void {
    const line = this.#lines.get(hostId)
    this.#lines.delete(hostId)
    if (line)
      this.#awaitClosing(
        hostId,
        line.then((opened) => opened.close()),
      )
  }

  #awaitClosing(hostId: string, closing: Promise<void>): void {
    const all = Promise.allSettled([this.#closings.get(hostId), closing])
    // Without the results, each of which would hold all earlier ones.
    this.#closings.set(
      hostId,
      all.then(() => undefined),
    )
  }

  /** Answers why lines could not be closed. */
  async closeAll(): Promise<readonly string[]> {
    this.maintenance.beginShutdown()
    const lines = [...this.#lines.values()]
    this.#lines.clear()
    const closings = await Promise.allSettled(
      // One that never opened holds nothing.
      lines.map((line) =>
        line.then(
          ({ close }) => close(),
          () => {},
        ),
      ),
    )
    return closings.flatMap((closing) => (closing.status === 'rejected' ? messageOf(closing.reason) : []))
  }

  async #line(hostId: string): Promise<TermControlClient> {
    if (this.maintenance.has(hostId)) throw new Error('terminal route admission closed for maintenance')
    return this.#dial(hostId)
  }

  async #dial(hostId: string): Promise<TermControlClient> {
    let line = this.#lines.get(hostId)
    if (!line) {
      line = this.connect(hostId)
      this.#lines.set(hostId, line)
      line.then(
        ({ client, close }) => {
          if (this.#lines.get(hostId) === line) this.#open.set(hostId, client)
          client.subscribe((event) => this.events.tell(event))
          void client.whenClosed().then(() => {
            if (this.#open.get(hostId) === client) this.#open.delete(hostId)
            this.#forget(hostId, line!)
            this.#awaitClosing(hostId, close())
          })
        },
        () => this.#forget(hostId, line!),
      )
    }
    return (await line).client
  }

  #forget(hostId: string, line: Promise<TerminalLine>): void {
    if (this.#lines.get(hostId) === line) this.#lines.delete(hostId)
  }
}
