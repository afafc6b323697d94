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

export function stepBack(current: CanvasDoc): CanvasDoc | undefined {
  const doc = past.pop()
  if (doc) future.push(current)
  return doc
}

export function stepForward(current: CanvasDoc): CanvasDoc | undefined {
  const doc = future.pop()
  if (doc) past.push(current)
  return doc
}

/** Another writer's edits go into every step, so that undoing one's own does not undo them. */
export function rewriteHistory(rewrite: (doc: CanvasDoc) => CanvasDoc): void {
  past = past.map(rewrite)
  future = future.map(rewrite)
  state$.setState(historyFlags())
}
