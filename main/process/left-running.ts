import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { below, endProcesses } from './offspring.ts'
import type { ProcessRow } from './process-row.ts'
import { processTable } from './process-table.ts'

/** What ends sooner needs nobody who ends it. */
const LOOK_MS = 20_000

/**
 * For a program that may go on when the application is killed, or leave something running: the next start finds both in
 * the folder, which no other installation uses. Call what comes back once the program has ended.
 *
 * Each process has an empty file, and all that is known of it stands in the name: a name cannot be half written.
 */
export function noteRunning(folder: string, pid: number | undefined): () => void {
  const program = pid === undefined ? undefined : processTable.row(pid)
  if (!program) return () => {}
  let noted: readonly string[] = []
  const note = (rows: readonly ProcessRow[]) => {
    const names = rows.map((row) => nameOf(row))
    try {
      mkdirSync(folder, { recursive: true, mode: 0o700 })
      for (const name of names) if (!noted.includes(name)) writeFileSync(join(folder, name), '')
      for (const name of noted) if (!names.includes(name)) rmSync(join(folder, name), { force: true })
      noted = names
    } catch (error) {
      console.error(`[process] what ${pid} runs may outlive a crash, since it cannot be noted:`, error)
    }
  }
  note([program])
  let hasEnded = false
  const look = async () => {
    const rows = await processTable.snapshot()
    if (rows && !hasEnded) note([program, ...below(program.pid, rows)])
  }
  const looks = setInterval(look, LOOK_MS).unref()
  return () => {
    hasEnded = true
    clearInterval(looks)
    note([])
  }
}

/** Ends what a killed application has left, with all that it runs. Comes back when it has ended. */
export async function endLeftRunning(folder: string): Promise<void> {
  const names = existsSync(folder) ? readdirSync(folder) : []
  if (names.length === 0) return
  const rows = await processTable.snapshot()
  if (!rows) throw new Error('the system does not tell what runs')
  const start = machineStart()
  const running = new Map(rows.map((row) => [nameOf(row, start), row]))
  for (const name of names) {
    if (!running.has(name)) rmSync(join(folder, name), { recursive: true, force: true })
  }
  const left = names.flatMap((name) => running.get(name) ?? [])
  const families = left.flatMap((row) => [row, ...below(row.pid, rows)])
  // An agent may have started this application anew, and would take it along.
  if (!families.some(({ pid }) => pid === process.pid)) await endProcesses([...new Set(families)])
}

/** No other process has the same, whatever number it gets, also after the machine has started anew. */
const nameOf = ({ pid, startKey }: ProcessRow, start = machineStart()): string =>
  encodeURIComponent([pid, startKey, start].join(' '))

/** Linux counts the start of its processes from here on. Elsewhere that is a date. */
function machineStart(): string {
  try {
    return readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim()
  } catch {
    return ''
  }
}
