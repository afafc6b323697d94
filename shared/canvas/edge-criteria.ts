/*
 * Decides for one edge whether it stops the node it points to, and says why in words that the
 * digest can print. `evaluateEdge` looks at the mode of the criteria and hands over to one
 * evaluator, which reads work items or stamps from the source node, or approvals from the context.
 * Each evaluator ends in `blocks` or `softRelates`, which keep `phase` and `generates` in step.
 * Criteria that cannot be judged, such as a blank step or an unresolved seat, relate and do not
 * block.
 */
import { oneLine } from '../one-line.ts'
import { taskBrief } from '../work/item-text.ts'
import { claimedByOf, isAttentionState } from '../work/task-states.ts'
import type { ActorRef, ActorSeatId, Task } from '../work/types.ts'
import { actorRefResolverFromProjection, resolveCompiledActorRef } from './actor-refs.ts'
import type { ActorRefResolver } from './actor-refs.ts'
import { nodeKind } from './kinds.ts'
import { findApproval, findMatchingStamp } from './proof-stamps.ts'
import type { ApprovalView, StampView } from './proof-stamps.ts'
import type { CanvasEdge, CanvasNode, EdgeCriteria, EdgePhase } from './types.ts'

export interface ExecutionGraphContext {
  readonly canvasName: string
  readonly resolveActorRef: ActorRefResolver
  /**
   * Both views may be missing. A proof or approval edge with a usable step then blocks, since
   * nothing vouches for it.
   */
  readonly stamps?: StampView
  readonly approvals?: ApprovalView
}

export interface EdgeEvaluation {
  readonly phase: EdgePhase
  readonly detail: string
  /** Whether the edge stops the node that it points to. */
  readonly generates: boolean
}

type Criteria<Mode> = Extract<EdgeCriteria, { readonly mode: Mode }>

export const executionGraphContextFromActorRefs = (
  canvasName: string,
  actorRefs: readonly ActorRef[],
  trust: Pick<ExecutionGraphContext, 'stamps' | 'approvals'> = {},
): ExecutionGraphContext => ({
  canvasName,
  resolveActorRef: actorRefResolverFromProjection(actorRefs),
  ...(trust.stamps && { stamps: trust.stamps }),
  ...(trust.approvals && { approvals: trust.approvals }),
})

/** An edge blocks while its criterion is unmet. Without one it only relates its ends. */
export function evaluateEdge(
  edge: CanvasEdge,
  fromNode: CanvasNode | undefined,
  toNode: CanvasNode | undefined,
  context: ExecutionGraphContext,
): EdgeEvaluation {
  const criteria = edge.devev?.criteria
  switch (criteria?.mode) {
    case undefined:
      return softRelates()
    case 'tasks': {
      // The seat is looked up from the target node, because the question is whether that actor's
      // own items are waiting. An unresolved target passes on undefined.
      const target = resolveCompiledActorRef(context.resolveActorRef, context.canvasName, toNode)
      return evalTasksCriteria(criteria, fromNode, target?.seatId)
    }
    case 'proof':
      return evalProofCriteria(criteria, fromNode, context.stamps)
    case 'approval':
      return evalApprovalCriteria(criteria, context.approvals)
  }
}

/** Blocks an agent while items that it holds on the source wait for a human. */
export function evalTasksCriteria(
  { itemIds = [] }: Criteria<'tasks'>,
  fromNode: CanvasNode | undefined,
  toActorSeatId: ActorSeatId | undefined,
): EdgeEvaluation {
  const items = workItemsOn(fromNode)
  // No ids means all items on the source. Ids that match nothing select nothing, which is a
  // different case.
  const scoped = itemIds.length === 0 ? items : items.filter(({ id }) => itemIds.includes(id))
  const open = scoped.filter(({ state }) => isAttentionState(state))
  // The undefined test comes first so that an unknown seat can hold nothing, not even an item that
  // nobody has claimed.
  const held = open.filter((item) => toActorSeatId !== undefined && claimedByOf(item) === toActorSeatId)

  const ofRequests = nodeKind(fromNode) === 'requests'
  const noun = ofRequests ? 'pending' : 'need input'
  // Must precede the softer answers, since one held item is enough to block. The count covers all
  // held items, but at most three are named: four give "4 need input · Do 1, Do 2, Do 3".
  if (held.length > 0)
    return blocks(
      `${held.length} ${noun} · ${held
        .slice(0, 3)
        .map((item) => oneLine(taskBrief(item)))
        .join(', ')}`,
    )
  if (scoped.length === 0) return softRelates(ofRequests ? 'no pending requests' : 'no open tasks')
  if (open.length > 0) {
    const why = toActorSeatId === undefined ? 'actor identity unresolved' : "not this actor's wait"
    return softRelates(`${open.length} ${noun} · ${why}`)
  }
  // Reached when there are items in scope and none is open, so both halves of the fraction are the
  // same number.
  const all = `${scoped.length}/${scoped.length}`
  return softRelates(ofRequests ? `${all} requests resolved` : `${all} tasks clear (no attention)`)
}

/** Blocks until the step is proved on the source. */
export function evalProofCriteria(
  criteria: Criteria<'proof'>,
  fromNode: CanvasNode | undefined,
  stamps: StampView | undefined,
): EdgeEvaluation {
  const step = criteria.step.trim()
  if (step === '') return softRelates('proof criteria missing step')
  // A missing source node, a missing view and a node without stamps all come down to an empty
  // list, and so to a block.
  const recorded = (fromNode && stamps?.get(fromNode.id)) ?? []
  if (findMatchingStamp(recorded, step, criteria.inputsHash)) {
    return softRelates(`proof step "${step}" stamped`)
  }
  const inputs = criteria.inputsHash === undefined ? '' : ` (inputsHash=${criteria.inputsHash})`
  return blocks(`missing proof step "${step}"${inputs}`)
}

/** Blocks until a human has approved the step, anywhere on the canvas. */
export function evalApprovalCriteria(
  criteria: Criteria<'approval'>,
  approvals: ApprovalView | undefined,
): EdgeEvaluation {
  const step = criteria.step.trim()
  if (step === '') return softRelates('approval criteria missing step')
  // The principal is compared as well, so an approval recorded for anyone but "human" leaves the
  // edge blocked.
  return findApproval(approvals, step)?.principal === 'human'
    ? softRelates(`approval step "${step}" granted`)
    : blocks(`missing human approval for step "${step}"`)
}

/** The tasks or requests that a node holds by its kind. */
export function workItemsOn(node: CanvasNode | undefined): readonly Task[] {
  // The kind picks the list, so tasks stored on a node of another kind are ignored. A missing node
  // gives an empty list.
  const kind = nodeKind(node)
  if (kind === 'requests') return node?.devev?.requests?.items ?? []
  return kind === 'task' ? (node?.devev?.tasks?.items ?? []) : []
}

export const softRelates = (detail = 'relates'): EdgeEvaluation => ({
  phase: 'relates',
  detail,
  generates: false,
})

const blocks = (detail: string): EdgeEvaluation => ({ phase: 'blocks', detail, generates: true })
