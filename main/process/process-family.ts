import { isKillablePid } from './owned-process.ts'
import type { ProcessRow, ProcessTable } from './process-row.ts'

export interface Remains {
  /** "unverified": something runs under the family's id, and it may be a stranger. */
  readonly state: 'gone' | 'ours' | 'unverified'
  /** The processes that may be signalled. */
  readonly members: readonly ProcessRow[]
}

/** The system gives out all other process ids before it comes back to one. That takes longer than this. */
const ID_REST_MS = 1000

/**
 * What a started process leaves running when it ends. Its group (for a terminal: its session, since a shell
 * gives every job a group of its own) keeps the dead leader's id as long as somebody is in it.
 */
export class ProcessFamily {
  readonly #leader: ProcessRow
  readonly #scope: 'group' | 'session'
  readonly #seen = new Map<number, string>()
  /** Until then the family's id cannot have come round again. */
  #surelyOursUntil = Infinity

  constructor(leader: ProcessRow, scope: 'group' | 'session') {
    this.#leader = leader
    this.#scope = scope
    this.#remember(leader)
  }

  /** True when the family is gone for sure. Costs no look at the whole table. */
  isPlainlyGone(): boolean {
    return this.#scope === 'group' && this.#seen.size === 1 && isEmptyGroup(this.#leader.pid)
  }

  /**
   * To be called first soon after the leader's end. When much time has passed since the last look, newcomers
   * count as family only when somebody known is still among them.
   */
  look(rows: readonly ProcessRow[], now = performance.now()): Remains {
    const present = rows.filter((row) => !row.defunct && this.#holds(row))
    const idWasReused = rows.some(
      (row) => row.pid === this.#leader.pid && row.startKey !== this.#leader.startKey,
    )
    const isOurs = !idWasReused && (now < this.#surelyOursUntil || present.some((row) => this.#knows(row)))
    if (isOurs) present.forEach((row) => this.#remember(row))
    this.#surelyOursUntil = isOurs && present.length > 0 ? now + ID_REST_MS : 0
    const members = present.filter((row) => this.#knows(row) && isKillablePid(row.pid))
    // A process that has moved to another group may not be signalled any more, but we have started it.
    if (rows.some((row) => !row.defunct && this.#knows(row))) return { state: 'ours', members }
    return { state: present.length === 0 || idWasReused ? 'gone' : 'unverified', members }
  }

  #holds(row: ProcessRow): boolean {
    const inItsGroup = row.processGroupId === this.#leader.pid
    // Where the system does not tell the sessions, the leader's own group is what can be found of one.
    if (this.#scope === 'session') return inItsGroup || row.sessionId === this.#leader.pid
    return inItsGroup && row.sessionId === this.#leader.sessionId
  }

  #knows(row: ProcessRow): boolean {
    return this.#seen.get(row.pid) === row.startKey
  }

  #remember(row: ProcessRow): void {
    this.#seen.set(row.pid, row.startKey)
  }
}

/** False when it is no longer the same process in the same place. */
export function signalMember(
  { pid, startKey, processGroupId }: ProcessRow,
  signal: 'SIGTERM' | 'SIGKILL',
  table: ProcessTable,
): boolean {
  const now = table.row(pid)
  if (now?.startKey !== startKey || now.processGroupId !== processGroupId) return false
  try {
    return process.kill(pid, signal)
  } catch {
    // It ended in between, or it runs as another user and stays in the report.
    return false
  }
}

function isEmptyGroup(groupId: number): boolean {
  try {
    process.kill(-groupId, 0)
    return false
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ESRCH'
  }
}
