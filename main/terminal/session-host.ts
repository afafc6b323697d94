import { randomBytes } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import type { DevevTerminalLaunch, HarnessId } from '../../shared/canvas/types.ts'
import type {
  JournalEntry,
  SessionStatus,
  SessionSummary,
  TerminalAttachInput,
  TerminalAttachResult,
  TerminalCreateInput,
  TerminalLease,
  TerminalScreen,
} from '../../shared/ipc/records/terminal.ts'
import { appProcessPlane, getProcessIdentityMap } from '../process/index.ts'
import type { SignalReceipt, TerminalExit } from '../process/index.ts'
import { type Command, terminalCommand, terminalEnvironment, resolveCwd } from './launch.ts'
import { mintMaintenanceObservation } from './maintenance.ts'
import type { MaintenanceAdmission, MaintenanceLease } from './maintenance.ts'
import { linuxReleaseFenceActive } from './release-fence.ts'
import { terminalObserverPlane } from './screen/terminal-observer-plane.ts'
import { TerminalAdmitError } from './session-phase.ts'
import type { SessionPhase } from './session-phase.ts'
import { SessionRun } from './session-run.ts'
import type { ProcessAuthority } from './session-run.ts'
import { Subscriptions } from './subscriptions.ts'
import type { TerminalEventListener } from './subscriptions.ts'

export const KILL_GRACE_MS = 400
export const SHUTDOWN_GRACE_MS = 1500
export const LATE_EXIT_GRACE_MS = 1500
const REDRAW_MS = 200

export interface SessionOpenInput extends Omit<TerminalCreateInput, 'harness' | 'agentKey'> {
  /** To be typed once the program listens. */
  readonly firstTypedMessage?: string
}

export interface AgentSeatOpenInput extends SessionOpenInput {
  readonly harness: HarnessId
  readonly agentKey?: string
}

/** Who knows what an agent's seat needs beyond a terminal. */
export interface SeatKeeper {
  /** The one way to start a seat. */
  readonly start: (seat: AgentSeatRequest) => Promise<SessionSummary>
  /** Throws for a seat without a program of its own. */
  readonly programOf: (seat: AgentSeatOpenInput) => {
    readonly command: Command
    readonly env: NodeJS.ProcessEnv
  }
  /** The binding has a new run: of this agent, or of another program. */
  readonly onRun: (run: RunKey, input: SessionOpenInput, seat?: AgentSeatOpenInput) => void
  readonly onOutput: (bindingId: string, text: string) => void
  /** Answers the launch with which the seat is to be tried once more, if it is. */
  readonly onEnd: (run: EndedRun, seat?: AgentSeatOpenInput) => DevevTerminalLaunch | undefined
}

/** As the page sends it. */
export interface AgentSeatRequest extends SessionOpenInput {
  readonly harness: string
  readonly agentKey?: string
}

interface RunKey {
  readonly bindingId: string
  readonly epoch: string
}

export interface EndedRun extends RunKey {
  /** False when another run has taken its place. */
  readonly isCurrent: boolean
  /** The program was stopped on purpose. */
  readonly wasStopped: boolean
  /** Missing when the program never started, for this reason. */
  readonly exit?: TerminalExit
  readonly failure?: unknown
}

const NO_AGENTS: SeatKeeper = {
  start: () => Promise.reject(new Error('agents cannot be started here')),
  programOf: () => {
    throw new Error('agents cannot be started here')
  },
  onRun: () => {},
  onOutput: () => {},
  onEnd: () => undefined,
}

export interface CanvasPlace {
  readonly canvasName: string
  readonly nodeId: string
}

export interface ShutdownStraggler {
  readonly bindingId: string
  readonly epoch: string
  readonly status: SessionStatus
  readonly pid?: number
  readonly term?: SignalReceipt
  readonly kill?: SignalReceipt
}

export interface HostShutdownReceipt {
  readonly clean: boolean
  readonly stragglers: readonly ShutdownStraggler[]
}

