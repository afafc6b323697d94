/*
 * Measures what thousands of tasks in the work records cost a canvas. Both benchmarks open a
 * database of their own with two canvases of equal content, of which only `busy` gets tasks. One
 * times a read of it after a first read is done; the other times a write followed by a read on
 * each canvas, so that the one without tasks serves as the yardstick.
 */
import type { CanvasDoc, CanvasNode } from '../../shared/canvas/types.ts'
import { median, timeOf } from '../../test/benchmark.ts'
import type { Benchmark } from '../../test/benchmark.ts'
import { openCanvases } from './canvases.fixture.ts'
import { insertTasks } from './many-tasks.fixture.ts'

const TASKS = 5000
const MESSAGES = 5
const ROUNDS = 300

const place = { x: 0, y: 0, width: 240, height: 100 }
const queue: CanvasNode = {
  ...place,
  id: 'queue',
  type: 'text',
  text: 'tasks',
  devev: { entity: { kind: 'task' } },
}
/**
 * The round goes only into the text of the first note, so two rounds differ in one node out of
 * 151. Round 0 is what openBusyCanvas stores; the timed rounds start at 1, which makes the first
 * timed write a real change.
 */
const edited = (round: number): CanvasDoc => {
  const notes = Array.from({ length: 150 }, (_, index): CanvasNode => {
    const text = index === 0 ? `edit ${round}` : `note ${index}`
    return { ...place, id: `note-${index}`, type: 'text', text }
  })
  return { nodes: [queue, ...notes], edges: [] }
}

async function openBusyCanvas() {
  const canvases = await openCanvases()
  const { run, service, tamper } = canvases
  for (const name of ['quiet', 'busy']) await run(service.write(name, edited(0)))
  for (const sql of insertTasks('busy', 'queue', TASKS, MESSAGES)) tamper(sql)
  // Besides checking the rows, this read loads the tasks before any clock runs.
  const { doc } = await run(service.read('busy'))
  const tasks = doc.nodes[0]!.devev!.tasks!.items
  if (tasks.length !== TASKS || tasks[0]!.history.length !== MESSAGES) throw new Error('tasks are missing')
  return canvases
}

export default [
  {
    name: `a canvas with ${TASKS} tasks of ${MESSAGES} messages is read within its budget of 5 ms when nothing changed`,
    limit: 1,
    async measure() {
      const { run, service, discard } = await openBusyCanvas()
      const ours = await timeOf(() => run(service.read('busy')))
      await discard()
      return { ours, yardstick: 5, unit: 'ms' }
    },
  },
  {
    name: `an edit beside ${TASKS} tasks costs what it costs without them`,
    limit: 1.25,
    async measure() {
      const { run, service, discard } = await openBusyCanvas()
      const times = { busy: [] as number[], quiet: [] as number[] }
      for (let round = 1; round <= ROUNDS; round++) {
        // In turns: what one leaves to do slows the next.
        const order = ['quiet', 'busy'] as const
        // Odd rounds take quiet first, even rounds busy, so over 300 rounds each goes first 150
        // times.
        for (const name of round % 2 ? order : order.toReversed()) {
          const start = performance.now()
          await run(service.write(name, edited(round)))
          await run(service.read(name))
          times[name].push(performance.now() - start)
        }
      }
      await discard()
      return { ours: median(times.busy), yardstick: median(times.quiet), unit: 'ms' }
    },
  },
] satisfies readonly Benchmark[]
