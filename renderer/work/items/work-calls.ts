import type { WorkCallAnswer } from '../../../shared/ipc/records/canvas.ts'
import { runCanvasAuthoringOperation } from '../../app/canvas/admission.ts'
import { canvasExternalReload } from '../../app/canvas/external-reload.ts'
import { messageOf } from '../../app/canvas/values.ts'
import { state$ } from '../../app/state.ts'

export const canvasName = (): string => state$.getState().canvasName

/**
 * Makes one work call. By the time it answers, the change stands in the open canvas. A page that is quitting makes none
 * and answers nothing.
 */
export async function runWorkCanvasMutation<Item>(
  canvas: string,
  operation: () => Promise<WorkCallAnswer<Item>>,
): Promise<WorkCallAnswer<Item> | undefined> {
  try {
    return await runCanvasAuthoringOperation(async () => {
      const result = await operation()
      if (result.ok) await canvasExternalReload.changed(canvas)
      return result
    })
  } catch (error) {
    return { ok: false, code: 'invalid', message: messageOf(error) }
  }
}
