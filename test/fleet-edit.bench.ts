/*
 * Measures how long an edit on the center takes to reach the factory of a remote over a slowed
 * line, and gives the median of several edits. A first edit, which is not timed, shows that the
 * two are connected. Progress is read from the remote's log and its canvas.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { canvas, note } from '../shared/canvas/fixtures.ts'
import { type Benchmark, median } from './benchmark.ts'
import { until } from './harness/application.ts'
import { becomeCenter, writeAside } from './harness/canvas.ts'
import { startTwoStations } from './harness/second-station.ts'

const LINE_MS = 50
const EDITS = 9
const REST_MS = 500
const CYCLE = '[orlend:kernel-observation]'

/** From the edit on the Ruvoded Center until the factory of a Remote has gone through its canvases. */
async function measure(): Promise<number> {
  await using stations = await startTwoStations({ remote: { env: { ORLEND_KERNEL_OBSERVATIONS: '1' } } })
  const { page } = stations.center
  stations.server.line.slowDown(LINE_MS)
  await becomeCenter(page)
  await stations.enrol()
  // One more than the number of marks in the log, which does no harm as counts are only compared
  // with each other.
  const cycles = () => stations.remote.log().split(CYCLE).length
  const arrived = async () => (await stations.remote.canvas().catch(() => undefined))?.nodes[0]?.id
  await writeAside(page, canvas([note('first')]))
  await until(
    async () => (await arrived()) === 'first',
    () => `the first edit never arrived:\n${stations.remote.log()}`,
  )
  const times: number[] = []
  for (let edit = 0; edit < EDITS; edit++) {
    await sleep(REST_MS)
    let before = cycles()
    const start = performance.now()
    await writeAside(page, canvas([note(`edit-${edit}`)]))
    // The factory may go through its canvases for other reasons as well.
    const hasPassed = async () => {
      // A pass counts only if the edit is there by then. Say before is 5: at 6 without the edit,
      // before becomes 6 and the wait goes on until 7.
      const passed = cycles()
      if (passed === before) return false
      before = passed
      return (await arrived()) === `edit-${edit}`
    }
    await until(hasPassed, () => `edit ${edit} never arrived:\n${stations.remote.log()}`)
    times.push(performance.now() - start)
  }
  return median(times)
}

export default [
  {
    name: `an edit reaches the factory of a Remote over a line of ${LINE_MS} ms`,
    limit: 1,
    measure: async () => ({ ours: await measure(), yardstick: 1000, unit: 'ms' }),
  },
] satisfies readonly Benchmark[]
