import type { CanvasDoc } from '../../../shared/canvas/types.ts'
import { stripRuntimeWorkProjection } from '../../../shared/work/canvas-projection.ts'
import { getOrlendApi } from '../bridge.ts'
import { state$ } from '../state.ts'
import { canvasMutationsQuiesced } from './admission.ts'
import { handleSaveFailure } from './conflicts.ts'
import { editsAreLeft } from './left-store.ts'
import { abandonedNames, leaveUnsaved, pendingSaves, showSaveProgress, storedCanvases } from './saves.ts'
import type { SaveRequest } from './saves.ts'
import { roundDoc } from './values.ts'

const SAVE_DELAY_MS = 500

let timer: ReturnType<typeof setTimeout> | undefined
let inFlight: { readonly name: string; readonly ended: Promise<void> } | undefined

/** Queues the open document; edits within the delay end up in one write. */
export function scheduleSave(): void {
  if (canvasMutationsQuiesced()) return
  const { canvasName, doc, saveState } = state$.getState()
  if (!canvasName || !getOrlendApi() || abandonedNames.has(canvasName)) return
  pendingSaves.set(canvasName, { doc })
  leaveUnsaved()
  if (saveState !== 'saving') state$.setState({ saveState: 'saving' })
  clearTimeout(timer)
  // A failure is on show already.
  timer = setTimeout(() => flushPendingCanvasSave().catch(() => undefined), SAVE_DELAY_MS)
}

/**
 * Settles when nothing waits and nothing is being written. One write runs at a time. A canvas that cannot
 * be written does not hold up the others; its failure comes at the end.
 */
export async function flushPendingCanvasSave(): Promise<void> {
  clearTimeout(timer)
  const failures = new Map<string, unknown>()
  for (;;) {
    while (inFlight) await inFlight.ended.catch(() => undefined)
    const next = pendingSaves.entries().find(([name]) => !failures.has(name))
    if (!next) break
    const [name, { doc }] = next
    pendingSaves.delete(name)
    try {
      await runSave({ name, doc })
    } catch (cause) {
      failures.set(name, cause)
    }
  }
  for (const cause of failures.values()) throw cause
}

/** Edits that no retry would save hold up no end of the page: the next one finds them. */
export async function flushBeforeEnd(): Promise<void> {
  try {
    await flushPendingCanvasSave()
  } catch (cause) {
    const mayYetBeSaved = ({ failed = 'for now' }: { readonly failed?: string }) => failed === 'for now'
    if ([...pendingSaves.values()].some(mayYetBeSaved)) throw cause
  }
}

function runSave(request: SaveRequest): Promise<void> {
  const ended = write(request).finally(() => {
    inFlight = undefined
  })
  inFlight = { name: request.name, ended }
  return ended
}

async function write({ name, doc }: SaveRequest): Promise<void> {
  await editsAreLeft()
  if (abandonedNames.has(name)) return
  state$.setState({ saveState: 'saving' })
  try {
    const rounded: CanvasDoc = roundDoc(doc)
    const writeCanvas = getOrlendApi()?.writeCanvas
    if (!writeCanvas) throw new Error('cannot write the canvas: the application bridge is not available')
    const { revision } = await writeCanvas(
      name,
      stripRuntimeWorkProjection(rounded),
      storedCanvases.get(name)?.revision,
    )
    if (!abandonedNames.has(name)) storedCanvases.set(name, { revision, doc: rounded })
    showSaveProgress()
  } catch (cause) {
    await handleSaveFailure(name, { name, doc }, cause)
  }
}

export function hasPendingCanvasChanges(name: string): boolean {
  return pendingSaves.has(name) || inFlight?.name === name
}

/** The operator's answer to a failed save. */
export async function retrySave(): Promise<void> {
  if (canvasMutationsQuiesced()) return
  state$.setState({ error: '' })
  await flushPendingCanvasSave().catch(() => undefined)
}

/** From here on no waiting or late save can bring the canvas back. */
export async function prepareCanvasRemoval(name: string): Promise<void> {
  abandonedNames.add(name)
  pendingSaves.delete(name)
  showSaveProgress()
  while (inFlight?.name === name) await inFlight.ended.catch(() => undefined)
  pendingSaves.delete(name)
  storedCanvases.delete(name)
}
