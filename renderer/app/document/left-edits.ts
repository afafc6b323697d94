import type { CanvasRead } from '../../../shared/ipc/records/canvas.ts'
import { getOrlendApi } from '../bridge.ts'
import { showCanvas } from './document.ts'
import { findLeftEdits } from './left-store.ts'
import { hasPendingCanvasChanges, setSave } from './saves.ts'
import { flushPendingCanvasSave } from './saving.ts'
import { repeatEdits } from './unsaved.ts'
import type { UnsavedEdits } from './unsaved.ts'
import { sameValue } from './values.ts'

/**
 * Writes what an earlier page could not write any more. A canvas whose edits are refused again shows: they hold up
 * every navigation, so the operator has to see them, and can mend or undo them.
 */
export async function saveLeftEdits(): Promise<void> {
  const found = await findLeftEdits()
  // The edits stay in the store until they are part of the canvas again.
  for (const left of found) setSave(left.name, { left })
  const api = getOrlendApi()
  const canvases = found.length > 0 ? await api?.listCanvases?.() : []
  const repeated: { readonly left: UnsavedEdits; readonly read: CanvasRead }[] = []
  for (const left of found) {
    const { name } = left
    const listed = canvases?.find((canvas) => canvas.name === name)
    if (!listed) setSave(name, { left: undefined })
    // One that cannot be read now gets them when it shows, and a damaged one when it is restored.
    const isWhole = listed && !listed.damaged
    const read = isWhole ? await api?.readCanvas?.(name).catch(() => undefined) : undefined
    if (!read) continue
    const doc = repeatEdits(left, read.doc)
    // The last page may have died before it heard of its success.
    const unsaved = sameValue(doc, read.doc) ? undefined : doc
    setSave(name, { left: undefined, revision: read.revision, stored: read.doc, unsaved })
    repeated.push({ left, read })
  }
  await flushPendingCanvasSave().catch(() => undefined)
  for (const { left, read } of repeated) {
    if (!hasPendingCanvasChanges(read.name)) continue
    setSave(read.name, { left })
    showCanvas(read)
    await flushPendingCanvasSave().catch(() => undefined)
  }
}
