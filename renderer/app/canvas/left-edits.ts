import { getOrlendApi } from '../bridge.ts'
import { commitDoc, showCanvas } from './document.ts'
import { flushPendingCanvasSave } from './saving.ts'
import { repeatEdits, unsavedEdits } from './unsaved.ts'

/**
 * Writes what an earlier page could not write any more. Each canvas shows meanwhile: edits that are refused
 * again hold up every navigation, so the operator has to see them, and can mend or undo them.
 */
export async function saveLeftEdits(): Promise<void> {
  for (const edits of unsavedEdits()) {
    // Without its canvas there is nothing to repeat them on.
    const read = await getOrlendApi()
      ?.readCanvas?.(edits.name)
      .catch(() => undefined)
    if (!read) continue
    showCanvas(read)
    commitDoc(repeatEdits(edits, read.doc))
    await flushPendingCanvasSave().catch(() => undefined)
  }
}
