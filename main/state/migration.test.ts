/*
 * Migrates small databases in memory with plans made up for the test, so that steps can be tried
 * which the real plan does not have. Most tests begin with version 1 and one note in it, run a
 * good or a spoiled step, and compare what the database holds afterwards. The first test alone
 * ties the real schema text to its recorded digests, and the last group checks plans without any
 * database.
 */
import { describe, expect, onTestFinished, test } from 'vitest'
import { openConnection } from './connection.ts'
import {
  migrateStateSchema,
  readUserVersion,
  STATE_SCHEMA_VERSIONS,
  stateSchemaAdvanceRequired,
  validateStateSchemaMigrationPlan,
} from './migration.ts'
import type { StateSchemaMigration, StateSchemaMigrationPlan } from './migration.ts'
import { expectedStateSchemaIdentity, readRecordedStateSchemaIdentity } from './schema-identity.ts'
import { STATE_SCHEMA_IDENTITY_SQL, STATE_SCHEMA_SQL } from './schema/schema.ts'

const FIRST = `${STATE_SCHEMA_IDENTITY_SQL}
CREATE TABLE IF NOT EXISTS notes (id INTEGER PRIMARY KEY, body TEXT NOT NULL) STRICT;
CREATE INDEX IF NOT EXISTS notes_body ON notes (body);`
const TAGS = `CREATE TABLE IF NOT EXISTS tags (note INTEGER REFERENCES notes (id), tag TEXT) STRICT;
CREATE INDEX IF NOT EXISTS tags_note ON tags (note);
CREATE TRIGGER IF NOT EXISTS tags_limit BEFORE INSERT ON tags WHEN new.tag = '' BEGIN SELECT RAISE(ABORT, 'no'); END;`

/**
 * Numbers the steps from the baseline 1: two steps lead from 1 to 2 and from 2 to 3, and the
 * current version is 3. `from` has to be the whole schema text of the version that a step starts
 * from.
 */
const plan = (
  currentSchemaSql: string,
  ...steps: readonly { readonly from: string; readonly migrate: StateSchemaMigration['migrate'] }[]
): StateSchemaMigrationPlan => ({
  baselineVersion: 1,
  baselineIdentity: expectedStateSchemaIdentity(FIRST),
  currentVersion: steps.length + 1,
  currentSchemaSql,
  migrations: steps.map(({ from, migrate }, index) => ({
    fromVersion: index + 1,
    toVersion: index + 2,
    name: `step ${index + 1}`,
    safety: 'expand-only',
    fromIdentity: expectedStateSchemaIdentity(from),
    migrate,
  })),
})
const addTags = plan(`${FIRST}\n${TAGS}`, { from: FIRST, migrate: (db) => db.exec(TAGS) })

/**
 * A plan without steps takes the path for a fresh database, which creates the schema, stamps its
 * identity and sets version 1. The note is there so that a loss would show.
 */
function firstDatabase() {
  const database = openConnection(':memory:')
  onTestFinished(() => database.close())
  migrateStateSchema(database, plan(FIRST))
  database.exec(`INSERT INTO notes VALUES (1, 'keep me')`)
  return database
}

// When this fails, the schema text needs a new version with a step of its own; the digests of a
// released version stay.
test('the schema text is still the one that the databases of operators were made from', () => {
  expect(expectedStateSchemaIdentity(STATE_SCHEMA_SQL)).toEqual(STATE_SCHEMA_VERSIONS.at(-1))
})

