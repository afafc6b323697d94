import { actorDeliverySurfaceOf } from '../../../shared/canvas/delivery-surface.ts'
import { nodeKind } from '../../../shared/canvas/kinds.ts'
import { resolveNodeHostId } from '../../../shared/canvas/station-hosts.ts'
import type { CanvasNode, StationRole } from '../../../shared/canvas/types.ts'
import type { TargetWorkOp } from '../../../shared/canvas/work-operations.ts'
import { admitWorkTarget, findNode } from '../../../shared/canvas/work-target.ts'
import { sameSink } from '../../../shared/work/refs.ts'
import type {
  ActorRef,
  ActorSeatId,
  InstallationId,
  SinkRef,
  WorkItemKind,
} from '../../../shared/work/types.ts'
import { managedTaskDeliveryId } from '../../kernel/index.ts'
import type { CanvasDocuments, ProjectedActorSeatRegistry, Topology } from '../../canvas/index.ts'
import { quoted } from '../../records/index.ts'
import type { WorkCommand, WorkFact, WorkRejectionReason } from '../../records/index.ts'

/** The canvases that two stations share, and what runs where: by these the work of the peer is judged. */
export interface StationWorkTopology {
  readonly localInstallationId: InstallationId
  readonly peerInstallationId: InstallationId
  readonly localRole: StationRole
  readonly localHostId: string
  readonly documents: CanvasDocuments
  readonly actorSeats: ProjectedActorSeatRegistry
  readonly installationByHostId: Topology
}

export type WorkAdmission =
  | { readonly _tag: Admitted }
  | { readonly _tag: 'rejected'; readonly reason: WorkRejectionReason; readonly message: string }

type Admitted = 'admitted' | 'if-asked' | 'noted'

/** Whether the peer may ask this. A rejection goes back to it as the answer. */
export const authorizeCommand = (topology: StationWorkTopology, command: WorkCommand): WorkAdmission =>
  judge(() => {
    const { item, body, id } = command
    const { localInstallationId: local, peerInstallationId: peer } = topology
    const sink = findSink(topology, item.sink, item.kind)
    if (body.operation === 'message.append') assertTakes(sink, body.destination.kind)
    if (id.route.eventHome !== peer || id.route.entityHome !== local) {
      const fault = 'command route does not cross from the admitted peer to this installation'
      reject('authority-mismatch', fault)
    }
    if (topology.localRole === 'command-center') judgeRemoteCommand(topology, command, sink)
    else judgeCenterCommand(topology, command, sink)
  })

/** A Remote sends messages, and leaves everything else to the operator of its Ruvoded Center. */
function judgeRemoteCommand(topology: StationWorkTopology, command: WorkCommand, sink: CanvasNode): void {
  const { item, body } = command
  if (body.operation !== 'message.append') {
    const fault = `${body.operation} is Ruvoded Center intent and cannot be commanded by a Remote`
    return reject('authority-mismatch', fault)
  }
  assertMayUse(topology, body.sentBy, topology.peerInstallationId, item.sink, 'msg.send')
  if (body.destination.kind !== 'mailbox') return
  // Mail is typed into seats, and only into those of the Ruvoded Center.
  const hostId = actorDeliverySurfaceOf(sink)?.hostId ?? topology.localHostId
  if (hostId === topology.localHostId) return
  const fault = `agent ${quoted(sink.id)} runs on host ${quoted(hostId)}; mail reaches only agents on the Ruvoded Center`
  reject('locality-mismatch', fault)
}

