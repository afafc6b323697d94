import { signalMember } from './process-family.ts'
import { processTable } from './process-table.ts'

const GRACE_MS = 2000

/**
 * Finds what runs below a process now, in whatever group or session: agents give each of their commands one of its own,
 * and leave it running when they are ended. Answers how to end it.
 */
export async function offspringOf(pid: number | undefined): Promise<() => void> {
  const rows = (await processTable.snapshot()) ?? []
  const byParent = Map.groupBy(rows, (row) => row.parentPid)
  const below = (parent: number): typeof rows =>
    (byParent.get(parent) ?? []).flatMap((row) => [row, ...below(row.pid)])
  const found = pid === undefined ? [] : below(pid)
  const signalAll = (signal: 'SIGTERM' | 'SIGKILL') => {
    for (const row of found) signalMember(row, signal, processTable)
  }
  return () => {
    signalAll('SIGTERM')
    setTimeout(signalAll, GRACE_MS, 'SIGKILL').unref()
  }
}
