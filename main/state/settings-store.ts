/*
 * Keeps the settings in SQLite: the preferences as one JSON row with a version, and a second row
 * that marks the first start. Reading joins these two with the station, which comes from its own
 * configuration, and tells a fresh database from a damaged one. The writers here store preferences
 * and the marker but not the station configuration.
 */
import { SETTINGS_MAX_SERIALIZED_BYTES } from '../../shared/settings/bounds.ts'
import type { Settings } from '../../shared/settings/types.ts'
import { SettingsError } from './settings-error.ts'
import { decodeStoredSettings, encodeStoredSettings } from './settings-record.ts'
import type { StateReader, StateWriter } from './state-engine.ts'
import { selectStationConfiguration, stationSettingsFromConfiguration } from './station-configuration.ts'

/** The settings as the database holds them; nothing before the first start wrote the defaults. */
export function readSettings(db: StateReader): Settings | undefined {
  const preferences = db.get<{ readonly version: number; readonly body: string }>(
    'SELECT version, body FROM settings_preferences WHERE singleton = 1',
  )
  const initialization = db.get('SELECT initialized_at FROM settings_initialization WHERE singleton = 1')
  // Comes before the check for a first start, so an invalid station configuration is reported even
  // when no settings exist yet.
  const station = stationSettingsFromConfiguration(
    orCorrupt('canonical station configuration is invalid', () => selectStationConfiguration(db)),
  )
  if (!preferences && !initialization) return undefined
  // Both rows are written in one transaction, so one without the other is damage. Answering
  // undefined here would let the caller write defaults over it.
  if (!preferences || !initialization) {
    throw new SettingsError({ code: 'corrupt', message: 'canonical settings aggregate is incomplete' })
  }
  const body = orCorrupt('stored settings preferences JSON is invalid', () => JSON.parse(preferences.body))
  return decodeStoredSettings(preferences.version, body, station)
}

export function writeSettings(db: StateWriter, settings: Settings): void {
  // Measures the whole document with its station, in UTF-8 bytes and not in characters: an "é"
  // counts as two. A document of exactly the limit still passes.
  if (Buffer.byteLength(JSON.stringify(settings)) > SETTINGS_MAX_SERIALIZED_BYTES) {
    throw new SettingsError({
      code: 'validation',
      message: `settings document exceeds ${SETTINGS_MAX_SERIALIZED_BYTES} byte ceiling`,
    })
  }
  db.run(
    `INSERT INTO settings_preferences (singleton, version, body, updated_at) VALUES (1, ?, ?, ?)
     ON CONFLICT (singleton) DO UPDATE SET
       version = excluded.version, body = excluded.body, updated_at = excluded.updated_at`,
    [settings.version, encodeStoredSettings(settings), new Date().toISOString()],
  )
}

/** The first start writes both rows with the same time. */
export function writeFirstSettings(db: StateWriter, settings: Settings): void {
  writeSettings(db, settings)
  // Has to follow writeSettings, because it copies from the row written there. Without that row it
  // would insert nothing and raise no error.
  db.run(
    `INSERT INTO settings_initialization (singleton, initialized_at)
     SELECT singleton, updated_at FROM settings_preferences`,
  )
}

/**
 * Errors from SQLite carry an `errcode` and pass through unchanged, so the service reports them as
 * 'io'. Others, such as a JSON syntax error, become 'corrupt' under the given label.
 */
function orCorrupt<A>(label: string, read: () => A): A {
  try {
    return read()
  } catch (error) {
    // The database cannot be read at all, which says more than that its rows are wrong.
    if ('errcode' in (error as Error)) throw error
    throw new SettingsError({ code: 'corrupt', message: `${label}: ${(error as Error).message}` })
  }
}
