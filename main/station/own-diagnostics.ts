import { CURRENT_STATE_SCHEMA_VERSION } from '../state/index.ts'
import { CURRENT_STATION_PROTOCOL_SUPPORT } from './protocol/preface.ts'
import type { StationProtocolPeerDiagnostics } from './protocol/preface.ts'

/** How this installation describes itself to others. */
export const ownDiagnostics = (appVersion: string): StationProtocolPeerDiagnostics => ({
  appVersion,
  stateSchemaVersion: CURRENT_STATE_SCHEMA_VERSION,
  support: CURRENT_STATION_PROTOCOL_SUPPORT,
})
