import { resolve } from 'node:path'
import type { DatabaseSync, StatementSync } from 'node:sqlite'
import { Context, Data, Effect, Layer, Tracer } from 'effect'
import { messageOf } from '../../shared/message-of.ts'
import { exportsEnded, runBackupJob } from './backup-jobs.ts'
import type { StateBackup } from './backup.ts'
import { errorCodeOf, isDamage, openConnection, STATE_BUSY_TIMEOUT_MS } from './connection.ts'
import { DatabaseFile } from './database-file.ts'
import { LockLine } from './lock-line.ts'
import { openStateDatabase } from './open-database.ts'
import type { OpenStateDatabase, StateEngineInfo } from './open-database.ts'
import { checkReferences } from './reference-check.ts'
import { retainedBackups } from './retained-backups.ts'
import { stateDatabasePath } from './state-path.ts'
import { inOperatorsWords } from './trouble.ts'

export type StateValue = null | number | bigint | string | Uint8Array
export type StateRow = Record<string, StateValue>

/** A list binds the `?` parameters in order; the keys of a record carry their prefix, as in `:name`. */
type StateBindings = readonly StateValue[] | Readonly<Record<string, StateValue>>

/** Callers that know the columns of their statement name the row: `get<{ playing: number }>(SELECT, [id])`. */
export interface StateReader {
  readonly get: <Row extends object = StateRow>(sql: string, bindings?: StateBindings) => Row | undefined
  readonly all: <Row extends object = StateRow>(sql: string, bindings?: StateBindings) => Row[]
}

export interface StateWriter extends StateReader {
  readonly run: (sql: string, bindings?: StateBindings) => StateChanges
}

interface StateChanges {
  readonly changes: number
  readonly lastInsertRowid: number
}

/** The message is that of the underlying failure, in words that help an operator; what a body threw is the cause. */
export class StateEngineError extends Data.TaggedError('StateEngineError')<{
  readonly operation: string
  readonly message: string
  readonly cause: unknown
}> {}

export interface StateEngineShape {
  readonly info: StateEngineInfo
  /** The body runs at once and to its end; it may not wait for anything. */
  readonly read: <A>(operation: string, body: (db: StateReader) => A) => Effect.Effect<A, StateEngineError>
  /**
   * One immediate transaction: what the body throws rolls it back. Transactions do not nest. While another program is
   * writing it waits, and everything else goes on.
   */
  readonly transaction: <A>(
    operation: string,
    body: (db: StateWriter) => A,
  ) => Effect.Effect<A, StateEngineError>
  /** Several transactions with a pause between them. Chunks before a failed one stay committed. */
  readonly chunkedWrite: <Item>(
    operation: string,
    rows: readonly Item[],
    body: (db: StateWriter, chunk: readonly Item[]) => void,
    options?: { readonly chunkRows?: number },
  ) => Effect.Effect<void, StateEngineError>
  readonly backup: () => Effect.Effect<StateBackup, StateEngineError>
  /** Looks through the backups, the newest first, until one has an answer. */
  readonly findInBackups: <A>(
    find: (db: StateReader) => A | undefined,
  ) => Effect.Effect<A | undefined, StateEngineError>
  /** Whether another program keeps this one from writing. Answers at once, where a write would wait. */
  readonly isLocked: Effect.Effect<boolean, StateEngineError>
  /** Afterwards not even a power failure takes back what is committed now. Others may be told of it then. */
  readonly flush: Effect.Effect<void, StateEngineError>
  /** The listener hears of each operation that fails since the database is damaged. */
  readonly onDamage: (listener: () => void) => void
  /** Fails when a row names another one that is not there: agents must not work on such a database. */
  readonly checked: Effect.Effect<void, StateEngineError>
}

/** The one connection to the database that holds everything an installation owns. */
export class StateEngine extends Context.Service<StateEngine, StateEngineShape>()('@orlend/StateEngine') {}

const STATE_BULK_CHUNK_ROWS = 64
const SQLITE_BUSY = 5

