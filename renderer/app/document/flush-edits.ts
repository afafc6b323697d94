import {
  canvasMutationsQuiesced,
  drainCanvasAuthoringOperations,
  quiesceCanvasMutations,
} from './admission.ts'
import { flushBeforeEnd, flushPendingCanvasSave } from './saving.ts'

const draftCommits = new Set<() => void>()

/** An open editor registers how its draft gets into the document; call the result when it closes. */
export function registerCanvasDraftCommit(commit: () => void): () => void {
  const own = () => commit()
  draftCommits.add(own)
  return () => void draftCommits.delete(own)
}

/** Every draft is tried; then the first error is thrown. */
export function commitCanvasEditorDrafts(
  activeElement: { blur?(): void } | null | undefined = focusedEditor(),
): void {
  const errors: unknown[] = []
  // Fields that commit when they lose the focus have to do so in this same turn.
  for (const commit of [...draftCommits, () => activeElement?.blur?.()]) {
    try {
      commit()
    } catch (error) {
      errors.push(error)
    }
  }
  if (errors.length > 0) throw errors[0]
}

/** Nothing while a button or a card has the focus: whoever works with the keyboard keeps the place. */
function focusedEditor(): HTMLElement | null | undefined {
  return globalThis.document?.querySelector<HTMLElement>(':is(input, textarea, [contenteditable]):focus')
}

/** Brings open drafts in and makes everything durable: before the window closes and before the canvas changes. */
export async function flushCanvasEdits(save = flushPendingCanvasSave): Promise<void> {
  if (!canvasMutationsQuiesced()) commitCanvasEditorDrafts()
  await Promise.resolve()
  await save()
}

/** The same before a quit: the page accepts no edit from the moment this returns its promise. */
export async function quiesceAndFlushCanvasEdits(): Promise<void> {
  quiesceCanvasMutations(commitCanvasEditorDrafts)
  await drainCanvasAuthoringOperations()
  await Promise.resolve()
  await flushBeforeEnd()
}
