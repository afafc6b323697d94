/*
 * Checks foreignKeyViolations against SQLite's own foreign_key_check on databases in memory.
 * STATE_SCHEMA_SQL gets one row per table and then each reference is broken in turn, to see that
 * both counts agree save for the exceptions in PAST. Two small databases cover an open transaction
 * and names that need quoting.
 */
import { expect, test } from 'vitest'
import { foreignKeyViolations, openConnection } from './connection.ts'
import { STATE_SCHEMA_SQL } from './schema/schema.ts'

/** These name canvases of long ago. */
const PAST = [
  'canvas_generation_documents.generation',
  'work_facts.basis_authorial_generation',
  'work_facts.basis_projected_generation',
  'work_facts.basis_projected_content_sha256',
]

test('finds the rows that name a missing one that is needed, whichever table and column it is', () => {
  using database = openConnection(':memory:')
  database.exec(`${STATE_SCHEMA_SQL} PRAGMA foreign_keys = OFF; PRAGMA ignore_check_constraints = ON`)
  const all = (sql: string) => database.prepare(sql).all() as Record<string, string>[]
  for (const { name } of all("SELECT name FROM sqlite_schema WHERE type = 'trigger'")) {
    database.exec(`DROP TRIGGER ${name}`)
  }
  // One row for each table. All texts are the same, so that every reference leads to a row.
  for (const { name } of all("SELECT name FROM sqlite_schema WHERE type = 'table'")) {
    const values = all(`PRAGMA table_info(${name})`).map(({ type }) => (type === 'TEXT' ? "'same'" : '1'))
    database.exec(`INSERT INTO ${name} VALUES (${values.join(', ')})`)
  }
  expect(foreignKeyViolations(database)).toBe(0)

  const references = all(`SELECT schema.name AS "table", "from" AS "column"
    FROM sqlite_schema AS schema, pragma_foreign_key_list(schema.name) WHERE schema.type = 'table'`)
  // A query that found no reference would let the loop below pass without a single check.
  expect(references.length).toBeGreaterThan(50)
  for (const { table, column } of references) {
    // Each table holds a single row with 'same' in its texts, so 'other' leads nowhere. The
    // ROLLBACK below restores it before the next reference is broken.
    database.exec(`BEGIN; UPDATE ${table} SET ${column} = 'other'`)
    const violations = all('PRAGMA foreign_key_check').length
    expect(violations, `${table}.${column}`).toBeGreaterThan(0)
    expect(foreignKeyViolations(database), `${table}.${column}`).toBe(
      PAST.includes(`${table}.${column}`) ? 0 : violations,
    )
    database.exec('ROLLBACK')
  }
})

test('looks for them also within a migration that keeps rows aside', () => {
  using database = openConnection(':memory:')
  database.exec('BEGIN; CREATE TEMP TABLE aside (name TEXT)')
  expect(foreignKeyViolations(database)).toBe(0)
})

test('takes a name in the file for nothing but a name', () => {
  using database = openConnection(':memory:')
  database.exec(`PRAGMA foreign_keys = OFF; CREATE TABLE "order" ("to" TEXT PRIMARY KEY);
    CREATE TABLE "a""; b" ("from" TEXT REFERENCES "order"("to")); INSERT INTO "a""; b" VALUES (NULL);
    CREATE TABLE short (name TEXT REFERENCES "order"); INSERT INTO "order" VALUES ('x'); INSERT INTO short VALUES ('x')`)
  // The NULL names nothing and is left out. For short the key column is not given, so 'x' counts
  // as missing at first, and foreign_key_check then finds it in the other table.
  expect(foreignKeyViolations(database)).toBe(0)
  database.exec(`INSERT INTO "a""; b" VALUES ('lost')`)
  expect(foreignKeyViolations(database)).toBe(1)
})
