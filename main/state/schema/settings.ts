/**
 * Holds the SQL for two tables of at most one row each, since the key must be 1; preferences are a
 * JSON object of at most 65536 bytes.
 */
export const SETTINGS_STATE_SCHEMA_SQL = `CREATE TABLE IF NOT EXISTS settings_preferences (
  singleton INTEGER PRIMARY KEY CHECK (singleton = 1),
  version INTEGER NOT NULL CHECK (version = 1),
  body TEXT NOT NULL CHECK (
    json_valid(body) AND json_type(body) = 'object' AND length(CAST(body AS BLOB)) <= 65536
  ),
  updated_at TEXT NOT NULL CHECK (length(updated_at) > 0)
) STRICT;
CREATE TABLE IF NOT EXISTS settings_initialization (
  singleton INTEGER PRIMARY KEY CHECK (singleton = 1),
  initialized_at TEXT NOT NULL CHECK (length(initialized_at) > 0)
) STRICT;`
