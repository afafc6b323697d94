export {
  STATE_DIRECTORY_MODE,
  assertOwnDirectory,
  identityOf,
  look,
  unlinkKnownBackup,
} from './backup-files.ts'
export { STATE_BACKUP_DIRECTORY, assertRoomForCopies, createVerifiedStateBackup } from './backup.ts'
export type { StateBackup } from './backup.ts'
export { STATE_BUSY_TIMEOUT_MS, openConnection } from './connection.ts'
export { missingBackup } from './daily-backups.ts'
export { LockPatience } from './lock-line.ts'
export { CURRENT_STATE_SCHEMA_VERSION } from './migration.ts'
export { adviceAtStart } from './remedy.ts'
export { SettingsLive, SettingsService } from './settings-service.ts'
export type { SettingsServiceShape } from './settings-service.ts'
export { StateEngine, StateEngineError, makeStateEngineLive } from './state-engine.ts'
export type { StateEngineShape, StateReader, StateRow, StateValue, StateWriter } from './state-engine.ts'
export { relocateStateDatabase, stateDatabasePath } from './state-path.ts'
export {
  selectInstallationId,
  selectStationConfiguration,
  writeStationConfiguration,
} from './station-configuration.ts'
export type {
  RemoteConfiguration,
  StationConfiguration,
  StoredStationConfiguration,
} from './station-configuration.ts'
export { tellsDamage } from './trouble.ts'
export { untilWrite } from './until-write.ts'
export { withoutTriggers } from './without-triggers.ts'
