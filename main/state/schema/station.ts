/**
 * Holds the SQL for a station's identity, pairing, role, projections, sync cursors and status
 * records. The table of known installations comes first and is the anchor: the others refer to its
 * ids, so an id must be registered there before it can be used. Helpers build the repeated CHECK
 * and REFERENCES clauses, and triggers guard what a CHECK cannot see, namely a change from an old
 * value to a new one or a deletion.
 */
const time = (column: string) => `CHECK (length(${column}) BETWEEN 1 AND 64)`
/**
 * Capitals are refused, so one hash has one spelling and comparing the text is enough.
 */
const hash = (column: string) => `CHECK (length(${column}) = 64 AND ${column} NOT GLOB '*[^0-9a-f]*')`

/** Decimal text: these numbers may grow past what an INTEGER holds. */
const digits = (column: string) => `length(${column}) BETWEEN 1 AND 32 AND ${column} NOT GLOB '*[^0-9]*'`
/**
 * Accepts '0' itself but no other number with a leading zero, so '10' passes and '02' fails. Each
 * number thus has a single spelling, which matters where it is a key.
 */
const generation = (column: string) =>
  `CHECK (${digits(column)} AND (${column} = '0' OR ${column} NOT GLOB '0*'))`
/**
 * Refusing a leading zero also refuses '0' itself, so the lowest sequence is '1'. A cursor that
 * has received nothing is therefore a missing row, not a zero.
 */
const sequence = (column: string) => `CHECK (${digits(column)} AND ${column} NOT GLOB '0*')`

/**
 * A parent row that is still referred to can be neither deleted nor given another key, and
 * RESTRICT refuses this at once, even where constraints are deferred.
 */
const kept = 'ON DELETE RESTRICT ON UPDATE RESTRICT'
const installation = `REFERENCES station_known_installations (installation_id) ${kept}`

/**
 * The explicit IS NOT NULL on agent_host_id is needed: a NULL length would make the whole CHECK
 * NULL, which SQLite lets pass. The UNIQUE pair on projection versions is what the head's
 * two-column foreign key points to, so the head cannot name a generation with the wrong hash. A
 * retired fleet target still holds its installation id, as the UNIQUE there ignores retired_at.
 */
