import { resolveNodeHostId } from '../../shared/canvas/station-hosts.ts'
import type { CanvasNode } from '../../shared/canvas/types.ts'
import type { InstallationId } from '../../shared/work/types.ts'
import { readCommandCenterTopology } from '../canvas/index.ts'
import { selectInstallationId, selectStationConfiguration } from '../state/index.ts'
import type { StateReader, StationConfiguration } from '../state/index.ts'
import { refuse } from './work-refusals.ts'

/** This installation, and the others to which work can go from here. */
export interface WorkStation {
  readonly installationId: InstallationId
  readonly configuration: StationConfiguration
  /** Where agents have their mail. */
  readonly commandCenter: InstallationId
  /** Which installation stands behind a host. A Remote knows only itself. */
  readonly homes: ReadonlyMap<string, InstallationId>
}

export function stationContext(db: StateReader): WorkStation {
  const configuration = selectStationConfiguration(db)?.configuration
  const installationId = selectInstallationId(db)
  if (configuration === undefined || installationId === undefined) {
    throw new Error('station role is not configured; choose Ruvoded Center or Remote before mutating work')
  }
  const isRemote = configuration.role === 'remote'
  return {
    installationId,
    configuration,
    commandCenter: isRemote ? configuration.commandCenterInstallationId : installationId,
    homes: isRemote ? new Map([[configuration.hostId, installationId]]) : readCommandCenterTopology(db),
  }
}

/** The installation that owns the work on a node. */
export function homeForNode(node: CanvasNode, station: WorkStation): InstallationId {
  const hostId = resolveNodeHostId(node)
  const home = station.homes.get(hostId)
  if (home !== undefined) return home
  if (station.configuration.role === 'remote') return station.commandCenter
  return refuse('invalid', `host ${JSON.stringify(hostId)} has no enrolled Station installation`)
}

/**
 * A Remote asks its Ruvoded Center, and the Ruvoded Center its Remotes. What the operator decides about an item is kept for
 * a machine that was removed, too, in case it is added again.
 */
export function requireRoutableRemote(
  target: InstallationId,
  { configuration, commandCenter, homes }: WorkStation,
  isDecision: boolean,
): void {
  if (configuration.role === 'remote') {
    if (target !== commandCenter) refuse('invalid', 'a Remote may enqueue work only to its Ruvoded Center')
  } else if (!isDecision && !Array.from(homes.values()).includes(target)) {
    refuse('invalid', `Station installation ${JSON.stringify(target)} is not an active fleet target`)
  }
}
