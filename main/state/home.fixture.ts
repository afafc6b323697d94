import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import { isDeepStrictEqual } from 'node:util'
import { Effect } from 'effect'
import { onTestFinished } from 'vitest'
import { openConnection } from './connection.ts'
import { migrateStateSchema, STATE_SCHEMA_MIGRATION_PLAN } from './migration.ts'
import { expectedStateSchemaIdentity } from './schema-identity.ts'
import { STATE_SCHEMA_FRAGMENTS } from './schema/schema.ts'
import { openStateEngine } from './state-engine.ts'
import type { StateEngineShape } from './state-engine.ts'

/** A directory of its own for the running test. */
export function temporaryHome(): string {
  const home = mkdtempSync(join(tmpdir(), 'orlend-state-'))
  onTestFinished(() => rmSync(home, { recursive: true, force: true }))
  return home
}

export function openTemporaryState(path = join(temporaryHome(), 'state', 'orlend.db')) {
  return closedAfterTest(path, Effect.runSync(openStateEngine(path)))
}

/** For a database that gets a backup first, which takes its time. */
export async function openOlderState(path: string) {
  return closedAfterTest(path, await Effect.runPromise(openStateEngine(path)))
}

function closedAfterTest(
  path: string,
  { engine, close }: Effect.Success<ReturnType<typeof openStateEngine>>,
) {
  onTestFinished(close)
  return { path, engine, close }
}

/** Makes the tables anew as the first version had them, before a database knew its version. */
export function makeFirstVersion(database: DatabaseSync): void {
  const texts = STATE_SCHEMA_FRAGMENTS.map((_, last) => STATE_SCHEMA_FRAGMENTS.slice(0, last + 1).join('\n'))
  const { baselineVersion: currentVersion, baselineIdentity } = STATE_SCHEMA_MIGRATION_PLAN
  const currentSchemaSql = texts.find((text) =>
    isDeepStrictEqual(expectedStateSchemaIdentity(text), baselineIdentity),
  )!
  migrateStateSchema(database, {
    ...STATE_SCHEMA_MIGRATION_PLAN,
    currentVersion,
    currentSchemaSql,
    migrations: [],
  })
  database.exec('PRAGMA user_version = 0')
}

/** Works on the database file directly, as a build from another time or a damaged disk would. */
export function tamper(path: string, change: (database: DatabaseSync) => void): void {
  const database = openConnection(path)
  change(database)
  database.close()
}

const PAGE_BYTES = 4096

/** What a failing disk does to the last page of its kind that a table or an index has. */
export function spoilPage(
  path: string,
  name: string,
  kind: 'leaf' | 'internal' | 'overflow',
  spoil: (page: Buffer, start: number) => Buffer = () => Buffer.alloc(PAGE_BYTES),
): void {
  const database = openConnection(path)
  const pages = database.prepare('SELECT pageno FROM dbstat WHERE name = ? AND pagetype = ? ORDER BY path')
  const start = (Number(pages.all(name, kind).at(-1)!.pageno) - 1) * PAGE_BYTES
  database.close()
  const content = readFileSync(path)
  spoil(content.subarray(start, start + PAGE_BYTES), start).copy(content, start)
  writeFileSync(path, content)
}

export const write = (engine: StateEngineShape, sql: string, bindings: readonly (string | number)[] = []) =>
  Effect.runSync(engine.transaction('test', (db) => db.run(sql, bindings)))

export const readAll = (engine: StateEngineShape, sql: string) =>
  Effect.runSync(engine.read('test', (db) => db.all(sql)))

/** The message with which the operation fails. */
export const failure = <A, E extends { readonly message: string }>(operation: Effect.Effect<A, E>) =>
  Effect.runPromise(Effect.flip(operation)).then((error) => error.message)
