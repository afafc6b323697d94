import { messageOf } from '../../shared/message-of.ts'
import { Subscribers } from '../base/subscribers.ts'
import { allSettledBefore } from '../base/deadlines.ts'
import { startTermControlServer } from './control-server.ts'
import type { TermControlDrainReceipt, TermControlOptions, TermControlServer } from './control-server.ts'
import { TerminalRouter } from './router.ts'
import { LocalSessionHost } from './session-host.ts'
import type { HostShutdownReceipt } from './session-host.ts'

/** One deadline for everything that a quit waits for. */
export const TERM_PLANE_SHUTDOWN_DEADLINE_MS = 5000

/** Whatever types into terminals on its own: prompts, messages, pulses. */
export interface AutomationSuspension {
  readonly suspend: () => void
}

export interface TermPlaneDrainReceipt {
  readonly clean: boolean
  readonly local?: HostShutdownReceipt
  readonly control?: TermControlDrainReceipt
  /** Of "control-server", "control-start" and "local-sessions". */
  readonly retainedLabels: readonly string[]
  readonly diagnostics: readonly string[]
}

/** The terminals of the application. */
export class TermPlane {
  /** The sessions on this station. */
  readonly host: LocalSessionHost
  /** All sessions, wherever they run. */
  readonly router: TerminalRouter
  /** Hears the binding of each terminal that the operator's window has just opened. */
  readonly attached = new Subscribers<string>('[term] attach listener failed:')
  #control: TermControlServer | undefined
  #starting: Promise<void> | undefined
  #suspension: AutomationSuspension | undefined
  #shutdownReason: string | undefined
  #draining: Promise<TermPlaneDrainReceipt> | undefined

  constructor(host = new LocalSessionHost()) {
    this.host = host
    this.router = new TerminalRouter(host)
  }

  /** Opens the control socket. The terminals themselves need no start. */
  async start(options: TermControlOptions = {}): Promise<void> {
    if (this.#shutdownReason !== undefined) throw new Error('terminal plane is stopping')
    if (this.#control) return
    this.#starting ??= this.#startControl(options).finally(() => {
      this.#starting = undefined
    })
    await this.#starting
  }

  async #startControl(options: TermControlOptions): Promise<void> {
    this.#control = await startTermControlServer(this.host, options)
    if (this.#shutdownReason !== undefined) this.#control.beginShutdown()
    console.info(`[term] control socket ${this.#control.socketPath}`)
  }

  runningCount(): number {
    return this.router.runningCount()
  }

  /** A start that finishes late must not open what a quit has closed. */
  bindProductAutomationSuspension(suspension: AutomationSuspension): void {
    if (this.#suspension && this.#suspension !== suspension) {
      throw new Error('terminal product automation suspension is already bound')
    }
    this.#suspension = suspension
    if (this.#shutdownReason !== undefined) this.#suspendAutomation()
  }

  #suspendAutomation(): void {
    try {
      this.#suspension?.suspend()
    } catch (error) {
      console.error('[term] automation could not be suspended:', error)
    }
  }

  /** From now on nothing is opened and nothing typed; the sessions begin to end. */
  beginShutdown(reason = 'app_quit'): void {
    if (this.#shutdownReason !== undefined) return
    this.#shutdownReason = reason
    this.#suspendAutomation()
    void this.host.shutdownAll(reason)
    this.router.beginShutdown()
    this.#control?.beginShutdown()
  }

  drainOnQuit(reason?: string): Promise<TermPlaneDrainReceipt> {
    this.beginShutdown(reason)
    this.#draining ??= this.#drain().finally(() => {
      this.#draining = undefined
    })
    return this.#draining
  }

  /** For whoever ends the terminals alone. Fails when something of them stays. */
  async stop(): Promise<void> {
    const { clean, retainedLabels, diagnostics } = await this.drainOnQuit('term_plane_stop')
    if (!clean) {
      const retained = retainedLabels.length > 0 ? retainedLabels : diagnostics
      throw new Error(`terminal plane shutdown retained: ${retained.join(', ') || 'unknown resource'}`)
    }
    this.#control = undefined
  }

  async #drain(): Promise<TermPlaneDrainReceipt> {
    const deadline = performance.now() + TERM_PLANE_SHUTDOWN_DEADLINE_MS
    const diagnostics: string[] = []
    const retainedLabels: string[] = []
    /** The receipt of one part, when there is one in time. */
    const receiptOf = async <Receipt extends { readonly clean: boolean }>(
      name: string,
      label: string,
      work: Promise<Receipt>,
    ): Promise<Receipt | undefined> => {
      const outcome = (await allSettledBefore([work], deadline))?.[0]
      if (outcome?.status === 'rejected') diagnostics.push(`${name}: ${messageOf(outcome.reason)}`)
      else if (!outcome?.value.clean) retainedLabels.push(label)
      return outcome?.status === 'fulfilled' ? outcome.value : undefined
    }

    const ending = receiptOf('local', 'local-sessions', this.host.shutdownAll(this.#shutdownReason))
    if (this.#starting) {
      const start = (await allSettledBefore([this.#starting], deadline))?.[0]
      if (!start) retainedLabels.push('control-start')
      else if (start.status === 'rejected') diagnostics.push(`control-start: ${messageOf(start.reason)}`)
    }
    const closing = this.#control && receiptOf('control', 'control-server', this.#control.drainOnQuit())
    const [local, control] = await Promise.all([ending, closing])
    if (control && !control.clean) {
      if (control.retainedLabels.length > 0) {
        diagnostics.push(`control-retained: ${control.retainedLabels.join(', ')}`)
      }
      diagnostics.push(...control.diagnostics.map((diagnostic) => `control: ${diagnostic}`))
    }
    return Object.freeze({
      clean: retainedLabels.length + diagnostics.length === 0,
      ...(local && { local }),
      ...(control && { control }),
      retainedLabels: retainedLabels.toSorted(),
      diagnostics,
    })
  }
}

/** An application that quits over a terminal that still runs would leave an agent without its operator. */
export function termPlaneBlocksAppExit({ retainedLabels }: TermPlaneDrainReceipt): boolean {
  return retainedLabels.includes('local-sessions')
}

/** The one of the main process. */
export const termPlane = new TermPlane()
