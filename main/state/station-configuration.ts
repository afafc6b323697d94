/*
 * Keeps this machine's role in a table of one row and turns that row into a checked value and
 * back. Reading passes the row through a schema, so a missing row gives undefined while a row that
 * does not fit its role throws. Writing replaces the row whole and leaves the checking to the
 * types and the next read. The settings are derived from the stored value, without the Command
 * Center's installation id and the time of configuration.
 */
import { Result, Schema } from 'effect'
import { isStationHostId } from '../../shared/settings/bounds.ts'
import { defaultSection } from '../../shared/settings/defaults.ts'
import type { StationSettings } from '../../shared/settings/types.ts'
import { INSTALLATION_ID_PATTERN } from '../../shared/work/decoders.ts'
import type { InstallationId } from '../../shared/work/types.ts'
import type { StateReader, StateWriter } from './state-engine.ts'

/** The role of this machine, once it has one. */
export type StationConfiguration = CommandCenterConfiguration | RemoteConfiguration

export interface CommandCenterConfiguration {
  readonly role: 'command-center'
  readonly hostId: string
  readonly supervisedPreferred: boolean
}

export interface RemoteConfiguration {
  readonly role: 'remote'
  readonly hostId: string
  readonly agentHostId: string
  readonly commandCenterInstallationId: InstallationId
  readonly supervisedPreferred: boolean
}

export interface StoredStationConfiguration {
  readonly configuration: StationConfiguration
  readonly configuredAt: string
}

export const hostId = Schema.String.check(
  Schema.makeFilter(isStationHostId, { expected: 'letters, digits, “.”, “_” and “-”, at most 64' }),
)
/**
 * The role decides which member a row must fit. A struct drops the keys it does not name, so the
 * null agent columns of a command-center row and the raw "supervised" number do not reach the
 * result.
 */
const decode = Schema.decodeUnknownResult(
  Schema.Union([
    Schema.Struct({
      role: Schema.Literal('command-center'),
      hostId,
      supervisedPreferred: Schema.Boolean,
    }),
    Schema.Struct({
      role: Schema.Literal('remote'),
      hostId,
      agentHostId: hostId,
      commandCenterInstallationId: Schema.String.check(Schema.isPattern(INSTALLATION_ID_PATTERN)),
      supervisedPreferred: Schema.Boolean,
    }),
  ]),
)

/** Nothing before the first start has given this installation its id. */
export const selectInstallationId = (db: StateReader): InstallationId | undefined =>
  db.get<{ readonly id: InstallationId }>(
    'SELECT installation_id AS id FROM station_installation WHERE singleton = 1',
  )?.id

export function selectStationConfiguration(db: StateReader): StoredStationConfiguration | undefined {
  const row = db.get<{ readonly supervised: number; readonly configuredAt: string }>(
    `SELECT role, host_id AS hostId, agent_host_id AS agentHostId,
       command_center_installation_id AS commandCenterInstallationId,
       supervised_preferred AS supervised, configured_at AS configuredAt
     FROM station_configuration WHERE singleton = 1`,
  )
  if (!row) return undefined
  // SQLite keeps the flag as a number: 1 becomes true and any other number false. The schema wants
  // a boolean, so this has to happen before decoding.
  const result = decode({ ...row, supervisedPreferred: row.supervised === 1 })
  // Undefined already means "not configured yet". A row that cannot be decoded must not look the
  // same, or callers would fall back to the defaults of a station without a role.
  if (Result.isFailure(result)) throw new Error(result.failure.message)
  return { configuration: result.success, configuredAt: row.configuredAt }
}

export function stationSettingsFromConfiguration(
  stored: StoredStationConfiguration | undefined,
): StationSettings {
  if (!stored) return defaultSection('station')
  const { configuration } = stored
  // Spreading false adds nothing, so for a command-center the key agentHostId is absent instead of
  // being present with no value.
  return {
    role: configuration.role,
    hostId: configuration.hostId,
    ...(configuration.role === 'remote' && { agentHostId: configuration.agentHostId }),
    supervisedPreferred: configuration.supervisedPreferred,
  }
}

/**
 * The singleton key is 1 for each write, so the first one inserts and later ones update that same
 * row. The caller supplies the time.
 */
export function writeStationConfiguration(
  db: StateWriter,
  configuration: StationConfiguration,
  configuredAt: string,
): void {
  // A command-center has neither of the two remote fields, and null is written for them. A row
  // that was remote before thus loses its old agent host and installation id.
  const remote = configuration.role === 'remote' ? configuration : undefined
  db.run(
    `INSERT INTO station_configuration (
       singleton, role, host_id, agent_host_id, command_center_installation_id, supervised_preferred, configured_at
     ) VALUES (1, ?, ?, ?, ?, ?, ?)
     ON CONFLICT (singleton) DO UPDATE SET
       role = excluded.role,
       host_id = excluded.host_id,
       agent_host_id = excluded.agent_host_id,
       command_center_installation_id = excluded.command_center_installation_id,
       supervised_preferred = excluded.supervised_preferred,
       configured_at = excluded.configured_at`,
    [
      configuration.role,
      configuration.hostId,
      remote?.agentHostId ?? null,
      remote?.commandCenterInstallationId ?? null,
      configuration.supervisedPreferred ? 1 : 0,
      configuredAt,
    ],
  )
}
