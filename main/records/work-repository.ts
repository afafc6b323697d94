import { Context, Effect, Layer } from 'effect'
import { displayTimestamp } from '../../shared/work/decoders.ts'
import { decoded } from '../../shared/work/strict-decoder.ts'
import type {
  ActorSeatId,
  Artifact,
  DeliveryReceipt,
  InstallationId,
  Message,
  SinkRef,
  Task,
  WorkSnapshot,
} from '../../shared/work/types.ts'
import { Subscribers } from '../base/subscribers.ts'
import { StateEngine } from '../state/index.ts'
import type { StateEngineShape, StateReader, StateWriter } from '../state/index.ts'
import { loadSnapshot, snapshotsForCanvas } from './current-work.ts'
import {
  toRepositoryError,
  unwrapStateFailure,
  WorkAuthorityError,
  WorkReplicationError,
} from './failures.ts'
import type { WorkRepositoryError } from './failures.ts'
import { giveUpItemsOf, openItemsOf } from './give-up.ts'
import type { OpenItem } from './give-up.ts'
import { isDeliveryAccepted } from './guards.ts'
import { acceptRecords } from './intake.ts'
import type { AcceptedReport, IncomingReport } from './intake.ts'
import { canonicalLocalWorkAuthority, commitLocalFact } from './local-facts.ts'
import { lastCanvasesWith } from './left-behind.ts'
import * as local from './local-operations.ts'
import { takeInNoted } from './noted-facts.ts'
import type { LateChange, NotedFacts } from './noted-facts.ts'
import { countOnFrom } from './peer-acknowledgements.ts'
import type { RouteCursor } from './record-ids.ts'
import type { IntentFactBasis, WorkCommand, WorkFact, WorkRecord } from './records.ts'
import * as remote from './remote-commands.ts'
import * as reads from './work-reads.ts'
import type { CommandStatus, PendingCommand, RecordPage, SentCommand, TaskInWork } from './work-reads.ts'
import { loadArtifact, loadMail, loadNextMail, loadTask, selectTaskIdentity } from './work-snapshots.ts'
import type { Lane } from './work-snapshots.ts'

/** The one way to read and change work. Each change is one transaction, told to the listeners after it. */
export class WorkRepository extends Context.Service<WorkRepository, WorkRepositoryShape>()(
  '@orlend/WorkRepository',
) {}

export interface WorkRepositoryShape {
  /** As canvases hold it. */
  readonly readSnapshot: (canvasName: string, nodeId: string) => Read<WorkSnapshot>
  readonly snapshotsForCanvas: (canvasName: string) => Read<readonly WorkSnapshot[]>
  readonly readTask: (sink: SinkRef, taskId: string) => Read<Task | undefined>
  readonly readArtifact: (sink: SinkRef, artifactId: string) => Read<Artifact | undefined>
  /** The installation that owns a task or request; nothing when there is none. */
  readonly itemHome: (
    lane: Lane,
    canvasName: string,
    nodeId: string,
    itemId: string,
  ) => Read<InstallationId | undefined>
  readonly readMail: (sink: SinkRef, messageId: string) => Read<Message | undefined>
  /** The oldest letter to an agent that its seat has not taken yet, or the one that follows another. */
  readonly nextMail: (sink: SinkRef, after?: string) => Read<Message | undefined>
  readonly hasAcceptedDelivery: (sink: SinkRef, deliveryId: string) => Read<boolean>

  /** These change what this installation owns. Something that is no such item throws at the call. */
  readonly createTask: LocalChange<local.CreateTask, Task>
  readonly describeTask: LocalChange<local.DescribeTask, Task>
  readonly transitionTask: LocalChange<local.TransitionTask, Task>
  readonly claimLocalTask: LocalChange<local.ClaimLocalTask, Task>
  readonly createRequest: LocalChange<local.CreateRequest, Task>
  readonly resolveRequest: LocalChange<local.ResolveRequest, Task>
  readonly appendMessage: LocalChange<local.AppendMessage, Message>
  readonly publishArtifact: LocalChange<local.PublishArtifact, Artifact>
  readonly acceptDelivery: LocalChange<local.AcceptDelivery, DeliveryReceipt>

  /**
   * Cancels a task of this installation whose queue was deleted: nobody else could, and its seat would get no other one.
   * Does nothing, and says so, while the queue is there.
   */
  readonly cancelLeftBehind: (sink: SinkRef, taskId: string) => Change<boolean>

  /** These ask another installation. The command waits here until its answer arrives. */
  readonly reserveRemoteTaskClaim: RemoteChange<remote.ReserveRemoteTaskClaim>
  readonly enqueueRemoteCommand: RemoteChange<remote.EnqueueRemoteCommand>

