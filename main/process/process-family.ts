import { isKillablePid } from './owned-process.ts'
import type { ProcessRow, ProcessTable } from './process-table.ts'

export interface Remains {
  /** "unverified": something runs under the family's id, and it may be a stranger. */
  readonly state: 'gone' | 'ours' | 'unverified'
  /** Those who may be signalled. */
  readonly members: readonly ProcessRow[]
}

/**
 * What a started process leaves running when it ends. Its group (for a terminal: its session, since a shell
 * gives every job a group of its own) keeps the dead leader's id as long as somebody is in it.
 */
export class ProcessFamily {
  readonly #leader: ProcessRow
  readonly #scope: 'group' | 'session'
  readonly #seen = new Map<number, string>()
  #unbroken = true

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
   * To be called soon after the leader's end, while its id cannot have come round again. Later on newcomers
   * count as family only when somebody known is still among them.
   */
  look(rows: readonly ProcessRow[]): Remains {
    const present = rows.filter((row) => !row.defunct && this.#holds(row))
    const idWasReused = rows.some(
      (row) => row.pid === this.#leader.pid && row.startKey !== this.#leader.startKey,
    )
    if (!idWasReused && (this.#unbroken || present.some((row) => this.#knows(row)))) {
      present.forEach((row) => this.#remember(row))
    }
    this.#unbroken = false
    const members = present.filter((row) => this.#knows(row) && isKillablePid(row.pid))
    // Someone who moved to another group is no longer ours to signal, but still somebody that we started.
    if (rows.some((row) => !row.defunct && this.#knows(row))) return { state: 'ours', members }
    return { state: present.length === 0 || idWasReused ? 'gone' : 'unverified', members }
  }

  #holds(row: ProcessRow): boolean {
    if (this.#scope === 'session') return row.sessionId === this.#leader.pid
    return row.processGroupId === this.#leader.pid && row.sessionId === this.#leader.sessionId
  }

  #knows(row: ProcessRow): boolean {
    return this.#seen.get(row.pid) === row.startKey
  }

  #remember(row: ProcessRow): void {
    this.#seen.set(row.pid, row.startKey)
  }
}

/** Signals each member that is still the same process in the same place. */
export function signalMembers(
  members: readonly ProcessRow[],
  signal: 'SIGTERM' | 'SIGKILL',
  table: ProcessTable,
): void {
  for (const { pid, startKey, processGroupId } of members) {
    const now = table.row(pid)
    if (now?.startKey !== startKey || now.processGroupId !== processGroupId) continue
    try {
      process.kill(pid, signal)
    } catch {
      // It ended in between, or it runs as another user and stays in the report.
    }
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
