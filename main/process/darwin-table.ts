import { createRequire } from 'node:module'
import type { ProcessRow, ProcessTable } from './process-row.ts'
import { psTable } from './ps-table.ts'

/** What the system tells through its libraries. Each answers how much it has written, and nothing when it refuses. */
export interface DarwinCalls {
  /** `proc_pidinfo` with `PROC_PIDTBSDINFO`, also for a process that has ended but was not asked for its outcome. */
  readonly processInfo: (pid: number, into: Buffer) => number
  /** `sysctl` with `KERN_PROCARGS2`. */
  readonly processArguments: (pid: number, into: Buffer) => number
  /** `getsid`, which answers for the processes of all users. Negative once the process has ended. */
  readonly sessionOf: (pid: number) => number
}

/** The size of `struct proc_bsdinfo`, and where its members stand. */
const INFO_BYTES = 136
const STATUS = 4
const PARENT = 16
const GROUP = 100
const START_SECONDS = 120
const ENDED = 5
/** As much as all arguments and the environment of a process may take. */
const MOST_ARGUMENTS = 1 << 20

/**
 * Agents call all the time, and each call is followed up through its ancestors: a run of `ps` for each one would hold up
 * everything. What belongs to other users is told by `ps` alone, and so are all processes at once.
 */
export function makeDarwinTable(load: () => DarwinCalls, others: ProcessTable = psTable): ProcessTable {
  const info = Buffer.alloc(INFO_BYTES)
  let calls: DarwinCalls | undefined
  let memory: Buffer | undefined
  const isKnown = (pid: number) => {
    try {
      calls ??= load()
      return calls.processInfo(pid, info) === INFO_BYTES
    } catch {
      return false
    }
  }
  const commandOf = (pid: number) => {
    memory ??= Buffer.alloc(MOST_ARGUMENTS)
    return commandIn(memory.subarray(0, calls!.processArguments(pid, memory)))
  }
  /** `ps` says 0 of every session, and the jobs of a terminal are known by nothing else. */
  const withSessions = (rows: readonly ProcessRow[]): readonly ProcessRow[] => {
    try {
      const { sessionOf } = (calls ??= load())
      return rows.map((row) => ({ ...row, sessionId: Math.max(0, sessionOf(row.pid)) }))
    } catch {
      return rows
    }
  }
  return {
    row: (pid) => {
      const row = isKnown(pid) ? rowIn(info, pid) : others.row(pid)
      return row && withSessions([row])[0]
    },
    originOf: (pid) =>
      isKnown(pid) ? { parentPid: parentIn(info), command: commandOf(pid) } : others.originOf(pid),
    snapshot: async () => {
      const rows = await others.snapshot()
      return rows && withSessions(rows)
    },
  }
}

const parentIn = (info: Buffer) => info.readUInt32LE(PARENT) || undefined

const rowIn = (info: Buffer, pid: number): ProcessRow => ({
  pid,
  parentPid: parentIn(info),
  processGroupId: info.readUInt32LE(GROUP),
  sessionId: 0,
  startKey: startKeyOf(Number(info.readBigUInt64LE(START_SECONDS))),
  defunct: info.readUInt32LE(STATUS) === ENDED,
})

/** As `ps` writes it: rows of both are compared. */
function startKeyOf(seconds: number): string {
  const [day, date, month, year, time] = new Date(seconds * 1000).toUTCString().split(/,? /)
  return `${day} ${month} ${String(Number(date)).padStart(2)} ${time} ${year}`
}

/** How many arguments there are, the path of the program, zeros up to a full word, and the arguments. */
function commandIn(told: Buffer): string {
  if (told.length < 4) return ''
  const count = told.readInt32LE(0)
  const [, words = ''] = /^[^\0]*\0+([^]*)$/.exec(told.toString('utf8', 4)) ?? []
  return words.split('\0', count).join(' ')
}

export const darwinTable = makeDarwinTable(() => {
  // The library is native code: a broken one must not keep the application from starting.
  const koffi = createRequire(import.meta.url)('koffi') as typeof import('koffi')
  const system = koffi.load(null)
  const pidInfo = system.func('int proc_pidinfo(int, int, uint64_t, void *, int)')
  const sessionOf = system.func('int getsid(int)')
  const sysctl = system.func('int sysctl(int *, uint32_t, void *, size_t *, void *, size_t)')
  return {
    sessionOf,
    processInfo: (pid, into) => pidInfo(pid, 3, 1, into, into.length),
    processArguments: (pid, into) => {
      const length = BigUint64Array.of(BigInt(into.length))
      return sysctl(Int32Array.of(1, 49, pid), 3, into, length, null, 0) === 0 ? Number(length[0]) : 0
    },
  }
})
