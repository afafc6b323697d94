/*
 * Turns the stored commands that were sent to other machines into rows for the page. The call
 * reads the commands first, then joins them with the host bindings, the current fleet and the live
 * canvases. Refused commands are also compared with the task as it is recorded now, and dropped
 * when nothing is left to tell. The remaining helpers derive the wanted state and the wording of a
 * refusal from the command alone or from that task.
 */
import { findNode } from '../../shared/canvas/work-target.ts'
import type { SentWorkApi } from '../../shared/ipc/page-api.ts'
import type { SentWork, SentWorkRefusal } from '../../shared/ipc/records/canvas.ts'
import { oneLine } from '../../shared/one-line.ts'
import { taskBrief } from '../../shared/work/item-text.ts'
import { isTerminalTaskState } from '../../shared/work/task-states.ts'
import type { SinkRef, Task, TaskState } from '../../shared/work/types.ts'
import type { Run } from '../base/subsystem.ts'
import { CanvasesService } from '../canvas/index.ts'
import type { CallsOf } from '../ipc/calls.ts'
import { WorkRepository } from '../records/index.ts'
import type { Refusal, SentCommand, WorkAction, WorkRejectionReason } from '../records/index.ts'
import { StationFleetTargetRepository } from '../station/index.ts'

/** What the operator has asked of other machines, for the page. */
export const sentWorkCalls = (
  run: Run<CanvasesService | StationFleetTargetRepository | WorkRepository>,
): CallsOf<SentWorkApi> => ({
  workSent: async (_page, toldRefusals) => {
    const { sentCommands, readTask } = await run(WorkRepository)
    const sent = await run(sentCommands(toldRefusals))
    if (sent.length === 0) return []
    const { everBound, list } = await run(StationFleetTargetRepository)
    // Built from all bindings ever made, so a command to a machine that has since been removed
    // still gets its host name.
    const hosts = new Map(
      (await run(everBound)).map(({ hostId, stationInstallationId }) => [stationInstallationId, hostId]),
    )
    // A host that is found above but is absent here is marked as removed.
    const fleet = new Set((await run(list)).map(({ hostId }) => hostId))
    const documents = await run((await run(CanvasesService)).liveDocuments)
    const isOnCanvas = ({ canvasName, nodeId }: SinkRef) =>
      documents.some((one) => one.canvasName === canvasName && findNode(one.doc, nodeId))
    // An empty array stands for "no row": the flat() at the end drops it.
    const forPage = async (one: SentCommand): Promise<SentWork | []> => {
      const { item, id } = one.command
      // The task is read for refused commands only; for the others it stays undefined.
      const task = one.refusal && (await run(readTask(item.sink, item.itemId)))
      if (one.refusal && isSettled(one, task)) return []
      const hostId = hosts.get(id.route.entityHome)
      return {
        ...sentWork(one, task),
        ...(hostId && { hostId, ...(!fleet.has(hostId) && { isRemoved: true }) }),
        ...(!isOnCanvas(item.sink) && { isWithoutCard: true }),
      }
    }
    return (await Promise.all(sent.map(forPage))).flat()
  },
})

/** Nothing is left to tell: the item is as the operator wanted it, or its machine was asked once more to cancel it. */
function isSettled({ command: { body }, refusal }: SentCommand, task: Task | undefined): boolean {
  const wanted = stateAfter(body)
  if (task === undefined || wanted === undefined) return false
  // A refused move to "completed" with a message stays listed even if the task is completed by
  // now, because the message was refused along with it.
  if (wanted !== 'canceled') return task.state === wanted && !('message' in body && body.message)
  const isAskedAgain = refusal?.reason === 'causal-conflict' && !isTerminalTaskState(task.state)
  return task.state === wanted || isAskedAgain
}

/**
 * Undefined for operations that set no state, such as task.create. Their refusals therefore always
 * count as unsettled.
 */
function stateAfter(body: WorkAction): TaskState | undefined {
  if (body.operation === 'task.transition') return body.state
  return body.operation === 'request.resolve' ? body.disposition : undefined
}

/**
 * The recorded task serves only to title the refusal; the row's own task comes from a task.create
 * command.
 */
function sentWork({ key, command: { item, body }, refusal }: SentCommand, known: Task | undefined): SentWork {
  const message = 'message' in body ? body.message : undefined
  const state = stateAfter(body)
  const task = body.operation === 'task.create' ? body.task : undefined
  return {
    id: key,
    canvasName: item.sink.canvasName,
    nodeId: item.sink.nodeId,
    itemId: item.itemId,
    ...(task && { task }),
    ...(state && { state }),
    ...(message && { message }),
    ...(refusal && { refusal: refusalOf(refusal, known ?? task) }),
  }
}

const refusalOf = ({ at, reason }: Refusal, item: Task | undefined): SentWorkRefusal => ({
  at,
  title: item ? oneLine(taskBrief(item)) : 'a task',
  why: WHY[reason] ?? 'it has no place there any more',
  ...(reason === 'identity-conflict' && { isThere: true }),
})

/**
 * Two reasons share this wording. A reason without an entry in WHY falls back to the general
 * sentence in refusalOf.
 */
const CHANGED = 'it had changed there in the meantime'
const WHY: { readonly [reason in WorkRejectionReason]?: string } = {
  'causal-conflict': CHANGED,
  'claim-contention': CHANGED,
  'identity-conflict': 'it is there already',
  'invalid-transition': 'it has no room for more text',
}
