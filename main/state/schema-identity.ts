/*
 * Tells whether a SQLite database holds the schema that a given SQL text produces. The text is run
 * in an empty in-memory database, the objects of both databases are read from sqlite_schema, their
 * statements are reduced to tokens, and the hashes of the results are compared. A second digest
 * covers the raw text itself. Both can be stamped into the one row of state_schema_identity,
 * against which the live objects can be checked later without the SQL text. The stamp needs that
 * table to exist already.
 */
import { createHash } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'
import { openConnection } from './connection.ts'

/** The fingerprint of the objects that a database holds, and the digest of the text that made them. */
export interface SchemaIdentity {
  /**
   * Covers the tokens of the stored objects, so reformatting the SQL leaves it as it is.
   */
  readonly actualSchemaSha256: string
  /**
   * Covers the raw text, so a single added space changes it.
   */
  readonly sourceSchemaSha256: string
}

export interface RecordedSchemaIdentity extends SchemaIdentity {
  readonly verifiedAt: string
}

export interface SchemaObject {
  readonly type: string
  readonly name: string
  readonly tableName: string
  /**
   * SQLite stores null for an index that it makes itself for a UNIQUE or PRIMARY KEY constraint.
   * After schemaObjects this holds the JSON list of tokens instead of the statement.
   */
  readonly sql: string | null
}

/**
 * The order of the alternatives matters. Comments come before operators, or "--" would be read as
 * two minus signs, and "->>" comes before "->" and single characters. White space and comments
 * match outside the named groups, which is how they get dropped. A quote or block comment that is
 * never closed runs to the end of the text. A doubled closing quote stays inside its token.
 */
