/*
 * Checks operations on tasks, requests, messages and artifacts, and builds the item that results.
 * An operation finds its node, requires the right kind, then checks its input and the item
 * concerned; the first rule that is broken throws a `WorkError`, so the order of the checks
 * decides which refusal a caller sees. New ids are drawn only after the checks have passed.
 * Changes to an existing item go through `patchTaskInList`, which hands the found item to a
 * function that returns the changed copy.
 */
import { Data } from 'effect'
import { ACTOR_ACTOR_INBOX_PORTS, nodeKind, resolveSpec } from '../../shared/canvas/kinds.ts'
import type { SinkKind } from '../../shared/canvas/kinds.ts'
import type { CanvasDoc, CanvasNode } from '../../shared/canvas/types.ts'
import { containingRegion, findNode } from '../../shared/canvas/work-target.ts'
import { answerTo } from '../../shared/work/answers.ts'
import { makeAgentMessage, makeUserMessage } from '../../shared/work/messages.ts'
import { questionId } from '../../shared/work/questions.ts'
import {
  canTransitionTaskState,
  isAttentionState,
  isTerminalTaskState,
} from '../../shared/work/task-states.ts'
import type {
  ActorRef,
  ActorSeatId,
  Artifact,
  Message,
  WorkMetadata,
  Task,
  TaskState,
} from '../../shared/work/types.ts'

// Each operation on work is first tried against the canvas as it stands: a policy builds the item that the
// operation adds or changes, or says what is wrong. It changes nothing.

export class WorkError extends Data.TaggedError('WorkError')<{
  /**
   * Tells the refusals apart in code, while `message` puts them into words.
   */
  readonly code:
    | 'node_not_found'
    | 'illegal_kind'
    | 'task_not_found'
    | 'illegal_transition'
    | 'too_many_questions'
    | 'invalid'
  readonly message: string
}> {}

/** Every call gives a new id. */
export interface WorkIds {
  /**
   * For new tasks and requests; the messages in their threads take theirs from `messageId`.
   */
  readonly id: () => string
  readonly messageId: () => string
}

/**
 * The new task is submitted and has no holder. Its brief becomes the first message of the history,
 * the place that `workTaskDescribe` later overwrites.
 */
export function workTaskCreate(
  doc: CanvasDoc,
  canvasName: string,
  nodeId: string,
  brief: string,
  metadata: WorkMetadata | undefined,
  ids: WorkIds,
  reason?: string,
): { readonly task: Task } {
  requireSink(requireNode(doc, nodeId), ['task'])
  const text = requireText(brief, 'brief')
  rejectRetiredClaimMetadata(metadata)
  // Drawn before the message is built, because the message carries it as its `taskId`.
  const id = ids.id()
  const message = makeUserMessage(threadMessage(doc, canvasName, nodeId, id, text, ids))
  return { task: { id, state: 'submitted', history: [message], ...notes(metadata, reason) } }
}

/**
 * Exchanges the brief of a task that has not ended, and keeps its state, its holder and the rest
 * of its thread.
 */
export function workTaskDescribe(
  doc: CanvasDoc,
  canvasName: string,
  nodeId: string,
  taskId: string,
  brief: string,
  ids: WorkIds,
): { readonly task: Task } {
  const node = requireNode(doc, nodeId)
  requireSink(node, ['task'])
  const text = requireText(brief, 'brief')
  const task = patchTaskInList(tasksOf(node), taskId, (current) => {
    if (isTerminalTaskState(current.state)) {
      refuse('illegal_transition', `cannot re-describe task "${taskId}" in terminal state ${current.state}`)
    }
    const message = makeUserMessage(threadMessage(doc, canvasName, nodeId, taskId, text, ids))
    // The brief is the first message by position. For an empty history `slice(1)` is empty too,
    // and the new brief stands alone.
    return { ...current, history: [message, ...current.history.slice(1)] }
  })
  return { task }
}

/**
 * Moves a task to another state. A note, if there is one, joins the end of the thread as a message
 * of the agent.
 */