export const STATION_STATE_SCHEMA_SQL = `CREATE TABLE IF NOT EXISTS station_known_installations (
  installation_id TEXT PRIMARY KEY CHECK (
    length(installation_id) BETWEEN 1 AND 128
    AND installation_id GLOB '[A-Za-z0-9]*'
    AND installation_id NOT GLOB '*[^A-Za-z0-9._:-]*'
  ),
  registered_at TEXT NOT NULL ${time('registered_at')}
) STRICT, WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS station_installation (
  singleton INTEGER PRIMARY KEY CHECK (singleton = 1),
  installation_id TEXT NOT NULL UNIQUE ${installation},
  created_at TEXT NOT NULL ${time('created_at')}
) STRICT;
CREATE TABLE IF NOT EXISTS station_pairing (
  singleton INTEGER PRIMARY KEY CHECK (singleton = 1),
  command_center_installation_id TEXT NOT NULL ${installation},
  station_label TEXT NOT NULL CHECK (length(station_label) BETWEEN 1 AND 128),
  app_version TEXT NOT NULL CHECK (length(app_version) BETWEEN 1 AND 64),
  paired_at TEXT NOT NULL ${time('paired_at')}
) STRICT;
CREATE TABLE IF NOT EXISTS station_configuration (
  singleton INTEGER PRIMARY KEY CHECK (singleton = 1),
  role TEXT NOT NULL CHECK (role IN ('command-center', 'remote')),
  host_id TEXT NOT NULL CHECK (length(host_id) BETWEEN 1 AND 64),
  agent_host_id TEXT,
  command_center_installation_id TEXT ${installation},
  supervised_preferred INTEGER NOT NULL CHECK (supervised_preferred IN (0, 1)),
  configured_at TEXT NOT NULL ${time('configured_at')},
  CHECK (
    (role = 'command-center' AND agent_host_id IS NULL AND command_center_installation_id IS NULL)
    OR (
      role = 'remote' AND command_center_installation_id IS NOT NULL
      AND agent_host_id IS NOT NULL AND length(agent_host_id) BETWEEN 1 AND 64
    )
  )
) STRICT;
CREATE TABLE IF NOT EXISTS station_projection_versions (
  generation TEXT NOT NULL PRIMARY KEY ${generation('generation')},
  content_sha256 TEXT NOT NULL ${hash('content_sha256')},
  source_canvas_generation TEXT NOT NULL ${generation('source_canvas_generation')},
  source_intent_sha256 TEXT NOT NULL ${hash('source_intent_sha256')},
  body TEXT NOT NULL CHECK (length(body) BETWEEN 1 AND 67108864),
  created_at TEXT NOT NULL ${time('created_at')},
  received_at TEXT NOT NULL ${time('received_at')},
  UNIQUE (generation, content_sha256)
) STRICT, WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS station_projection_head (
  singleton INTEGER PRIMARY KEY CHECK (singleton = 1),
  generation TEXT NOT NULL,
  content_sha256 TEXT NOT NULL,
  FOREIGN KEY (generation, content_sha256)
    REFERENCES station_projection_versions (generation, content_sha256) ${kept}
) STRICT;
CREATE TABLE IF NOT EXISTS station_received_cursors (
  event_home TEXT NOT NULL ${installation},
  entity_home TEXT NOT NULL ${installation},
  through_sequence TEXT NOT NULL ${sequence('through_sequence')},
  updated_at TEXT NOT NULL ${time('updated_at')},
  PRIMARY KEY (event_home, entity_home)
) STRICT, WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS station_peer_ack_cursors (
  peer_installation_id TEXT NOT NULL ${installation},
  event_home TEXT NOT NULL ${installation},
  entity_home TEXT NOT NULL ${installation},
  through_sequence TEXT NOT NULL ${sequence('through_sequence')},
  acknowledged_at TEXT NOT NULL ${time('acknowledged_at')},
  PRIMARY KEY (peer_installation_id, event_home, entity_home),
  CHECK (peer_installation_id <> event_home)
) STRICT, WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS station_fleet_targets (
  host_id TEXT PRIMARY KEY CHECK (
    length(host_id) BETWEEN 1 AND 64 AND host_id GLOB '[A-Za-z0-9]*' AND host_id NOT GLOB '*[^A-Za-z0-9._-]*'
  ),
  station_installation_id TEXT NOT NULL UNIQUE ${installation},
  bound_at TEXT NOT NULL ${time('bound_at')},
  retired_at TEXT ${time('retired_at')}
) STRICT, WITHOUT ROWID;
CREATE TRIGGER IF NOT EXISTS station_known_installation_identity_immutable
BEFORE UPDATE OF installation_id ON station_known_installations
WHEN old.installation_id IS NOT new.installation_id
BEGIN
  SELECT RAISE(ABORT, 'known installation identity is immutable');
END;
CREATE TRIGGER IF NOT EXISTS station_local_installation_identity_immutable
BEFORE UPDATE OF installation_id ON station_installation
WHEN old.installation_id IS NOT new.installation_id
BEGIN
  SELECT RAISE(ABORT, 'local installation identity is immutable');
END;
CREATE TRIGGER IF NOT EXISTS station_projection_version_immutable_update
BEFORE UPDATE ON station_projection_versions
BEGIN
  SELECT RAISE(ABORT, 'station projection versions are immutable');
END;
CREATE TRIGGER IF NOT EXISTS station_projection_version_immutable_delete
BEFORE DELETE ON station_projection_versions
BEGIN
  SELECT RAISE(ABORT, 'station projection versions are immutable');
END;`

/**
 * Both comparisons yield 0 or 1 and must agree, so a kernel row has one fixed host_id and a
 * deployment row must have another. A kernel row for 'box' gives 1 = 0 and is refused. With the
 * primary key this leaves room for one kernel row and one deployment row per host.
 */
export const STATION_STATUS_STATE_SCHEMA_SQL = `CREATE TABLE IF NOT EXISTS station_status_facts (
  kind TEXT NOT NULL CHECK (kind IN ('kernel', 'deployment')),
  host_id TEXT NOT NULL CHECK (length(host_id) <= 64),
  record_json TEXT NOT NULL CHECK (json_valid(record_json) AND json_type(record_json) = 'object'),
  updated_at TEXT NOT NULL CHECK (length(updated_at) > 0),
  PRIMARY KEY (kind, host_id),
  CHECK ((kind = 'kernel') = (host_id = ''))
) STRICT, WITHOUT ROWID;`
