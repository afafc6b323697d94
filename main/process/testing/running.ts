import { execFileSync } from 'node:child_process'
import { randomInt } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'

/** An unusual number of seconds to sleep: whoever has it on its command line belongs to one test. */
export function makeMarker(): string {
  return `3${randomInt(1e8, 1e9)}`
}

export function runningWith(marker: string): readonly number[] {
  const rows = execFileSync('ps', ['-axwwo', 'pid=,stat=,args=']).toString().split('\n')
  const alive = rows.filter((row) => row.includes(marker) && !/^\s*\d+ Z/.test(row))
  return alive.map((row) => Number.parseInt(row, 10))
}

export async function until(condition: () => boolean, timeoutMs = 60_000): Promise<void> {
  const deadline = performance.now() + timeoutMs
  while (!condition()) {
    if (performance.now() > deadline) throw new Error(`timed out waiting for ${condition}`)
    await sleep(10)
  }
}
