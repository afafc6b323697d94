/*
 * Answers the operations that an agent may ask for, each judged against its canvas as read for
 * that call. `dispatchOp` settles ping and doctor at once, then reads the seat, checks the pause
 * for operations that change work, answers capabilities and onboard, checks the block, and hands
 * the rest to the `operations` table. There `on` decodes the arguments and admits the target
 * before the operation runs. Changes go through `change`, which asks the work service, notes
 * whether storing worked and turns a failed result into a refusal. Refusals are thrown, so code
 * after one does not run.
 */
import type { Effect } from 'effect'
import { nodeKind, roleOfNode } from '../../shared/canvas/kinds.ts'
import { formatNodeRef } from '../../shared/canvas/node-ref.ts'
import { artifactPublishAuthority, extractProofStamp } from '../../shared/canvas/proof-stamps.ts'
import { globalStampRuntime } from '../../shared/canvas/stamp-runtime.ts'
import type { ActorRef, CanvasDoc, CanvasNode, NodeRef } from '../../shared/canvas/types.ts'
import { changesWork } from '../../shared/canvas/work-operations.ts'
import type { TargetWorkOp, WorkOpName } from '../../shared/canvas/work-operations.ts'
import {
  admitWorkTarget,
  connectedCapabilities,
  containingRegion,
  findNode,
  regionVisibility,
  summarizeNode,
} from '../../shared/canvas/work-target.ts'
import type { WorkCallResult, WorkErrorCode } from '../../shared/ipc/records/canvas.ts'
import { WORK_PROTOCOL_VERSION } from '../../shared/work/control-protocol.ts'
import { ESCALATED } from '../../shared/work/answers.ts'
import { part, taskState, workMetadata } from '../../shared/work/decoders.ts'
import { isCutMail, isMessageDelivered } from '../../shared/work/delivery.ts'
import { makeUserMessage, signedMail } from '../../shared/work/messages.ts'
import { decode, list, oneOf, optional, record, text } from '../../shared/work/strict-decoder.ts'
import type { Decoder } from '../../shared/work/strict-decoder.ts'
import { taskBrief, taskDetails, textOf } from '../../shared/work/item-text.ts'
import { isClaimedState, isTerminalTaskState } from '../../shared/work/task-states.ts'
import type {
  ActorSeatId,
  Artifact,
  Message,
  WorkMetadata,
  Part,
  Task,
  TaskState,
} from '../../shared/work/types.ts'
import { withoutThread } from '../../shared/work/without-thread.ts'
import { CanvasesService } from '../canvas/index.ts'
import { WorkRepository } from '../records/index.ts'
import { refuse, WorkRefusal } from './control-refusal.ts'
import { newId } from './new-id.ts'
import { WorkService } from './work-service.ts'

/** The node of an agent, and its process that asks. */
export interface WorkCaller extends NodeRef {
  /**
   * Ends up in the authority of a proof stamp. The seat itself is found by canvas and node, not by
   * this.
   */
  readonly occupant: string
}

/** An agent that has asked the operator and may not work until the answer is there. */
export interface SeatBlock extends NodeRef {
  readonly requestId: string
  /** The node that holds the request. */
  readonly target: string
  /**
   * Trimmed when the block is made, while the request gets the text as it was given.
   */
  readonly brief: string
}

interface StopDirective {
  readonly message: string
  readonly next_step: string
}

/** What keeps an agent from working. */
export interface SeatGates {
  /**
   * Asked only for operations that change work, so a paused agent can still read.
   */
  readonly seatPaused: (canvasName: string, doc: CanvasDoc, nodeId: string) => boolean
  /** Notes whether the agent has to wait for the operator to press play. */
  readonly markHeldBack: (seat: NodeRef, isHeldBack: boolean) => void
  /** Notes whether a change could be stored. An agent may end its turn when it could not. */
  readonly markStored: (seat: NodeRef, isStored: boolean) => void
  /**
   * Undefined when the agent is free. It is asked anew with the current canvas at each operation
   * on a target.
   */
  readonly liveSeatBlock: (canvasName: string, nodeId: string, doc: CanvasDoc) => SeatBlock | undefined
  /**
   * The stop directive is built from the block that this returns, not from the one passed in.
   */
  readonly markSeatBlocked: (block: SeatBlock) => SeatBlock
  readonly stopDirectiveFromBlock: (block: SeatBlock) => StopDirective
}

