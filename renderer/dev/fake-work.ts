/*
 * Imitates how tasks and requests are created, moved between states and answered, by editing the
 * canvas documents of a fake station. Calls that alter an existing item go through changeTask,
 * which looks it up, lets an edit function build the new version or a refusal text, and hands the
 * result to change. Creating a task goes to change directly. There the lane of one node is
 * rewritten and the canvas's work number goes up, which a bridge over the same station reports as
 * workRevision.
 */
import type { CanvasDoc, CanvasNode } from '../../shared/canvas/types.ts'
import type { WorkApi, WorkContentsApi } from '../../shared/ipc/page-api.ts'
import type { WorkCallAnswer } from '../../shared/ipc/records/canvas.ts'
import { canTransitionTaskState } from '../../shared/work/task-states.ts'
import type { Message, WorkMetadata, Task, TaskState } from '../../shared/work/types.ts'
import type { FakeStation } from './fake-bridge.ts'

type Lane = 'tasks' | 'requests'

/**
 * Shared by messages and tasks, and by all fakes made in the same page: a first task is t1 and its
 * brief m2.
 */
let count = 0

export const said = (role: Message['role'], text: string): Message => ({
  messageId: `m${++count}`,
  role,
  parts: [{ kind: 'text', text }],
})

/** What the main process does with work, in a few lines. */
export function makeFakeWork({ canvases, failures }: FakeStation) {
  /** Also for what agents do: then the page learns of it as it does of everything that it did not ask for. */
  const change = (
    canvas: string,
    nodeId: string,
    lane: Lane,
    edit: (items: readonly Task[]) => readonly Task[],
  ) => {
    const { doc, revision, work = 0 } = canvases.get(canvas)!
    const withWork = (node: CanvasNode): CanvasNode => {
      if (node.id !== nodeId) return node
      const items = edit(node.devev?.[lane]?.items ?? [])
      return { ...node, devev: { ...node.devev, [lane]: { items } } }
    }
    // The clone cuts the stored document loose from the previous one and from the task object that
    // the caller gets back.
    const next: CanvasDoc = structuredClone({ ...doc, nodes: doc.nodes.map(withWork) })
    // The revision stays and work rises, so a reader can tell a change of work from a change of
    // the document.
    canvases.set(canvas, { doc: next, revision, work: work + 1 })
  }

  const itemsOf = (canvas: string, nodeId: string, lane: Lane): readonly Task[] =>
    canvases.get(canvas)!.doc.nodes.find(({ id }) => id === nodeId)?.devev?.[lane]?.items ?? []

  const changeTask = async (
    canvas: string,
    nodeId: string,
    lane: Lane,
    id: string,
    edit: (task: Task) => Task | string,
  ): Promise<WorkCallAnswer> => {
    const task = itemsOf(canvas, nodeId, lane).find((item) => item.id === id)
    // A planted failure wins over the lookup and the edit. From here on a string means refusal,
    // and nothing is stored for it.
    const changed = failures.get('work') ?? (task ? edit(task) : `task "${id}" not found`)
    if (typeof changed === 'string') return { ok: false, code: 'illegal_transition', message: changed }
    const replace = (all: readonly Task[]) => all.map((one) => (one.id === id ? changed : one))
    change(canvas, nodeId, lane, replace)
    return { ok: true, data: changed, disposition: 'applied' }
  }

  // Takes the target state first and the task later, once changeTask has found it. Without further
  // messages the history keeps its content.
  const step =
    (state: TaskState, ...more: Message[]) =>
    (task: Task): Task | string =>
      canTransitionTaskState(task.state, state)
        ? { ...task, state, history: [...task.history, ...more] }
        : `task "${task.id}" cannot go from ${task.state} to ${state}`

  const calls: WorkApi & Pick<WorkContentsApi, 'workTask'> = {
    workTask: async (canvas, nodeId, taskId) =>
      (['tasks', 'requests'] as const)
        .flatMap((lane) => itemsOf(canvas, nodeId, lane))
        .find(({ id }) => id === taskId),
    workTasksInWork: async () => [],
    workEndTasks: async () => ({ ok: true }),
    workTaskCreate: async (canvas, nodeId, brief, metadata?: WorkMetadata) => {
      const message = failures.get('work')
      if (message) return { ok: false, code: 'invalid', message }
      const data: Task = { id: `t${++count}`, state: 'submitted', history: [said('user', brief)], metadata }
      change(canvas, nodeId, 'tasks', (tasks) => [...tasks, data])
      return { ok: true, data, disposition: 'applied' }
    },
    // Swaps out just the first message, which holds the brief; the later ones stay.
    workTaskDescribe: (canvas, nodeId, id, brief) =>
      changeTask(canvas, nodeId, 'tasks', id, (task) => ({
        ...task,
        history: [said('user', brief), ...task.history.slice(1)],
      })),
    workTaskTransition: (canvas, nodeId, id, state) => changeTask(canvas, nodeId, 'tasks', id, step(state)),
    workTaskRespond: (canvas, nodeId, id, text, state) =>
      changeTask(canvas, nodeId, 'tasks', id, step(state, said('user', text))),
    workTaskClaim: (canvas, nodeId, id) =>
      changeTask(canvas, nodeId, 'tasks', id, () => 'only agents claim tasks'),
    workRequestResolve: (canvas, nodeId, id, text, state) =>
      changeTask(canvas, nodeId, 'requests', id, step(state, said('user', text))),
  }
  return { calls, change }
}
