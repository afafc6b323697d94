import type { CanvasRead } from '../../shared/ipc/records/canvas.ts'
import type { Task } from '../../shared/work/types.ts'
import { listTasks, withoutThread } from '../../shared/work/without-thread.ts'

/** Makes canvases as the page gets them. On the same canvas an unchanged task stays the same object. */
export function pageCanvases(): (read: CanvasRead) => CanvasRead {
  let canvasName: string | undefined
  let listed = new WeakMap<Task, Task>()
  const list = (task: Task): Task => {
    const known = listed.get(task) ?? withoutThread(task)
    listed.set(task, known)
    return known
  }
  return (read) => {
    if (read.name !== canvasName) listed = new WeakMap()
    canvasName = read.name
    return { ...read, doc: listTasks(read.doc, list) }
  }
}
