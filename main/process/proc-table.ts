import { closeSync, openSync, readdirSync, readFileSync, readSync } from 'node:fs'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { ProcessRow, ProcessTable } from './process-row.ts'

const READS_PER_TURN = 64
const MAX_ROUNDS = 10

/**
 * Linux tells all about a process without a child. The start is counted in ticks since boot: unlike the date
 * that `ps` makes of it, it does not move when the system clock is set.
 */
export const procTable: ProcessTable = {
  row: (pid) => readStat(String(pid)),
  originOf: (pid) => {
    const stat = readStat(String(pid))
    return stat && { parentPid: stat.parentPid, command: readCommand(pid) }
  },
  snapshot: async () => {
    const rows: ProcessRow[] = []
    const read = new Set<string>()
    // Whoever forks and ends while the list is read would hide its child: newcomers are read too.
    for (let round = 0; round < MAX_ROUNDS; round++) {
      const found = listProc().filter((name) => isDigit(name.charCodeAt(0)) && !read.has(name))
      if (found.length === 0) break
      for (const name of found) {
        read.add(name)
        if (read.size % READS_PER_TURN === 0) await nextTurn()
        const stat = readStat(name)
        if (stat) rows.push(stat)
      }
    }
    return rows.some((row) => row.pid === process.pid) ? rows : undefined
  },
}

export function parseStat(text: string): ProcessRow | undefined {
  // The command name stands in parentheses and may itself hold blanks and parentheses.
  const fields = text.slice(text.lastIndexOf(')') + 2).split(' ')
  const [state, parentPid, processGroupId, sessionId] = fields
  const startKey = fields[19]
  if (!startKey) return undefined
  return {
    pid: Number.parseInt(text, 10),
    parentPid: Number(parentPid) || undefined,
    processGroupId: Number(processGroupId),
    sessionId: Number(sessionId),
    startKey,
    defunct: state === 'Z' || state === 'X',
  }
}

const buffer = Buffer.allocUnsafe(4096)

function readStat(pid: string) {
  let descriptor: number
  try {
    descriptor = openSync(`/proc/${pid}/stat`, 'r')
  } catch {
    return undefined
  }
  try {
    return parseStat(buffer.toString('latin1', 0, readSync(descriptor, buffer, 0, buffer.length, 0)))
  } catch {
    return undefined
  } finally {
    closeSync(descriptor)
  }
}

/** Empty once it has ended. */
function readCommand(pid: number): string {
  try {
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ')
  } catch {
    return ''
  }
}

function listProc(): readonly string[] {
  try {
    return readdirSync('/proc')
  } catch {
    return []
  }
}

function isDigit(code: number): boolean {
  return code >= 48 && code <= 57
}
