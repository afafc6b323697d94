/*
 * Builds the SQL for browser profiles, their settings, the default profile of each canvas and a
 * pending wipe. The other three tables refer to browser_profiles with RESTRICT, so with foreign
 * keys enforced a profile cannot be deleted while one of them names it. The imported bounds become
 * part of the CHECK text; IF NOT EXISTS leaves a table that is already there with its old bounds.
 */
import {
  BROWSER_MAX_VISIBLE_SURFACES_HARD,
  BROWSER_MAX_WARM_SESSIONS_HARD,
} from '../../../shared/settings/bounds.ts'

/**
 * The first GLOB tests the first character, the second rejects any character outside the set:
 * "work-2" passes, "-work" and "Work" do not.
 */
const slug = (column: string) =>
  `CHECK (length(${column}) BETWEEN 1 AND 63 AND ${column} GLOB '[a-z0-9]*' AND ${column} NOT GLOB '*[^a-z0-9-]*')`

/**
 * The cast makes length count bytes instead of characters.
 */
const path = (column: string) => `CHECK (length(CAST(${column} AS BLOB)) BETWEEN 1 AND 4096)`

/**
 * A CHECK passes on NULL, so label and last_used_at may be absent but not empty. The singleton key
 * allows one pending wipe at a time, and its partition must follow from the profile: "work"
 * requires "persist:orlend-profile-work". The triggers count before the insert, so the 64th
 * profile goes in and the 65th aborts.
 */
export const BROWSER_PROFILES_STATE_SCHEMA_SQL = `CREATE TABLE IF NOT EXISTS browser_profiles (
  id TEXT PRIMARY KEY ${slug('id')},
  label TEXT CHECK (length(label) > 0 AND length(CAST(label AS BLOB)) <= 128),
  created_at TEXT NOT NULL CHECK (length(created_at) > 0),
  last_used_at TEXT CHECK (length(last_used_at) > 0),
  sort_order INTEGER NOT NULL UNIQUE CHECK (sort_order >= 0)
) STRICT, WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS browser_profile_settings (
  singleton INTEGER PRIMARY KEY CHECK (singleton = 1),
  version INTEGER NOT NULL CHECK (version = 1),
  default_profile TEXT NOT NULL REFERENCES browser_profiles (id) ON DELETE RESTRICT,
  max_warm_sessions INTEGER NOT NULL CHECK (max_warm_sessions BETWEEN 1 AND ${BROWSER_MAX_WARM_SESSIONS_HARD}),
  max_visible_surfaces INTEGER NOT NULL CHECK (
    max_visible_surfaces BETWEEN 1 AND ${BROWSER_MAX_VISIBLE_SURFACES_HARD}
  )
) STRICT;
CREATE TABLE IF NOT EXISTS browser_profile_canvas_defaults (
  canvas_name TEXT PRIMARY KEY ${slug('canvas_name')},
  profile_id TEXT NOT NULL REFERENCES browser_profiles (id) ON DELETE RESTRICT
) STRICT, WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS browser_profile_pending_wipe (
  singleton INTEGER PRIMARY KEY CHECK (singleton = 1),
  wipe_id TEXT NOT NULL UNIQUE CHECK (length(wipe_id) = 36),
  profile_id TEXT NOT NULL UNIQUE REFERENCES browser_profiles (id) ON DELETE RESTRICT,
  partition TEXT NOT NULL CHECK (partition = 'persist:orlend-profile-' || profile_id),
  requested_at TEXT NOT NULL CHECK (length(requested_at) > 0),
  stage TEXT NOT NULL CHECK (stage IN ('live_clear_pending', 'restart_delete_pending')),
  storage_path TEXT NOT NULL ${path('storage_path')},
  user_data_path TEXT NOT NULL ${path('user_data_path')},
  session_data_path TEXT NOT NULL ${path('session_data_path')}
) STRICT;
CREATE TRIGGER IF NOT EXISTS browser_profiles_limit
BEFORE INSERT ON browser_profiles
WHEN (SELECT count(*) FROM browser_profiles) >= 64
BEGIN
  SELECT RAISE(ABORT, 'browser profile limit reached');
END;
CREATE TRIGGER IF NOT EXISTS browser_profile_canvas_defaults_limit
BEFORE INSERT ON browser_profile_canvas_defaults
WHEN (SELECT count(*) FROM browser_profile_canvas_defaults) >= 256
BEGIN
  SELECT RAISE(ABORT, 'browser canvas-default limit reached');
END;`
