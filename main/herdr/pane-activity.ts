/*
 * Joins the nodes of a canvas with the herdr mirrors. The host of a node is translated to a
 * machine as the station sees it, its pane is looked up there, and the pane's status text becomes
 * an activity.
 */
import { herdrAgentStatusActivity, type WorkSurfaceStatus } from '../../shared/canvas/region-rollups.ts'
import { machineOfHost, type Station } from '../../shared/canvas/station-hosts.ts'
import type { CanvasDoc } from '../../shared/canvas/types.ts'
import type { HerdrMirrorRegistry } from './mirror-registry.ts'
import { textOf } from './rows.ts'

/** What the agents in the panes of a canvas are doing, by node id. */
export const paneActivity = (
  { nodes }: CanvasDoc,
  mirrors: Pick<HerdrMirrorRegistry, 'mirrorFor'>,
  station?: Station,
): ReadonlyMap<string, WorkSurfaceStatus> =>
  new Map(
    nodes.flatMap(({ id, devev }): readonly [string, WorkSurfaceStatus][] => {
      const { host, paneId } = devev?.herdr ?? {}
      const machine = host && machineOfHost(host, station)
      const pane = machine && paneId ? mirrors.mirrorFor(machine)?.lookupPane(paneId) : undefined
      const status = textOf(pane?.agent_status) ?? textOf(pane?.agentStatus)
      // An empty list adds no entry, so a missing key means that nothing is known, not that the
      // agent is idle.
      return status === undefined ? [] : [[id, herdrAgentStatusActivity(status)]]
    }),
  )
