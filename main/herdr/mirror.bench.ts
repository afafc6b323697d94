import { mkdtempSync, rmSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Benchmark } from '../../test/benchmark.ts'
import { StandInHerdr } from '../../test/harness/herdr.ts'
import { LocalMirrorTransport } from './local-mirror-transport.ts'
import { HerdrMirror } from './mirror.ts'

const PANES = 200
const CHANGES_PER_SECOND = 50
/** The quietest one counts: others use the machine too. */
const WINDOWS = 5
const WINDOW_MS = 1000
const BUDGET_CORES = 0.1

const following: Benchmark = {
  name: `mirroring ${PANES} herdr panes that each change ${CHANGES_PER_SECOND} times a second`,
  limit: 1,
  measure: async () => {
    const home = mkdtempSync('/tmp/or-')
    await using herdr = new StandInHerdr(home, { STAND_IN_HERDR_CHANGING: `${PANES} ${CHANGES_PER_SECOND}` })
    await herdr.start()
    const mirror = new HerdrMirror('local', new LocalMirrorTransport(herdr.socket))
    mirror.start()
    while (mirror.listPanes()?.length !== PANES) await sleep(20)
    let notices = 0
    mirror.onChange(() => notices++)
    await sleep(1000)

    notices = 0
    const windows: number[] = []
    while (windows.length < WINDOWS) windows.push(await coresUsedWithin(WINDOW_MS))
    // Five windows need at least 25 notices. With fewer the mirror hardly followed anything, and a
    // low figure would mean nothing.
    if (notices < WINDOWS * 5) throw new Error(`only ${notices} notices of change`)
    mirror.stop()
    rmSync(home, { recursive: true })
    return { ours: Math.min(...windows), yardstick: BUDGET_CORES, unit: 'cores' }
  },
}

async function coresUsedWithin(ms: number): Promise<number> {
  const start = performance.now()
  const before = process.cpuUsage()
  await sleep(ms)
  const { user, system } = process.cpuUsage(before)
  // cpuUsage counts microseconds and the clock milliseconds: 50,000 µs within 1000 ms is 50 /
  // 1000, or 0.05 cores.
  return (user + system) / 1000 / (performance.now() - start)
}

export default [following]