export interface WorkOperationContext {
  readonly run: <A, E>(
    operation: Effect.Effect<A, E, CanvasesService | WorkRepository | WorkService>,
  ) => Promise<A>
  /** Of the application. */
  readonly version: string
  readonly gates: SeatGates
}

/** Does what an agent asks, as far as its place on the canvas allows. Throws a `WorkRefusal` otherwise. */
export async function dispatchOp(
  op: WorkOpName,
  args: unknown,
  caller: WorkCaller,
  context: WorkOperationContext,
): Promise<unknown> {
  const { run, version } = context
  const about = { protocol_version: WORK_PROTOCOL_VERSION, version }
  if (op === 'ping') return { pong: true, ...about }
  if (op === 'doctor') {
    // A status that can't be read is told as an `InternalError` worth trying again, so doctor
    // never answers `ok` without it.
    const commands = await run(WorkService.use(({ commandStatus }) => commandStatus)).catch((error: Error) =>
      refuse('InternalError', error.message, { retryable: true }),
    )
    return { ok: true, ...about, socket: 'up', commands }
  }
  // Read for each call and kept for its length: the checks below judge this one state. It may be
  // outdated by the time of a change, which is why the work service can still refuse.
  const seat = await readSeat(caller, context)
  // Before the arguments are decoded, so a paused agent hears of the pause and not of a mistake in
  // its call.
  if (changesWork(op)) requirePlay(seat)
  if (op === 'capabilities') return capabilitiesOf(seat)
  if (op === 'onboard') return introduce(seat)
  // Stands after capabilities and onboard on purpose: an agent that waits for an answer can still
  // ask who it is and what task it has.
  requireFreeSeat(seat)
  return operations[op](op, args, seat)
}

/** The caller's node and its canvas as they stand now. */
interface Seat extends WorkCaller {
  readonly node: CanvasNode
  readonly board: CanvasDoc
  /**
   * Those of the whole canvas; `actorRefsOf` picks the ones of this node.
   */
  readonly actorRefs: readonly ActorRef[]
  readonly context: WorkOperationContext
}

/**
 * A canvas that can't be read and a node that is gone from it give the same `StaleNodeRef`, not
 * worth a retry, but with different advice.
 */
async function readSeat(caller: WorkCaller, context: WorkOperationContext): Promise<Seat> {
  const { canvasName, nodeId } = caller
  const { doc, actorRefs } = await context
    .run(CanvasesService.use(({ read }) => read(canvasName)))
    .catch((error: Error) =>
      refuse('StaleNodeRef', error.message, {
        retryable: false,
        next_step: 'open the canvas in Orlend Ruvoded',
      }),
    )
  const node = findNode(doc, nodeId)
  if (node) return { ...caller, node, board: doc, actorRefs, context }
  return refuse('StaleNodeRef', `caller node "${nodeId}" not found on canvas`, {
    path: 'caller',
    received: nodeId,
    retryable: false,
    next_step: 'ensure the live process maps to one actor card on the canvas',
  })
}

const shortly = (task: Task) => ({ brief: taskBrief(task) })
/**
 * The first letter of a task's thread is its full text. If there is none, or it holds only blanks,
 * the short brief takes its place, so `brief` is not left empty just because the thread is.
 */
const wholly = (task: Task) => ({
  brief: textOf(task.history[0]?.parts ?? []).trim() || taskBrief(task),
  details: taskDetails(task),
})

