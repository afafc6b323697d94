/*
 * Measures how long a new task takes, from its creation to the serialised change, in an
 * installation with a year of records and in an empty one. `measure` prepares both, lets `addTask`
 * time one task after another in each, and returns the two medians.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { changesBetween } from '../../shared/ipc/changes.ts'
import { type Benchmark, median } from '../../test/benchmark.ts'
import { giveYear } from '../../test/harness/past.ts'
import { done, openFactory } from './factory.fixture.ts'
import type { OpenFactory } from './factory.fixture.ts'

const ROUNDS = 200
const CANVAS = 'plant-01'

/** All that stands between the operator's new task and its card, but for the page itself. */
async function addTask({ run, canvases, work }: OpenFactory, text: string): Promise<number> {
  // Read before the clock starts: the timed part creates the task, reads the canvas again,
  // compares and serialises.
  const before = await run(canvases.read(CANVAS))
  const start = performance.now()
  await done(work.workTaskCreate(CANVAS, 'q0', text))
  JSON.stringify(changesBetween(before, await run(canvases.read(CANVAS))))
  return performance.now() - start
}

async function measure() {
  const home = mkdtempSync(join(tmpdir(), 'orlend-bench-'))
  for (const name of ['old', 'new']) mkdirSync(join(home, name))
  // The records must be there before `openFactory` opens this folder.
  giveYear(join(home, 'old', 'orlend.db'))
  const factories = { old: await openFactory(join(home, 'old')), new: await openFactory(join(home, 'new')) }
  // Both installations start from the same canvas, so that they differ in their records and not in
  // what is drawn.
  const { doc } = await factories.old.run(factories.old.canvases.read(CANVAS))
  await factories.new.run(factories.new.canvases.write(CANVAS, doc))
  const times = { old: [] as number[], new: [] as number[] }
  for (let round = 0; round < ROUNDS; round++) {
    // In turns, so that a busy machine slows both alike.
    const order = ['old', 'new'] as const
    // Round 0 starts with the new one, round 1 with the old one. `toReversed` makes a copy and
    // leaves `order` as it is.
    for (const name of round % 2 ? order : order.toReversed()) {
      times[name].push(await addTask(factories[name], `Task ${round}`))
    }
  }
  for (const { close } of Object.values(factories)) await close()
  rmSync(home, { recursive: true })
  return { ours: median(times.old), yardstick: median(times.new), unit: 'ms' }
}

export default [
  {
    name: 'a new task beside 250,000 records, until its card can be shown, against one in a new installation',
    limit: 1.5,
    notAfterYear: 'it compares both',
    measure,
  },
] satisfies readonly Benchmark[]
