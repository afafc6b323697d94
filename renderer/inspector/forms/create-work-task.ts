import { getOrlendApi } from '../../app/bridge.ts'
import { state$ } from '../../app/state.ts'
import { runWorkCanvasMutation } from '../../work/items/index.ts'

/** Puts a task into a queue of the open canvas; answers why that was refused, or nothing. */
export async function createWorkTask(nodeId: string, brief: string): Promise<string> {
  const create = getOrlendApi()?.workTaskCreate
  const { canvasName } = state$.getState()
  if (!create || !canvasName) return 'no canvas is open'
  const result = await runWorkCanvasMutation(canvasName, () =>
    create(canvasName, nodeId, brief, { title: brief }),
  )
  return result?.ok === false ? result.message : ''
}
