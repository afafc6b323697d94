/*
 * Carries out the work operations that agents and the operator call, and answers each with the
 * changed item and the canvas as it stands afterwards. An operation hands perform a generator that
 * checks the call, lets the policies build the new item from the canvas just read, and then has
 * the repository store it. Changes to items that may live elsewhere go through change, which
 * commits here or queues a command for the owner. Requests, artifacts and claims take their own
 * way. A refusal may be thrown at any step, because perform turns it into a result.
 */
import { Effect, Layer } from 'effect'
import { nodeKind } from '../../shared/canvas/kinds.ts'
import { resolveNodeHostId } from '../../shared/canvas/station-hosts.ts'
import { findNode } from '../../shared/canvas/work-target.ts'
import type { WorkCallResult } from '../../shared/ipc/records/canvas.ts'
import { makeItemRef } from '../../shared/work/refs.ts'
import type { InstallationId, SinkRef, WorkItemRef } from '../../shared/work/types.ts'
import { CanvasesService } from '../canvas/index.ts'
import { StateEngine, untilWrite } from '../state/index.ts'
import { StationLivePeerRegistry } from '../station/index.ts'
import { newId } from './new-id.ts'
import { againWhenOutdated } from './outdated.ts'
import * as policies from './policies.ts'
import { WorkRepository } from '../records/index.ts'
import type { Committed, IntentFactBasis, Lane, RequestDisposition, WorkAction } from '../records/index.ts'
import { requireActorSeat, requireLocalActor, requireReachableMailbox } from './work-board.ts'
import type { WorkBoard } from './work-board.ts'
import { isRefusal, refuse, toWorkServiceError } from './work-refusals.ts'
import { WorkService } from './work-service.ts'
import { homeForNode, stationContext, requireRoutableRemote } from './work-station.ts'

/**
 * What a decision has to supply; perform adds ok, the canvas and its revision.
 */
type Outcome<Item> = Pick<Extract<WorkCallResult<Item>, { ok: true }>, 'data' | 'disposition'>