function judgeCenterCommand(
  topology: StationWorkTopology,
  { item, body }: WorkCommand,
  sink: CanvasNode,
): void {
  const { localInstallationId: local, peerInstallationId: peer } = topology
  switch (body.operation) {
    case 'task.claim': {
      if (body.targetHome !== local || body.sourceQueueHome !== peer) {
        const fault = 'task claim does not cross from the admitted peer to this installation'
        reject('authority-mismatch', fault)
      }
      if (sinkAuthority(topology, sink) !== body.sourceQueueHome) {
        const fault = 'task claim source queue does not match projected sink authority'
        reject('locality-mismatch', fault)
      }
      return assertMayUse(topology, body.actor, local, item.sink, 'tasks.claim')
    }
    case 'task.create': {
      if (sinkAuthority(topology, sink) === local) return
      const fault = 'task creation command targets a queue not homed on this installation'
      return reject('locality-mismatch', fault)
    }
    // Whether the item is here and may change so is seen when the command is applied.
    case 'task.describe':
    case 'task.transition':
    case 'request.resolve':
      return
    case 'message.append':
      if (body.destination.kind === 'mailbox') {
        reject('authority-mismatch', 'actor mailboxes remain Ruvoded Center-homed')
      }
      return assertMayUse(topology, body.sentBy, peer, item.sink, 'msg.send')
    default:
      return reject('locality-mismatch', `${body.operation} must originate as a local actor fact`)
  }
}

/**
 * Whether the peer may have done this. A rejection refuses its whole report, and the same report comes again: whatever a
 * Remote lets its agents and its operator do has to pass here.
 */
export const authorizeFact = (
  topology: StationWorkTopology,
  /** As the canvases were when the facts were made. */
  projections: Pick<ReadonlyMap<string, StationWorkTopology | 'forgotten'>, 'get'>,
  fact: WorkFact,
): WorkAdmission =>
  judge(() => {
    const { basis, operation, id } = fact
    const { peerInstallationId: peer, localRole } = topology
    if (id.route.eventHome !== peer || id.route.entityHome !== peer) {
      reject('authority-mismatch', 'fact route does not belong to the admitted peer authority')
    }
    switch (basis.kind) {
      // Which command it answers is seen when the fact is taken in.
      case 'command':
        // A message that was asked for is that of an agent here.
        if (operation === 'message.append') return
        if (localRole === 'command-center') {
          assertOwnActor(topology, fact)
          return hasPlace(topology, fact) ? 'admitted' : 'if-asked'
        }
        return reject(
          'authority-mismatch',
          `Ruvoded Center may return only correlated message facts to a Remote, not ${operation}`,
        )
      case 'authorial-intent':
        return reject(
          'authority-mismatch',
          'authorial Ruvoded Center facts are not replicated to a Station peer',
        )
      case 'projected-intent': {
        if (localRole === 'remote') {
          reject('authority-mismatch', 'only Ruvoded Center accepts a Remote projected-intent fact')
        }
        const projected = projections.get(projectionBasisKey(basis))
        if (projected === undefined) {
          const fault = 'fact names no immutable projection retained by this Ruvoded Center'
          reject('projection-conflict', fault)
        }
        // Nobody can say any more what was allowed. That the items are the peer's own is seen when the fact is taken in.
        if (projected === 'forgotten') {
          assertOwnActor(topology, fact)
          if (!hasPlace(topology, fact)) return 'noted'
        } else judgeProjectedFact(projected, fact)
        return countsHere(topology, fact) ? 'admitted' : 'noted'
      }
    }
  })

/** What the peer told before, when it did not count, is judged by the canvases of today. */
export const authorizeNotedFact = (topology: StationWorkTopology, fact: WorkFact): WorkAdmission =>
  authorizeFact(topology, { get: () => 'forgotten' }, fact)

/**
 * Where nobody can say what was allowed, a machine adds something only to canvases on which it has a card. What it does
 * with the items that it has already goes on.
 */
function hasPlace(topology: StationWorkTopology, { item, body }: WorkFact): boolean {
  const isNewHere =
    ADDING.has(body.operation) ||
    (body.operation === 'task.claim' && body.previousHome !== topology.peerInstallationId)
  return !isNewHere || cardsOfPeer(topology, item.sink.canvasName).length > 0
}

export const cardsOfPeer = (
  { documents, installationByHostId, peerInstallationId: peer }: StationWorkTopology,
  canvasName: string,
): readonly CanvasNode[] =>
  (documents.get(canvasName)?.nodes ?? []).filter(
    (node) => installationByHostId.get(resolveNodeHostId(node)) === peer,
  )

