import { setTimeout as sleep } from 'node:timers/promises'
import { signalMember } from './process-family.ts'
import type { ProcessRow } from './process-row.ts'
import { processTable } from './process-table.ts'
import { isSharedServer } from './shared-servers.ts'

const GRACE_MS = 2000

/**
 * Finds what runs below a process now, in whatever group or session: agents give each of their commands one of its own,
 * and leave it running when they are ended. Answers how to end it.
 */
export async function offspringOf(pid: number | undefined): Promise<() => void> {
  const found = pid === undefined ? [] : below(pid, (await processTable.snapshot()) ?? [])
  return () => void endProcesses(found)
}

/** Without what serves other agents as well, whoever has started it. */
export function below(pid: number, rows: readonly ProcessRow[]): readonly ProcessRow[] {
  const byParent = Map.groupBy(rows, (row) => row.parentPid)
  const isItsOwn = (row: ProcessRow) => !isSharedServer(processTable.originOf(row.pid)?.command ?? '')
  const childrenOf = (parent: number): readonly ProcessRow[] =>
    (byParent.get(parent) ?? []).filter(isItsOwn).flatMap((row) => [row, ...childrenOf(row.pid)])
  return childrenOf(pid)
}

/** Asks them first. Comes back when they have ended. */
export async function endProcesses(rows: readonly ProcessRow[]): Promise<void> {
  if (rows.length === 0) return
  const signalAll = (signal: 'SIGTERM' | 'SIGKILL') => {
    for (const row of rows) signalMember(row, signal, processTable)
  }
  signalAll('SIGTERM')
  await sleep(GRACE_MS, undefined, { ref: false })
  signalAll('SIGKILL')
}
