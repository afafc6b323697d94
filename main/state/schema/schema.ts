import { BROWSER_PROFILES_STATE_SCHEMA_SQL } from './browser-profiles.ts'
import { CANVAS_STATE_SCHEMA_SQL } from './canvas.ts'
import { USAGE_STATE_SCHEMA_SQL } from './usage.ts'
import { BOX_STATE_SCHEMA_SQL, HOSTS_STATE_SCHEMA_SQL } from './hosts.ts'
import {
  FACTORY_PAUSE_STATE_SCHEMA_SQL,
  KERNEL_STATE_SCHEMA_SQL,
  SCHEDULER_STATE_SCHEMA_SQL,
} from './kernel.ts'
import { STATION_STATE_SCHEMA_SQL, STATION_STATUS_STATE_SCHEMA_SQL } from './station.ts'
import { WORK_STATE_SCHEMA_SQL } from './work.ts'
import { SETTINGS_STATE_SCHEMA_SQL } from './settings.ts'

export const STATE_SCHEMA_IDENTITY_SQL = `CREATE TABLE IF NOT EXISTS state_schema_identity (
  singleton INTEGER PRIMARY KEY CHECK (singleton = 1),
  actual_schema_sha256 TEXT NOT NULL CHECK (
    length(actual_schema_sha256) = 64 AND actual_schema_sha256 NOT GLOB '*[^0-9a-f]*'
  ),
  source_schema_sha256 TEXT NOT NULL CHECK (
    length(source_schema_sha256) = 64 AND source_schema_sha256 NOT GLOB '*[^0-9a-f]*'
  ),
  verified_at TEXT NOT NULL CHECK (length(verified_at) BETWEEN 1 AND 64)
) STRICT;`

/**
 * The schema of a database is known by every character of this text. An edit, even of white space, needs a
 * new schema version and a migration step, or no existing database opens any more.
 */
export const STATE_SCHEMA_FRAGMENTS: readonly string[] = [
  STATE_SCHEMA_IDENTITY_SQL,
  CANVAS_STATE_SCHEMA_SQL,
  BROWSER_PROFILES_STATE_SCHEMA_SQL,
  HOSTS_STATE_SCHEMA_SQL,
  BOX_STATE_SCHEMA_SQL,
  KERNEL_STATE_SCHEMA_SQL,
  FACTORY_PAUSE_STATE_SCHEMA_SQL,
  SETTINGS_STATE_SCHEMA_SQL,
  SCHEDULER_STATE_SCHEMA_SQL,
  STATION_STATE_SCHEMA_SQL,
  STATION_STATUS_STATE_SCHEMA_SQL,
  USAGE_STATE_SCHEMA_SQL,
  WORK_STATE_SCHEMA_SQL,
]

export const STATE_SCHEMA_SQL = STATE_SCHEMA_FRAGMENTS.join('\n')
