/*
 * Runs one migration step under three guards. The text of each statement is checked first, then
 * SQLite asks the authorizer while it compiles the statement, and at the end the schema is
 * compared with a snapshot from before the step. That snapshot also tells the authorizer which
 * tables and columns are old, so what one step adds is protected from the next.
 */
import { constants } from 'node:sqlite'
import type { DatabaseSync, StatementSync } from 'node:sqlite'
import { storedSchemaObjects } from './schema-identity.ts'

/** What a migration step gets to see of the connection. */
export interface MigrationConnection {
  readonly exec: (sql: string) => void
  readonly prepare: (sql: string, options?: Parameters<DatabaseSync['prepare']>[1]) => StatementSync
}

/** A migration may add to what a database holds. It may not take away, rename or change any of it. */
export function runExpandOnly(
  database: DatabaseSync,
  migrate: (connection: MigrationConnection) => void,
): void {
  const before = expandSchemaSnapshot(database)
  database.setAuthorizer((action, first, second) =>
    allows(before, action, first, second) ? constants.SQLITE_OK : constants.SQLITE_DENY,
  )
  try {
    migrate({
      exec: (sql) => {
        assertExpandOnlyMigrationSql(sql)
        database.exec(sql)
      },
      prepare: (sql, options) => {
        assertExpandOnlyMigrationSql(sql)
        return database.prepare(sql, options)
      },
    })
    assertExpandSchemaPreserved(before, expandSchemaSnapshot(database))
  } finally {
    database.setAuthorizer(null)
  }
}

// Building an index asks for SQLITE_REINDEX, which changes no row: it is allowed.
const destructiveMigrationActions: ReadonlySet<number> = new Set([
  constants.SQLITE_DELETE,
  constants.SQLITE_DROP_INDEX,
  constants.SQLITE_DROP_TABLE,
  constants.SQLITE_DROP_TEMP_INDEX,
  constants.SQLITE_DROP_TEMP_TABLE,
  constants.SQLITE_DROP_TEMP_TRIGGER,
  constants.SQLITE_DROP_TEMP_VIEW,
  constants.SQLITE_DROP_TRIGGER,
  constants.SQLITE_DROP_VIEW,
  constants.SQLITE_DROP_VTABLE,
  constants.SQLITE_ATTACH,
  constants.SQLITE_DETACH,
  constants.SQLITE_ANALYZE,
  constants.SQLITE_TRANSACTION,
  constants.SQLITE_SAVEPOINT,
])

/**
 * Compared in lower case, so the names have to be written that way here.
 */
const migrationOwnedPragmas: ReadonlySet<string> = new Set([
  'application_id',
  'journal_mode',
  'legacy_alter_table',
  'schema_version',
  'user_version',
  'writable_schema',
])

function allows(
  before: ExpandSnapshot,
  action: number,
  first: string | null,
  second: string | null,
): boolean {
  switch (action) {
    case constants.SQLITE_INSERT:
      return !before.tables.has(first!)
    case constants.SQLITE_UPDATE:
      // With `notes (id, body)` before the step, an update of `body` is denied, while one of a
      // column `colour` that the step has just added passes. For a new table `get` finds nothing,
      // and every column may be set.
      return !before.tables.get(first!)?.has(second!)
    case constants.SQLITE_PRAGMA:
      return !migrationOwnedPragmas.has(first!.toLowerCase())
    default:
      return !destructiveMigrationActions.has(action)
  }
}

function assertExpandOnlyMigrationSql(sql: string): void {
  // A space takes the place of each comment: words in a comment do not count, and a comment
  // between two keywords does not hide them.
  const bare = sql.replace(/--[^\n]*|\/\*[^]*?\*\//g, ' ')
  // SQLite reports adding and renaming a column as the same action, so only the text tells them
  // apart. The match runs across statements: a RENAME anywhere behind an ALTER TABLE refuses the
  // whole text.
  if (/\bALTER\s+TABLE\b[^]*\b(?:RENAME|DROP\s+COLUMN)\b/i.test(bare)) {
    throw new Error('state schema startup migrations may not rename or drop tables or columns')
  }
  if (/\b(?:INSERT\s+OR\s+REPLACE|REPLACE\s+INTO)\b/i.test(bare)) {
    throw new Error('state schema startup migrations may not replace existing rows')
  }
}

interface ExpandSnapshot {
  /** For each table its columns by name, each described as text. */
  readonly tables: ReadonlyMap<string, ReadonlyMap<string, string>>
  /** The CREATE text of every index, view and trigger, by "type:name". */
  readonly retainedObjects: ReadonlyMap<string, string | null>
}

function expandSchemaSnapshot(database: DatabaseSync): ExpandSnapshot {
  // Unlike `table_info`, `table_xinfo` also lists generated and hidden columns.
  const columns = database.prepare(
    'SELECT name, type, "notnull", dflt_value, pk, hidden FROM pragma_table_xinfo(?) ORDER BY cid',
  )
  const tables = new Map<string, ReadonlyMap<string, string>>()
  const retainedObjects = new Map<string, string | null>()
  for (const { type, name, sql } of storedSchemaObjects(database)) {
    if (type === 'table') {
      tables.set(
        name,
        new Map(columns.all(name).map((column) => [String(column.name), JSON.stringify(column)])),
      )
    } else {
      retainedObjects.set(`${type}:${name}`, sql)
    }
  }
  return { tables, retainedObjects }
}

/**
 * Goes only through what was there before, so additions pass unseen. Whether they are the right
 * ones is for the caller to verify.
 */
function assertExpandSchemaPreserved(before: ExpandSnapshot, after: ExpandSnapshot): void {
  for (const [table, columns] of before.tables) {
    const now = after.tables.get(table)
    if (!now) throw new Error(`state schema startup migration removed table ${table}`)
    for (const [column, description] of columns) {
      if (now.get(column) !== description) {
        throw new Error(`state schema startup migration changed durable column ${table}.${column}`)
      }
    }
  }
  for (const [key, sql] of before.retainedObjects) {
    // A removed object gives undefined, which differs even from a stored null.
    if (after.retainedObjects.get(key) !== sql) {
      throw new Error(`state schema startup migration changed durable ${key}`)
    }
  }
}