export function workTaskTransition(
  doc: CanvasDoc,
  canvasName: string,
  nodeId: string,
  taskId: string,
  state: TaskState,
  note: string | undefined,
  ids: WorkIds,
): { readonly task: Task } {
  const node = requireNode(doc, nodeId)
  requireSink(node, ['task'])
  const task = patchTaskInList(tasksOf(node), taskId, (current) => {
    requireTransition('task', current, state)
    const text = note?.trim()
    // A missing note and a blank one are the same: the state changes and the history does not.
    if (!text) return { ...current, state }
    const message = makeAgentMessage(threadMessage(doc, canvasName, nodeId, taskId, text, ids))
    return { ...current, state, history: [...current.history, message] }
  })
  return { task }
}

/** The operator answers a task that waits for a human. */
export function workTaskRespond(
  doc: CanvasDoc,
  canvasName: string,
  nodeId: string,
  taskId: string,
  responseText: string,
  disposition: TaskState,
  ids: WorkIds,
  question?: string,
): { readonly task: Task } {
  const node = requireNode(doc, nodeId)
  requireSink(node, ['task'])
  const text = requireText(responseText, 'response text')
  const task = patchTaskInList(tasksOf(node), taskId, (current) => {
    // Checked apart from the transition below: a working task asks nothing, so there is nothing to
    // answer, whichever state is wanted next.
    if (!isAttentionState(current.state)) {
      refuse('illegal_transition', `cannot respond to task "${taskId}" in state ${current.state}`)
    }
    // A caller that names the question it read is refused when the task has a newer one by now;
    // otherwise the answer would land under a question it was not meant for. Without `question`
    // this check is left out.
    if (question !== undefined && question !== questionId(current)) {
      refuse('invalid', 'This is no longer what the worker asks. Read its new question, then answer that.')
    }
    // Waiting for an answer is not enough: a move from input-required to input-required is refused
    // here.
    requireTransition('task', current, disposition)
    const message = answer(threadMessage(doc, canvasName, nodeId, taskId, text, ids), current)
    return { ...current, state: disposition, history: [...current.history, message] }
  })
  return { task }
}

/** With a task id the message joins the thread of that task or request, without one the inbox of an agent. */
export function workMessageAppend(
  doc: CanvasDoc,
  canvasName: string,
  nodeId: string,
  taskId: string | undefined,
  message: Message,
): { readonly message: Message } {
  const node = requireNode(doc, nodeId)
  // An empty id counts as none and leads to the inbox.
  if (taskId) {
    const kind = requireSink(node, ['task', 'requests'])
    // The patch returns the task as it is. The call serves to find it and to refuse retired claim
    // metadata, and gives the holder for the check below.
    const { claimedBy } = patchTaskInList(
      kind === 'task' ? tasksOf(node) : requestsOf(node),
      taskId,
      (current) => current,
    )
    // Measures the open questions of the request's holder, whoever sends the message. Threads of
    // tasks have no such limit.
    if (kind === 'requests') requireReadable(openQuestionsOf(doc, claimedBy))
  } else {
    requireMessageInbox(node)
  }
  // With `||` a blank context falls back to the region as well, which `??` would not do.
  const contextId = message.contextId?.trim() || regionContextId(doc, nodeId, canvasName)
  // The trimmed context replaces the given one, so " mine " becomes "mine". Without a task id no
  // `taskId` key is added.
  return { message: { ...message, contextId, ...(taskId && { taskId }) } }
}

/** The operator answers no more in a day, and an agent that asks in a loop would fill the canvas. */
const MOST_OPEN_QUESTIONS = 100
/**
 * Counted in the JSON text, so keys, quotes and escapes count too.
 */
const MOST_OPEN_CHARACTERS = 1_000_000

/**
 * Looks through the requests on all nodes of this canvas, so an agent gains no room by using
 * another inbox.
 */
const openQuestionsOf = (doc: CanvasDoc, seatId: ActorSeatId | undefined): readonly Task[] =>
  doc.nodes.flatMap(requestsOf).filter((one) => one.claimedBy === seatId && isAttentionState(one.state))

/** Canvases hold open questions in full. */
function requireReadable(open: readonly Task[]): void {
  // Exactly the limit still passes.
  if (JSON.stringify(open).length <= MOST_OPEN_CHARACTERS) return
  refuse('too_many_questions', 'your questions that wait for the operator are longer than he can read')
}

/**
 * The raiser holds the request from the start. `claimedBy` is also what later counts it among the
 * raiser's open questions.
 */
