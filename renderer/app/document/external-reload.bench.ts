/*
 * Measures how long a new task in a long list keeps the main process and the page busy. Both
 * halves run in this one process: the bridge is replaced by a function that reads, encodes and
 * decodes the answer, and the time is split between the two sides. The page first shows and
 * accepts a full read; each round then adds a task and waits for the reload.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { canvasCalls } from '../../../main/canvas/canvas-calls.ts'
import { insertTasks } from '../../../main/canvas/many-tasks.fixture.ts'
import { done, openFactory } from '../../../main/work/factory.fixture.ts'
import { createCodec } from '../../../platform/page/codec.ts'
import { canvas, queue } from '../../../shared/canvas/fixtures.ts'
import type { CanvasRead, KnownCanvas } from '../../../shared/ipc/records/canvas.ts'
import type { Benchmark } from '../../../test/benchmark.ts'
import { median } from '../../../test/benchmark.ts'
import { replaceOrlendApi } from '../bridge.ts'
import { state$ } from '../state.ts'
import { showCanvas } from './document.ts'
import { canvasExternalReload } from './external-reload.ts'

const TASKS = 5000
const ROUNDS = 50

/** How long each process is busy until a new task stands in the page, without the drawing. */
async function measureNewTask() {
  const home = mkdtempSync('/tmp/road-')
  const { run, work, canvases, close } = await openFactory(home)
  await run(canvases.write('yard', canvas([queue('todo')])))
  // Node's SQLite enforces foreign keys unless told otherwise; with that off, the rows can be put
  // in directly whatever they refer to.
  const database = new DatabaseSync(join(home, 'orlend.db'), { enableForeignKeyConstraints: false })
  for (const sql of insertTasks('yard', 'todo', TASKS, 5)) database.exec(sql)
  database.close()

  const { readCanvas } = canvasCalls({
    run: run as never,
    snapshots: undefined as never,
    regionRollups: undefined as never,
  })
  const { encode, createDecoder } = createCodec()
  // Holds the time of the latest call only, so a round has to read it before the next one starts.
  let inMain = 0
  const call = async (name: string, known?: KnownCanvas) => {
    const start = performance.now()
    const parts = encode(await readCanvas(undefined as never, name, known))
    // The clock stops after encoding. Decoding happens later and therefore counts as the page's
    // time.
    inMain = performance.now() - start
    let answer: unknown
    const receive = createDecoder((value) => (answer = value))
    parts.forEach(receive)
    return answer as CanvasRead
  }
  replaceOrlendApi({ readCanvas: call })
  const first = await call('yard')
  showCanvas(first)
  canvasExternalReload.accept(first)

  const times = { main: [] as number[], page: [] as number[] }
  for (let round = 1; round <= ROUNDS; round++) {
    // Creating the task stays outside the measured time.
    await done(work.workTaskCreate('yard', 'todo', `task ${round}`))
    const start = performance.now()
    await canvasExternalReload.changed('yard')
    const took = performance.now() - start
    times.main.push(inMain)
    times.page.push(took - inMain)
    const queue = state$.getState().doc.nodes.find(({ id }) => id === 'todo')
    // A reload that brought nothing would look very fast, so each round proves that its task
    // arrived.
    if (queue?.devev?.tasks?.items.length !== TASKS + round) throw new Error('the page lacks a task')
    // The next read would wait as long.
    await new Promise((resolve) => setTimeout(resolve, took + 5))
  }
  await close()
  rmSync(home, { recursive: true })
  return { main: median(times.main), page: median(times.page) }
}

let measured: ReturnType<typeof measureNewTask> | undefined

const budget = (process: 'main' | 'page'): Benchmark => ({
  name: `a new task among ${TASKS} holds up the ${process} process for at most 10 ms`,
  limit: 1,
  measure: async () => ({
    ours: (await (measured ??= measureNewTask()))[process],
    yardstick: 10,
    unit: 'ms',
  }),
})

export default [budget('main'), budget('page')]
