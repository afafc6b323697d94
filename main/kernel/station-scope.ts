import type { InstallationId } from '../../shared/work/types.ts'
import { readCommandCenterTopology } from '../canvas/index.ts'
import { selectStationConfiguration } from '../state/index.ts'
import type { StateReader } from '../state/index.ts'
import { type StationScope, UNCONFIGURED } from './factory.ts'

/** Read anew for each cycle: the operator may configure the station at any time. */
export function readStationScope(db: StateReader): StationScope {
  const configuration = selectStationConfiguration(db)?.configuration
  const installation = db.get<{ readonly id: InstallationId }>(SELECT_INSTALLATION)
  if (!configuration || !installation) return UNCONFIGURED
  const { hostId, role } = configuration
  const homes = role === 'remote' ? new Map([[hostId, installation.id]]) : readCommandCenterTopology(db)
  return { installationId: installation.id, hostId, role, homes }
}

const SELECT_INSTALLATION = 'SELECT installation_id AS id FROM station_installation WHERE singleton = 1'