export function workRequestCreate(
  doc: CanvasDoc,
  canvasName: string,
  nodeId: string,
  brief: string,
  metadata: WorkMetadata | undefined,
  ids: WorkIds,
  raisedBy: ActorRef,
  reason?: string,
): { readonly task: Task } {
  requireSink(requireNode(doc, nodeId), ['requests'])
  const text = requireText(brief, 'brief')
  rejectRetiredClaimMetadata(metadata)
  const claimedBy = raisedBy.seatId
  const open = openQuestionsOf(doc, claimedBy)
  // The new question is not among them yet: with 99 open the hundredth passes, with 100 open the
  // next is refused.
  if (open.length >= MOST_OPEN_QUESTIONS) {
    refuse('too_many_questions', `${open.length} of your questions wait for the operator already`)
  }
  // Like the count, this looks at what is already open and not at the new text. Four questions of
  // 200,000 characters each allow one more, five do not.
  requireReadable(open)
  const id = ids.id()
  const message = makeUserMessage(threadMessage(doc, canvasName, nodeId, id, text, ids))
  return { task: { id, state: 'input-required', claimedBy, history: [message], ...notes(metadata, reason) } }
}

export function workRequestResolve(
  doc: CanvasDoc,
  canvasName: string,
  nodeId: string,
  requestId: string,
  responseText: string,
  disposition: TaskState,
  ids: WorkIds,
): { readonly task: Task } {
  const node = requireNode(doc, nodeId)
  requireSink(node, ['requests'])
  const response = requireText(responseText, 'response text')
  const task = patchTaskInList(requestsOf(node), requestId, (current) => {
    // Narrower than for tasks: a request in auth-required also waits for a human, but cannot be
    // resolved here.
    if (current.state !== 'input-required') {
      refuse('illegal_transition', `cannot resolve request "${requestId}" in state ${current.state}`)
    }
    requireTransition('request', current, disposition)
    const message = answer(threadMessage(doc, canvasName, nodeId, requestId, response, ids), current)
    // The answer is kept twice, in `response` and as the last message of the thread.
    return { ...current, state: disposition, response, history: [...current.history, message] }
  })
  return { task }
}

/**
 * Only checks: the artifact comes back as it was given.
 */
export function workArtifactPublish(
  doc: CanvasDoc,
  canvasName: string,
  nodeId: string,
  artifact: Artifact,
): { readonly artifact: Artifact } {
  const node = requireNode(doc, nodeId)
  requireSink(node, ['artifacts'])
  // Just the check matters; the trimmed result is dropped. The id keeps its white space, and "
  // report" is another id than "report".
  requireText(artifact.artifactId, 'artifactId')
  if (!Array.isArray(artifact.parts) || artifact.parts.length === 0) {
    refuse('invalid', 'artifact must have at least one part')
  }
  if (artifact.task !== undefined) {
    const { itemId, sink } = artifact.task
    // Must come before the lookup, which knows this canvas alone: a node there with the same id
    // would be taken for the one meant.
    if (sink.canvasName !== canvasName) {
      refuse('invalid', 'artifact task reference must belong to the artifact canvas')
    }
    const taskNode = requireNode(doc, sink.nodeId)
    requireSink(taskNode, ['task'])
    // A task that nobody has claimed yet cannot have an artifact linked to it.
    if (requireItem(tasksOf(taskNode), itemId).claimedBy === undefined) {
      refuse('invalid', `task "${itemId}" must be claimed before artifact linkage`)
    }
  }
  const published = node.devev?.artifacts?.items ?? []
  // Ids are compared within this node; other nodes are not searched.
  if (published.some(({ artifactId }) => artifactId === artifact.artifactId)) {
    refuse('invalid', `artifact "${artifact.artifactId}" already exists`)
  }
  return { artifact }
}

/** The label of the first region around the node, or the canvas name where there is none. */
export const regionContextId = (doc: CanvasDoc, nodeId: string, canvasName: string): string =>
  containingRegion(doc, nodeId)?.label ?? canvasName

/** The changed copy of one task or request. */
export function patchTaskInList(
  items: readonly Task[],
  itemId: string,
  patch: (current: Task) => Task,
): Task {
  const current = requireItem(items, itemId)
  // Looks at the stored item, not at the input: while it carries the retired key, even an allowed
  // transition is refused.
  rejectRetiredClaimMetadata(current.metadata)
  return patch(current)
}

