import type { CanvasDoc } from '../../../shared/canvas/types.ts'
import { state$ } from '../state.ts'

/** Whole documents: edits share the objects that they leave alone, so an entry costs little. */
let past: CanvasDoc[] = []
let future: CanvasDoc[] = []

/** The flags go into the same change as the document. */
export function historyFlags(): { readonly canUndo: boolean; readonly canRedo: boolean } {
  return { canUndo: past.length > 0, canRedo: future.length > 0 }
}

export function recordHistory(doc: CanvasDoc): void {
  past.push(doc)
  future = []
}

export function clearHistory(): void {
  past = []
  future = []
}

/** `doc` is what the step would bring back; `take` takes it, and keeps the document that it replaces. */
export const historyStep = {
  back: {
    doc: () => past.at(-1),
    take: (current: CanvasDoc) => void (past.pop() && future.push(current)),
  },
  forward: {
    doc: () => future.at(-1),
    take: (current: CanvasDoc) => void (future.pop() && past.push(current)),
  },
}

/** Another writer's edits go into every step, so that undoing one's own does not undo them. */
export function rewriteHistory(rewrite: (doc: CanvasDoc) => CanvasDoc): void {
  past = past.map(rewrite)
  future = future.map(rewrite)
  state$.setState(historyFlags())
}