  readonly recordsAfter: (page: RecordPage) => Read<readonly WorkRecord[]>
  /** Every command ever sent, in order. It grows for ever: do not ask for it in a loop. */
  readonly pendingCommands: Read<readonly PendingCommand[]>
  readonly commandStatus: Read<CommandStatus>
  readonly sentCommands: (toldRefusals?: readonly string[]) => Read<readonly SentCommand[]>
  /** The items of other installations about which the operator has decided, and which do not know it yet. */
  readonly decidedItems: Read<ReadonlySet<string>>
  /** The seats and tasks that wait for the answer to a claim. */
  readonly pendingClaims: Read<readonly TaskInWork[]>
  /** Which task each seat has, as far as any installation has told. */
  readonly tasksInWork: Read<readonly TaskInWork[]>
  /** The ids of all deliveries that a seat has accepted. */
  readonly deliveriesTo: (seatId: ActorSeatId) => Read<ReadonlySet<string>>
  /** Takes in what another installation reports. */
  readonly acceptRecords: (
    report: IncomingReport,
  ) => Effect.Effect<AcceptedReport, WorkReplicationError | WorkRepositoryError>

  /** Takes in what another installation has told of a canvas when that did not count yet. */
  readonly takeInNoted: (noted: NotedFacts) => Effect.Effect<void, WorkRepositoryError>

  readonly openItemsOf: (owner: InstallationId) => Read<readonly OpenItem[]>
  /** Ends everything that only another installation could end, which is gone for good. */
  readonly giveUpItemsOf: (gone: InstallationId) => Effect.Effect<void, WorkRepositoryError>
  /** Takes in how far another installation has what this one sent, before anything else is exchanged with it. */
  readonly countOnFrom: (
    peer: InstallationId,
    heldByPeer: readonly RouteCursor[],
  ) => Effect.Effect<void, WorkReplicationError | WorkRepositoryError>

  /**
   * Called after each commit, once for every sink that it touched, with the items that changed although nothing new was
   * recorded. Answers a way out.
   */
  readonly subscribeChanges: (listener: WorkChangeListener) => () => void
}

export type WorkChangeListener = (canvasName: string, nodeId: string, lateItems?: readonly string[]) => void

type Read<A> = Effect.Effect<A, WorkRepositoryError>
type Change<A> = Effect.Effect<A, WorkAuthorityError | WorkRepositoryError>

interface Times {
  /** When the change was made and when it was stored: now, unless given. */
  readonly originAt?: string
  readonly receivedAt?: string
}

/** The canvases on which the change was decided; it fails when they have changed since. */
interface Decided extends Times {
  readonly basis: IntentFactBasis
}

type LocalChange<Input, Value> = (input: Input & Decided) => Change<Committed<Value>>
type RemoteChange<Input> = (input: Input & Times) => Change<WorkCommand>

export interface Committed<Value> {
  readonly value: Value
  readonly record: WorkFact
}

export const WorkRepositoryLive = Layer.effect(WorkRepository)(Effect.map(StateEngine, makeWorkRepository))

