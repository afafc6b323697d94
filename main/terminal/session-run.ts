import { randomBytes } from 'node:crypto'
import type {
  JournalEntry,
  SessionStatus,
  SessionSummary,
  TermHostEvent,
} from '../../shared/ipc/records/terminal.ts'
import { messageOf } from '../../shared/message-of.ts'
import type { AppProcessPlane, AppTerminalLease, SignalReceipt, TerminalExit } from '../process/index.ts'
import { Journal } from './journal.ts'
import type { Command } from './launch.ts'
import { OutputBrake } from './output-brake.ts'
import { productStatusFromSessionPhase, sessionPhaseAllowsWrite } from './session-phase.ts'
import type { SessionPhase } from './session-phase.ts'

export const DEFAULT_COLS = 120
export const DEFAULT_ROWS = 32

export type ProcessAuthority = Pick<AppProcessPlane, 'spawnTerminal' | 'terminate' | 'forceTerminate'>

export interface RunFacts {
  readonly bindingId: string
  readonly hostId: string
  readonly cwd: string
  readonly cols?: number
  readonly rows?: number
  readonly title?: string
  readonly label?: string
  readonly agentKey?: string
  readonly canvasName?: string
  readonly nodeId?: string
}

export interface RunListener {
  /** Output and new sizes, numbered as in the journal. */
  readonly onEntry: (entry: JournalEntry) => void
  readonly onExit: (exit: TerminalExit) => void
}

/**
 * A program's output arrives in thousands of small pieces. The first one after a pause is passed on at once, the
 * following ones together.
 */
const GATHER_MS = 8
/** Texts of more than 128 KB are far slower to make. */
const GATHER_CHARS = 32 * 1024

/** One program in one terminal, from its start to its end. */
export class SessionRun {
  readonly bindingId: string
  readonly epoch = `ep_${Date.now().toString(36)}_${randomBytes(4).toString('hex')}`
  readonly createdAt = Date.now()
  journal = new Journal()
  readonly agentKey: string | undefined
  /** The node that the session belongs to. */
  place: { readonly canvasName: string; readonly nodeId: string } | undefined
  /** The lease of the viewer in control. */
  control: string | undefined
  cols: number
  rows: number
  /** Set for good when somebody wants the run to end. */
  stopRequested = false
  readonly #facts: RunFacts
  readonly #processes: ProcessAuthority
  readonly #listener: RunListener
  #lease: AppTerminalLease | undefined
  #brake: OutputBrake | undefined
  phase: SessionPhase = { _tag: 'Opening', surface: 'native' }
  #seq = 0
  #gathered: string[] = []
  #gatheredChars = 0
  #gathering: NodeJS.Timeout | undefined
  #escalation: NodeJS.Timeout | undefined
  #receipts: { term?: SignalReceipt; kill?: SignalReceipt } = {}

  constructor(facts: RunFacts, processes: ProcessAuthority, listener: RunListener) {
    this.#facts = facts
    this.#processes = processes
    this.#listener = listener
    this.bindingId = facts.bindingId
    this.cols = clampSize(facts.cols ?? DEFAULT_COLS, 20, 300)
    this.rows = clampSize(facts.rows ?? DEFAULT_ROWS, 5, 120)
    this.agentKey = facts.agentKey
    const { canvasName, nodeId } = facts
    this.place = canvasName && nodeId ? { canvasName, nodeId } : undefined
  }

  get name(): string {
    return `${this.bindingId}@${this.epoch}`
  }

  get status(): SessionStatus {
    return productStatusFromSessionPhase(this.phase)
  }

  get pid(): number | undefined {
    return this.#lease?.io.pidForDiagnostics
  }

  get receipts(): { readonly term?: SignalReceipt; readonly kill?: SignalReceipt } {
    return this.#receipts
  }

  get isWritable(): boolean {
    return sessionPhaseAllowsWrite(this.phase) && !this.stopRequested
  }

