import { specOfNode } from './kinds.ts'
import { DEFAULT_STATION_HOST_ID } from './station-hosts.ts'
import type { CanvasNode, DevevTerminalLaunch, HarnessId } from './types.ts'

/** What it takes to reach the managed seat behind an agent node. */
export interface ActorDeliverySurface {
  readonly _tag: 'managedAgent'
  readonly nodeId: string
  readonly agentKey: string
  readonly bindingId: string
  readonly harness: HarnessId
  readonly launch?: DevevTerminalLaunch
  readonly hostId: string
}

/** The seat runs on the host that the node names itself: neither a pane nor the agent key moves it. */
export function actorDeliverySurfaceOf(node: CanvasNode): ActorDeliverySurface | undefined {
  if (specOfNode(node)._tag !== 'Actor') return undefined
  const { entity, terminal, host } = node.devev!
  const agentKey = entity?.name?.trim()
  const bindingId = terminal?.bindingId.trim()
  if (!agentKey || !bindingId || !terminal?.harness) return undefined
  return {
    _tag: 'managedAgent',
    nodeId: node.id,
    agentKey,
    bindingId,
    harness: terminal.harness,
    ...(terminal.launch && { launch: terminal.launch }),
    hostId: host?.trim() || DEFAULT_STATION_HOST_ID,
  }
}

/** No caller yet: for whoever writes to a seat and need not know where it runs. */
export const deliveryTargetFromSurface = ({ bindingId }: ActorDeliverySurface) => ({ bindingId })
