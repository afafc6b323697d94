import { kindOf, roleOfNode } from '../../../shared/canvas/kinds.ts'
import type { CanvasDoc, CanvasNode } from '../../../shared/canvas/types.ts'
import type { PauseState } from '../../../shared/ipc/records/factory.ts'
import { isClaimedState } from '../../../shared/work/task-states.ts'
import type { Task } from '../../../shared/work/types.ts'
import { pauseOfQueue } from '../../cards/pause.ts'

/** What the operator does next, so that an agent takes a task. Nothing while the canvas goes on by itself. */
export function nextStep(doc: CanvasDoc, pause: PauseState): string | undefined {
  const { nodes, edges } = doc
  const queues = nodes.filter((node) => kindOf(node) === 'task')
  const agents = new Set(nodes.filter((node) => roleOfNode(node) === 'actor').map(({ id }) => id))
  if (queues.length === 0) {
    // Several agents without tasks are how somebody wants it.
    return agents.size === 1 && nodes.length === 1 ? 'Add tasks, for the agent to work through.' : undefined
  }
  const isFirst = queues.length === 1
  if (agents.size === 0) return isFirst ? 'Add an agent, to work through the tasks.' : undefined

  const served = new Set(
    edges.flatMap(({ fromNode, toNode }) =>
      agents.has(fromNode) ? [toNode] : agents.has(toNode) ? [fromNode] : [],
    ),
  )
  const reached = queues.filter(({ id }) => served.has(id))
  if (isFirst && reached.length === 0) {
    return 'Connect agent and tasks: point at one card, and drag from a ring on its edge to the other.'
  }
  if (isFirst && itemsOf(queues[0]!).length === 0) {
    return 'Double-click the tasks card to write the first task.'
  }
  const tasks = reached.flatMap(itemsOf)
  const waiting = tasks.filter(isWaiting).length
  if (waiting === 0) return undefined
  const tasksWait = waiting === 1 ? '1 task waits' : `${waiting} tasks wait`
  if (!pause.playing) return `${tasksWait}: press “paused” at the top to play.`
  if (tasks.some(({ state }) => isClaimedState(state))) return undefined
  const pauses = reached.map((queue) => itemsOf(queue).some(isWaiting) && pauseOfQueue(pause, doc, queue.id))
  const paused = pauses.find(Boolean)
  return paused ? `${tasksWait}: resume ${paused}.` : `${tasksWait}${NOBODY_COMES}`
}

/** True as well for the moment before an agent takes a new task. */
export const NOBODY_COMES = ' for an agent: double-click a connected one to see whether it runs.'

const isWaiting = ({ state }: Task) => state === 'submitted'

const itemsOf = ({ devev }: CanvasNode) => devev?.tasks?.items ?? []
