/*
 * Times how long the fleet manager takes to notice that a Remote has fallen silent, and that it
 * answers again. One run with two stations yields both figures, which the two benchmarks share.
 */
import type { Benchmark } from './benchmark.ts'
import { becomeCenter } from './harness/canvas.ts'
import { startTwoStations } from './harness/second-station.ts'

const LIMIT_S = 120

/** The line of a Remote falls silent, and later is there again, before the eyes of the operator. */
async function measure() {
  await using stations = await startTwoStations()
  const { page } = stations.center
  const { line } = stations.server
  await becomeCenter(page)
  await stations.enrol()
  await page.getByRole('button', { name: 'Open fleet manager' }).click()
  const secondsUntil = async (text: string) => {
    const start = performance.now()
    await page
      .getByText(text)
      .first()
      .waitFor({ timeout: 3 * LIMIT_S * 1000 })
    return (performance.now() - start) / 1000
  }
  // The Remote must be seen as reachable first, or `0/1` could be met before the silence began.
  await secondsUntil('1/1 reachable')
  line.fallSilent()
  const lost = await secondsUntil('0/1 reachable')
  line.mend()
  return { lost, back: await secondsUntil('1/1 reachable') }
}

let measured: ReturnType<typeof measure> | undefined
const secondsOf = (what: 'lost' | 'back') => async () => ({
  ours: (await (measured ??= measure()))[what],
  yardstick: LIMIT_S,
  unit: 's',
})

export default [
  { name: 'a Remote that fell silent is shown as unreachable', limit: 1, measure: secondsOf('lost') },
  { name: 'a Remote that answers again is shown as reachable', limit: 1, measure: secondsOf('back') },
] satisfies readonly Benchmark[]