const ADDING: ReadonlySet<string> = new Set(['task.create', 'request.create', 'artifact.publish'])

/** An agent that is moved gets another seat, so that of another station was never the peer's. */
function assertOwnActor({ actorSeats, peerInstallationId }: StationWorkTopology, { body }: WorkFact): void {
  const actor = actorIn(body)
  const seat = actorSeats.find(({ seatId }) => seatId === actor)
  if (seat === undefined || seat.authorityInstallationId === peerInstallationId) return
  reject('locality-mismatch', `actor seat ${quoted(seat.seatId)} is one of another station`)
}

function actorIn(body: WorkFact['body']): ActorSeatId | undefined {
  switch (body.operation) {
    case 'task.claim':
      return body.claimedBy.seatId
    case 'request.create':
      return body.request.claimedBy
    case 'message.append':
      return body.sentBy.seatId
    case 'artifact.publish':
      return body.publishedBy.seatId
    default:
      return undefined
  }
}

export const projectionBasisKey = (reference: {
  readonly generation: string
  readonly contentSha256: string
}): string => `${reference.generation} ${reference.contentSha256}`

/**
 * What was typed into a seat is never typed again, and only the station that runs the seat can know. Any other receipt
 * is no reason to refuse the report: its agent may have been moved while it was typed.
 */
function countsHere({ actorSeats, peerInstallationId }: StationWorkTopology, { body }: WorkFact): boolean {
  if (body.operation !== 'delivery.accepted') return true
  const { deliveryId, deliveredItem, actor } = body.receipt
  const seat = actorSeats.find(({ seatId }) => seatId === actor.seatId)
  return (
    seat?.authorityInstallationId === peerInstallationId &&
    // Mail is typed by the Ruvoded Center alone, and the id could be that of another agent's task.
    deliveredItem.kind === 'task' &&
    deliveryId === managedTaskDeliveryId(deliveredItem.sink, deliveredItem.itemId, actor.seatId)
  )
}

function judgeProjectedFact(topology: StationWorkTopology, { item, body }: WorkFact): void {
  const { peerInstallationId: sender } = topology
  if (body.operation === 'delivery.accepted') {
    // What an agent was given, it has: the operator may have changed the canvas while it was typed.
    if (body.receipt.deliveredItem.kind !== 'delivery') return
    return reject('capability-denied', `no capability port represents ${body.operation}`)
  }
  const sink = findSink(topology, item.sink, item.kind)
  const assertActor = (actor: ActorRef, op: TargetWorkOp) =>
    assertMayUse(topology, actor, sender, item.sink, op)
  switch (body.operation) {
    case 'task.create': {
      if (sinkAuthority(topology, sink) === sender) return
      const fault = 'submitted task fact does not come from the projected queue authority'
      return reject('locality-mismatch', fault)
    }
    // An item is changed by its owner, also when the agent who had it is gone: who owns it is seen when the fact is taken in.
    case 'task.describe':
    case 'task.transition':
    case 'request.resolve':
      return
    case 'task.claim':
      return assertActor(body.claimedBy, 'tasks.claim')
    case 'request.create': {
      const raiser = actorOf(topology, body.request.claimedBy, item.sink.canvasName)
      if (raiser !== undefined) return assertActor(raiser, 'request.create')
      return reject('locality-mismatch', `${body.operation} does not resolve to a projected actor seat`)
    }
    case 'message.append':
      assertTakes(sink, body.destination.kind)
      if (body.destination.kind === 'mailbox') {
        const fault = 'mailbox material state is Ruvoded Center-homed, never emitted by a Remote'
        reject('authority-mismatch', fault)
      }
      return assertActor(body.sentBy, 'msg.send')
    case 'artifact.publish':
      if (body.artifact.task !== undefined) findSink(topology, body.artifact.task.sink, 'task')
      return assertActor(body.publishedBy, 'artifact.publish')
  }
}

