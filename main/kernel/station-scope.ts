/*
 * Builds the scope of this station from its stored configuration and installation id, and answers
 * `UNCONFIGURED` when either is missing.
 */
import { readCommandCenterTopology } from '../canvas/index.ts'
import { selectInstallationId, selectStationConfiguration } from '../state/index.ts'
import type { StateReader } from '../state/index.ts'
import { type StationScope, UNCONFIGURED } from './factory.ts'

/** Read anew for each cycle: the operator may configure the station at any time. */
export function readStationScope(db: StateReader): StationScope {
  const configuration = selectStationConfiguration(db)?.configuration
  const installationId = selectInstallationId(db)
  if (!configuration || !installationId) return UNCONFIGURED
  const { hostId, role } = configuration
  // A remote station knows one home, its own. Any other role takes the homes from the topology of
  // the canvases.
  const homes = role === 'remote' ? new Map([[hostId, installationId]]) : readCommandCenterTopology(db)
  return { installationId, hostId, role, homes }
}
