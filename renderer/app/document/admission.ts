import { REFUSALS } from '../../../shared/canvas/refusals.ts'
import type { CanvasSummary } from '../../../shared/ipc/records/canvas.ts'
import { state$ } from '../state.ts'
import type { PageState } from '../state.ts'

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

/** Whether no canvas may be made or deleted. Not on a Remote, whose canvases come from elsewhere. */
export function canvasesRefused(): boolean {
  return quiesced || (state$.getState().settings.station.role === 'remote' && refuse(REFUSALS.remote))
}

/** Whether the open canvas may not be changed. */
export function canvasEditsRefused(): boolean {
  if (canvasesRefused()) return true
  // Why not, and what to do, stands over the field.
  return damagedCanvas(state$.getState()) !== undefined && refuse()
}

/** The operator is told, and sees what is stored. */
function refuse(error = state$.getState().error): true {
  state$.setState(({ docVersion }) => ({ docVersion: docVersion + 1, error }))
  return true
}

/** The open canvas, when the database cannot give it as it was. */
export const damagedCanvas = ({ canvases, canvasName }: PageState): CanvasSummary | undefined =>
  canvases.find(({ name, damaged }) => damaged && name === canvasName)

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
