import type { WorkCallResult } from '../../../shared/ipc/records/canvas.ts'
import { runCanvasAuthoringOperation } from '../../app/canvas/admission.ts'
import { applyWorkCanvasWrite } from '../../app/canvas/document.ts'
import { messageOf } from '../../app/canvas/values.ts'
import { state$ } from '../../app/state.ts'

export const canvasName = (): string => state$.getState().canvasName

/**
 * Makes one work call. By the time it answers, the change stands in the open canvas. A page that is quitting makes none
 * and answers nothing.
 */
export async function runWorkCanvasMutation<Item>(
  canvas: string,
  operation: () => Promise<WorkCallResult<Item>>,
): Promise<WorkCallResult<Item> | undefined> {
  try {
    return await runCanvasAuthoringOperation(async () => {
      const result = await operation()
      if (result.ok) applyWorkCanvasWrite(canvas, result.doc, result.revision)
      return result
    })
  } catch (error) {
    return { ok: false, code: 'invalid', message: messageOf(error) }
  }
}