function capabilitiesOf(seat: Seat, describe: (task: Task) => object = shortly) {
  const { node, board, nodeId } = seat
  // A node with no reference, or with several, is not refused here as in `actorRefOf`: seat and
  // task become null, and the agent still learns its node and connections.
  const [own, ...others] = actorRefsOf(seat)
  const seatId = others.length === 0 ? own?.seatId : undefined
  const inHand = seatId && taskInHand(board, seatId)
  return {
    node: summarizeNode(node),
    role: roleOfNode(node),
    // By it a list of tasks names whoever has one.
    seat: seatId ?? null,
    task: inHand
      ? { target: inHand.target, id: inHand.task.id, state: inHand.task.state, ...describe(inHand.task) }
      : null,
    protocol_version: WORK_PROTOCOL_VERSION,
    connected: connectedCapabilities(board, nodeId),
    co_members: regionVisibility(board, nodeId),
  }
}

function introduce(seat: Seat) {
  // Takes three members out so that they can be put in again below: `connected` is told both at
  // the top and inside `capabilities`, and `own` keeps node, role, seat and task.
  const { protocol_version, connected, co_members, ...own } = capabilitiesOf(seat, wholly)
  const { canvasName, nodeId, board } = seat
  return {
    nodeRef: formatNodeRef({ canvasName, nodeId }),
    ...own,
    region: containingRegion(board, nodeId) ?? null,
    connected,
    co_members,
    capabilities: { protocol_version, connected },
  }
}

/** The one task that a seat may have at a time. */
function taskInHand({ nodes }: CanvasDoc, seatId: ActorSeatId) {
  // Goes over all nodes, connected to the caller or not, and stops at the first match in canvas
  // order.
  for (const { id: target, devev } of nodes) {
    // Both conditions count: a task that names the seat but is in a state that is not a claimed
    // one does not keep the agent from taking another.
    const task = devev?.tasks?.items.find(
      ({ state, claimedBy }) => isClaimedState(state) && claimedBy === seatId,
    )
    if (task) return { target, task }
  }
  return undefined
}

function requirePlay({ canvasName, nodeId, board, context: { gates } }: Seat): void {
  const isPaused = gates.seatPaused(canvasName, board, nodeId)
  // Noted in both cases and before the refusal. If only pauses were noted, an agent would stay
  // marked as held back after play was pressed.
  gates.markHeldBack({ canvasName, nodeId }, isPaused)
  if (!isPaused) return
  refuse('Paused', `seat "${nodeId}" is paused — the factory is not accepting its actions`, {
    caller: nodeId,
    retryable: true,
    next_step: 'wait for the operator to press play on the seat, region, or canvas',
  })
}

/** One that waits for the operator's answer does nothing else, not even look around. */
function requireFreeSeat({ canvasName, nodeId, board, context: { gates } }: Seat): void {
  const block = gates.liveSeatBlock(canvasName, nodeId, board)
  if (!block) return
  // Made once and used twice: its two texts fill the ordinary members of the refusal, and the
  // whole goes along as `stop_directive`.
  const directive = gates.stopDirectiveFromBlock(block)
  refuse('Blocked', directive.message, {
    caller: nodeId,
    target: block.target,
    requestId: block.requestId,
    retryable: true,
    next_step: directive.next_step,
    hint: 'stop — do not retry work ops until the operator answers',
    stop_directive: directive,
  })
}

/**
 * The operation's name is passed on because admission depends on it: the same node may be in reach
 * for one operation and refused for another.
 */
type Operation = (op: TargetWorkOp, args: unknown, seat: Seat) => unknown

/** An operation on a node that the caller's edges reach. */
const on =
  <Args extends { readonly target: string }>(
    decoder: Decoder<Args>,
    perform: (args: Args, seat: Seat, target: CanvasNode) => unknown,
  ): Operation =>
  (op, given = {}, seat) => {
    // Missing arguments are read as an empty object, so the decoder can say which member is
    // lacking.
    const args = decode(decoder, given)
    if (!args.ok) {
      return refuse('InputError', args.message, {
        path: 'args',
        hint: 'pass a JSON object matching the command schema',
        retryable: false,
      })
    }
    // Needs the decoded target, so it comes second. An admission without `node` is already the
    // body of a refusal and is thrown as it is; otherwise `perform` gets the very node that was
    // admitted.
    const admission = admitWorkTarget(seat.board, seat.nodeId, args.value.target, op)
    if (!('node' in admission)) throw new WorkRefusal({ body: admission })
    return perform(args.value, seat, admission.node)
  }

