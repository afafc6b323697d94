import type { StateValue, StateWriter } from '../state/index.ts'

export type Columns = Readonly<Record<string, StateValue>>

// The columns of a table always come in the same order, so each statement is written and prepared once.
const inserts = new Map<string, string>()
const upserts = new Map<string, string>()

export function insertRow(db: StateWriter, table: string, row: Columns): void {
  const sql = inserts.get(table) ?? remember(inserts, table, insertOf(table, row))
  db.run(sql, Object.values(row))
}

/** Inserts the row or replaces the one with this key. `created` is for new rows only. */
export function upsertRow(
  db: StateWriter,
  table: string,
  key: Columns,
  columns: Columns,
  created: Columns,
): void {
  const row = { ...key, ...created, ...columns }
  const name = `${table} ${Object.keys(created).join()}`
  const sql =
    upserts.get(name) ??
    remember(
      upserts,
      name,
      `${insertOf(table, row)} ON CONFLICT (${Object.keys(key).join(', ')}) DO UPDATE SET
       ${Object.keys(columns)
         .map((column) => `${column} = excluded.${column}`)
         .join(', ')}`,
    )
  db.run(sql, Object.values(row))
}

function insertOf(table: string, row: Columns): string {
  const columns = Object.keys(row)
  return `INSERT INTO ${table} (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})`
}

function remember(statements: Map<string, string>, name: string, sql: string): string {
  statements.set(name, sql)
  return sql
}