export interface LocalSessionHostOptions {
  readonly processes?: ProcessAuthority
  readonly killGraceMs?: number
  readonly shutdownGraceMs?: number
  readonly lateExitGraceMs?: number
  /** Asked at every opening: while it is so, no session is opened. */
  readonly isFenced?: () => boolean
}

/**
 * The terminals of this station: plain ones and the seats of agents. Each belongs to a binding, and runs on
 * whether anybody looks at it or not.
 */
export class LocalSessionHost {
  /** The newest run of each binding, ended or not. */
  readonly #sessions = new Map<string, SessionRun>()
  /** Every run whose program has not ended, replaced ones too. */
  readonly #live = new Set<SessionRun>()
  readonly #subscriptions = new Subscriptions()
  readonly #identities = getProcessIdentityMap()
  readonly #processes: ProcessAuthority
  readonly #graces: { readonly kill: number; readonly shutdown: number; readonly lateExit: number }
  readonly #isFenced: () => boolean
  readonly #waitingForRest = new Set<() => void>()
  /** Told by whoever knows agents. */
  seats: SeatKeeper = NO_AGENTS
  /** Hears what operators type, before the program does. */
  onInput: (bindingId: string, text: string) => void = () => {}
  #maintenance: MaintenanceLease | undefined
  #shuttingDown = false
  #shutdown: Promise<HostShutdownReceipt> | undefined

