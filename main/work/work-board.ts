import { actorDeliverySurfaceOf } from '../../shared/canvas/delivery-surface.ts'
import type { CanvasDoc, CanvasNode } from '../../shared/canvas/types.ts'
import type { TargetWorkOp } from '../../shared/canvas/work-operations.ts'
import { admitWorkTarget, findNode } from '../../shared/canvas/work-target.ts'
import { sameActor } from '../../shared/work/refs.ts'
import type { ActorRef, SinkRef } from '../../shared/work/types.ts'
import { quoted } from '../records/index.ts'
import type { IntentFactBasis } from '../records/index.ts'
import { refuse } from './work-refusals.ts'
import { homeForNode } from './work-station.ts'
import type { WorkStation } from './work-station.ts'

/** What an operation is decided on: a node, its canvas and this station, all as they stand together. */
export interface WorkBoard {
  readonly sink: SinkRef
  readonly doc: CanvasDoc
  /** The two above, in the order in which the policies take them. */
  readonly place: readonly [doc: CanvasDoc, canvasName: string, nodeId: string]
  readonly actorRefs: readonly ActorRef[]
  readonly station: WorkStation
  /** Names the state of the canvases, which must not have changed when the change is made. */
  readonly basis: IntentFactBasis
}

/** The node of an agent that may do this to the node at hand. */
export function requireActorSeat(
  { actorRefs, doc, sink }: WorkBoard,
  actor: ActorRef,
  op: TargetWorkOp,
): CanvasNode {
  if (actorRefs.filter((ref) => sameActor(ref, actor)).length !== 1) {
    const what = 'exactly one compiled actor seat in the current projection'
    refuse('invalid', `actor ${quoted(actor.nodeId)} does not identify ${what}`)
  }
  const admission = admitWorkTarget(doc, actor.nodeId, sink.nodeId, op)
  if (!('node' in admission)) {
    refuse(admission.type === 'UnknownTarget' ? 'node_not_found' : 'invalid', admission.message)
  }
  return findNode(doc, actor.nodeId)!
}

/** What an agent says and makes is recorded where it runs. */
export function requireLocalActor(board: WorkBoard, actor: ActorRef, op: TargetWorkOp): void {
  const { station } = board
  if (homeForNode(requireActorSeat(board, actor, op), station) === station.installationId) return
  const owner = `the installation that owns actor ${quoted(actor.nodeId)}`
  refuse('invalid', `${op} must originate on ${owner}`)
}

/**
 * Mail is typed into seats, and only into those of the Ruvoded Center: elsewhere nobody would ever read it. A Remote knows
 * which seats are its own, and leaves the others to its Ruvoded Center.
 */
export function requireReachableMailbox(
  target: CanvasNode,
  { configuration }: Pick<WorkStation, 'configuration'>,
): void {
  const hostId = actorDeliverySurfaceOf(target)?.hostId
  const isHere = hostId === configuration.hostId
  if (hostId === undefined || isHere === (configuration.role === 'command-center')) return
  const where = `runs on host ${quoted(hostId)}; mail reaches only agents on the Ruvoded Center`
  refuse('invalid', `agent ${quoted(target.id)} ${where}`)
}
