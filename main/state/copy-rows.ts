import type { DatabaseSync } from 'node:sqlite'
import { pathToFileURL } from 'node:url'
import { DamagedSource, errorCodeOf, openConnection, readValue } from './connection.ts'

interface Table {
  readonly name: string
  readonly sql: string
  readonly columns: string
  /** Without row numbers a table is the index of its primary key. */
  readonly primaryKey: string | null
}

const tablesOf = (database: DatabaseSync, schema: string) =>
  database
    .prepare(SELECT_TABLES.replace('sqlite_schema', `${schema}.sqlite_schema`))
    .all(schema) as unknown as Table[]

const SELECT_TABLES = `SELECT list.name, sql,
    (SELECT group_concat(format('"%w"', name), ', ') FROM pragma_table_info(list.name, list.schema)) AS columns,
    iif(wr, (SELECT name FROM pragma_index_list(list.name, list.schema) WHERE origin = 'pk'), NULL) AS primaryKey
  FROM pragma_table_list AS list JOIN sqlite_schema AS made ON made.name = list.name AND made.type = 'table'
  WHERE list.schema = ? AND list.name NOT GLOB 'sqlite_*' ORDER BY made.rowid`

const quoted = (name: string) => `"${name.replaceAll('"', '""')}"`

/** Fails when rows are damaged or missing: nothing here knows what they were. Indexes can be made anew. */
export function assertSoundRows(database: DatabaseSync): void {
  for (const { name } of tablesOf(database, 'main')) {
    const fault = faultInRows(database, name)
    if (fault) throw new DamagedSource(`${name}: ${fault}`)
  }
}

function faultInRows(database: DatabaseSync, table: string): string | undefined {
  const faults = faultsOf(database, table)
  if (faults.length === 0) return undefined
  const own = database.prepare('SELECT pageno FROM dbstat WHERE name = ?').all(table)
  const ownPages = new Set(own.map(({ pageno }) => Number(pageno)))
  const pageOf = (fault: string) => /\bpage (\d+)/.exec(fault)?.[1]
  const inRows = faults.find((fault) => {
    const page = pageOf(fault)
    return page ? ownPages.has(Number(page)) : !/\bindex\b/.test(fault)
  })
  return inRows ?? (faults.some(pageOf) ? undefined : missingRows(database, table))
}

/** A page that was never written takes its rows along, and only an index still knows of them. */
function missingRows(database: DatabaseSync, table: string): string | undefined {
  const count = (what: string, by: string) =>
    Number(readValue(database, `SELECT ${what} FROM ${quoted(table)} ${by}`))
  const rows = count('count(*)', 'NOT INDEXED')
  const indexes = database.prepare('SELECT name FROM pragma_index_list(?) WHERE NOT partial').all(table)
  const more = indexes.find(({ name }) => count('sum(1)', `INDEXED BY ${quoted(String(name))}`) > rows)
  return more && `${more.name} knows of rows that are missing`
}

/** An index that cannot be read ends the whole check. The quick one looks at the pages, and reads rows alone. */
function faultsOf(database: DatabaseSync, table: string): readonly string[] {
  const ask = (check: string) =>
    database
      .prepare(`SELECT * FROM pragma_${check}(?)`)
      .all(table)
      .flatMap((row) => String(Object.values(row)[0]).split('\n'))
      .filter((fault) => fault !== 'ok' && !fault.startsWith('***'))
  try {
    return ask('integrity_check')
  } catch {
    return ask('quick_check')
  }
}

const CONSTRAINT = 19

/** The library's own copy takes over all indexes as they are. This one has them made anew. */
export function copyRows(database: DatabaseSync, path: string): void {
  using copy = openConnection(path)
  copy.exec('PRAGMA foreign_keys = OFF; PRAGMA ignore_check_constraints = ON; PRAGMA temp_store = MEMORY')
  copy.prepare('ATTACH ? AS source').run(`${pathToFileURL(database.location()!)}?mode=ro`)
  try {
    copyAttached(copy)
  } catch (error) {
    // Two rows are alike that must differ, or a value is missing.
    throw errorCodeOf(error) === CONSTRAINT ? new DamagedSource((error as Error).message) : error
  }
}

function copyAttached(copy: DatabaseSync): void {
  copy.exec('BEGIN')
  const version = readValue(copy, 'PRAGMA source.user_version')
  for (const { name, sql, columns, primaryKey } of tablesOf(copy, 'source')) {
    const rows = `source.${quoted(name)} ${primaryKey ? `INDEXED BY ${quoted(primaryKey)}` : 'NOT INDEXED'}`
    copy.exec(`${sql}; INSERT INTO main.${quoted(name)} (${columns}) SELECT ${columns} FROM ${rows}`)
  }
  const others =
    "SELECT sql FROM source.sqlite_schema WHERE type <> 'table' AND sql IS NOT NULL ORDER BY rowid"
  for (const { sql } of copy.prepare(others).all()) copy.exec(String(sql))
  copy.exec(`PRAGMA user_version = ${version}; COMMIT`)
}