export const openStateEngine = (
  configuredPath?: string,
): Effect.Effect<{ readonly engine: StateEngineShape; readonly close: () => void }, StateEngineError> =>
  // The path counts as it is when the database opens: a demo moves it before.
  Effect.suspend(() => {
    const path = resolve(configuredPath ?? stateDatabasePath())
    return Effect.mapError(openStateDatabase(path), (cause) => failureAt(path, 'open', cause))
  }).pipe(Effect.map(makeStateEngine))

export const makeStateEngineLive = (path?: string): Layer.Layer<StateEngine, StateEngineError> =>
  Layer.effect(StateEngine)(
    Effect.acquireRelease(openStateEngine(path), ({ close }) =>
      Effect.promise(exportsEnded).pipe(Effect.andThen(Effect.sync(close))),
    ).pipe(Effect.map(({ engine }) => engine)),
  )

export const StateEngineLive = makeStateEngineLive()

function makeStateEngine({ database, info, isChecked }: OpenStateDatabase) {
  const statements = new Map<string, StatementSync>()
  const beginImmediate = database.prepare('BEGIN IMMEDIATE')
  const commit = database.prepare('COMMIT')
  // Some network drives have no such log; there every write goes into the file itself.
  const file = info.journalMode === 'wal' ? new DatabaseFile(info.path, database) : undefined
  let isOpen = true
  let inTransaction = false
  let check = isChecked ? Promise.resolve() : undefined

  let tellDamage = () => {}
  const failure = (operation: string, cause: unknown) => {
    if (isDamage(cause)) tellDamage()
    return failureAt(info.path, operation, cause)
  }
  const attempt = <A>(operation: string, run: () => A): Effect.Effect<A, StateEngineError> =>
    Effect.try({ try: run, catch: (cause) => failure(operation, cause) })

  const prepared = (sql: string) => {
    const known = statements.get(sql)
    if (known) return known
    const statement = database.prepare(hidingParameters(sql))
    statements.set(sql, statement)
    return statement
  }

  const reader: StateReader = {
    get: (sql, bindings) => bound(prepared(sql), 'get', bindings),
    all: (sql, bindings) => bound(prepared(sql), 'all', bindings),
  }
  const writer: StateWriter = {
    ...reader,
    run: (sql, bindings) => {
      if (!inTransaction) throw new Error('state writer used outside its transaction')
      return bound(prepared(sql), 'run', bindings)
    },
  }

  const requireOpen = () => {
    if (!isOpen) throw new Error('state engine is closed')
  }

  /** Fails at once while another program is writing: SQLite would wait for it, and with it this whole process. */
  const begin = () => {
    // Prepared, it would act when it is prepared and not when it runs.
    database.exec('PRAGMA busy_timeout = 0')
    try {
      beginImmediate.run()
    } finally {
      database.exec(`PRAGMA busy_timeout = ${STATE_BUSY_TIMEOUT_MS}`)
    }
  }

  const transact = <A>(operation: string, body: (db: StateWriter) => A): A => {
    requireOpen()
    if (inTransaction) throw new Error(`nested state transaction is not allowed (${operation})`)
    file?.assertInPlace()
    inTransaction = true
    try {
      begin()
      const result = body(writer)
      if (isPromiseLike(result)) throw new Error(`state transaction may not wait (${operation})`)
      commit.run()
      return result
    } catch (error) {
      rollBack(database)
      throw error
    } finally {
      inTransaction = false
    }
  }

  const line = new LockLine()
  /** Nothing when another program is writing, which the last attempt reports. */
  const attemptTransaction = <A>(operation: string, body: (db: StateWriter) => A, isLast: boolean) => {
    try {
      return Effect.succeed(transact(operation, body))
    } catch (error) {
      return isBusy(error) && !isLast ? undefined : Effect.fail(failure(operation, error))
    }
  }

  const engine: StateEngineShape = {
    info,
    read: (operation, body) =>
      attempt(operation, () => {
        requireOpen()
        return body(reader)
      }).pipe(traced(operation)),
    transaction: (operation, body) =>
      Effect.suspend(() => {
        const tryOnce = (isLast = false) => attemptTransaction(operation, body, isLast)
        // Later transactions come after earlier ones.
        const result = line.isEmpty || inTransaction ? tryOnce() : undefined
        return result ?? line.wait(tryOnce)
      }).pipe(traced(operation)),
    chunkedWrite: (operation, rows, body, { chunkRows = STATE_BULK_CHUNK_ROWS } = {}) => {
      const size = Math.max(1, Math.floor(chunkRows))
      return Effect.gen(function* () {
        for (let start = 0; start < rows.length; start += size) {
          if (start > 0) yield* Effect.sleep(1)
          yield* engine.transaction(`${operation}.chunk`, (db) => body(db, rows.slice(start, start + size)))
        }
      }).pipe(traced(operation))
    },
    backup: () =>
      attempt('backup', requireOpen).pipe(
        Effect.andThen(
          Effect.tryPromise({
            try: () => runBackupJob('createBackup', info.path),
            catch: (cause) => failure('backup', cause),
          }),
        ),
        traced('backup'),
      ),
    findInBackups: (find) => attempt('find-in-backups', () => findInBackups(info.path, find)),
    isLocked: attempt('is-locked', () => {
      requireOpen()
      try {
        begin()
        database.exec('ROLLBACK')
        return false
      } catch (error) {
        if (!isBusy(error)) throw error
        return true
      }
    }),
    onDamage: (listener) => {
      tellDamage = listener
    },
    flush: Effect.tryPromise({
      try: async () => {
        requireOpen()
        await file?.flush()
      },
      catch: (cause) => failure('flush', cause),
    }),
    checked: Effect.tryPromise({
      try: () => (check ??= checkReferences(info.path)),
      catch: (cause) => failure('check', cause),
    }),
  }

  const close = () => {
    if (!isOpen) return
    isOpen = false
    statements.clear()
    // Closing would write into what another program has put there. The process ends soon in any case.
    if (file?.isOverwritten()) return
    database.close()
    file?.close()
  }

  return { engine, close }
}

