/*
 * Measures what a playing canvas with twenty agents costs at rest, and how long the slowest of ten
 * tasks takes to reach an agent. Both benchmarks draw on a single run of measure(), shared through
 * `measured`. The run follows the agents by counting texts in their common log file.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { OrlendRendererApi } from '../shared/ipc/page-api.ts'
import type { Benchmark } from './benchmark.ts'
import { HomeWithAgents } from './harness/agents.ts'
import { startApplication, until } from './harness/application.ts'
import { becomeCenter, writeAside } from './harness/canvas.ts'
import { plant } from './harness/factory-day.ts'
import { idle, usage } from './harness/usage.ts'

declare const orlend: OrlendRendererApi

const AGENTS = 20
const TASKS = 10
const QUIET_SECONDS = 60

interface Measured {
  readonly idleCores: number
  readonly slowestTaskMs: number
}

/** Twenty agents wait on a canvas that plays. First nothing happens, then one task after the other comes. */
async function measure(): Promise<Measured> {
  using home = new HomeWithAgents()
  const log = join(home.path, 'agents.log')
  const env = { STAND_IN_LOG: log, STAND_IN_FACTORY: '1', STAND_IN_WORK_MS: '10' }
  await using app = await startApplication({ home: home.path, env })
  const { page } = app
  await becomeCenter(page)
  await writeAside(page, plant(AGENTS, home.path))
  await page.evaluate(() => orlend.factoryPauseSet('factory', { kind: 'canvas' }, false))
  // Splitting gives one piece more than there are matches: three matches make four pieces. Without
  // a file the count is 0.
  const logged = (text: string) => (existsSync(log) ? readFileSync(log, 'utf8').split(text).length - 1 : 0)
  await until(
    () => logged('"event":"start"') >= AGENTS,
    () => 'not all agents started',
  )
  const pid = app.process.pid!
  // A start that has no backup of the day yet begins to make one after twenty seconds.
  await sleep(25_000)
  await idle(pid)
  const before = usage(pid).seconds
  await sleep(QUIET_SECONDS * 1000)
  // Processor seconds per second of waiting: 1.2 seconds used within 60 give 0.02 cores.
  const idleCores = (usage(pid).seconds - before) / QUIET_SECONDS

  const times: number[] = []
  for (let task = 0; task < TASKS; task++) {
    const start = performance.now()
    const id = await page.evaluate(async () => {
      const result = await orlend.workTaskCreate('factory', 'q', 'do it')
      // On failure the message takes the place of the id and so ends up in the error below.
      return result.ok ? result.data.id : result.message
    })
    await until(
      () => logged(`[factory claim] task ${id}`) > 0,
      () => `nobody was told of task ${id}`,
    )
    times.push(performance.now() - start)
    // Lies outside the timed span and lets the agents settle before the next task.
    await sleep(1000)
  }
  return { idleCores, slowestTaskMs: Math.max(...times) }
}

let measured: Promise<Measured> | undefined
/**
 * Keeps the promise, not the result, so a second caller joins a run in progress and shares its
 * failure too.
 */
const once = () => (measured ??= measure())

export default [
  {
    name: 'a playing factory with nothing to do',
    limit: 1,
    measure: async () => ({ ours: (await once()).idleCores, yardstick: 0.01, unit: 'cores' }),
  },
  {
    name: 'from a new task to its first character in the terminal of an idle agent',
    limit: 1,
    measure: async () => ({ ours: (await once()).slowestTaskMs, yardstick: 1000, unit: 'ms' }),
  },
] satisfies readonly Benchmark[]
