/**
 * Builds the SQL for the registry of hosts and for the boxes that may be linked to them. The local
 * host has a fixed id, comes first in the order, carries no SSH data or mask, and cannot be
 * deleted. The effective id must be written by the caller and is only checked: a remote "gpu1"
 * with mask 9 and no hermes_id needs "gpu1" there, with mask 7 it needs NULL. Being unique, it
 * keeps two hosts from sharing one.
 */
const hostId = (column: string) =>
  `CHECK (length(${column}) BETWEEN 1 AND 64 AND ${column} GLOB '[A-Za-z0-9]*' AND ${column} NOT GLOB '*[^A-Za-z0-9._-]*')`

// Bit 8 of the capability mask stands for "hermes".
export const HOSTS_STATE_SCHEMA_SQL = `CREATE TABLE IF NOT EXISTS host_registry (
  id TEXT PRIMARY KEY ${hostId('id')},
  label TEXT NOT NULL CHECK (length(label) BETWEEN 1 AND 64),
  kind TEXT NOT NULL CHECK (kind IN ('local', 'remote')),
  ssh_endpoint TEXT UNIQUE,
  ssh_identity_file TEXT CHECK (length(ssh_identity_file) BETWEEN 1 AND 1024 AND ssh_identity_file GLOB '/*'),
  ssh_host_key_policy TEXT CHECK (ssh_host_key_policy IN ('system', 'accept-new')),
  capability_mask INTEGER,
  hermes_id TEXT ${hostId('hermes_id')},
  effective_hermes_id TEXT UNIQUE,
  appearance_color TEXT,
  appearance_glyph TEXT,
  sort_order INTEGER NOT NULL UNIQUE CHECK (sort_order >= 0),
  CHECK (
    (
      kind = 'local' AND id = 'local' AND sort_order = 0 AND capability_mask IS NULL
      AND ssh_endpoint IS NULL AND ssh_identity_file IS NULL AND ssh_host_key_policy IS NULL
    ) OR (
      kind = 'remote' AND id <> 'local' AND sort_order > 0
      AND capability_mask IS NOT NULL AND capability_mask BETWEEN 1 AND 15
      AND CASE WHEN ssh_endpoint IS NULL
        THEN ssh_identity_file IS NULL AND ssh_host_key_policy IS NULL
        ELSE length(ssh_endpoint) BETWEEN 1 AND 255
      END
    )
  ),
  CHECK (
    CASE WHEN kind = 'local' OR (capability_mask & 8) <> 0
      THEN effective_hermes_id IS coalesce(hermes_id, id)
      ELSE effective_hermes_id IS NULL
    END
  )
) STRICT;
CREATE TABLE IF NOT EXISTS host_registry_state (
  singleton INTEGER PRIMARY KEY CHECK (singleton = 1),
  version INTEGER NOT NULL CHECK (version = 1),
  initialized_at TEXT NOT NULL CHECK (length(initialized_at) > 0)
) STRICT;
CREATE TRIGGER IF NOT EXISTS host_registry_retain_local
BEFORE DELETE ON host_registry
WHEN old.id = 'local'
BEGIN
  SELECT RAISE(ABORT, 'the local host is immutable');
END;`

/**
 * Each bracket matches one character, so eight of them after "bx_" give the 11 characters that the
 * table demands. The set has no 0, 1, i, l or o.
 */
const boxId = `bx_${'[23456789abcdefghjkmnpqrstuvwxyz]'.repeat(8)}`

/**
 * Several boxes may have no host, since UNIQUE lets NULL repeat, but a host belongs to one box at
 * most and cannot be deleted while a box names it. The trigger fires for any UPDATE that sets
 * box_id, even to the same value; deleting the row is still possible.
 */
export const BOX_STATE_SCHEMA_SQL = `CREATE TABLE IF NOT EXISTS box_resources (
  box_id TEXT PRIMARY KEY CHECK (length(box_id) = 11 AND box_id GLOB '${boxId}'),
  host_id TEXT UNIQUE REFERENCES host_registry (id) ON DELETE RESTRICT,
  name TEXT NOT NULL CHECK (length(name) BETWEEN 1 AND 255),
  machine_ip TEXT,
  machine_state TEXT NOT NULL CHECK (length(machine_state) BETWEEN 1 AND 32),
  provider_created_at TEXT CHECK (length(provider_created_at) > 0),
  provider_updated_at TEXT CHECK (length(provider_updated_at) > 0),
  ssh_prepared_at TEXT CHECK (length(ssh_prepared_at) > 0),
  ssh_verified_at TEXT CHECK (length(ssh_verified_at) > 0),
  enrolled_at TEXT NOT NULL CHECK (length(enrolled_at) > 0)
) STRICT;
CREATE TRIGGER IF NOT EXISTS box_resources_immutable_identity
BEFORE UPDATE OF box_id ON box_resources
BEGIN
  SELECT RAISE(ABORT, 'Box ownership identity is immutable');
END;`
