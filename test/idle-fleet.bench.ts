import { setTimeout as sleep } from 'node:timers/promises'
import type { Benchmark } from './benchmark.ts'
import { becomeCenter } from './harness/canvas.ts'
import { startTwoStations } from './harness/second-station.ts'

const MINUTES = 2
/** Until everything that follows an enrolment is said. */
const REST_MS = 20_000

/** Two stations with nothing to tell each other. */
async function measure(): Promise<number> {
  await using stations = await startTwoStations()
  await becomeCenter(stations.center.page)
  await stations.enrol()
  await sleep(REST_MS)
  const before = stations.server.line.bytesCarried()
  await sleep(MINUTES * 60_000)
  return (stations.server.line.bytesCarried() - before) / MINUTES
}

export default [
  {
    name: 'what an idle session sends in a minute',
    limit: 1,
    measure: async () => ({ ours: await measure(), yardstick: 2048, unit: 'bytes' }),
  },
] satisfies readonly Benchmark[]
