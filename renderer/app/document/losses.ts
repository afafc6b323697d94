/*
 * Counts and names what would go along with a set of cards and words it as ready sentences.
 * `lossesWith` waits for running programs and for tasks in work at the same time, then reads the
 * rest from the cards themselves, the chat subsystem and the page state. Counts pass through
 * `fate`, which gives one sentence or none, so empty lists mean there is nothing to tell. The code
 * here only reads and deletes nothing itself.
 */
import { nodeKind } from '../../../shared/canvas/kinds.ts'
import { herdrDeleteAction } from '../../../shared/canvas/on-delete.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { taskBrief } from '../../../shared/work/item-text.ts'
import { isAttentionState, isClaimedState } from '../../../shared/work/task-states.ts'
import { getOrlendApi } from '../bridge.ts'
import { state$ } from '../state.ts'
import { nodeOwner } from '../subsystem-parts.ts'
import { listed } from './node-text.ts'
import { runningPrograms } from './programs.ts'
import { queuesIn } from './tasks-in-work.ts'
import { nativeBinding } from './terminal-binding.ts'

/** What becomes of all that belongs to cards that are to be deleted, for the question before: a sentence each. */
export interface Losses {
  readonly lost: readonly string[]
  /** What goes on without them. */
  readonly staying: readonly string[]
}

/** Any other card goes without a question when an edit is taken back. */
export const mayLose = (node: CanvasNode): boolean =>
  nodeKind(node) === 'agent' ||
  nativeBinding(node) !== undefined ||
  [node.devev?.tasks, node.devev?.requests, node.devev?.artifacts].some(
    (list) => list && list.items.length > 0,
  )

/**
 * The names a sentence quotes before it falls back to a number: five different names become three
 * and "and 2 more".
 */
const MOST_ITEMS = 3

export async function lossesWith(canvas: string, nodes: readonly CanvasNode[]): Promise<Losses> {
  const [programs, inWork] = await Promise.all([runningPrograms(nodes), tasksInWork(canvas, nodes)])
  const tasks = nodes.flatMap(({ devev }) => devev?.tasks?.items ?? [])
  const requests = nodes.flatMap(({ devev }) => devev?.requests?.items ?? [])
  const results = nodes.flatMap(({ devev }) => devev?.artifacts?.items ?? [])
  // Only tasks still submitted count as waiting. Those in work come from `tasksInWork`, under a
  // sentence of their own.
  const waiting = tasks.filter(({ state }) => state === 'submitted').map(taskBrief)
  const open = requests.filter(({ state }) => isAttentionState(state)).map(taskBrief)
  // Each `fate` gives an array of no or one sentence, while the agents' tasks are spread in as
  // plain strings. The `flat` below evens out both, and this order is the order of the sentences.
  const lost = [
    fate(inWork.length, ['task in work', 'tasks in work'], 'will be canceled', inWork),
    fate(waiting.length, ['waiting task', 'waiting tasks'], 'will be deleted', waiting),
    fate(open.length, ['open question', 'open questions'], 'will be deleted', open),
    fate(results.length, ['result', 'results'], 'will be deleted'),
    fate(programs.ending, ['running program', 'running programs'], 'will be stopped'),
    fate(chatsAtWork(nodes), ['chat at work', 'chats at work'], 'will be stopped'),
    ...fateOfAgentsTasks(nodes),
  ]
  return {
    lost: lost.flat(),
    staying: fate(programs.staying, ['program keeps', 'programs keep'], 'running'),
  }
}

/** Only the deletion of their cards closes panes. They stay when a canvas goes or a step is taken back. */
export function closedPanes(nodes: readonly CanvasNode[]): readonly string[] {
  // `explicitKill` comes after the spread, so a value kept on the card cannot override it.
  const closing = nodes.filter(
    ({ devev }) => herdrDeleteAction({ ...devev?.herdr, explicitKill: false }) === 'kill-pane',
  )
  return fate(closing.length, ['herdr pane', 'herdr panes'], 'will be closed, with all that runs there')
}

/**
 * With a count of 2, "open questions", "will be deleted" and the items a and b, this gives: 2 open
 * questions will be deleted: “a”, “b”. The count is passed apart from the items because programs,
 * chats and results come without names.
 */
function fate(
  count: number,
  [one, many]: readonly [string, string],
  becomes: string,
  items: readonly string[] = [],
): readonly string[] {
  if (count === 0) return []
  const names = items.length > 0 ? `: ${listed(items, MOST_ITEMS)}` : ''
  return [`${count} ${count === 1 ? one : many} ${becomes}${names}.`]
}

async function tasksInWork(canvas: string, nodes: readonly CanvasNode[]): Promise<readonly string[]> {
  const queues = queuesIn(canvas, nodes)
  // The function is taken off its object and called alone, so it gets no `this`. No queues, no
  // bridge or a failed call all end as an empty list, so the question can still be put.
  const ask = getOrlendApi()?.workTasksInWork
  return (queues && (await ask?.(queues).catch(() => undefined))) ?? []
}

function chatsAtWork(nodes: readonly CanvasNode[]): number {
  const agents = nodes.filter((node) => nodeKind(node) === 'agent')
  // Several cards may show one agent. The set lets its chat count once.
  const keys = new Set(agents.map(({ devev }) => devev?.entity?.name ?? ''))
  return [...keys].filter((key) => nodeOwner('chat')?.isAtWork(key)).length
}

/** Those that stay in queues of others, without anybody to go on. */
function fateOfAgentsTasks(nodes: readonly CanvasNode[]): readonly string[] {
  const { actorRefs, doc } = state$.getState()
  const leaving = new Set(nodes.map(({ id }) => id))
  // Seats held by the leaving cards. A task counts below when it lies in a card that remains but
  // was claimed from one of these seats; tasks inside leaving cards are left to the other
  // sentences.
  const seats = new Set(actorRefs.flatMap(({ nodeId, seatId }) => (leaving.has(nodeId) ? seatId : [])))
  const tasks = doc.nodes
    .flatMap(({ id, devev }) => (leaving.has(id) ? [] : (devev?.tasks?.items ?? [])))
    .filter(({ state, claimedBy }) => isClaimedState(state) && claimedBy && seats.has(claimedBy))
  if (tasks.length === 0) return []
  const stay = tasks.length === 1 ? 'stays in work until you settle it' : 'stay in work until you settle them'
  return [`${listed(tasks.map(taskBrief), MOST_ITEMS)} ${stay}.`]
}
