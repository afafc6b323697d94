/*
 * Judges commands and facts of a peer against one small set of canvases, seen once from the
 * Ruvoded Center and once from the Remote. The two topologies share canvases, hosts and seats, and
 * differ only in which end is local. Each judge helper builds a record whose route is right by
 * default, passes it to authorizeCommand or authorizeFact and flattens the answer to one string.
 * The tables look for a part of that string, so a row also shows which check answered first. The
 * fixtures are built once at load, and the cases only read them or spread them into copies.
 */
import { describe, expect, it } from 'vitest'
import { canvas, edge } from '../../../shared/canvas/fixtures.ts'
import { makeItemRef } from '../../../shared/work/refs.ts'
import type { ActorRef, SinkRef, Task, WorkItemKind } from '../../../shared/work/types.ts'
import { actorRefsFromSeats, compileActorSeatRegistry } from '../../canvas/actor-seats.ts'
import { managedTaskDeliveryId } from '../../kernel/claims.ts'
import { factory, letter } from '../../work/factory.fixture.ts'
import type { WorkAction, WorkResult } from '../../records/record-bodies.ts'
import type { FactBasis, WorkCommand, WorkFact } from '../../records/records.ts'
import { CENTER, newTask, REMOTE, sinkOf } from '../../records/work.fixture.ts'
import { authorizeCommand, authorizeFact, projectionBasisKey } from './work-admission.ts'
import type { StationWorkTopology } from './work-admission.ts'

// "w1" and "w2" run on the Ruvoded Center, "away" on the Remote, which also has the queue "far".
const documents = new Map([
  ['factory', canvas(factory.nodes, [...factory.edges, edge('away', 'far')])],
  ['other', canvas([])],
])
const installationByHostId = new Map([
  ['local', CENTER],
  ['studio', REMOTE],
])
/**
 * The seats have to come from the same canvases and hosts as the topologies: a seat found here is
 * then looked up by canvas in the documents, and its home is compared with the installations.
 */
const actorSeats = compileActorSeatRegistry(documents, installationByHostId)
const shared = { documents, installationByHostId, actorSeats }
const center: StationWorkTopology = {
  localInstallationId: CENTER,
  peerInstallationId: REMOTE,
  localRole: 'command-center',
  localHostId: 'local',
  ...shared,
}
/**
 * The mirror of the center topology: role, host and both installations change together. The role
 * picks the rules, so changing it alone would judge the wrong direction.
 */
const remote: StationWorkTopology = {
  localInstallationId: REMOTE,
  peerInstallationId: CENTER,
  localRole: 'remote',
  localHostId: 'studio',
  ...shared,
}
/**
 * A node id is enough to find the seat, because the canvas "other" has no nodes. A node without a
 * seat would give undefined in spite of the type.
 */
const actor = (nodeId: string): ActorRef =>
  actorRefsFromSeats(actorSeats).find((ref) => ref.nodeId === nodeId)!

/**
 * The part before the dot becomes the item kind: "task.claim" gives "task", which needs a task
 * node as its sink, while "message.append" gives "message", for which findSink accepts a node of
 * whatever kind.
 */
const itemOf = (operation: string, sink: SinkRef) =>
  makeItemRef(operation.split('.')[0] as WorkItemKind, 'paint', sink)
/**
 * A rejection becomes "reason: message", so one expected string can pin both. The other outcomes
 * are their bare tag.
 */
const outcomeOf = (admission: ReturnType<typeof authorizeCommand>) =>
  admission._tag === 'rejected' ? `${admission.reason}: ${admission.message}` : admission._tag

const task = newTask('paint')
const message = letter('Hello', 'paint')
const append = (sentBy: ActorRef, kind: 'mailbox' | 'task' = 'mailbox') =>
  ({
    operation: 'message.append',
    message,
    sentBy,
    destination: kind === 'task' ? { kind, itemId: 'paint' } : { kind },
  }) as const
const artifact = { artifactId: 'plan', parts: [{ kind: 'text', text: 'Draw' }] } as const

const claim = (nodeId: string, change: object = {}) =>
  ({
    operation: 'task.claim',
    sourceQueueHome: CENTER,
    sourcePredecessor: null,
    sourceTask: task,
    sink: sinkOf('todo'),
    actor: actor(nodeId),
    targetHome: REMOTE,
    ...change,
  }) as const