/** Whether the request that stopped a seat still holds it. Nobody can answer one whose node was deleted. */
export function requestStillBlocking(
  doc: CanvasDoc,
  block: { readonly target: string; readonly requestId: string },
): boolean {
  // A missing node gives undefined, and so does a missing request; both mean that nothing blocks.
  const node = findNode(doc, block.target)
  const request = node && requestsOf(node).find(({ id }) => id === block.requestId)
  return request !== undefined && isAttentionState(request.state)
}

/**
 * Draws a message id with each call, so it is called once for each message, after the checks.
 */
const threadMessage = (
  doc: CanvasDoc,
  canvasName: string,
  nodeId: string,
  taskId: string,
  text: string,
  ids: WorkIds,
) => ({ messageId: ids.messageId(), text, contextId: regionContextId(doc, nodeId, canvasName), taskId })

const answer = (message: ReturnType<typeof threadMessage>, { claimedBy }: Task): Message =>
  makeUserMessage({ ...message, metadata: answerTo(claimedBy) })

/**
 * Leaves a key out where there is nothing to say, instead of setting it to undefined. A reason of
 * spaces counts as none.
 */
function notes(metadata: WorkMetadata | undefined, reason = ''): Pick<Task, 'metadata' | 'reason'> {
  const why = reason.trim()
  return { ...(metadata && { metadata }), ...(why && { reason: why }) }
}

/**
 * A node without tasks gives an empty list, as does one without requests below, so any node can be
 * asked.
 */
const tasksOf = (node: CanvasNode): readonly Task[] => node.devev?.tasks?.items ?? []
const requestsOf = (node: CanvasNode): readonly Task[] => node.devev?.requests?.items ?? []

function requireNode(doc: CanvasDoc, nodeId: string): CanvasNode {
  return findNode(doc, nodeId) ?? refuse('node_not_found', `node "${nodeId}" not found`)
}

/**
 * Returns the kind it found, so that a caller who allows several knows which list to read. A node
 * without a kind is refused like one of the wrong kind.
 */
function requireSink(node: CanvasNode, kinds: readonly SinkKind[]): SinkKind {
  const spec = resolveSpec({ isGroup: false, kind: nodeKind(node) })
  if (spec._tag === 'Sink' && kinds.includes(spec.kind)) return spec.kind
  return refuseKind(node, kinds.join('|'))
}

function requireMessageInbox(node: CanvasNode): void {
  const spec = resolveSpec({ isGroup: false, kind: nodeKind(node) })
  // The actor must offer all of the inbox ports, and may offer more.
  const takesMail = spec._tag === 'Actor' && ACTOR_ACTOR_INBOX_PORTS.isSubsetOf(spec.offers)
  if (!takesMail) refuseKind(node, 'an actor inbox')
}

const refuseKind = (node: CanvasNode, expected: string): never =>
  refuse('illegal_kind', `node "${node.id}" kind is ${nodeKind(node) ?? 'none'}; expected ${expected}`)

/** The text without the white space around it. */
const requireText = (text: string, name: string): string =>
  text.trim() || refuse('invalid', `${name} must be non-empty`)

const requireItem = (items: readonly Task[], itemId: string): Task =>
  items.find(({ id }) => id === itemId) ?? refuse('task_not_found', `task "${itemId}" not found`)

/**
 * Tasks and requests obey the same transitions; `noun` only changes the wording.
 */
function requireTransition(noun: 'task' | 'request', { id, state }: Task, next: TaskState): void {
  if (canTransitionTaskState(state, next)) return
  refuse('illegal_transition', `cannot transition ${noun} "${id}" from ${state} to ${next}`)
}

function rejectRetiredClaimMetadata(metadata: WorkMetadata | undefined): void {
  // Asks whether the key is there, not what it holds, so `{ claimedBy: null }` is refused too.
  if (metadata === undefined || !Object.hasOwn(metadata, 'claimedBy')) return
  refuse('invalid', 'metadata.claimedBy is retired; use Task.claimedBy')
}

/**
 * The return type `never` lets this stand on the right of `??` and `||`, and tells the compiler
 * that nothing after a call is reached.
 */
function refuse(code: WorkError['code'], message: string): never {
  throw new WorkError({ code, message })
}
