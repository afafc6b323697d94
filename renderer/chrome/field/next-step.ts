import { pauseOfQueue } from '../../../shared/canvas/factory-pause.ts'
import { nodeKind, roleOfNode } from '../../../shared/canvas/kinds.ts'
import { isGroup } from '../../../shared/canvas/regions.ts'
import type { CanvasDoc, CanvasNode } from '../../../shared/canvas/types.ts'
import { areConnected } from '../../../shared/canvas/work-target.ts'
import type { HeldUp, PauseState } from '../../../shared/ipc/records/factory.ts'
import type { Task } from '../../../shared/work/types.ts'
import { withAdvice } from '../../app/kernel.ts'

/**
 * What the operator does next, so that an agent takes a task. Nothing while the canvas goes on by itself. `heldUp` is
 * what stands still on this canvas.
 */
export function nextStep(
  doc: CanvasDoc,
  pause: PauseState,
  heldUp: readonly HeldUp[] = [],
): string | undefined {
  // Regions do not count: a canvas with nothing but a region is still empty.
  const nodes = doc.nodes.filter((node) => !isGroup(node))
  const queues = nodes.filter((node) => nodeKind(node) === 'task')
  const agents = nodes.filter((node) => roleOfNode(node) === 'actor')
  if (queues.length === 0) {
    // With several agents, the missing queue is intended.
    return agents.length === 1 && nodes.length === 1 ? 'Add tasks, for the agent to work through.' : undefined
  }
  const isFirst = queues.length === 1
  if (agents.length === 0) return isFirst ? 'Add an agent, to work through the tasks.' : undefined

  const agentsAt = ({ id }: CanvasNode) => agents.filter((agent) => areConnected(doc, id, agent.id))
  const reached = queues.filter((queue) => agentsAt(queue).length > 0)
  if (isFirst && reached.length === 0) {
    return 'Connect agent and tasks: drag from a ring on the edge of one card to the other, or use “Connect” in the bar below.'
  }
  if (isFirst && itemsOf(queues[0]!).length === 0) {
    return 'Double-click the tasks card, or press Enter on it, to write the first task.'
  }
  const waiting = queues.filter((queue) => itemsOf(queue).some(isWaiting))
  if (!pause.playing) {
    const served = waiting.filter((queue) => reached.includes(queue))
    return served.length > 0 ? `${tasksWaitAt(served)}: press “paused” at the top to play.` : undefined
  }

  const stoppages = heldUp.filter(({ kind }) => kind === 'asks' || kind === 'stands')
  for (const queue of waiting) {
    const paused = pauseOfQueue(pause, doc, queue.id)
    if (paused) return `${tasksWaitAt([queue])}: resume ${paused}.`
    const own = stoppages.find(({ nodeId, agentId }) => nodeId === queue.id && !agentId)
    if (own) return withAdvice(`${own.who} ${own.what}`, own)
    const theirs = agentsAt(queue).map(({ id }) => stoppages.find(({ agentId }) => agentId === id))
    const [first] = theirs
    // As long as one of these agents works, it takes the task sooner or later.
    if (first && !theirs.includes(undefined)) {
      return withAdvice(`${tasksWaitAt([queue])}: ${first.who} ${first.what}`, first)
    }
  }
  return undefined
}

function tasksWaitAt(queues: readonly CanvasNode[]): string {
  const { length } = queues.flatMap(itemsOf).filter(isWaiting)
  return length === 1 ? '1 task waits' : `${length} tasks wait`
}

const isWaiting = ({ state }: Task) => state === 'submitted'

const itemsOf = ({ devev }: CanvasNode) => devev?.tasks?.items ?? []