describe('a command', () => {
  // The event home is where the command comes from and the entity home where it is to be applied,
  // so by default it crosses from the peer to this station.
  const judge = (topology: StationWorkTopology, body: WorkAction, sink: SinkRef, eventHome?: string) => {
    const { localInstallationId: entityHome, peerInstallationId } = topology
    const id = { route: { eventHome: eventHome ?? peerInstallationId, entityHome }, seq: '1' }
    const item = itemOf(body.operation, sink)
    return outcomeOf(authorizeCommand(topology, { id, item, operation: body.operation, body } as WorkCommand))
  }
  const create = { operation: 'task.create', task } as const
  const describeIt = { operation: 'task.describe', taskId: 'paint', message } as const

  // The sink is looked up first, so an absent node or canvas is reported before the rights of the
  // actor. The row with a changed node id keeps the seat of "away": no ref of that seat lies at
  // "factory/w1", so it does not resolve at all, whereas "w2" resolves but belongs to the Ruvoded
  // Center.
  it.each<[WorkAction, SinkRef, string]>([
    [append(actor('away')), sinkOf('w1'), 'admitted'],
    [append(actor('away'), 'task'), sinkOf('todo'), 'admitted'],
    [create, sinkOf('todo'), 'authority-mismatch: task.create is Ruvoded Center intent'],
    [append(actor('away')), sinkOf('w2'), 'capability-denied: target "w2" is not visible'],
    [append(actor('w2')), sinkOf('w1'), 'locality-mismatch: actor seat'],
    [append({ ...actor('away'), nodeId: 'w1' }), sinkOf('w1'), 'locality-mismatch: actor "factory/w1"'],
    [append(actor('away')), sinkOf('todo'), 'capability-denied: mailbox message destination'],
    [append(actor('away')), sinkOf('gone'), 'missing-entity: sink "factory/gone" is absent'],
    [append(actor('away')), sinkOf('w1', 'gone'), 'projection-conflict: canvas "gone" is absent'],
  ])('of a Remote: %o', (body, sink, outcome) => {
    expect(judge(center, body, sink)).toContain(outcome)
  })

  it('of a Remote cannot write to another agent that its Ruvoded Center does not run', () => {
    // Only the host of "w1" changes. The edges stay, so "away" may still send to it and the case
    // gets as far as the check of the host.
    const nodes = factory.nodes.map((node) =>
      node.id === 'w1' ? { ...node, devev: { ...node.devev, host: 'studio' } } : node,
    )
    const moved = new Map([['factory', canvas(nodes, factory.edges)]])
    const topology = {
      ...center,
      documents: moved,
      actorSeats: compileActorSeatRegistry(moved, installationByHostId),
    }
    expect(judge(topology, append(actor('away')), sinkOf('w1'))).toBe(
      'locality-mismatch: agent "w1" runs on host "studio"; mail reaches only agents on the Ruvoded Center',
    )
  })

  it.each<[WorkAction, SinkRef, string]>([
    [create, sinkOf('far'), 'admitted'],
    [create, sinkOf('todo'), 'locality-mismatch: task creation command targets a queue not homed'],
    [describeIt, sinkOf('todo'), 'admitted'],
    [claim('away'), sinkOf('todo'), 'admitted'],
    [claim('w1'), sinkOf('todo'), 'locality-mismatch: actor seat'],
    [claim('away'), sinkOf('far'), 'locality-mismatch: task claim source queue'],
    [claim('away', { targetHome: CENTER }), sinkOf('todo'), 'authority-mismatch: task claim does not cross'],
    [append(actor('w1'), 'task'), sinkOf('far'), 'admitted'],
    [append(actor('w1')), sinkOf('away'), 'authority-mismatch: actor mailboxes remain'],
    [
      { operation: 'artifact.publish', artifact, publishedBy: actor('w1') },
      sinkOf('results'),
      'locality-mismatch: artifact.publish must originate as a local actor fact',
    ],
  ])('of a Ruvoded Center: %o', (body, sink, outcome) => {
    expect(judge(remote, body, sink)).toContain(outcome)
  })

  it('comes from the peer itself', () => {
    // The same creation is admitted in the table above, so the route alone is what refuses it.
    expect(judge(remote, create, sinkOf('far'), 'stranger')).toContain('command route does not cross')
  })
})

