/*
 * Removes one stored canvas as a single authoring operation and, if it was the open one, moves the
 * page on to another. Waiting edits are flushed and the tasks of the canvas ended before the
 * removal; afterwards the page is emptied and the list read again. Between these steps it looks
 * whether the page has quiesced and stops there if so. A failure ends as text in `error`, and
 * `canvasLoading` goes back to false however the work ends.
 */
import { SEED_CANVAS_NAME } from '../../../shared/canvas/canvas-name.ts'
import { messageOf } from '../../../shared/message-of.ts'
import { getOrlendApi } from '../bridge.ts'
import { EMPTY_DOC, state$ } from '../state.ts'
import { canvasesRefused, canvasMutationsQuiesced, runCanvasAuthoringOperation } from './admission.ts'
import { loadDoc } from './document.ts'
import { flushCanvasEdits } from './flush-edits.ts'
import { leavePrograms } from './programs.ts'
import { saveOf, setSave } from './saves.ts'
import { flushBeforeEnd, prepareCanvasRemoval, scheduleSave } from './saving.ts'
import { endTasks } from './tasks-in-work.ts'
import { plainReason } from './values.ts'

export interface CanvasNavigation {
  readonly openCanvas: (name: string) => Promise<unknown>
  readonly createCanvas: (name: string) => Promise<unknown>
}

/** Deletes a stored canvas and shows another one when it was open. */
export async function deleteCanvas(name: string, navigation: CanvasNavigation): Promise<void> {
  await runCanvasAuthoringOperation(async () => {
    const api = getOrlendApi()
    if (!api?.deleteCanvas || !api.listCanvases || !name || canvasesRefused()) return
    state$.setState({ canvasLoading: true, error: '' })
    try {
      await flushCanvasEdits(flushBeforeEnd)
      if (canvasMutationsQuiesced()) return
      const refusal = await endTasks({ canvas: name })
      if (refusal) throw new Error(refusal)
      if (canvasMutationsQuiesced()) return
      await removeStored(name, api.deleteCanvas)
      if (canvasMutationsQuiesced()) return
      // Nothing may be drawn on a canvas that is gone.
      const { canvasName, doc } = state$.getState()
      // Judged after the removal, since another canvas may have been opened during the awaits
      // above.
      const wasOpen = canvasName === name
      if (wasOpen) {
        leavePrograms(doc.nodes)
        loadDoc(EMPTY_DOC, undefined, name, { canvasName: '' })
      }
      // Stands in when the list cannot be read: of `a` and `b`, deleting `a` leaves `b`.
      const left = state$.getState().canvases.filter((canvas) => canvas.name !== name)
      const canvases = await api.listCanvases().catch(() => left)
      if (canvasMutationsQuiesced()) return
      state$.setState({ canvases })
      if (!wasOpen) return
      const [first] = canvases
      await (first ? navigation.openCanvas(first.name) : navigation.createCanvas(SEED_CANVAS_NAME))
    } catch (error) {
      state$.setState({ error: messageOf(error) })
    } finally {
      state$.setState({ canvasLoading: false })
    }
  })
}

async function removeStored(name: string, deleteCanvas: (name: string) => Promise<unknown>): Promise<void> {
  // Read before prepareCanvasRemoval runs, because the catch below puts exactly these two values
  // back.
  const { revision, stored } = saveOf(name)
  await prepareCanvasRemoval(name)
  try {
    // Thrown, not returned, so that quitting takes the same way through the catch and the save
    // state is restored.
    if (canvasMutationsQuiesced()) throw new Error('the application is quitting')
    await deleteCanvas(name)
  } catch (error) {
    // The canvas is still there and may be open. Without its revision the next save would be unconditional,
    // and could bring back a canvas that was deleted after all.
    setSave(name, { abandoned: undefined, revision, stored })
    if (state$.getState().canvasName === name) scheduleSave()
    const reason = plainReason(messageOf(error))
    throw new Error(`The canvas "${name}" could not be deleted. ${reason}`, { cause: error })
  }
}