/** How much to show of what is over. Without it everything is told. */
type HowMany = 'newest' | 'all'
const howMany = optional(oneOf('newest', 'all'))

interface RequestArgs {
  readonly target: string
  readonly brief: string
  readonly reason?: string
  readonly metadata?: WorkMetadata
}

const requestArgs = record<RequestArgs>({
  target: text,
  brief: text,
  reason: optional(text),
  metadata: optional(workMetadata),
})

/**
 * The mapped type asks for an entry for every operation on a target, so a new name without one
 * does not compile.
 */
const operations: { readonly [op in TargetWorkOp]: Operation } = {
  'tasks.list': on(
    record<{ readonly target: string; readonly settled?: HowMany }>({ target: text, settled: howMany }),
    ({ target, settled }, _seat, { devev }) => {
      // A node without tasks gives an empty list, not a refusal. What `settled` says decides
      // between everything without threads, everything as it stands, and the open ones with the
      // newest settled.
      const items = devev?.tasks?.items ?? []
      if (settled === 'all') return { target, items: items.map(withoutThread) }
      if (settled === undefined) return { target, items }
      const isSettled = ({ state }: Task) => isTerminalTaskState(state)
      return {
        target,
        ...openAndNewest(items, isSettled, `orlend tasks list --target ${target} --settled all`),
      }
    },
  ),

  'tasks.claim': on(
    record<{ readonly target: string; readonly task: string }>({ target: text, task: text }),
    async ({ target, task }, seat) => {
      const actor = actorRefOf(seat)
      const claim = (work: WorkService['Service']) => work.workTaskClaim(seat.canvasName, target, task, actor)
      // Looked up before the claim, but used only if the claim fails by contention. It does not
      // stop the claim by itself; the work service decides.
      const own = taskInHand(seat.board, actor.seatId)
      const isSame = own?.target === target && own.task.id === task
      // Three outcomes: the very task is in hand already, another one is, or none is. In the last
      // case this is undefined, and `refuseChange` falls back to its general advice.
      const onContention = isSame
        ? 'it is yours: go on with it'
        : own && `you have task "${own.task.id}" of "${own.target}": end it before you take another one`
      return exposed(await change(seat, claim, onContention))
    },
  ),

  'tasks.update': on(
    record<{
      readonly target: string
      readonly task: string
      readonly state: TaskState
      readonly note?: string
    }>({ target: text, task: text, state: taskState, note: optional(text) }),
    async ({ target, task, state, note }, seat, { devev }) => {
      const { seatId } = actorRefOf(seat)
      // Undefined when nobody holds the task and also when there is no such task. Both go on to
      // the work service, so an agent may cancel an open task, and an unknown one is refused
      // there.
      const holder = devev?.tasks?.items.find(({ id }) => id === task)?.claimedBy
      if (holder !== undefined && holder !== seatId) {
        refuse('ClaimConflict', `task "${task}" is claimed by another actor seat`, {
          holder,
          caller: seatId,
          retryable: false,
          next_step: 'only the claimed actor may update an active task',
        })
      }
      return exposed(
        await change(seat, ({ workTaskTransition }) =>
          workTaskTransition(seat.canvasName, target, task, state, note),
        ),
      )
    },
  ),

  'msg.list': on(
    record<{ readonly target: string; readonly taskId?: string; readonly delivered?: HowMany }>({
      target: text,
      taskId: optional(text),
      delivered: howMany,
    }),
    async ({ target, taskId, delivered }, seat, node) => {
      // An empty `taskId` counts as none and leads to the mail of the node itself.
      if (!taskId) {
        const items = node.devev?.messages?.items ?? []
        // Leaving `delivered` out means the same as "all"; `readMail` still limits what one answer
        // holds.
        if (delivered !== 'newest') return { target, ...(await readMail(items, target, seat)) }
        const all = `orlend msg list --target ${target} --delivered all`
        const newest = openAndNewest(items, isMessageDelivered, all)
        // The items of `readMail` have to come last: they are the letters in full and replace the
        // ones of `newest`, which may be cut.
        return { target, ...newest, ...(await readMail(newest.items, target, seat)) }
      }
      // Threads hang on the tasks of a task node and on the requests of any other. An id that is
      // not found there, as on a node with neither, is an unknown target.
      const items = nodeKind(node) === 'task' ? node.devev?.tasks?.items : node.devev?.requests?.items
      const item = items?.find(({ id }) => id === taskId)
      if (item) return { target, taskId, items: item.history }
      return refuse('UnknownTarget', `task "${taskId}" not found`, { target: taskId, retryable: false })
    },
  ),

  'msg.send': on(
    record<{ readonly target: string; readonly text: string; readonly taskId?: string }>({
      target: text,
      text,
      taskId: optional(text),
    }),
    async ({ target, text: given, taskId }, seat) => {
      const content = given.trim()
      // Checked after trimming, so a text of blanks and line breaks is refused as well.
      if (content === '') refuse('InputError', 'text must be non-empty', { path: 'text', retryable: false })
      const from = seat.nodeId.trim() || 'seat'
      // A new id for each call: sending the same text again makes a second letter.
      const letter = { messageId: newId(), text: content, contextId: seat.canvasName, taskId }
      const message = signedMail(makeUserMessage(letter), from)
      const sender = actorRefOf(seat)
      // Null addresses the node itself, an id the thread of that task. An empty id is turned into
      // null too, as `msg.list` reads it.
      return exposed(
        await change(seat, ({ workMessageAppend }) =>
          workMessageAppend(seat.canvasName, target, taskId || null, message, sender),
        ),
      )
    },
  ),

  'request.create': on(requestArgs, async (args, seat) => exposed(await raiseRequest(args, seat))),

  'request.escalate': on(requestArgs, async (args, seat) => {
    // `ESCALATED` comes last, so metadata from the agent can't override its members.
    const metadata = { ...args.metadata, ...ESCALATED }
    // Must succeed before the seat is blocked. If the request is refused this throws, and the
    // agent is not left waiting for an answer to a request that does not exist.
    const { value: request, disposition } = await raiseRequest({ ...args, metadata }, seat)
    const { canvasName, nodeId, context } = seat
    const block = context.gates.markSeatBlocked({
      canvasName,
      nodeId,
      requestId: request.id,
      target: args.target,
      brief: args.brief.trim(),
    })
    return {
      request,
      disposition,
      blocked: true,
      stop_directive: context.gates.stopDirectiveFromBlock(block),
      hold: null,
      note: 'seat blocked; stop work until the operator answers (hold-until-answer TODO)',
    }
  }),

  'artifact.publish': on(
    record<{
      readonly target: string
      readonly name?: string
      readonly artifactId?: string
      readonly parts: readonly Part[]
      readonly task?: { readonly target: string; readonly id: string }
      readonly metadata?: WorkMetadata
    }>({
      target: text,
      name: optional(text),
      artifactId: optional(text),
      parts: list(part),
      task: optional(record<{ readonly target: string; readonly id: string }>({ target: text, id: text })),
      metadata: optional(workMetadata),
    }),
    async ({ target, artifactId, task, ...content }, seat) => {
      const { canvasName } = seat
      // A blank id counts as missing and gets a new one. The task is given as node and id only;
      // its canvas is the caller's own, so a result can't point to a task of another canvas.
      const artifact: Artifact = {
        artifactId: artifactId?.trim() || newId(),
        ...content,
        ...(task && { task: { kind: 'task', itemId: task.id, sink: { canvasName, nodeId: task.target } } }),
      }
      const publisher = actorRefOf(seat)
      const published = await change(seat, ({ workArtifactPublish }) =>
        workArtifactPublish(canvasName, target, artifact, publisher),
      )
      // Reached only if the publish was not refused, so a refused result proves nothing.
      recordProof(artifact, target, seat)
      return exposed(published)
    },
  ),
}

