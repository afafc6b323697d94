import { setTimeout as sleep } from 'node:timers/promises'
import type { OrlendRendererApi } from '../shared/ipc/page-api.ts'
import type { Benchmark } from './benchmark.ts'
import { becomeCenter } from './harness/canvas.ts'
import { startTwoStations } from './harness/second-station.ts'

declare const orlend: OrlendRendererApi

const MINUTES = 2
/** Until everything that follows an enrolment is said. */
const REST_MS = 20_000

/** Two stations with nothing to tell each other. */
async function measure(): Promise<number> {
  await using stations = await startTwoStations()
  const { page } = stations.center
  await becomeCenter(page)
  await stations.enrol()
  // Its chat agents are looked for over connections of their own.
  await page.evaluate(async () => {
    const box = { id: 'box', label: 'Box', kind: 'remote', sshEndpoint: 'box' } as const
    await orlend.hostsUpsert({ ...box, capabilities: ['terminal'] })
  })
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
