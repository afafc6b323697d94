import { REFUSALS } from '../../../shared/canvas/refusals.ts'
import { state$ } from '../state.ts'

/**
 * Whether the page may still change canvases. It may not once it has quiesced for a quit, unless that
 * quit is given up. An authoring operation talks to the main process and then changes a document; the last save
 * of the page waits for those that still run.
 */

let quiesced = false
const running = new Set<Promise<unknown>>()

export function canvasMutationsQuiesced(): boolean {
  return quiesced
}

/** Also on a Remote, whose canvases come from elsewhere. There the operator is told, and sees what is stored. */
export function canvasEditsRefused(): boolean {
  if (quiesced) return true
  if (state$.getState().settings.station.role !== 'remote') return false
  state$.setState(({ docVersion }) => ({ docVersion: docVersion + 1, error: REFUSALS.remote }))
  return true
}

/** A draft that fails to commit leaves the admission open. */
export function quiesceCanvasMutations(commitDrafts: () => void): void {
  if (quiesced) return
  commitDrafts()
  quiesced = true
}

/** The quit was given up, and the operator goes on in this page. */
export function reopenCanvasMutations(): void {
  quiesced = false
}

/** Answers nothing, and starts nothing, when the page is quitting. */
export async function runCanvasAuthoringOperation<Result>(
  operation: () => Promise<Result>,
): Promise<Result | undefined> {
  if (quiesced) return undefined
  const { promise: ended, resolve: end } = Promise.withResolvers<void>()
  running.add(ended)
  try {
    return await operation()
  } finally {
    running.delete(ended)
    end()
  }
}

export async function drainCanvasAuthoringOperations(): Promise<void> {
  while (running.size > 0) await Promise.all(running)
}
