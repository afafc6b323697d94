import { createHash } from 'node:crypto'
import { admitPure } from '../../shared/canvas/admission.ts'
import { canvasDocToCapabilityView, type CapabilityView } from '../../shared/canvas/capability-view.ts'
import { roleOfNode, specOfNode } from '../../shared/canvas/kinds.ts'
import type { CanvasDoc, CanvasNode } from '../../shared/canvas/types.ts'
import { workRoleOf } from '../../shared/canvas/work-roles.ts'
import { taskBrief } from '../../shared/work/item-text.ts'
import { claimedByOf } from '../../shared/work/task-states.ts'
import type { ActorRef, ActorSeatId, SinkRef, Task } from '../../shared/work/types.ts'

/** One order for all machines, as a reader would sort names. */
const compare = (a: string, b: string) => a.localeCompare(b, 'en')

export interface FactoryClaimSelection {
  readonly sink: SinkRef
  readonly taskId: string
  readonly actor: ActorRef
}

/** The part of a queue that the kernel acts on. Lists of work stay the same object until they change. */
interface Board {
  /** Unclaimed tasks, in the order in which they are given out. */
  readonly open: readonly Task[]
  readonly working: readonly Task[]
}

const boards = new WeakMap<readonly Task[], Board>()
const views = new WeakMap<CanvasDoc, CapabilityView>()

export function boardOf(sink: CanvasNode): Board {
  const items = sink.devev?.tasks?.items ?? NO_TASKS
  const known = boards.get(items)
  if (known) return known
  const copies = Map.groupBy(items, ({ id }) => id)
  const board = {
    open: items
      .filter((task) => task.state === 'submitted' && !claimedByOf(task) && copies.get(task.id)!.length === 1)
      .toSorted((a, b) => compare(a.id, b.id)),
    working: items.filter(({ state }) => state === 'working'),
  }
  boards.set(items, board)
  return board
}

const NO_TASKS: readonly Task[] = []

export const isClaimableTaskSink = (node: CanvasNode): boolean =>
  roleOfNode(node) === 'sink' && specOfNode(node).offers.has('tasks.claim')

/** Without a role an agent takes all tasks, and a queue is for all agents. */
export function fitsRole(agent: CanvasNode, sink: CanvasNode): boolean {
  const [role, own] = [workRoleOf(sink), workRoleOf(agent)]
  return !role || !own || role === own
}

/** Whether an agent may take the tasks of a queue: by its edge, and by its role. */
export function mayClaim(doc: CanvasDoc, agent: CanvasNode, sink: CanvasNode): boolean {
  if (!fitsRole(agent, sink)) return false
  const view = views.get(doc) ?? canvasDocToCapabilityView(doc)
  views.set(doc, view)
  return admitPure(view, agent.id, sink.id, 'tasks.claim')._tag === 'Granted'
}

interface Selection {
  readonly doc: CanvasDoc
  readonly canvasName: string
  /** The seat behind an agent that can take work now; nothing for any other. */
  readonly freeActor: (node: CanvasNode) => ActorRef | undefined
  /** Whether an agent gets only what no other one can take. */
  readonly isLastChoice: (node: CanvasNode) => boolean
  readonly isPaused: (nodeId: string) => boolean
  /** Whether this installation can give out the task. */
  readonly isOurs: (sink: CanvasNode, task: Task) => boolean
  readonly busy: ReadonlySet<ActorSeatId>
}

/** Gives every open task to the first free agent that is joined to its queue, and each agent one task. */
export function selectFactoryClaims(selection: Selection): readonly FactoryClaimSelection[] {
  const { doc, canvasName, freeActor, isLastChoice, isPaused, isOurs } = selection
  const sinks = doc.nodes
    .filter((node) => isClaimableTaskSink(node) && boardOf(node).open.length > 0 && !isPaused(node.id))
    .toSorted((a, b) => compare(a.id, b.id))
  if (sinks.length === 0) return []

  const busy = new Set(selection.busy)
  const agents = doc.nodes
    .filter((node) => roleOfNode(node) === 'actor')
    .flatMap((node) => {
      const actor = freeActor(node)
      if (!actor || busy.has(actor.seatId) || isPaused(node.id)) return []
      return { node, actor, rank: isLastChoice(node) ? 1 : 0 }
    })
    .toSorted((a, b) => a.rank - b.rank || compare(a.node.id, b.node.id))

  return sinks.flatMap((sink) => {
    const free = agents.filter(({ node, actor }) => !busy.has(actor.seatId) && mayClaim(doc, node, sink))
    const claims: FactoryClaimSelection[] = []
    for (const task of boardOf(sink).open) {
      if (free.length === 0) break
      if (!isOurs(sink, task)) continue
      const { actor } = free.shift()!
      busy.add(actor.seatId)
      claims.push({ sink: { canvasName, nodeId: sink.id }, taskId: task.id, actor })
    }
    return claims
  })
}

/** The same for the same task and seat, whenever it is asked for: it marks what was typed before. */
export function managedTaskDeliveryId(sink: SinkRef, taskId: string, seatId: ActorSeatId): string {
  const identity = ['orlend/managed-task-delivery/v1', sink.canvasName, sink.nodeId, taskId, seatId]
  return `delivery_${createHash('sha256').update(JSON.stringify(identity)).digest('hex')}`
}

export const claimPrompt = (task: Task): string =>
  [
    `[factory claim] task ${task.id}: ${taskBrief(task)}`,
    '',
    'You claimed this task from the factory pull queue.',
    'Run `orlend onboard`, do the work, and update it with `orlend tasks update`.',
    'If blocked on a human, use `orlend escalate` or create a request.',
  ].join('\n')
