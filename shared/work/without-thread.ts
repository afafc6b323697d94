import type { CanvasDoc, CanvasNode } from '../canvas/types.ts'
import { taskBrief } from './item-text.ts'
import { isTerminalTaskState } from './task-states.ts'
import type { Task } from './types.ts'

// After a year nearly all tasks and requests are finished, and nobody looks at them. The page gets of them what it shows:
// a card counts them, a list has a line for each, and only the one that is opened comes with its thread.

interface ListedTask extends Task {
  readonly updates: number
}

/** As an open list shows a finished item: with how often somebody wrote. */
export function withoutThread(task: Task): Task | ListedTask {
  if (!isTerminalTaskState(task.state)) return task
  return { ...task, history: titleOf(task), updates: updatesOf(task) }
}

/** As cards show a finished item: tasks are only counted, requests are named. */
export function inShort(item: Task, { devev }: CanvasNode): Task {
  const { id, state } = item
  if (!isTerminalTaskState(state)) return item
  return { id, state, history: devev?.requests ? titleOf(item) : [] }
}

export const isInShort = (item: Task | ListedTask): boolean =>
  isTerminalTaskState(item.state) && !('updates' in item)

const titleOf = (task: Task): Task['history'] => [
  { messageId: '', role: 'user', parts: [{ kind: 'text', text: taskBrief(task) }] },
]

/** How many messages came after the brief. */
export const updatesOf = (task: Task | ListedTask): number =>
  'updates' in task ? task.updates : task.history.length - 1

export const showItems = (doc: CanvasDoc, show: (item: Task, node: CanvasNode) => Task): CanvasDoc => ({
  ...doc,
  nodes: doc.nodes.map((node) => {
    const { tasks, requests } = node.devev ?? {}
    const list = tasks ?? requests
    if (!list) return node
    const items = list.items.map((item) => show(item, node))
    return { ...node, devev: { ...node.devev, [tasks ? 'tasks' : 'requests']: { items } } }
  }),
})