function findInBackups<A>(path: string, find: (db: StateReader) => A | undefined): A | undefined {
  for (const backup of retainedBackups(path)) {
    try {
      using database = openConnection(backup.path, { readOnly: true })
      const found = find({
        get: (sql, bindings) => bound(database.prepare(sql), 'get', bindings),
        all: (sql, bindings) => bound(database.prepare(sql), 'all', bindings),
      })
      if (found !== undefined) return found
    } catch (error) {
      console.warn('[orlend:state] a backup cannot be read:', backup.path, messageOf(error))
    }
  }
  return undefined
}

/**
 * SQLite plans a sorted query anew whenever one of its parameters gets another value, which takes longer than to run it.
 * Behind a plus sign, which changes no value, it does not look at them.
 */
const hidingParameters = (sql: string): string => sql.replace(/(= |LIMIT )(?=[?:])/g, '$1+')

/** Without a tracer nobody sees a span, and it costs more than many of the operations themselves. */
const traced =
  (operation: string) =>
  <A, E>(self: Effect.Effect<A, E>): Effect.Effect<A, E> =>
    Effect.withFiber((fiber) =>
      fiber.getRef(Tracer.Tracer) === Tracer.nativeTracer
        ? self
        : Effect.withSpan(self, `state.${operation}`),
    )

const isBusy = (error: unknown): boolean => errorCodeOf(error) === SQLITE_BUSY

function failureAt(path: string, operation: string, cause: unknown): StateEngineError {
  if (cause instanceof StateEngineError) return cause
  return new StateEngineError({
    operation,
    message: messageOf(inOperatorsWords(cause, path)),
    cause,
  })
}

function bound(statement: StatementSync, method: 'get' | 'all' | 'run', bindings?: StateBindings): never {
  if (bindings === undefined) return statement[method]() as never
  if (isList(bindings)) return statement[method](...bindings) as never
  return statement[method](bindings) as never
}

const isList = (bindings: StateBindings): bindings is readonly StateValue[] => Array.isArray(bindings)

const isPromiseLike = (value: unknown): boolean =>
  typeof value === 'object' && value !== null && 'then' in value && typeof value.then === 'function'

function rollBack(database: DatabaseSync): void {
  try {
    database.exec('ROLLBACK')
  } catch {
    // The failure that led here is the one that counts; some failures end the transaction by themselves.
  }
}