export function makeWorkRepository(state: StateEngineShape): WorkRepositoryShape {
  const subscribers = new Subscribers<SinkRef & Partial<LateChange>>(
    ({ canvasName, nodeId }) => `[work] change listener failed for ${canvasName}/${nodeId}:`,
  )
  const announce = (change: SinkRef | LateChange) => subscribers.tell(change)

  const read = <A>(operation: string, body: (db: StateReader) => A): Read<A> =>
    Effect.mapError(state.read(operation, body), (error) => toRepositoryError(operation, error))

  const change = <A>(operation: string, sink: SinkRef, body: (db: StateWriter) => A): Change<A> =>
    state.transaction(operation, body).pipe(
      Effect.mapError((error) => unwrapStateFailure(operation, error, WorkAuthorityError)),
      Effect.tap(() => Effect.sync(() => announce(sink))),
    )

  const commit =
    <Input extends { readonly sink: SinkRef }, Value>(
      operation: string,
      prepare: (input: Input) => local.Decide<Value>,
    ): LocalChange<Input, Value> =>
    (input) => {
      const times = timesOf(input)
      const decide = prepare(input)
      return change(operation, input.sink, (db) => {
        const authority = canonicalLocalWorkAuthority(db)
        const { value, ...decision } = decide(db, authority)
        const record = commitLocalFact(db, authority, { ...decision, basis: input.basis, ...times })
        return { value, record }
      })
    }

  return {
    readSnapshot: (canvasName, nodeId) =>
      read('work.readSnapshot', (db) => loadSnapshot(db, { canvasName, nodeId })),
    snapshotsForCanvas: (canvasName) =>
      read('work.snapshotsForCanvas', (db) => snapshotsForCanvas(db, canvasName)),
    readTask: (sink, id) =>
      read(
        'work.readTask',
        (db) => (loadTask(db, 'task', sink, id) ?? loadTask(db, 'request', sink, id))?.task,
      ),
    readArtifact: (sink, artifactId) => read('work.readArtifact', (db) => loadArtifact(db, sink, artifactId)),
    itemHome: (lane, canvasName, nodeId, itemId) =>
      read(
        'work.itemHome',
        (db) => selectTaskIdentity(db, lane, { canvasName, nodeId }, itemId)?.entity_home,
      ),
    readMail: (sink, messageId) => read('work.readMail', (db) => loadMail(db, sink, messageId)),
    nextMail: (sink, after) => read('work.nextMail', (db) => loadNextMail(db, sink, after)),
    hasAcceptedDelivery: (sink, deliveryId) =>
      read('work.hasAcceptedDelivery', (db) => isDeliveryAccepted(db, sink, deliveryId)),

    createTask: commit('work.task.create', local.createTask),
    describeTask: commit('work.task.describe', local.describeTask),
    transitionTask: commit('work.task.transition', local.transitionTask),
    claimLocalTask: commit('work.task.claim-local', local.claimLocalTask),
    createRequest: commit('work.request.create', local.createRequest),
    resolveRequest: commit('work.request.resolve', local.resolveRequest),
    appendMessage: commit('work.message.append', local.appendMessage),
    publishArtifact: commit('work.artifact.publish', local.publishArtifact),
    acceptDelivery: commit('work.delivery.accepted', local.acceptDelivery),

    cancelLeftBehind: Effect.fnUntraced(function* (sink, taskId) {
      const operation = 'work.task.cancel-left-behind'
      const basis = yield* lastCanvasesWith(state, sink, taskId).pipe(
        Effect.mapError((error) => toRepositoryError(operation, error)),
      )
      if (!basis) return false
      const cancel = local.transitionTask({ sink, taskId, state: 'canceled' })
      yield* change(operation, sink, (db) => {
        const authority = canonicalLocalWorkAuthority(db)
        const { value: _, ...decision } = cancel(db, authority)
        commitLocalFact(db, authority, { ...decision, basis, isLeftBehind: true, ...timesOf({}) })
      })
      return true
    }),

    reserveRemoteTaskClaim: (input) => {
      const times = timesOf(input)
      return change('work.task.reserve-remote-claim', input.sink, (db) =>
        remote.reserveRemoteTaskClaim(db, input, times),
      )
    },
    enqueueRemoteCommand: (input) => {
      const times = timesOf(input)
      return change(`work.${input.action.operation}.enqueue`, input.sink, (db) =>
        remote.enqueueRemoteCommand(db, input, times),
      )
    },

    recordsAfter: (page) => read('work.recordsAfter', (db) => reads.recordsAfter(db, page)),
    pendingCommands: read('work.pendingCommands', reads.pendingCommands),
    commandStatus: read('work.commandStatus', reads.commandStatus),
    sentCommands: (told) => read('work.sentCommands', (db) => reads.sentCommands(db, told)),
    decidedItems: read('work.decidedItems', reads.decidedItems),
    pendingClaims: read('work.pendingClaims', reads.pendingClaims),
    tasksInWork: read('work.tasksInWork', reads.tasksInWork),
    deliveriesTo: (seatId) => read('work.deliveriesTo', (db) => reads.deliveriesTo(db, seatId)),
    acceptRecords: (report) => acceptRecords(state, announce, report),
    takeInNoted: (noted) => takeInNoted(state, announce, noted),
    openItemsOf: (owner) => read('work.openItemsOf', (db) => openItemsOf(db, owner)),
    giveUpItemsOf: (gone) =>
      state
        .transaction('work.giveUpItemsOf', (db) => giveUpItemsOf(db, gone, new Date().toISOString()))
        .pipe(
          Effect.mapError((error) => toRepositoryError('work.giveUpItemsOf', error)),
          Effect.map((changed) => changed.forEach(announce)),
        ),
    countOnFrom: (peer, heldByPeer) =>
      state
        .transaction('work.countOnFrom', (db) =>
          countOnFrom(db, canonicalLocalWorkAuthority(db), peer, heldByPeer, new Date().toISOString()),
        )
        .pipe(
          Effect.mapError((error) => unwrapStateFailure('work.countOnFrom', error, WorkReplicationError)),
        ),

    subscribeChanges: (listener) =>
      subscribers.add(({ canvasName, nodeId, lateItems }) => listener(canvasName, nodeId, lateItems)),
  }
}

function timesOf({ originAt, receivedAt }: Times) {
  const now = new Date().toISOString()
  const timestamp = (given = now) => decoded(displayTimestamp, given)
  return { originAt: timestamp(originAt), receivedAt: timestamp(receivedAt) }
}