  summary(): SessionSummary {
    const { hostId, cwd, title, label } = this.#facts
    const { bindingId, epoch, status, pid, place, createdAt } = this
    return {
      bindingId,
      epoch,
      hostId,
      status,
      ...(title !== undefined && { title }),
      cwd,
      ...(pid !== undefined && { pid }),
      detached: place === undefined,
      ...place,
      createdAt,
      ...(label !== undefined && { label }),
      ...(this.#lease && { backend: this.#lease.backend }),
    }
  }

  /** Throws when there is no terminal to be had, or no such program. */
  start({ file, args, isShell }: Command, env: NodeJS.ProcessEnv): void {
    const { cols, rows } = this
    const lease = this.#processes.spawnTerminal({
      source: `term:${this.bindingId}`,
      purpose: `local terminal ${this.name}`,
      command: file,
      args,
      isShell,
      cwd: this.#facts.cwd,
      env,
      cols,
      rows,
    })
    this.#lease = lease
    this.phase = { _tag: 'Live', surface: 'native' }
    this.#brake = new OutputBrake(lease.io)
    lease.io.onData((text) => this.#gather(text))
    lease.io.onError((error) => {
      // This is how Linux reports the end of a terminal.
      if ((error as NodeJS.ErrnoException).code === 'EIO') return
      this.#break('io')
      console.error(`[term] terminal process error for ${this.name}; awaiting exact exit witness:`, error)
    })
    lease.io.exited
      .then((exit) => {
        this.#passOn()
        clearTimeout(this.#gathering)
        clearTimeout(this.#escalation)
        this.#brake!.forget()
        this.#close(exit.signal === undefined ? `exit_${exit.code ?? null}` : `signal_${exit.signal}`)
        this.#listener.onExit(exit)
      })
      .catch((error: unknown) => console.error(`[term] the end of ${this.name} went wrong:`, error))
  }

  /** A run without a program: its journal tells why. */
  failToStart(error: unknown): TermHostEvent {
    const message = messageOf(error)
    this.#close('spawn_failed')
    const seq = ++this.#seq
    this.journal.push({ seq, type: 'output', data: `\r\n[orlend] failed to spawn: ${message}\r\n` })
    return this.event({ seq, type: 'exit', code: 1 })
  }

  write(text: string): boolean {
    try {
      this.#lease!.io.write(text)
      return true
    } catch {
      this.#break('pipe')
      return false
    }
  }

  resize(cols: number, rows: number): boolean {
    const [newCols, newRows] = [clampSize(cols, 20, 300), clampSize(rows, 5, 120)]
    if (newCols === this.cols && newRows === this.rows) return true
    try {
      this.#lease!.io.resize(newCols, newRows)
    } catch {
      return false
    }
    this.cols = newCols
    this.rows = newRows
    this.#passOn()
    this.#add({ seq: ++this.#seq, type: 'resize', cols: newCols, rows: newRows })
    return true
  }

  /** The screen of the session holds everything up to this output. */
  screenShows(seq: number): void {
    this.#brake?.shown(seq)
  }

  /** Asks the program to end, and ends it when it does not do so within the grace. */
  stop(graceMs: number): void {
    if (this.status === 'exited') return
    if (!this.stopRequested) this.#passOn()
    this.stopRequested = true
    this.control = undefined
    // Nobody can attach any more, so the journal is emptied: the host still lists this run.
    this.journal = new Journal()
    this.#signal('term')
    this.#escalation ??= setTimeout(() => this.forceStop(), graceMs).unref()
    // The exit comes only after the last output was read.
    this.#brake?.forget()
    this.#brake?.release()
  }

  forceStop(): void {
    if (this.status !== 'exited') this.#signal('kill')
  }

  exit({ code, signal }: TerminalExit): JournalEntry {
    const exit = { seq: ++this.#seq, type: 'exit', code, ...(signal !== undefined && { signal }) } as const
    this.journal.push(exit)
    return exit
  }

  event(entry: JournalEntry): TermHostEvent {
    return { ...entry, bindingId: this.bindingId, epoch: this.epoch }
  }

  sessionEvent(status: SessionStatus): TermHostEvent {
    const { bindingId, epoch, pid } = this
    return { type: 'session', bindingId, epoch, status, ...(pid !== undefined && { pid }) }
  }

  /** The program may still run, but nothing is written to it any more. */
  #break(reason: 'pipe' | 'io'): void {
    if (this.phase._tag !== 'Closed') this.phase = { _tag: 'Broken', surface: 'native', reason }
  }

  #close(reason: string): void {
    this.phase = { _tag: 'Closed', surface: 'native', reason }
  }

  #signal(receipt: 'term' | 'kill'): void {
    if (!this.#lease) return
    this.#receipts[receipt] =
      receipt === 'term'
        ? this.#processes.terminate(this.#lease, `local-terminal-stop:${this.name}`)
        : this.#processes.forceTerminate(this.#lease, `local-terminal-force-stop:${this.name}`)
  }

  #gather(text: string): void {
    if (this.stopRequested) return
    this.#gathered.push(text)
    this.#gatheredChars += text.length
    if (!this.#gathering || this.#gatheredChars >= GATHER_CHARS) this.#passOn()
  }

  #passOn(): void {
    const pieces = this.#gathered
    clearTimeout(this.#gathering)
    this.#gathering = undefined
    if (pieces.length === 0) return
    this.#gathered = []
    this.#gatheredChars = 0
    const data = pieces.length === 1 ? pieces[0]! : pieces.join('')
    this.#gathering = setTimeout(() => this.#passOn(), GATHER_MS)
    const seq = ++this.#seq
    this.#brake!.printed(seq, data.length)
    this.#add({ seq, type: 'output', data })
  }

  #add(entry: JournalEntry): void {
    this.journal.push(entry)
    this.#listener.onEntry(entry)
  }
}

const clampSize = (value: number, least: number, most: number): number =>
  Math.min(Math.max(Math.trunc(value) || 0, least), most)