const NODE_KIND_OF_ITEM: Partial<Record<WorkItemKind, string>> = {
  task: 'task',
  request: 'requests',
  artifact: 'artifacts',
}
const NODE_KIND_OF_DESTINATION = { mailbox: 'agent', task: 'task', request: 'requests' }

function findSink({ documents }: StationWorkTopology, sink: SinkRef, item: WorkItemKind): CanvasNode {
  const doc = documents.get(sink.canvasName)
  if (doc === undefined) {
    return reject('projection-conflict', `canvas ${quoted(sink.canvasName)} is absent from installed intent`)
  }
  const node = findNode(doc, sink.nodeId)
  if (node === undefined) {
    return reject('missing-entity', `sink ${placeOf(sink)} is absent from installed intent`)
  }
  const kind = NODE_KIND_OF_ITEM[item]
  if (kind !== undefined && kind !== nodeKind(node)) {
    reject('capability-denied', `node ${placeOf(sink)} is not a ${kind} sink`)
  }
  return node
}

function assertTakes(sink: CanvasNode, destination: keyof typeof NODE_KIND_OF_DESTINATION): void {
  const kind = nodeKind(sink)
  if (kind === NODE_KIND_OF_DESTINATION[destination]) return
  const fault = `${destination} message destination does not match projected ${quoted(kind ?? 'none')} node`
  reject('capability-denied', fault)
}

/** The installation that owns the work on a node. To a Remote every other host belongs to its Ruvoded Center. */
function sinkAuthority(topology: StationWorkTopology, sink: CanvasNode): InstallationId | undefined {
  const hostId = resolveNodeHostId(sink)
  const isElsewhere = topology.localRole === 'remote' && hostId !== topology.localHostId
  return topology.installationByHostId.get(hostId) ?? (isElsewhere ? topology.peerInstallationId : undefined)
}

function actorOf(
  { actorSeats }: StationWorkTopology,
  seatId: ActorSeatId | undefined,
  canvasName: string,
): ActorRef | undefined {
  const seat = actorSeats.find((candidate) => candidate.seatId === seatId)
  const ref = seat?.refs.find((candidate) => candidate.canvasName === canvasName)
  return seat && ref && { seatId: seat.seatId, ...ref }
}

function assertMayUse(
  { actorSeats, documents }: StationWorkTopology,
  actor: ActorRef,
  home: InstallationId,
  sink: SinkRef,
  op: TargetWorkOp,
): void {
  const seat = actorSeats.find(
    ({ seatId, refs }) => seatId === actor.seatId && refs.some((ref) => sameSink(ref, actor)),
  )
  if (seat === undefined) {
    return reject('locality-mismatch', `actor ${placeOf(actor)} does not resolve to its projected seat`)
  }
  if (seat.authorityInstallationId !== home) {
    const fault = `actor seat ${quoted(seat.seatId)} is not homed on the required installation`
    reject('locality-mismatch', fault)
  }
  if (actor.canvasName !== sink.canvasName) {
    reject('capability-denied', 'actor and sink are on different canvas capability surfaces')
  }
  const admission = admitWorkTarget(documents.get(sink.canvasName)!, actor.nodeId, sink.nodeId, op)
  if (!('node' in admission)) reject('capability-denied', admission.message)
}

class Rejection {
  readonly reason: WorkRejectionReason
  readonly message: string

  constructor(reason: WorkRejectionReason, message: string) {
    this.reason = reason
    this.message = message
  }
}

function reject(reason: WorkRejectionReason, message: string): never {
  throw new Rejection(reason, message)
}

function judge(assertAdmissible: () => Admitted | void): WorkAdmission {
  try {
    return { _tag: assertAdmissible() ?? 'admitted' }
  } catch (error) {
    if (!(error instanceof Rejection)) throw error
    return { _tag: 'rejected', reason: error.reason, message: error.message }
  }
}

const placeOf = ({ canvasName, nodeId }: SinkRef): string => quoted(`${canvasName}/${nodeId}`)