/**
 * Applies to what is over; open tasks and undelivered mail are shown whatever their number.
 */
const OLD_SHOWN = 5

/** Tasks and mail are kept for ever, and an agent reads every word of them. */
function openAndNewest<Item>(items: readonly Item[], isOver: (item: Item) => boolean, callForAll: string) {
  // Relies on the oldest standing first. With 8 that are over, the first 3 are left out and 5
  // stay; with 5 or fewer nothing is left out and the answer has no `left_out`.
  const left = items.filter(isOver).slice(0, -OLD_SHOWN)
  if (left.length === 0) return { items }
  // Holds the items themselves, not their ids, so the filter drops exactly those and keeps the
  // order of the rest, with open ones among them in their old places.
  const hidden = new Set(left)
  return {
    items: items.filter((item) => !hidden.has(item)),
    left_out: `${left.length} older ones: \`${callForAll}\` shows them`,
  }
}

/** A result may prove that a step was done with certain inputs. */
function recordProof(artifact: Artifact, sinkNodeId: string, { canvasName, nodeId, occupant }: Seat): void {
  // Who proves something is taken from the seat and the target, never from the artifact, which the
  // agent writes itself.
  const authority = artifactPublishAuthority({ canvasName, seat: nodeId, occupant, sinkNodeId })
  const stamp = extractProofStamp(authority, artifact)
  // Most members of an artifact are free, so one without a proof is ordinary and leaves no stamp.
  if (stamp) globalStampRuntime.recordStamp(authority, stamp)
}

