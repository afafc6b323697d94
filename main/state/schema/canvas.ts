/**
 * Stores canvas documents in numbered generations, with one head row naming a generation. Numbers
 * are text without leading zeros: "0" and "12" pass, "012" does not, and "10" sorts before "9".
 * With foreign keys enforced, deleting a generation removes its documents, but the one the head
 * names cannot be deleted.
 */
export const CANVAS_STATE_SCHEMA_SQL = `CREATE TABLE IF NOT EXISTS canvas_generations (
  generation TEXT PRIMARY KEY CHECK (
    length(generation) > 0 AND generation NOT GLOB '*[^0-9]*' AND (generation = '0' OR generation NOT GLOB '0*')
  ),
  created_at TEXT NOT NULL CHECK (length(created_at) > 0),
  cause TEXT NOT NULL CHECK (length(cause) > 0),
  intent_sha256 TEXT NOT NULL CHECK (length(intent_sha256) = 64),
  document_count INTEGER NOT NULL CHECK (document_count >= 0)
) STRICT;
CREATE TABLE IF NOT EXISTS canvas_generation_documents (
  generation TEXT NOT NULL REFERENCES canvas_generations (generation) ON DELETE CASCADE,
  name TEXT NOT NULL CHECK (length(name) > 0),
  body TEXT NOT NULL,
  sha256 TEXT NOT NULL CHECK (length(sha256) = 64),
  modified_at TEXT NOT NULL CHECK (length(modified_at) > 0),
  PRIMARY KEY (generation, name)
) STRICT, WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS canvas_head (
  singleton INTEGER PRIMARY KEY CHECK (singleton = 1),
  generation TEXT NOT NULL REFERENCES canvas_generations (generation) ON DELETE RESTRICT
) STRICT;`
