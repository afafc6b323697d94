import { DatabaseSync } from 'node:sqlite'

export const STATE_BUSY_TIMEOUT_MS = 5000

/** Every connection to a state database, a backup or a trial schema is opened here, with the same rules. */
export function openConnection(
  path: string,
  options: { readonly readOnly?: boolean; readonly timeout?: number } = {},
): DatabaseSync {
  return new DatabaseSync(path, {
    ...options,
    allowExtension: false,
    enableForeignKeyConstraints: true,
    enableDoubleQuotedStringLiterals: false,
    allowBareNamedParameters: false,
    allowUnknownNamedParameters: false,
  })
}

/** The single value that a pragma or another one-cell statement answers. */
export function readValue(database: DatabaseSync, sql: string): unknown {
  const row = database.prepare(sql).get()
  return row && Object.values(row)[0]
}

/**
 * How many rows name another one that is needed and not there. The library looks for each of them by itself, and on the
 * way reads others from end to end, which may have 256 KB. To compare all keys at once takes a tenth of the time.
 */
export function foreignKeyViolations(database: DatabaseSync): number {
  // The disk may be full, and the check has to run all the same. A migration may have tables of its own there.
  if (!database.isTransaction) database.exec('PRAGMA temp_store = MEMORY')
  const references = (database.prepare(SELECT_REFERENCES).all() as unknown as Reference[]).filter(isNeeded)
  const isMissing = references.some(({ rows, columns, given, named, key }) =>
    database
      .prepare(`SELECT ${columns} FROM ${rows} WHERE ${given} EXCEPT SELECT ${key} FROM ${named}`)
      .get(),
  )
  if (!isMissing) return 0
  const violations = database.prepare('PRAGMA foreign_key_check').all() as unknown as Violation[]
  return violations.filter(isNeeded).length
}

interface Violation {
  /** Whose row names the other one. */
  readonly table: string
  readonly parent: string
}

const CANVASES = ['canvas_generations', 'station_projection_versions']

/**
 * Records name the canvases of their time, and hold all that anybody asks of those. Only what a head names is read: the
 * canvases of today.
 */
const isNeeded = ({ table, parent }: Violation): boolean =>
  !CANVASES.includes(parent) || table.endsWith('_head')

interface Reference extends Violation {
  readonly rows: string
  readonly columns: string
  readonly given: string
  readonly named: string
  readonly key: string
}

/**
 * The rows are read from the table itself, since another index may still hold what is damaged there. A table without row
 * numbers is the index of its primary key. A file among the backups may call its tables anything: all names are quoted.
 * A reference that names no column leaves the answer to the library.
 */
const SELECT_REFERENCES = `SELECT child.name AS "table", reference."table" AS parent, format('"%w"', reference."table") AS named,
    format('"%w"', child.name) || CASE WHEN wr THEN
      (SELECT format(' INDEXED BY "%w"', name) FROM pragma_index_list(child.name) WHERE origin = 'pk')
    ELSE ' NOT INDEXED' END AS rows,
    group_concat(format('"%w"', "from"), ', ' ORDER BY seq) AS columns,
    group_concat(iif("to" IS NULL, 'NULL', format('"%w"', "to")), ', ' ORDER BY seq) AS key,
    group_concat(format('"%w" IS NOT NULL', "from"), ' AND ') AS given
  FROM pragma_table_list AS child, pragma_foreign_key_list(child.name) AS reference
  WHERE child.schema = 'main' GROUP BY child.name, id`

/** What a look through a database, or through its copy, shows of the database itself. */
export class DamagedSource extends Error {}

/** The lowest byte of the library's number says what happened, the others say more about it. */
export const errorCodeOf = (error: unknown): number =>
  ((error as { errcode?: number } | undefined)?.errcode ?? 0) % 256

/** It is damaged, or no database at all. */
export const isDamage = (error: unknown): boolean =>
  error instanceof DamagedSource || [11, 26].includes(errorCodeOf(error))

/**
 * Every page, row and index. Over a connection that may not write, the library leaves out what the tables ask of their
 * rows.
 */
export const isSound = (database: DatabaseSync): boolean => passes(database, 'integrity_check')

/** Whether nothing is left out when the rows are read. */
export const hasSoundPages = (database: DatabaseSync): boolean => passes(database, 'quick_check')

function passes(database: DatabaseSync, check: string): boolean {
  try {
    return readValue(database, `PRAGMA ${check}(1)`) === 'ok'
  } catch (error) {
    if (!isDamage(error)) throw error
    return false
  }
}
