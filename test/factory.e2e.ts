import { expect, test } from 'vitest'
import { liveThrough } from './harness/factory-day.ts'

test('a day in small ends with every task done, by one agent, who was told once', async () => {
  const seed = Date.now() % 1_000_000
  console.log(`seed ${seed}`)
  const day = { agents: 4, tasks: 16, pageKills: 1, kills: 1, patienceMs: 240_000 }
  expect(await liveThrough({ seed, ...day })).toMatchObject({ open: [], shared: [], repeated: [] })
})