describe('a fact', () => {
  const reference = { generation: '1', contentSha256: 'a'.repeat(64) }
  const projected: FactBasis = { kind: 'projected-intent', ...reference }
  // The topology is that of today, and the canvases are what the basis leads to. They are separate
  // arguments because a fact is judged by the old canvases and then, for receipts, by the seats of
  // today.
  const judge = (
    body: WorkResult,
    sink: SinkRef,
    basis: FactBasis = projected,
    topology = center,
    home?: string,
    canvases: StationWorkTopology | 'forgotten' = center,
  ) => {
    const { peerInstallationId } = topology
    // Both homes are the peer, since a fact is told by the owner of the item. Another home changes
    // only the entity home.
    const id = { route: { eventHome: peerInstallationId, entityHome: home ?? peerInstallationId }, seq: '1' }
    const fact = {
      id,
      item: itemOf(body.operation, sink),
      operation: body.operation,
      body,
      basis,
    } as WorkFact
    return outcomeOf(authorizeFact(topology, new Map([[projectionBasisKey(reference), canvases]]), fact))
  }
  const working = (nodeId: string): Task => ({ ...task, state: 'working', claimedBy: actor(nodeId).seatId })
  // The previous home is the Remote, so the item was already there and the claim adds nothing new
  // to its canvas.
  const started = (nodeId: string) =>
    ({
      operation: 'task.claim',
      task: working(nodeId),
      claimedBy: actor(nodeId),
      previousHome: REMOTE,
    }) as const
  const moved = { operation: 'task.transition', task: working('w2') } as const
  // The first argument is the agent who acknowledges, the last the one for whose seat the delivery
  // id is made. They agree by default; receipt('away', 'task', 'w1') carries the id of a delivery
  // to "w1" and so does not count. The sink "gone" shows that a receipt needs no node on the
  // canvas.
  const receipt = (nodeId: string, kind: WorkItemKind = 'task', of = nodeId) => ({
    operation: 'delivery.accepted' as const,
    receipt: {
      deliveryId: managedTaskDeliveryId(sinkOf('gone'), 'paint', actor(of).seatId),
      deliveredItem: makeItemRef(kind, 'paint', sinkOf('gone')),
      actor: actor(nodeId),
      acceptedAt: 'now',
    },
  })
  const published = { operation: 'artifact.publish', artifact, publishedBy: actor('away') } as const
  const ofTask = { kind: 'task', itemId: 'paint', sink: sinkOf('results') } as const

  // A noted receipt has passed the old canvases and fails only in countsHere: the seat is not the
  // peer's, the id was made for another seat, or the item is no task. A request without a claimant
  // has no seat to resolve, so it is rejected.
  it.each<[WorkResult, SinkRef, string]>([
    [{ operation: 'task.create', task }, sinkOf('far'), 'admitted'],
    [{ operation: 'task.create', task }, sinkOf('todo'), 'locality-mismatch: submitted task fact'],
    [started('away'), sinkOf('far'), 'admitted'],
    [started('w1'), sinkOf('far'), 'locality-mismatch: actor seat'],
    // Its owner may change an item whoever had it, and a receipt tells what has happened.
    [moved, sinkOf('todo'), 'admitted'],
    [receipt('away'), sinkOf('gone'), 'admitted'],
    [receipt('away', 'delivery'), sinkOf('far'), 'capability-denied: no capability port'],
    // It says that somebody else's agent has been told, which nobody else can know.
    [receipt('w1'), sinkOf('gone'), 'noted'],
    [receipt('away', 'task', 'w1'), sinkOf('gone'), 'noted'],
    [receipt('away', 'message'), sinkOf('gone'), 'noted'],
    [{ operation: 'request.create', request: working('away') }, sinkOf('ask'), 'admitted'],
    [{ operation: 'request.create', request: task }, sinkOf('ask'), 'locality-mismatch: request.create does'],
    [{ operation: 'request.create', request: working('away') }, sinkOf('far'), 'is not a requests sink'],
    [published, sinkOf('results'), 'admitted'],
    [{ ...published, artifact: { ...artifact, task: ofTask } }, sinkOf('results'), 'is not a task sink'],
    [append(actor('away'), 'task'), sinkOf('far'), 'admitted'],
    [append(actor('away')), sinkOf('w1'), 'authority-mismatch: mailbox material state'],
  ])('of a Remote: %o', (body, sink, outcome) => {
    expect(judge(body, sink)).toContain(outcome)
  })

  const command = { route: { eventHome: CENTER, entityHome: REMOTE }, seq: '1' }
  // Only the kind of this basis is read here; the command that it names is not looked up.
  const answer: FactBasis = { kind: 'command', command, commandSha256: 'a'.repeat(64) }
  // The fact is a transition, which the Ruvoded Center takes as an answer but a Remote does not.
  // Generation "2" makes a key that is not in the map, which differs from a projection known to be
  // forgotten.
  it.each<[FactBasis, StationWorkTopology, string]>([
    [answer, center, 'admitted'],
    [answer, remote, 'authority-mismatch: Ruvoded Center may return only correlated message facts'],
    [projected, remote, 'authority-mismatch: only Ruvoded Center accepts'],
    [{ ...projected, generation: '2' }, center, 'projection-conflict: fact names no immutable projection'],
    [{ kind: 'authorial-intent', ...reference }, center, 'authority-mismatch: authorial'],
  ])('has a basis that its receiver knows: %o', (basis, topology, outcome) => {
    expect(judge(moved, sinkOf('todo'), basis, topology)).toContain(outcome)
  })

  // The last column tells what happens when the same fact answers a command. The seat of "w1"
  // belongs to the Ruvoded Center, so only the message gets through: it is admitted before the
  // owner of the seat is compared.
  it.each<[WorkResult, SinkRef, 'also' | 'not']>([
    [started('w1'), sinkOf('far'), 'not'],
    [{ operation: 'request.create', request: working('w1') }, sinkOf('ask'), 'not'],
    [{ ...published, publishedBy: actor('w1') }, sinkOf('results'), 'not'],
    // It may have been asked to append this.
    [append(actor('w1'), 'task'), sinkOf('far'), 'also'],
  ])('tells nothing in the name of an agent elsewhere, whatever it goes back to: %o', (body, sink, asked) => {
    const fault = 'is one of another station'
    expect(judge(body, sink, projected, center, REMOTE, 'forgotten')).toContain(fault)
    expect(judge(body, sink, answer)).toContain(asked === 'also' ? 'admitted' : fault)
  })

  it('counts although the canvases that it goes back to are lost', () => {
    // The node "gone" is never looked up on this path. Publishing adds something, but "away" is a
    // card of the peer on this canvas; the claim and the message add nothing that needs one.
    for (const body of [started('away'), published, append(actor('away'), 'task')])
      expect(judge(body, sinkOf('gone'), projected, center, REMOTE, 'forgotten')).toBe('admitted')
  })

  it('adds nothing to a canvas without a card of the peer, unless it was asked to', () => {
    // One canvas exists and is empty, the other is absent. Both yield no cards of the peer, so
    // they must be judged alike.
    const [bare, gone] = [sinkOf('x', 'other'), sinkOf('x', 'gone')]
    const question = { operation: 'request.create', request: working('away') } as const
    const added = [{ operation: 'task.create', task } as const, question, published]
    for (const sink of [bare, gone]) {
      for (const body of added) {
        expect(judge(body, sink, projected, center, REMOTE, 'forgotten')).toBe('noted')
        expect(judge(body, sink, answer)).toBe('if-asked')
      }
      // With the Ruvoded Center as previous home the task is new to the Remote, so the claim now
      // counts as an addition.
      expect(judge({ ...started('away'), previousHome: CENTER }, sink, answer)).toBe('if-asked')
      // What it has there already goes on.
      for (const body of [started('away'), moved])
        expect(judge(body, sink, projected, center, REMOTE, 'forgotten')).toBe('admitted')
    }
  })

  it('is told by the owner of the item alone', () => {
    expect(judge(moved, sinkOf('todo'), projected, center, CENTER)).toContain('fact route does not belong')
  })
})
