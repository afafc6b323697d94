import type { CanvasDoc } from '../../../shared/canvas/types.ts'
import type { CanvasRead } from '../../../shared/ipc/records/canvas.ts'
import { getOrlendApi } from '../bridge.ts'
import { commitDoc, showCanvas } from './document.ts'
import { findLeftEdits } from './left-store.ts'
import { acceptCanvasRevision, pendingSaves } from './saves.ts'
import { flushPendingCanvasSave } from './saving.ts'
import { repeatEdits } from './unsaved.ts'
import { sameValue } from './values.ts'

/**
 * Writes what an earlier page could not write any more. A canvas whose edits are refused again shows: they hold up
 * every navigation, so the operator has to see them, and can mend or undo them.
 */
export async function saveLeftEdits(): Promise<void> {
  const repeated: { readonly read: CanvasRead; readonly doc: CanvasDoc }[] = []
  for (const edits of await findLeftEdits()) {
    // Without its canvas there is nothing to repeat them on.
    const read = await getOrlendApi()
      ?.readCanvas?.(edits.name)
      .catch(() => undefined)
    const doc = read && repeatEdits(edits, read.doc)
    // The last page may have died before it heard of its success.
    if (!doc || sameValue(doc, read.doc)) continue
    acceptCanvasRevision(read.name, read.revision, read.doc)
    pendingSaves.set(read.name, { doc })
    repeated.push({ read, doc })
  }
  await flushPendingCanvasSave().catch(() => undefined)
  for (const { read, doc } of repeated) {
    if (!pendingSaves.has(read.name)) continue
    showCanvas(read)
    commitDoc(doc)
    await flushPendingCanvasSave().catch(() => undefined)
  }
}
