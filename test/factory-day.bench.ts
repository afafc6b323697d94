import type { Benchmark } from './benchmark.ts'
import { liveThrough } from './harness/factory-day.ts'

const PATIENCE_SECONDS = 900

/** Twenty agents and three hundred tasks, with everything that goes wrong on a day. SEED repeats one. */
async function measure() {
  const seed = Number(process.env.SEED ?? Date.now() % 1_000_000)
  console.log(`seed ${seed}`)
  // A page that crashes more often is not loaded again.
  const day = { agents: 20, tasks: 300, pageKills: 3, kills: 4, patienceMs: PATIENCE_SECONDS * 1000 }
  const { open, shared, repeated, seconds } = await liveThrough({ seed, ...day })
  const problems = [
    ...open,
    ...shared.map((task) => `shared: ${task}`),
    ...repeated.map((task) => `twice: ${task}`),
  ]
  if (problems.length > 0) throw new Error(problems.join('\n'))
  return { ours: seconds, yardstick: PATIENCE_SECONDS, unit: 's' }
}

export default [{ name: 'a day of twenty agents', limit: 1, measure }] satisfies readonly Benchmark[]