/** More than an agent can read, and little enough to hold up nobody else. */
const MOST_MAIL_CHARS = 8_000_000

/** Canvases hold only the beginning of a long letter. The newest that one answer has room for are told in full. */
async function readMail(letters: readonly Message[], nodeId: string, { canvasName, context }: Seat) {
  const items: Message[] = []
  let room = MOST_MAIL_CHARS
  // Starts at the newest, as the room should go to those first.
  for (const letter of letters.toReversed()) {
    const { messageId } = letter
    // Only cut letters are read from the store, one after the other, so reading stops as soon as
    // the room is used up.
    const whole = isCutMail(letter)
      ? await context.run(WorkRepository.use(({ readMail }) => readMail({ canvasName, nodeId }, messageId)))
      : letter
    // Counts the JSON text of the letter, ids and metadata included, since that is nearer to what
    // is sent than the bare text.
    room -= JSON.stringify(whole).length
    // Ends the walk instead of skipping one letter, so what is told is an unbroken run up to the
    // newest. With letters of 1, 9,000,000 and 50 characters, oldest first, only the last is told
    // and `left_out` says 2.
    if (room < 0) break
    items.push(whole!)
  }
  const left = letters.length - items.length
  return {
    items: items.reverse(),
    ...(left > 0 && { left_out: `${left} older ones: one answer has no room for them` }),
  }
}

/**
 * Shared by create and escalate, which differ only in the metadata and in what happens after it.
 */
function raiseRequest({ target, brief, metadata, reason }: RequestArgs, seat: Seat): Promise<Outcome<Task>> {
  const raiser = actorRefOf(seat)
  return change(seat, ({ workRequestCreate }) =>
    workRequestCreate(seat.canvasName, target, brief, metadata, raiser, reason),
  )
}

/**
 * May give none, one or several. `capabilitiesOf` accepts all three, while whoever acts needs
 * exactly one and goes through `actorRefOf`.
 */
const actorRefsOf = ({ actorRefs, canvasName, nodeId }: Seat): readonly ActorRef[] =>
  actorRefs.filter((ref) => ref.canvasName === canvasName && ref.nodeId === nodeId)