describe('migrating', () => {
  test('adds tables with their indexes and triggers', () => {
    const database = firstDatabase()
    expect(stateSchemaAdvanceRequired(database, addTags)).toBe(true)
    expect(migrateStateSchema(database, addTags)).toEqual({
      ...expectedStateSchemaIdentity(addTags.currentSchemaSql),
      schemaVersion: 2,
      previousVersion: 1,
      initialized: false,
    })
    expect(stateSchemaAdvanceRequired(database, addTags)).toBe(false)
    expect(database.prepare('SELECT body FROM notes').all()).toEqual([{ body: 'keep me' }])
    // The trigger refuses the empty tag, so it was not only created but works.
    expect(() => database.exec(`INSERT INTO tags VALUES (1, '')`)).toThrow('no')
  })

  test('goes from version to version, fills what it adds, and takes an unversioned baseline', () => {
    const database = firstDatabase()
    const colour = 'ALTER TABLE notes ADD COLUMN colour TEXT'
    // SQLite writes an added column into the stored CREATE text behind the last one. This text has
    // to say the same, or the schema after the first step would not match the identity that the
    // second one starts from.
    const second = FIRST.replace('body TEXT NOT NULL)', 'body TEXT NOT NULL, colour TEXT)')
    const upgrade = plan(
      `${second}\n${TAGS}`,
      {
        from: FIRST,
        migrate: (db) => {
          // The word in the comment must not count as a rename. The update below passes since
          // `colour` was not there when the step began.
          db.exec(`${colour}; -- nothing to rename`)
          db.prepare('UPDATE notes SET colour = ?').run('red')
        },
      },
      {
        from: second,
        migrate: (db) => {
          db.exec(TAGS)
          db.exec(`INSERT INTO tags SELECT id, colour FROM notes`)
        },
      },
    )
    // Version 0 counts as the baseline because the recorded identity is still that of `FIRST`.
    // Both steps run, and the result names 0 as the previous version.
    database.exec('PRAGMA user_version = 0')
    expect(migrateStateSchema(database, upgrade)).toMatchObject({ schemaVersion: 3, previousVersion: 0 })
    expect(readUserVersion(database)).toBe(3)
    expect(database.prepare('SELECT * FROM tags').all()).toEqual([{ note: 1, tag: 'red' }])
  })

  test.each([
    ['DELETE FROM notes', 'not authorized'],
    ['DROP TABLE notes', 'not authorized'],
    ['DROP INDEX notes_body', 'not authorized'],
    [`INSERT INTO notes VALUES (2, 'new')`, 'not authorized'],
    [`UPDATE notes SET body = 'new'`, 'not authorized'],
    ['PRAGMA user_version = 9', 'not authorized'],
    ['PRAGMA writable_schema = ON', 'not authorized'],
    ['COMMIT', 'not authorized'],
    ['SAVEPOINT here', 'not authorized'],
    [`ATTACH ':memory:' AS other`, 'not authorized'],
    ['ALTER TABLE notes RENAME TO old', 'may not rename or drop'],
    ['ALTER TABLE notes /* x */ DROP COLUMN body', 'may not rename or drop'],
    [`REPLACE INTO notes VALUES (1, 'new')`, 'may not replace existing rows'],
    [`INSERT  or replace INTO notes VALUES (1, 'new')`, 'may not replace existing rows'],
    ['CREATE TABLE stray (x)', 'state schema identity mismatch (unexpected=table:stray)'],
    ['SELECT 1', 'state schema identity mismatch (missing=index:tags_note,table:tags,trigger:tags_limit)'],
  ])('refuses %s and changes nothing', (sql, message) => {
    // The messages tell which guard refuses: the authorizer, the check of the text, or the
    // comparison with the schema of the plan once the step is through.
    const database = firstDatabase()
    const before = snapshot(database)
    const spoiled = plan(addTags.currentSchemaSql, {
      from: FIRST,
      migrate: (db) => {
        // Only `SELECT 1` goes without the tags, since their absence is its failure. In the other
        // cases the statement is all that is wrong, and the tags have to be rolled back with it.
        if (message.startsWith('not') || message.startsWith('may') || sql.startsWith('CREATE')) db.exec(TAGS)
        db.exec(sql)
      },
    })
    expect(() => migrateStateSchema(database, spoiled)).toThrow(message)
    expect(snapshot(database)).toEqual(before)
    // The guard is gone again.
    database.exec('DELETE FROM notes')
  })

  test('refuses a schema that is not that of its version', () => {
    const database = firstDatabase()
    database.exec('CREATE TABLE stray (x)')
    expect(() => migrateStateSchema(database, addTags)).toThrow(
      'state schema changed after its recorded identity was stamped',
    )
    database.exec('DROP TABLE stray')
    // The space at the end leaves the tables alike but makes it another source text, so the live
    // schema is intact and still not the one that the step expects.
    const other = plan(addTags.currentSchemaSql, { from: `${FIRST} `, migrate: (db) => db.exec(TAGS) })
    for (const attempt of [stateSchemaAdvanceRequired, migrateStateSchema]) {
      expect(() => attempt(database, other)).toThrow(
        'state schema version 1 identity is not a recognized Orlend schema',
      )
    }
  })

  test('refuses what dangles', () => {
    const database = firstDatabase()
    const dangling = plan(addTags.currentSchemaSql, {
      from: FIRST,
      migrate: (db) => {
        // Puts the check of references off until COMMIT. The insert for note 7, which does not
        // exist, gets through the step, and the count of violations before the commit has to find
        // it.
        db.exec('PRAGMA defer_foreign_keys = ON')
        db.exec(TAGS)
        db.exec(`INSERT INTO tags VALUES (7, 'x')`)
      },
    })
    expect(() => migrateStateSchema(database, dangling)).toThrow(
      'state schema migration leaves 1 foreign-key violation(s)',
    )
    // The step had already set version 2; the rollback takes that back too.
    expect(readUserVersion(database)).toBe(1)
  })
})

const snapshot = (database: ReturnType<typeof openConnection>) => ({
  version: readUserVersion(database),
  recorded: readRecordedStateSchemaIdentity(database),
  schema: database.prepare('SELECT * FROM sqlite_schema').all(),
  notes: database.prepare('SELECT * FROM notes').all(),
})

describe('a plan', () => {
  // Goes from 1 to 2. Each case below changes one field of a valid plan, so nothing else can be
  // the reason for the refusal.
  const step = addTags.migrations[0]!
  const invalid = 'invalid state schema migration 1 -> '
  test.each<[string, Partial<StateSchemaMigrationPlan>, string]>([
    ['without a baseline', { baselineVersion: 0 }, 'version bounds are invalid'],
    ['that goes backwards', { baselineVersion: 3 }, 'version bounds are invalid'],
    ['that skips a version', { migrations: [{ ...step, toVersion: 3 }] }, `${invalid}3`],
    ['with a nameless step', { migrations: [{ ...step, name: '' }] }, `${invalid}2`],
    ['with a step twice', { migrations: [step, step] }, 'duplicate state schema migration from version 1'],
    ['with a gap', { currentVersion: 3 }, 'missing state schema migration 2 -> 3'],
  ])('%s is refused', (_, change, message) => {
    expect(() => validateStateSchemaMigrationPlan({ ...addTags, ...change })).toThrow(message)
  })
})
