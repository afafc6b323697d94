import type { CanvasRead } from '../../shared/ipc/records/canvas.ts'
import type { Task } from '../../shared/work/types.ts'
import { inShort, showItems, withoutThread } from '../../shared/work/without-thread.ts'

/** Makes canvases as the page gets them. On the same canvas an unchanged item stays the same object. */
export function pageCanvases(): (read: CanvasRead, openList?: string) => CanvasRead {
  let canvasName: string | undefined
  let shown = new WeakMap<Task, { readonly as: typeof inShort; readonly item: Task }>()
  return (read, openList) => {
    if (read.name !== canvasName) shown = new WeakMap()
    canvasName = read.name
    const doc = showItems(read.doc, (item, node) => {
      const as = node.id === openList ? withoutThread : inShort
      const before = shown.get(item)
      if (before?.as === as) return before.item
      const now = { as, item: as(item, node) }
      shown.set(item, now)
      return now.item
    })
    return { ...read, doc }
  }
}