/** The one seat that the caller's node stands for. */
function actorRefOf(seat: Seat): ActorRef {
  // Never picks one of several: work would be booked to a seat that may not be the caller's.
  const { nodeId } = seat
  const found = actorRefsOf(seat)
  if (found.length === 1) return found[0]!
  const fault = found.length === 0 ? 'no compiled actor reference' : 'ambiguous compiled actor references'
  return refuse('StaleNodeRef', `caller node "${nodeId}" has ${fault}`, {
    caller: nodeId,
    retryable: false,
    next_step:
      'refresh the Ruvoded Center projection and ensure the live process maps to exactly one actor seat',
  })
}

interface Outcome<Item> {
  readonly value: Item
  /** `queued`: another installation has to decide. */
  readonly disposition: 'applied' | 'queued'
}

/**
 * The way by which every operation here changes work. A result that is not ok never gets back to
 * the operation, so callers can use the value without a check.
 */
async function change<Item>(
  { canvasName, nodeId, context }: Seat,
  operation: (work: WorkService['Service']) => Effect.Effect<WorkCallResult<Item>>,
  /** What the agent does best when somebody else was faster. */
  onContention?: string,
): Promise<Outcome<Item>> {
  const result = await context.run(WorkService.use(operation))
  // Stands before the refusal, which would skip it. Other refusals, such as lost contention, say
  // nothing about whether storing works, so they leave the last note as it is.
  if (result.ok || result.code === 'not_stored') context.gates.markStored({ canvasName, nodeId }, result.ok)
  if (!result.ok) return refuseChange(result.code, result.message, onContention)
  return { value: result.data, disposition: result.disposition }
}

/**
 * The disposition comes last and wins over a member of the same name in the item.
 */
const exposed = <Item extends object>({ value, disposition }: Outcome<Item>) => ({ ...value, disposition })

function refuseChange(
  code: WorkErrorCode,
  message: string,
  onContention = 'wait for the holder to release, or pick another task',
): never {
  // Holds for the codes below except two: too many open questions and a failed store may pass with
  // time, so those are marked as worth another try.
  const retryable = false
  switch (code) {
    case 'claim_contention':
      return refuse('ClaimConflict', message, {
        retryable,
        next_step: onContention,
      })
    // The service gives the states only within its message. For `task "from here to there" from
    // completed to working` the last "from" gives "completed" and the last "to" gives "working".
    // Without a match the member is undefined.
    case 'illegal_transition':
      return refuse('InvalidTransition', message, {
        from: wordAfter('from', message),
        to: wordAfter('to', message),
        retryable,
      })
    case 'node_not_found':
    case 'task_not_found':
      return refuse('UnknownTarget', message, { retryable })
    case 'canvas_not_found':
      return refuse('StaleNodeRef', message, {
        retryable,
        next_step: 'ensure the process-bound agent card exists on a live canvas',
      })
    case 'illegal_kind':
      return refuse('ScopeError', message, {
        retryable,
        hint: 'connect the nodes',
        next_step: 'target a node of the required kind via an edge',
      })
    // The same type as for a seat that waits, but no block is set: the agent is free to go on with
    // other work.
    case 'too_many_questions':
      return refuse('Blocked', message, {
        retryable: true,
        next_step:
          'go on with what needs no answer, or stop work; ask again when the operator has answered some of them',
      })
    case 'not_stored':
      return refuse('InternalError', message, {
        retryable: true,
        next_step:
          'try again in a minute; if it fails again, end your turn: you are told your task again once it can be stored',
      })
    // Takes in every code not named above, so a new one is told as a mistake in the input, not
    // worth a retry, until it gets a case of its own.
    default:
      return refuse('InputError', message, { retryable })
  }
}

/** The last one: ids stand before it, and may hold the word too. */
const wordAfter = (word: string, message: string): string | undefined =>
  new RegExp(`^.*\\b${word}\\s+(\\S+)`, 's').exec(message)?.[1]