  constructor(options: LocalSessionHostOptions = {}) {
    this.#processes = options.processes ?? appProcessPlane
    this.#graces = {
      kill: Math.max(0, options.killGraceMs ?? KILL_GRACE_MS),
      shutdown: Math.max(0, options.shutdownGraceMs ?? SHUTDOWN_GRACE_MS),
      lateExit: Math.max(0, options.lateExitGraceMs ?? LATE_EXIT_GRACE_MS),
    }
    this.#isFenced = options.isFenced ?? linuxReleaseFenceActive
  }

  /**
   * Opens a plain terminal; one that runs for the binding is stopped. A program that cannot be started gives a
   * session that has ended and says why in its journal.
   */
  create(input: SessionOpenInput): SessionSummary {
    return this.#open(input)
  }

  createAgentSeat(input: AgentSeatOpenInput): SessionSummary {
    return this.#open(input, input)
  }

  list(): readonly SessionSummary[] {
    return Array.from(this.#sessions.values(), (run) => run.summary())
  }

  get(bindingId: string): SessionSummary | undefined {
    return this.#sessions.get(bindingId)?.summary()
  }

  runningCount(): number {
    return this.#live.size
  }

  /** For whoever looks after programs that no card shows. */
  detachedRunning(): readonly SessionSummary[] {
    return this.list().filter(({ detached, status }) => detached && status !== 'exited')
  }

  /** For whoever wants to know why a session takes no input. */
  phaseOf(bindingId: string): SessionPhase | undefined {
    return this.#sessions.get(bindingId)?.phase
  }

  subscribe(listener: TerminalEventListener): () => void {
    return this.#subscriptions.add(listener)
  }

  /** A client with a slow connection gets the output from the journal. */
  attach(
    { bindingId, mode, takeover }: Omit<TerminalAttachInput, 'hostId'>,
    view: 'screen' | 'journal' = 'screen',
  ): TerminalAttachResult {
    const run = this.#sessions.get(bindingId)
    if (!run) return refusal('session not found')
    if (run.stopRequested) return refusal('session interaction revoked during stop')
    const leaseId = `ls_${randomBytes(8).toString('hex')}`
    if (mode === 'control') {
      if (run.control && takeover !== true) return refusal('control lease held (pass takeover)')
      run.control = leaseId
    }
    const { epoch, cols, rows, status, pid, journal } = run
    const screen = view === 'screen' ? screenOf(run) : undefined
    return {
      ok: true,
      lease: { leaseId, bindingId, epoch, mode: mode === 'control' ? 'control' : 'observe' },
      cols,
      rows,
      ...(screen && { screen }),
      journal: screen ? [] : journal.entries(),
      status,
      ...(pid !== undefined && { pid }),
    }
  }

  release({ bindingId, leaseId }: TerminalLease): void {
    const run = this.#sessions.get(bindingId)
    if (run?.control === leaseId) run.control = undefined
  }

  write(lease: TerminalLease, text: string): boolean {
    const run = this.#controlledBy(lease)
    if (run) this.onInput(lease.bindingId, text)
    return run?.write(text) ?? false
  }

  /** For the application's own prompts: whoever has control keeps it. */
  type(bindingId: string, text: string): boolean {
    const run = this.#sessions.get(bindingId)
    return run?.isWritable === true && run.write(text)
  }

  resize(lease: TerminalLease, cols: number, rows: number): boolean {
    return this.#controlledBy(lease)?.resize(cols, rows) ?? false
  }

  /** A program draws its whole screen anew when its size changes. Of two changes at once it may see none. */
  async redraw(bindingId: string): Promise<void> {
    const run = this.#sessions.get(bindingId)
    if (!run?.isWritable) return
    const { cols, rows } = run
    run.resize(cols, rows - 1)
    await sleep(REDRAW_MS, undefined, { ref: false })
    if (run.isWritable && run.cols === cols && run.rows === rows - 1) run.resize(cols, rows)
  }

  #controlledBy({ bindingId, epoch, leaseId, mode }: TerminalLease): SessionRun | undefined {
    const run = this.#sessions.get(bindingId)
    const holds = mode === 'control' && run?.control === leaseId && run.epoch === epoch
    return holds && run.isWritable ? run : undefined
  }

  /** False for a binding that never had a session. */
  kill(bindingId: string): boolean {
    const run = this.#sessions.get(bindingId)
    if (run) this.#stop(run)
    return run !== undefined
  }

  /** Lets go of what the program of a card has printed. False while it runs. */
  forget(bindingId: string, card: CanvasPlace): boolean {
    const run = this.#sessions.get(bindingId)
    const { canvasName, nodeId } = run?.place ?? card
    const isOwn = canvasName === card.canvasName && nodeId === card.nodeId
    if (!run || !isOwn) return true
    if (run.status !== 'exited') return false
    this.#sessions.delete(bindingId)
    terminalObserverPlane.detach(bindingId)
    return true
  }

  /** Without a place the session belongs to no node any more. */
  bindCanvas(bindingId: string, place?: CanvasPlace | null): void {
    const run = this.#sessions.get(bindingId)
    if (!run || run.stopRequested) return
    const canvasName = place?.canvasName?.trim()
    const nodeId = place?.nodeId?.trim()
    run.place = canvasName && nodeId ? { canvasName, nodeId } : undefined
    this.#identify(run)
  }

  #open(input: SessionOpenInput, seat?: AgentSeatOpenInput): SessionSummary {
    const { launch } = input
    const bindingId = this.#admit(input.bindingId)
    // A bad shell is refused before anything else happens, so that what runs for the binding goes on.
    const terminal = seat ? undefined : terminalCommand(launch)
    const earlier = this.#sessions.get(bindingId)
    if (earlier) this.#stop(earlier)

    const facts = {
      ...input,
      bindingId,
      hostId: input.hostId?.trim() || 'local',
      cwd: resolveCwd(launch),
      agentKey: seat?.agentKey,
    }
    const run = new SessionRun(facts, this.#processes, {
      onEntry: (entry) => this.#publishEntry(run, entry, seat),
      onExit: (exit) => this.#finish(run, exit, seat),
    })
    this.#sessions.set(bindingId, run)
    this.#live.add(run)
    try {
      const program = terminal
        ? { command: terminal, env: terminalEnvironment(launch) }
        : this.seats.programOf(seat!)
      run.start(program.command, program.env)
    } catch (error) {
      this.#forget(run, { failure: error }, seat)
      this.#subscriptions.tell(run.failToStart(error))
      this.#subscriptions.tell(run.sessionEvent('exited'))
      return run.summary()
    }
    try {
      this.#follow(run)
      this.seats.onRun(run, input, seat)
      this.#identify(run)
      this.#subscriptions.tell(run.sessionEvent('starting'))
      this.#subscriptions.tell(run.sessionEvent('running'))
    } catch (error) {
      console.error(`[term] setup failed for ${run.name}; stopping lease:`, error)
      this.#stop(run)
    }
    return run.summary()
  }

  /** From now on there is a screen of what the program prints. */
  #follow(run: SessionRun): void {
    const { bindingId, epoch, cols, rows } = run
    const onReply = (text: string) => this.#answer(run, text)
    const observer = terminalObserverPlane.attach({ bindingId, epoch, cols, rows, onReply })
    observer.subscribe(({ seq }) => run.screenShows(seq))
  }

  #admit(bindingId: string): string {
    if (this.#shuttingDown) throw new TerminalAdmitError({ message: 'terminal host shutting down' })
    if (this.#maintenance || this.#isFenced())
      throw new TerminalAdmitError({ message: 'terminal admission closed for maintenance' })
    const trimmed = typeof bindingId === 'string' ? bindingId.trim() : ''
    if (!trimmed) throw new TerminalAdmitError({ message: 'bindingId required' })
    return trimmed
  }

  /** Tells whoever asks, at the sockets for agents, for whom this process acts. */
  #identify(run: SessionRun): void {
    const { pid, place, agentKey, bindingId, status } = run
    if (!pid || status !== 'running') return
    this.#identities.unbind(pid)
    if (place) this.#identities.bind(pid, { ...(agentKey ? { agentKey } : { bindingId }), ...place })
  }

  #publishEntry(run: SessionRun, entry: JournalEntry, seat?: AgentSeatOpenInput): void {
    const { bindingId } = run
    if (entry.type === 'output') {
      terminalObserverPlane.feed(bindingId, entry.data, entry.seq)
      if (seat) this.seats.onOutput(bindingId, entry.data)
    } else if (entry.type === 'resize') {
      terminalObserverPlane.resize(bindingId, entry.cols, entry.rows)
    }
    this.#subscriptions.tell(run.event(entry))
  }

  /** What a program asks its terminal is answered by the viewer in control, and without one by us. */
  #answer(run: SessionRun, text: string): void {
    if (run.isWritable && !run.control) run.write(text)
  }

  #stop(run: SessionRun): void {
    if (run.status === 'exited') return
    if (run.pid) this.#identities.unbind(run.pid)
    run.stop(this.#graces.kill)
  }

  #finish(run: SessionRun, exit: TerminalExit, seat?: AgentSeatOpenInput): void {
    const { bindingId, pid } = run
    const nextLaunch = this.#forget(run, { exit }, seat)
    const current = this.#sessions.get(bindingId)
    if (pid && (current === run || current?.pid !== pid)) this.#identities.unbind(pid)
    if (current !== run) return
    this.#subscriptions.tell(run.event(run.exit(exit)))
    this.#subscriptions.tell(run.sessionEvent('exited'))
    if (seat && nextLaunch) this.#openAgain(run, { ...seat, launch: nextLaunch })
  }

  #openAgain(run: SessionRun, seat: AgentSeatOpenInput): void {
    if (run.stopRequested || this.#sessions.get(run.bindingId) !== run) return
    try {
      const { cols, rows, place } = run
      // A new session takes it from its command line.
      const firstTypedMessage = undefined
      const nowhere = { canvasName: undefined, nodeId: undefined }
      this.createAgentSeat({ ...seat, firstTypedMessage, cols, rows, ...nowhere, ...place })
    } catch (error) {
      console.error(`[term] ${run.name} could not be started with a new session:`, error)
    }
  }

  /** The program has ended, or never started. */
  #forget(
    run: SessionRun,
    end: Pick<EndedRun, 'exit' | 'failure'>,
    seat?: AgentSeatOpenInput,
  ): DevevTerminalLaunch | undefined {
    const { bindingId, epoch, stopRequested } = run
    terminalObserverPlane.detach(bindingId, epoch)
    const isCurrent = this.#sessions.get(bindingId) === run
    const nextLaunch = this.seats.onEnd(
      { bindingId, epoch, isCurrent, wasStopped: stopRequested, ...end },
      seat,
    )
    this.#live.delete(run)
    if (this.#live.size === 0) for (const tell of this.#waitingForRest) tell()
    return nextLaunch
  }

  /** For an update of the station's software: granted only when nothing runs. */
  acquireMaintenanceLease(): MaintenanceAdmission {
    const evidence = mintMaintenanceObservation(this.#live.size)
    const refuse = (reason: 'shutting_down' | 'maintenance_held' | 'active_sessions') =>
      ({ acquired: false, evidence, reason }) as const
    if (this.#shuttingDown) return refuse('shutting_down')
    if (this.#maintenance) return refuse('maintenance_held')
    if (this.#live.size > 0) return refuse('active_sessions')
    const lease = Object.freeze({}) as MaintenanceLease
    this.#maintenance = lease
    return { acquired: true, evidence, lease }
  }

  releaseMaintenanceLease(lease: MaintenanceLease): boolean {
    if (this.#maintenance === undefined || this.#maintenance !== lease) return false
    this.#maintenance = undefined
    return true
  }

  /** Ends every session, for good: none can be opened afterwards. Asked again, it goes on with what is left. */
  shutdownAll(reason = 'app_quit'): Promise<HostShutdownReceipt> {
    this.#shuttingDown = true
    this.#maintenance = undefined
    this.#shutdown ??= Promise.resolve()
      .then(() => this.#endAll(reason))
      .finally(() => {
        this.#shutdown = undefined
      })
    return this.#shutdown
  }

  async #endAll(reason: string): Promise<HostShutdownReceipt> {
    for (const run of this.#live) this.#stop(run)
    if (await this.waitForAllExitsWithin(this.#graces.shutdown)) return { clean: true, stragglers: [] }
    for (const run of this.#live) run.forceStop()
    if (await this.waitForAllExitsWithin(this.#graces.shutdown + this.#graces.lateExit)) {
      return { clean: true, stragglers: [] }
    }
    const stragglers = Array.from(this.#live, ({ bindingId, epoch, status, pid, receipts }) => ({
      bindingId,
      epoch,
      status,
      ...(pid !== undefined && { pid }),
      ...receipts,
    }))
    const names = stragglers.map(
      ({ bindingId, epoch, pid }) => `${bindingId}@${epoch}${pid === undefined ? '' : ` pid=${pid}`}`,
    )
    console.error(
      `[term] ${reason} retained ${names.length} local terminal generation(s): ${names.join(', ')}`,
    )
    return { clean: false, stragglers }
  }

  waitForAllExitsWithin(ms: number): Promise<boolean> {
    if (this.#live.size === 0 || ms <= 0) return Promise.resolve(this.#live.size === 0)
    return new Promise((resolve) => {
      const settle = () => {
        clearTimeout(timer)
        this.#waitingForRest.delete(settle)
        resolve(this.#live.size === 0)
      }
      const timer = setTimeout(settle, ms)
      this.#waitingForRest.add(settle)
    })
  }
}

const refusal = (message: string) => ({ ok: false, message }) as const

/**
 * As long as the journal is whole it tells more, links for example. While the screen lags it would lack what was
 * published before this viewer came.
 */
function screenOf({ bindingId, epoch, journal }: SessionRun): TerminalScreen | undefined {
  if (journal.isWhole) return undefined
  const screen = terminalObserverPlane.attachScreen(bindingId)
  if (!screen || screen.epoch !== epoch || screen.seq < journal.lastOutput) return undefined
  const { cols, rows, seq, lines } = screen
  return { bindingId, epoch, cols, rows, seq, lines }
}