const TOKEN =
  /\p{White_Space}+|--[^\n]*|\/\*[^]*?(?:\*\/|$)|(?<quoted>'[^']*(?:''[^']*)*'?|"[^"]*(?:""[^"]*)*"?|`[^`]*(?:``[^`]*)*`?|\[[^\]]*(?:\]\][^\]]*)*\]?)|(?<operator>->>|\|\||<<|>>|<=|>=|==|!=|<>|->|[\](),.;+\-*/%<>=!|&~])|(?<word>[^\p{White_Space}'"`[\](),.;+\-*/%<>=!|&~]+)/gu

/** Equal for texts that differ only in white space, comments and the case of bare words. */
export function normalizeSchemaSql(sql: string): string {
  const tokens: string[] = []
  for (const { groups } of sql.matchAll(TOKEN)) {
    // Only bare words are lowercased, since case counts inside a string literal. A quoted name
    // therefore differs from the same name without quotes: "C" and c give different tokens.
    const token = groups!.quoted ?? groups!.operator ?? groups!.word?.toLowerCase()
    if (token !== undefined) tokens.push(token)
  }
  // JSON keeps the borders between tokens: "a b" becomes ["a","b"] and "ab" becomes ["ab"].
  // Databases carry digests of this form, so another serialization would no longer match them.
  return JSON.stringify(tokens)
}

/** The objects with their statements exactly as the database stores them. */
export function storedSchemaObjects(database: DatabaseSync): SchemaObject[] {
  // Names with the prefix sqlite_ belong to SQLite, such as its automatic indexes. The sorting
  // makes the result independent of the order in which the objects were created, which the
  // fingerprint relies on.
  return database
    .prepare(
      `SELECT type, name, tbl_name AS tableName, sql FROM sqlite_schema
       WHERE type IN ('table', 'index', 'view', 'trigger') AND name NOT GLOB 'sqlite_*'
       ORDER BY type, name`,
    )
    .all() as unknown as SchemaObject[]
}

function schemaObjects(database: DatabaseSync): SchemaObject[] {
  // JSON.stringify writes the properties in the order given here, so reordering, renaming or
  // adding one changes every fingerprint.
  return storedSchemaObjects(database).map(({ type, name, tableName, sql }) => ({
    type,
    name,
    tableName,
    sql: sql === null ? null : normalizeSchemaSql(sql),
  }))
}

const sha256 = (text: string) => createHash('sha256').update(text).digest('hex')

function schemaFingerprint(objects: readonly SchemaObject[]): string {
  return sha256(JSON.stringify(objects))
}

export function actualStateSchemaSha256(database: DatabaseSync): string {
  return schemaFingerprint(schemaObjects(database))
}

function stateSchemaSourceSha256(schemaSql: string): string {
  return sha256(schemaSql)
}

/**
 * Lets SQLite parse the text rather than comparing it directly, because SQLite stores its own form
 * of a statement: "IF NOT EXISTS", for one, is gone from sqlite_schema. Invalid SQL throws, and
 * the connection is closed all the same.
 */
export function compileExpectedSchema(schemaSql: string): SchemaObject[] {
  const database = openConnection(':memory:')
  try {
    database.exec('PRAGMA foreign_keys = ON; PRAGMA trusted_schema = OFF')
    database.exec(schemaSql)
    return schemaObjects(database)
  } finally {
    database.close()
  }
}

export function expectedStateSchemaIdentity(schemaSql: string): SchemaIdentity {
  return {
    actualSchemaSha256: schemaFingerprint(compileExpectedSchema(schemaSql)),
    sourceSchemaSha256: stateSchemaSourceSha256(schemaSql),
  }
}

/**
 * A single view or index is enough to make this false; SQLite's own tables do not count.
 */
export function isFreshStateSchema(database: DatabaseSync): boolean {
  return storedSchemaObjects(database).length === 0
}

/**
 * Only the fingerprint decides. A text that differs from the one used to build the database merely
 * in comments or layout passes, and the result then carries the source digest of the new text.
 */
export function verifyStateSchema(database: DatabaseSync, schemaSql: string): SchemaIdentity {
  const live = schemaObjects(database)
  const expected = compileExpectedSchema(schemaSql)
  const actualSchemaSha256 = schemaFingerprint(live)
  if (actualSchemaSha256 !== schemaFingerprint(expected)) {
    const detail = describeMismatch(live, expected)
    throw new Error(`state schema identity mismatch${detail && ` (${detail})`}`)
  }
  return { actualSchemaSha256, sourceSchemaSha256: stateSchemaSourceSha256(schemaSql) }
}

/**
 * The key is always 1, so the first call inserts the row and later ones overwrite it. The time is
 * renewed even when both digests stay the same.
 */
export function stampStateSchemaIdentity(database: DatabaseSync, identity: SchemaIdentity): void {
  database
    .prepare(
      `INSERT INTO state_schema_identity (singleton, actual_schema_sha256, source_schema_sha256, verified_at)
       VALUES (1, ?, ?, ?)
       ON CONFLICT (singleton) DO UPDATE SET
         actual_schema_sha256 = excluded.actual_schema_sha256,
         source_schema_sha256 = excluded.source_schema_sha256,
         verified_at = excluded.verified_at`,
    )
    .run(identity.actualSchemaSha256, identity.sourceSchemaSha256, new Date().toISOString())
}

export function readRecordedStateSchemaIdentity(database: DatabaseSync): RecordedSchemaIdentity {
  // Looks for the table first, because preparing the SELECT below would otherwise fail with
  // SQLite's own error instead of this message.
  const table = database
    .prepare(`SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = 'state_schema_identity'`)
    .get()
  if (!table) throw new Error('state schema identity table is missing')
  const row = database
    .prepare(
      `SELECT actual_schema_sha256 AS actual, source_schema_sha256 AS source, verified_at AS verifiedAt
       FROM state_schema_identity WHERE singleton = 1`,
    )
    .get()
  if (!row) throw new Error('state schema identity witness is missing')
  return {
    actualSchemaSha256: String(row.actual),
    sourceSchemaSha256: String(row.source),
    verifiedAt: String(row.verifiedAt),
  }
}

/**
 * Recomputes the fingerprint from the live objects and compares it with the stamped one. The
 * source digest is returned as recorded, since there is no text here to check it against.
 */
export function verifyRecordedStateSchemaIdentity(database: DatabaseSync): RecordedSchemaIdentity {
  const recorded = readRecordedStateSchemaIdentity(database)
  if (recorded.actualSchemaSha256 !== actualStateSchemaSha256(database)) {
    throw new Error('state schema changed after its recorded identity was stamped')
  }
  return recorded
}

/**
 * Leaves out verifiedAt, so a recorded identity can be compared with one just computed.
 */
export function sameIdentity(one: SchemaIdentity, other: SchemaIdentity): boolean {
  return (
    one.actualSchemaSha256 === other.actualSchemaSha256 && one.sourceSchemaSha256 === other.sourceSchemaSha256
  )
}

export function requireIdentity(label: string, actual: SchemaIdentity, expected: SchemaIdentity): void {
  if (!sameIdentity(actual, expected)) throw new Error(`${label} identity is not a recognized Orlend schema`)
}

/**
 * Objects are matched by type and name. A table a that was replaced by a view a therefore gives
 * "unexpected=view:a; missing=table:a", not a change. Empty parts are left out and names are
 * sorted, so equal schemas give an empty string and the wording does not depend on the order of
 * the input.
 */
export function describeMismatch(actual: readonly SchemaObject[], expected: readonly SchemaObject[]): string {
  const live = keyed(actual)
  const wanted = keyed(expected)
  const parts = {
    unexpected: [...live.keys()].filter((key) => !wanted.has(key)),
    missing: [...wanted.keys()].filter((key) => !live.has(key)),
    changed: [...live.keys()].filter((key) => wanted.has(key) && wanted.get(key) !== live.get(key)),
  }
  return Object.entries(parts)
    .filter(([, keys]) => keys.length > 0)
    .map(([part, keys]) => `${part}=${keys.toSorted().join(',')}`)
    .join('; ')
}

function keyed(objects: readonly SchemaObject[]): Map<string, string> {
  // The whole object is the value, so a difference in either the table name or the tokens counts
  // as a change.
  return new Map(objects.map((object) => [`${object.type}:${object.name}`, JSON.stringify(object)]))
}
