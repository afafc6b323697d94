import type { CanvasDoc, CanvasNode } from '../../shared/canvas/types.ts'
import { median, timeOf } from '../../test/benchmark.ts'
import type { Benchmark } from '../../test/benchmark.ts'
import { openCanvases } from './canvases.fixture.ts'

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
const edited = (round: number): CanvasDoc => {
  const notes = Array.from({ length: 150 }, (_, index): CanvasNode => {
    const text = index === 0 ? `edit ${round}` : `note ${index}`
    return { ...place, id: `note-${index}`, type: 'text', text }
  })
  return { nodes: [queue, ...notes], edges: [] }
}

/** As the work records would hold them. */
const count = (name: string, last: number) =>
  `${name} (${name}) AS (SELECT 1 UNION ALL SELECT ${name} + 1 FROM ${name} WHERE ${name} < ${last})`
const FACT = `'here', 'here', 'here', task`
const INSERT_TASKS = `WITH RECURSIVE ${count('task', TASKS)}
  INSERT INTO work_tasks (canvas_name, node_id, task_id, entity_home, fact_event_home, fact_entity_home, fact_seq,
    state, brief_message_id, created_at, updated_at, origin_at, received_at)
  SELECT 'busy', 'queue', 'task-' || task, ${FACT}, 'submitted', 'm', printf('%06d', task), 'now', 'now', 'now' FROM task`
const INSERT_MESSAGES = `WITH RECURSIVE ${count('task', TASKS)}, ${count('message', MESSAGES)}
  INSERT INTO work_task_messages (canvas_name, node_id, parent_lane, item_id, message_id, position, message_kind,
    entity_home, fact_event_home, fact_entity_home, fact_seq, role, parts_json, origin_at, received_at)
  SELECT 'busy', 'queue', 'task', 'task-' || task, task || '-' || message, message - 1, 'history', ${FACT}, 'user',
    json_array(json_object('kind', 'text', 'text', 'Message ' || message || ': the login page needs care.')), 'now', 'now'
  FROM task, message`

async function openBusyCanvas() {
  const canvases = await openCanvases()
  const { run, service, tamper } = canvases
  for (const name of ['quiet', 'busy']) await run(service.write(name, edited(0)))
  tamper(INSERT_TASKS)
  tamper(INSERT_MESSAGES)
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
