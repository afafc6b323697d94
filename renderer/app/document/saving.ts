import { stripRuntimeWorkProjection } from '../../../shared/work/canvas-projection.ts'
import { getOrlendApi } from '../bridge.ts'
import { state$ } from '../state.ts'
import { canvasMutationsQuiesced } from './admission.ts'
import { handleSaveFailure } from './conflicts.ts'
import { editsAreLeft } from './left-store.ts'
import { saveOf, setSave, unsavedCanvases } from './saves.ts'
import { roundDoc } from './values.ts'

const SAVE_DELAY_MS = 500
/** Another program may have let go of the database by then. */
const RETRY_DELAY_MS = 5000

let timer: ReturnType<typeof setTimeout> | undefined
let writing: Promise<void> | undefined

/** Queues the open document; edits within the delay end up in one write. */
export function scheduleSave(): void {
  if (canvasMutationsQuiesced()) return
  const { canvasName, doc } = state$.getState()
  if (!canvasName || !getOrlendApi() || saveOf(canvasName).abandoned) return
  setSave(canvasName, { unsaved: doc })
  saveAfter(SAVE_DELAY_MS)
}

function saveAfter(delay: number): void {
  clearTimeout(timer)
  // A failure is on show already.
  timer = setTimeout(() => flushPendingCanvasSave().catch(() => undefined), delay)
}

/**
 * Settles when everything is stored. One write runs at a time. A canvas that cannot be written does not hold up the
 * others; its failure comes at the end, and it is tried again later.
 */
export async function flushPendingCanvasSave(): Promise<void> {
  clearTimeout(timer)
  const failures = new Map<string, unknown>()
  for (;;) {
    while (writing) await writing.catch(() => undefined)
    const next = unsavedCanvases().find((name) => !failures.has(name))
    if (next === undefined) break
    writing = write(next).finally(() => (writing = undefined))
    await writing.catch((cause) => failures.set(next, cause))
  }
  if (unsavedCanvases().some(mayYetBeSaved)) saveAfter(RETRY_DELAY_MS)
  for (const cause of failures.values()) throw cause
}

/** Edits that no retry would save hold up no end of the page: the next one finds them. */
export async function flushBeforeEnd(): Promise<void> {
  try {
    await flushPendingCanvasSave()
  } catch (cause) {
    if (unsavedCanvases().some(mayYetBeSaved)) throw cause
  }
}

const mayYetBeSaved = (name: string): boolean => (saveOf(name).failed ?? 'for now') === 'for now'

async function write(name: string): Promise<void> {
  const { unsaved, failed } = saveOf(name)
  // The old failure goes, so that the operator sees the new try.
  if (failed) setSave(name, { failed: undefined })
  await editsAreLeft()
  const { unsaved: newest, revision: expected } = saveOf(name)
  // The canvas was removed, or loaded again.
  if (!unsaved || !newest) return
  try {
    const stored = roundDoc(unsaved)
    const writeCanvas = getOrlendApi()?.writeCanvas
    if (!writeCanvas) throw new Error('cannot write the canvas: the application bridge is not available')
    const { revision } = await writeCanvas(name, stripRuntimeWorkProjection(stored), expected)
    const now = saveOf(name)
    if (!now.abandoned)
      setSave(name, { revision, stored, ...(now.unsaved === unsaved && { unsaved: undefined }) })
  } catch (cause) {
    await handleSaveFailure(name, cause)
  }
}

/** The operator's answer to a failed save. */
export async function retrySave(): Promise<void> {
  if (canvasMutationsQuiesced()) return
  state$.setState({ error: '' })
  await flushPendingCanvasSave().catch(() => undefined)
}

/** From here on no waiting or late save can bring the canvas back. */
export async function prepareCanvasRemoval(name: string): Promise<void> {
  setSave(name, { abandoned: true, unsaved: undefined, left: undefined })
  while (writing) await writing.catch(() => undefined)
  setSave(name, { revision: undefined, stored: undefined })
}
