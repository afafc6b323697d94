import type { CanvasDoc } from '../canvas/types.ts'
import { taskBrief } from './item-text.ts'
import { isTerminalTaskState } from './task-states.ts'
import type { Task } from './types.ts'

interface ListedTask extends Task {
  readonly updates: number
}

/**
 * As the page lists a finished task: under its title, and with how often somebody wrote. After a year nearly all that was
 * ever said belongs to such tasks: whoever opens one asks for it.
 */
export function withoutThread(task: Task): Task | ListedTask {
  if (!isTerminalTaskState(task.state)) return task
  const parts = [{ kind: 'text', text: taskBrief(task) } as const]
  return { ...task, history: [{ messageId: '', role: 'user', parts }], updates: updatesOf(task) }
}

/** How many messages came after the brief. */
export const updatesOf = (task: Task | ListedTask): number =>
  'updates' in task ? task.updates : task.history.length - 1

export const listTasks = (doc: CanvasDoc, list: (task: Task) => Task = withoutThread): CanvasDoc => ({
  ...doc,
  nodes: doc.nodes.map((node) => {
    const tasks = node.devev?.tasks
    return tasks ? { ...node, devev: { ...node.devev, tasks: { items: tasks.items.map(list) } } } : node
  }),
})
