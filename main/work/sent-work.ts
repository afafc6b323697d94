import { Effect } from 'effect'
import type { SentWorkApi } from '../../shared/ipc/page-api.ts'
import type { SentWork } from '../../shared/ipc/records/canvas.ts'
import type { Run } from '../base/subsystem.ts'
import type { CallsOf } from '../ipc/calls.ts'
import { WorkRepository } from '../records/index.ts'
import type { SentCommand } from '../records/index.ts'
import { StationFleetTargetRepository } from '../station/index.ts'

/** So long a refusal is told, to a page that has seen the question wait. */
const REFUSAL_MS = 60_000

/** What the operator has asked of other machines, for the page. */
export const sentWorkCalls = (
  run: Run<StationFleetTargetRepository | WorkRepository>,
): CallsOf<SentWorkApi> => ({
  workSent: async (_page, canvas) => {
    const since = new Date(Date.now() - REFUSAL_MS).toISOString()
    const sent = await run(WorkRepository.use(({ sentCommands }) => sentCommands(canvas, since)))
    if (sent.length === 0) return []
    const targets = await run(Effect.flatMap(StationFleetTargetRepository, ({ everBound }) => everBound))
    const hosts = new Map(targets.map(({ hostId, stationInstallationId }) => [stationInstallationId, hostId]))
    return sent.map((one) => forPage(one, hosts.get(one.command.id.route.entityHome)))
  },
})

function forPage({ command, refusal }: SentCommand, hostId: string | undefined): SentWork {
  const { id, item, body } = command
  const message = 'message' in body ? body.message : undefined
  return {
    id: `${id.route.entityHome} ${id.seq}`,
    nodeId: item.sink.nodeId,
    itemId: item.itemId,
    ...(hostId && { hostId }),
    ...(body.operation === 'task.create' && { task: body.task }),
    ...(message && { message }),
    ...(refusal && { refusal }),
  }
}
