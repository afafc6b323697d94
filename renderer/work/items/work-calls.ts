import type { WorkCallAnswer } from '../../../shared/ipc/records/canvas.ts'
import { messageOf } from '../../../shared/message-of.ts'
import { runCanvasAuthoringOperation } from '../../app/document/admission.ts'
import { canvasExternalReload } from '../../app/document/external-reload.ts'
import { flushPendingCanvasSave } from '../../app/document/saving.ts'
import { plainReason } from '../../app/document/values.ts'
import { state$ } from '../../app/state.ts'
import { lookForSentWork } from '../../app/sent-work.ts'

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
      // The queue may have been drawn a moment ago. If it cannot be saved, the call says what is missing.
      await flushPendingCanvasSave().catch(() => undefined)
      const result = await operation()
      if (!result.ok) return { ...result, message: plainReason(result.message) }
      await canvasExternalReload.changed(canvas)
      if (result.disposition === 'queued') await lookForSentWork()
      return result
    })
  } catch (error) {
    return { ok: false, code: 'invalid', message: plainReason(messageOf(error)) }
  }
}
