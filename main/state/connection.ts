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

export function foreignKeyViolations(database: DatabaseSync): number {
  return database.prepare('PRAGMA foreign_key_check').all().length
}

export function passesQuickCheck(database: DatabaseSync): boolean {
  const rows = database.prepare('PRAGMA quick_check').all()
  return rows.length === 1 && Object.values(rows[0]!)[0] === 'ok'
}
