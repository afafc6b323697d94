/**
 * Holds the SQL for tables of armed regions, debug pulses, pause state and interval timers, as
 * three strings that a caller executes. Small helpers return CHECK clauses that are pasted into
 * the column definitions, so a change to a helper changes the text of each table that uses it. A
 * CHECK passes when it yields NULL, so columns without NOT NULL may stay empty while a value they
 * do hold must still fit.
 */
const text = (column: string, longest: number) => `CHECK (length(${column}) BETWEEN 1 AND ${longest})`

/**
 * The first GLOB tests just the first character, since its star matches anything; the NOT GLOB
 * then refuses a character outside the set at any place. So 'main-2' passes, '-main' fails the
 * first and 'a.b' the second.
 */
const canvasName = `CHECK (
    length(canvas_name) BETWEEN 1 AND 64 AND canvas_name GLOB '[a-z0-9]*' AND canvas_name NOT GLOB '*[^a-z0-9_-]*'
  )`

/** A whole number as decimal text: it may grow past what an INTEGER holds. */
const slot = (column: string) =>
  `CHECK (length(${column}) > 0 AND ${column} NOT GLOB '*[^0-9]*' AND (${column} = '0' OR ${column} NOT GLOB '0*'))`

/**
 * Positions 0 to 19 are the primary key, so at most 20 pulses fit and a further one must take over
 * a used position. The cast to BLOB makes length count bytes, not characters.
 */
export const KERNEL_STATE_SCHEMA_SQL = `CREATE TABLE IF NOT EXISTS kernel_armed_regions (
  canvas_name TEXT NOT NULL ${canvasName},
  region_id TEXT NOT NULL ${text('region_id', 1024)},
  armed_at TEXT NOT NULL ${text('armed_at', 64)},
  PRIMARY KEY (canvas_name, region_id)
) STRICT, WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS kernel_debug_pulses (
  position INTEGER PRIMARY KEY CHECK (position BETWEEN 0 AND 19),
  id TEXT NOT NULL ${text('id', 256)},
  at_epoch_ms INTEGER NOT NULL CHECK (at_epoch_ms >= 0),
  canvas_name TEXT NOT NULL ${text('canvas_name', 64)},
  source_node_id TEXT NOT NULL ${text('source_node_id', 1024)},
  region_id TEXT ${text('region_id', 1024)},
  kind TEXT NOT NULL CHECK (kind IN ('watcher', 'timer', 'manual')),
  summary TEXT NOT NULL ${text('summary', 4096)},
  delivered_json TEXT NOT NULL CHECK (
    json_valid(delivered_json)
    AND json_type(delivered_json) = 'array'
    AND length(CAST(delivered_json AS BLOB)) <= 65536
  ),
  dry INTEGER NOT NULL CHECK (dry IN (0, 1)),
  recorded_at TEXT NOT NULL ${text('recorded_at', 64)}
) STRICT;`

/**
 * The kind is part of the scope key, so a node and a region with the same id can both be paused.
 * Deleting a canvas row removes its scopes too.
 */
export const FACTORY_PAUSE_STATE_SCHEMA_SQL = `CREATE TABLE IF NOT EXISTS factory_pause_canvases (
  canvas_name TEXT PRIMARY KEY ${canvasName},
  playing INTEGER NOT NULL CHECK (playing IN (0, 1)),
  ever_played INTEGER NOT NULL CHECK (ever_played IN (0, 1)),
  updated_at TEXT NOT NULL ${text('updated_at', 64)}
) STRICT, WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS factory_pause_scopes (
  canvas_name TEXT NOT NULL REFERENCES factory_pause_canvases (canvas_name) ON DELETE CASCADE,
  scope_kind TEXT NOT NULL CHECK (scope_kind IN ('node', 'region')),
  scope_id TEXT NOT NULL ${text('scope_id', 1024)},
  paused_at TEXT NOT NULL ${text('paused_at', 64)},
  PRIMARY KEY (canvas_name, scope_kind, scope_id)
) STRICT, WITHOUT ROWID;`

/**
 * The firing key includes claim_slot, so a second insert of the same claim fails. Slots are text,
 * where '10' sorts before '9', so order must not be taken from a plain comparison. The index finds
 * the timers of one station by due time.
 */
export const SCHEDULER_STATE_SCHEMA_SQL = `CREATE TABLE IF NOT EXISTS scheduler_interval_state (
  home_station TEXT NOT NULL CHECK (
    length(home_station) BETWEEN 1 AND 64
    AND home_station GLOB '[A-Za-z0-9]*'
    AND home_station NOT GLOB '*[^A-Za-z0-9._-]*'
  ),
  timer_key TEXT NOT NULL ${text('timer_key', 512)},
  schedule_id TEXT NOT NULL ${text('schedule_id', 256)},
  interval_milliseconds INTEGER NOT NULL CHECK (interval_milliseconds > 0),
  catch_up_policy TEXT NOT NULL CHECK (catch_up_policy = 'coalesce-latest'),
  next_due_at_epoch_ms INTEGER NOT NULL CHECK (next_due_at_epoch_ms >= 0),
  next_due_slot TEXT NOT NULL ${slot('next_due_slot')},
  last_fired_slot TEXT ${slot('last_fired_slot')},
  updated_at TEXT NOT NULL ${text('updated_at', 64)},
  PRIMARY KEY (home_station, timer_key)
) STRICT, WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS scheduler_interval_firings (
  home_station TEXT NOT NULL ${text('home_station', 64)},
  timer_key TEXT NOT NULL ${text('timer_key', 512)},
  schedule_id TEXT NOT NULL ${text('schedule_id', 256)},
  catch_up_policy TEXT NOT NULL CHECK (catch_up_policy = 'coalesce-latest'),
  claim_slot TEXT NOT NULL ${slot('claim_slot')},
  due_slot TEXT NOT NULL ${slot('due_slot')},
  scheduled_for_epoch_ms INTEGER NOT NULL CHECK (scheduled_for_epoch_ms >= 0),
  observed_at_epoch_ms INTEGER NOT NULL CHECK (observed_at_epoch_ms >= 0),
  coalesced_missed_slots TEXT NOT NULL ${slot('coalesced_missed_slots')},
  claimed_at TEXT NOT NULL ${text('claimed_at', 64)},
  PRIMARY KEY (home_station, timer_key, schedule_id, claim_slot)
) STRICT, WITHOUT ROWID;
CREATE INDEX IF NOT EXISTS scheduler_interval_due
  ON scheduler_interval_state (home_station, next_due_at_epoch_ms, timer_key);`