export const WorkLive = Layer.effect(WorkService)(
  Effect.gen(function* () {
    const canvases = yield* CanvasesService
    const work = yield* WorkRepository
    const state = yield* StateEngine
    const livePeers = yield* StationLivePeerRegistry
    const workStation = untilWrite(stationContext)

    /**
     * The frame of every operation: the canvas is read, the change decided and made, and the canvas read again. Nothing
     * waits in between, or the canvas would be another one by then. What is thrown as a refusal becomes the result.
     */
    const perform = <Item>(
      canvas: string,
      nodeId: string,
      decide: (board: WorkBoard) => Generator<Effect.Effect<any, unknown>, Outcome<Item>, any>,
    ): Effect.Effect<WorkCallResult<Item>> =>
      Effect.gen(function* () {
        // The station and the canvas are read inside the block that againWhenOutdated wraps, so a
        // repeated decision starts from fresh reads and not from the old board.
        const station = yield* state.read('work.station', workStation)
        // The witness belongs to exactly this read. It travels in the basis to the local commits,
        // so it must not be combined with a canvas read at another time.
        const { read, intentWitness } = yield* canvases.readWithIntentWitness(canvas)
        const kind = station.configuration.role === 'remote' ? 'projected-intent' : 'authorial-intent'
        // The decision runs as a part of this Effect: what it yields is executed in order, and the
        // first failure or throw skips the rest, including the second read.
        const outcome = yield* Effect.gen(() =>
          decide({
            station,
            doc: read.doc,
            actorRefs: read.actorRefs,
            sink: { canvasName: read.name, nodeId },
            place: [read.doc, read.name, nodeId],
            basis: { kind, ...intentWitness },
          }),
        )
        // Has to come after the commit, so that an applied change shows in the returned canvas. A
        // queued one does not show there yet.
        const { doc, revision } = yield* canvases.read(canvas)
        return { ok: true, ...outcome, doc, revision } as const
      }).pipe(
        againWhenOutdated,
        Effect.catchDefect((thrown) => (isRefusal(thrown) ? Effect.fail(thrown) : Effect.die(thrown))),
        Effect.catch((error) => {
          // Refusals thrown inside a generator are defects to Effect. They were turned into
          // failures one step earlier, so they arrive here together with the errors of the
          // repository, while other defects go on as defects.
          const { code, message } = toWorkServiceError(error)
          return Effect.succeed({ ok: false, code, message } as const)
        }),
      )

    // Finds the installation that owns an existing item. An id without a home ends the operation
    // as task_not_found, for requests too, with the lane named in the message.
    const itemHome = Effect.fnUntraced(function* ({ sink }: WorkBoard, lane: Lane, itemId: string) {
      const home = yield* work.itemHome(lane, sink.canvasName, sink.nodeId, itemId)
      return home ?? refuse('task_not_found', `${lane} "${itemId}" not found`)
    })

    const applied = <Item>(commit: Effect.Effect<Committed<Item>, unknown>) =>
      Effect.map(commit, ({ value }) => ({ data: value, disposition: 'applied' }) as const)

    /** The owner of an item decides: this installation at once, another one when the command reaches it. */
    const change = <Action extends WorkAction, Item>(
      { sink, basis, station }: WorkBoard,
      owner: InstallationId,
      { item, built, action }: { readonly item: WorkItemRef; readonly built: Item; readonly action: Action },
      commit: (
        input: Omit<Action, 'operation'> & { readonly sink: SinkRef; readonly basis: IntentFactBasis },
      ) => Effect.Effect<Committed<Item>, unknown>,
    ): Effect.Effect<Outcome<Item>, unknown> => {
      // If the owner is this installation, the item is stored now and the answer is 'applied'.
      // Only this way uses the basis; a queued command does not carry it.
      if (owner === station.installationId) return applied(commit({ ...action, sink, basis }))
      // Only these two actions settle the state of an item. The check is told so and comes before
      // the queueing, so a refusal leaves no command behind.
      const isDecision = action.operation === 'task.transition' || action.operation === 'request.resolve'
      requireRoutableRemote(owner, station, isDecision)
      const command = work.enqueueRemoteCommand({ sink, targetInstallationId: owner, item, action })
      // Answers with the item as built here, since the owner has not decided yet. A task for
      // another machine thus reads 'submitted' and 'queued'.
      return Effect.as(command, { data: built, disposition: 'queued' })
    }

    return {
      workTaskCreate: (canvas, nodeId, brief, metadata, reason) =>
        perform(canvas, nodeId, function* (board) {
          // Goes first because the next line takes the node for granted: a missing one must have
          // been refused by then.
          const { task } = policies.workTaskCreate(...board.place, brief, metadata, ids, reason)
          // A new task has no record that could name its home, so the node decides. Later
          // operations ask the stored record through itemHome instead.
          const owner = homeForNode(findNode(board.doc, nodeId)!, board.station)
          const item = makeItemRef('task', task.id, board.sink)
          const action = { operation: 'task.create', task } as const
          return yield* change(board, owner, { item, built: task, action }, work.createTask)
        }),

      workTaskDescribe: (canvas, nodeId, taskId, brief) =>
        perform(canvas, nodeId, function* (board) {
          // Asked before the policy, so an unknown id is refused before anything is built.
          const owner = yield* itemHome(board, 'task', taskId)
          const { task } = policies.workTaskDescribe(...board.place, taskId, brief, ids)
          const item = makeItemRef('task', taskId, board.sink)
          // The brief is the first message of the history, so that is the one to send, not the
          // last.
          const action = { operation: 'task.describe', taskId, message: task.history[0]! } as const
          return yield* change(board, owner, { item, built: task, action }, work.describeTask)
        }),

      workTaskTransition: (canvas, nodeId, taskId, state, note) =>
        perform(canvas, nodeId, function* (board) {
          const owner = yield* itemHome(board, 'task', taskId)
          const { task } = policies.workTaskTransition(...board.place, taskId, state, note, ids)
          const item = makeItemRef('task', taskId, board.sink)
          // A blank note adds no message. The last entry would then be an old one, and sending it
          // would repeat it: '  ' gives undefined, 'Which colour?' gives the entry just added.
          const message = note?.trim() ? task.history.at(-1) : undefined
          const action = { operation: 'task.transition', taskId, state, message } as const
          return yield* change(board, owner, { item, built: task, action }, work.transitionTask)
        }),

      workTaskRespond: (canvas, nodeId, taskId, response, state, question) =>
        perform(canvas, nodeId, function* (board) {
          const owner = yield* itemHome(board, 'task', taskId)
          // Comes before the policy and the commit, so on a Remote nothing is built or queued,
          // whoever owns the task.
          if (board.station.configuration.role === 'remote') {
            refuse('invalid', 'only the configured Ruvoded Center operator may respond to a task')
          }
          const { task } = policies.workTaskRespond(...board.place, taskId, response, state, ids, question)
          const item = makeItemRef('task', taskId, board.sink)
          // A response is stored as an ordinary transition. Its message is sent without a
          // condition, unlike the optional note of workTaskTransition.
          const action = {
            operation: 'task.transition',
            taskId,
            state,
            message: task.history.at(-1),
          } as const
          return yield* change(board, owner, { item, built: task, action }, work.transitionTask)
        }),

      workTaskClaim: (canvas, nodeId, taskId, actor) =>
        perform(canvas, nodeId, function* (board) {
          const { doc, sink, basis, station } = board
          // Two homes matter here: that of the task, which decides where the claim is made, and
          // that of the agent's seat, which decides whether it takes effect at once.
          const queueHome = yield* itemHome(board, 'task', taskId)
          const seat = requireActorSeat(board, actor, 'tasks.claim')
          const actorHome = homeForNode(seat, station)
          // A submitted task is given away in one place only, so two installations cannot each
          // hand it to an agent of their own.
          if (queueHome !== station.installationId) {
            refuse('invalid', 'first claim must execute on the installation that owns the submitted queue')
          }
          // Kept for the queued answer, which returns the task as the canvas lists it, still
          // submitted.
          const task =
            findNode(doc, nodeId)!.devev?.tasks?.items.find(({ id }) => id === taskId) ??
            refuse('task_not_found', `task "${taskId}" not found`)
          // The agent lives here, so the claim is committed directly and the answer shows the task
          // as 'working'.
          if (actorHome === station.installationId) {
            return yield* applied(work.claimLocalTask({ sink, basis, taskId, actor }))
          }
          if (station.configuration.role === 'remote') {
            refuse('invalid', 'a Remote cannot relay a task claim to another installation')
          }
          const claim = { sink, taskId, actor, targetInstallationId: actorHome }
          // Fails without a live session, and must do so before the reservation: otherwise the
          // task would be held for an agent that cannot be told.
          const peer = yield* livePeers.require(resolveNodeHostId(seat), actorHome)
          // The reservation keeps the task from others although its state does not change; a
          // second claim gets claim_contention.
          yield* livePeers.withSession(peer, work.reserveRemoteTaskClaim(claim))
          return { data: task, disposition: 'queued' }
        }),

      workMessageAppend: (canvas, nodeId, taskId, given, sentBy) =>
        perform(canvas, nodeId, function* (board) {
          const { station, sink } = board
          requireLocalActor(board, sentBy, 'msg.send')
          const { message } = policies.workMessageAppend(...board.place, taskId ?? undefined, given)
          const target = findNode(board.doc, nodeId)!
          // The kind of the node picks the lane: a requests node holds requests, and any other is
          // searched for a task.
          const lane = nodeKind(target) === 'requests' ? 'request' : 'task'
          // Concerns inbox mail only. A message on an item follows the item to its owner instead.
          if (!taskId) requireReachableMailbox(target, station)
          // Inbox mail belongs to the Ruvoded Center, so change commits it there and queues it
          // from a Remote.
          const owner = taskId ? yield* itemHome(board, lane, taskId) : station.commandCenter
          const destination = taskId
            ? ({ kind: lane, itemId: taskId } as const)
            : ({ kind: 'mailbox' } as const)
          const item = makeItemRef('message', message.messageId, sink)
          const action = { operation: 'message.append', message, sentBy, destination } as const
          return yield* change(board, owner, { item, built: message, action }, work.appendMessage)
        }),

      workRequestCreate: (canvas, nodeId, brief, metadata, raisedBy, reason) =>
        perform(canvas, nodeId, function* (board) {
          const { place, sink, basis } = board
          requireLocalActor(board, raisedBy, 'request.create')
          const created = policies.workRequestCreate(...place, brief, metadata, ids, raisedBy, reason)
          // Takes no detour through change: a request is committed on the installation of the
          // agent that raises it, wherever the node has its home. The policy returns the request
          // under the name task.
          return yield* applied(work.createRequest({ sink, basis, request: created.task, raisedBy }))
        }),

      workRequestResolve: (canvas, nodeId, requestId, responseText, disposition) =>
        perform(canvas, nodeId, function* (board) {
          const owner = yield* itemHome(board, 'request', requestId)
          const { task: request } = policies.workRequestResolve(
            ...board.place,
            requestId,
            responseText,
            disposition,
            ids,
          )
          const item = makeItemRef('request', requestId, board.sink)
          // The response and the last message carry the same trimmed text: ' Yes ' is sent as
          // 'Yes' in both.
          const action = {
            operation: 'request.resolve',
            requestId,
            response: request.response!,
            // The repository refuses all others.
            disposition: disposition as RequestDisposition,
            message: request.history.at(-1),
          } as const
          return yield* change(board, owner, { item, built: request, action }, work.resolveRequest)
        }),

      workArtifactPublish: (canvas, nodeId, given, publishedBy) =>
        perform(canvas, nodeId, function* (board) {
          const { place, sink, basis } = board
          requireLocalActor(board, publishedBy, 'artifact.publish')
          const { artifact } = policies.workArtifactPublish(...place, given)
          // Committed here like a new request, without asking for an owner, because the publisher
          // has been checked to be local.
          return yield* applied(work.publishArtifact({ sink, basis, artifact, publishedBy }))
        }),

      commandStatus: Effect.mapError(work.commandStatus, toWorkServiceError),
    }
  }),
)

/**
 * Stands below its users, which is fine because they read it only when an operation runs, after
 * the module has loaded. A decision made anew draws new ids.
 */
const ids: policies.WorkIds = { id: newId, messageId: newId }
