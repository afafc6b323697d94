/*
 * Builds the service that reads and changes canvases, on top of the state engine and the work
 * records. A change goes through `author`: one transaction reads the stored documents, applies a
 * function to their map and commits the result, and only then do the portfolio and the listeners
 * learn of it. Reads take the documents from the portfolio and, for a single canvas, lay the
 * current work over the stored one. Both `read` and `author` first wait for the check that the
 * head is present, and both turn their failures into CanvasError.
 */
import { setImmediate } from 'node:timers/promises'
import { Effect, Layer } from 'effect'
import { CanvasError, SEED_CANVAS_NAME, canvasNameFrom } from '../../shared/canvas/canvas-name.ts'
import type { CanvasDoc } from '../../shared/canvas/types.ts'
import { deepFreeze } from '../../shared/canvas/deep-freeze.ts'
import { projectWorkSnapshots } from '../../shared/work/canvas-projection.ts'
import { messageOf } from '../../shared/message-of.ts'
import { REFUSALS } from '../../shared/canvas/refusals.ts'
import { Subscribers } from '../base/subscribers.ts'
import { StateEngine, StateEngineError, untilWrite } from '../state/index.ts'
import type { StateReader } from '../state/index.ts'
import { CurrentWork, WorkRepository } from '../records/index.ts'
import type { CanvasWorkProjection } from '../records/index.ts'
import { assertAuthorialInstallation, intentWitnessFromSnapshot } from './active-portfolio.ts'
import type { ActivePortfolio } from './active-portfolio.ts'
import { CanvasesService } from './canvases-service.ts'
import type { CanvasChangeDetail, CanvasChangeListener } from './canvases-service.ts'
import { keptFor, takeFromBackups } from './damaged-canvases.ts'
import {
  byCanvasName,
  canvasLabel,
  commitFullGeneration,
  damagedIn,
  isOfNewerVersion,
  normalizeCanvas,
} from './generations.ts'
import type { CommitCause, StoredCanvas, StoredCanvases } from './generations.ts'
import { removeAllOutdated, removeOutdatedBy } from './old-documents.ts'
import { removeCanvasProjectionSidecars, writeCanvasProjectionSidecar } from './sidecars.ts'
import { VerifiedPortfolio } from './verified-portfolio.ts'

const EMPTY_CANVAS: CanvasDoc = { nodes: [], edges: [] }

export const CanvasesLive = Layer.effect(CanvasesService)(
  Effect.gen(function* () {
    const state = yield* StateEngine
    const work = yield* WorkRepository
    const portfolio = new VerifiedPortfolio(() => {
      // Hands the stored map back as it came and leaves it to commitFullGeneration whether that
      // makes a new generation. `author` is declared further down, so this callback must not run
      // before that line has been reached.
      const storeAnew = author(SEED_CANVAS_NAME, 'write', (stored) => stored)
      // Not within the read that has found the damage.
      Effect.runFork(Effect.sleep(0).pipe(Effect.andThen(storeAnew), Effect.ignore))
    })
    const keptIn = keptFor(portfolio)
    const activePortfolio = untilWrite((db) => portfolio.readActivePortfolio(db))
    const currentWork = new CurrentWork()
    const withWork = keepProjections()
    const subscribers = new Subscribers<Parameters<CanvasChangeListener>>(
      ([name]) => `[canvases] change listener failed for ${name}:`,
    )

    work.subscribeChanges((canvasName, nodeId, lateItems = []) => {
      // Gets the name as it came, before the check below. A name that is no canvas name therefore
      // still reaches currentWork, but no listener.
      currentWork.changedLate({ canvasName, nodeId }, lateItems)
      let name: string
      try {
        name = canvasNameFrom(canvasName)
      } catch {
        return
      }
      // Listeners hear the canonical name: a change told for `PLAN` arrives as `plan`. Leaving out
      // the detail is what marks it as a change of work and not of the document.
      subscribers.tell([name])
    })

    // Lazy and cached: the first operation that needs it runs the check, and the later ones share
    // its result without another query.
    const ensureReady = yield* Effect.cached(state.read('canvas.bootstrap.status', assertHeadPresent))

    // `body` gets the database of one read, so whatever it takes from there belongs to one state.
    // Anything it throws arrives at the caller as a CanvasError.
    const read = <A>(operation: string, body: (db: StateReader) => A) =>
      ensureReady.pipe(Effect.andThen(state.read(operation, body)), Effect.mapError(toCanvasError))

    // For what an installation shows, which on a Remote is the installed projection. Changes, the
    // doctor and the authority snapshot use readAuthority instead.
    const readActive = <A>(operation: string, body: (active: ActivePortfolio, db: StateReader) => A) =>
      read(operation, (db) => body(activePortfolio(db), db))

    /** Commits a change of one canvas. Only a change that was committed has a detail to tell. */
    const author = (
      name: string,
      cause: CommitCause,
      change: (stored: StoredCanvases) => StoredCanvases,
    ): Effect.Effect<Authored, CanvasError> =>
      ensureReady.pipe(
        Effect.andThen(
          state.transaction(`canvas.${cause}`, (db) => {
            // Stands before the read and the commit, so an installation that may not author is
            // refused before `change` has run.
            assertAuthorialInstallation(db, `canvas.${cause}`)
            // Read within the transaction that commits, so `change` decides on the very documents
            // it replaces. The revision check in `write` rests on this: read any earlier, another
            // write could slip in between.
            const previous = portfolio.readAuthority(db)
            return { previous, ...commitFullGeneration(db, previous, change(previous.documents), cause) }
          }),
        ),
        Effect.tap(({ changed, generation }) =>
          changed ? Effect.forkDetach(removeOutdatedBy(state, generation, keptIn)) : Effect.void,
        ),
        Effect.map(({ previous, changed, authority }) => {
          // Without a commit there is no detail, and so nothing to announce, but `write` still
          // needs the stored canvas to answer its revision.
          if (!changed) return { stored: authority.documents.get(name) }
          // Reached only once the transaction has succeeded. Inside it, a rollback would leave the
          // portfolio with documents that were never stored.
          portfolio.committed(authority)
          const stored = authority.documents.get(name)
          // A side that has no such canvas stays undefined: `previous` after a create, `next`
          // after a remove.
          return { stored, detail: { previous: previous.documents.get(name)?.doc, next: stored?.doc } }
        }),
        Effect.mapError(toCanvasError),
      )

    const announce = (name: string, { detail }: Authored) => {
      if (detail) subscribers.tell([name, detail])
    }

    /** The first read of a canvas may bring the work of years: everybody else has his turn in between. */
    const loadWork = Effect.fnUntraced(function* (name: string) {
      // Goes on for as long as loadPiece answers that there is more. Each piece is a read of its
      // own, and setImmediate hands the event loop to whatever else is waiting before the next
      // one.
      while (yield* read('canvas.load-work', (db) => currentWork.loadPiece(db, name))) {
        yield* Effect.promise(() => setImmediate())
      }
    })

    const readWithIntentWitness = Effect.fnUntraced(function* (rawName: string) {
      const name = yield* canonicalName(rawName)
      // Has to come first, because the read below takes the work in one go and does not pause. It
      // also runs for a name that has no canvas; the refusal follows in that read.
      yield* loadWork(name)
      // Document, work, actor references and witness come out of one read. Taken one by one, the
      // witness could name a later state than the document the caller decides on.
      return yield* readActive('canvas.read', (active, db) => {
        const stored = active.documents.get(name)
        // Also met when the canvas is removed while its work is still loading.
        if (!stored) throw new CanvasError(`${canvasLabel(name)} is not in the active portfolio`)
        const work = currentWork.read(db, name)
        return {
          read: {
            name,
            doc: withWork(stored, work),
            actorRefs: active.actorRefs.filter(({ canvasName }) => canvasName === name),
            revision: stored.revision,
            workRevision: work.workRevision,
          },
          intentWitness: intentWitnessFromSnapshot(active),
        }
      })
    })
    const readCanvas = (name: string) => readWithIntentWitness(name).pipe(Effect.map(({ read }) => read))

    return {
      doctor: read('canvas.doctor', (db) => portfolio.readAuthority(db)).pipe(
        Effect.zip(state.isLocked),
        Effect.match({
          onSuccess: ([{ generation, documents }, isLocked]) => {
            // Only the first damaged canvas is named, even if there are several.
            const [damaged] = damagedIn(documents)
            // The lock goes before damage: while it lasts, this is the one fault reported.
            if (isLocked) {
              const fault = 'another program has locked the database'
              return doctorItem('error', `${fault}; ${REFUSALS['no database']} it lets go`)
            }
            return damaged
              ? doctorItem('error', `${canvasLabel(damaged[0])} ${REFUSALS.damaged}`)
              : doctorItem('ok', `${state.info.path} · gen ${generation}`)
          },
          // The doctor has no error of its own to fail with, so a database that cannot be read
          // becomes an item with status `error`.
          onFailure: ({ message }) => doctorItem('error', message),
        }),
      ),

      list: readActive('canvas.list', ({ documents }) =>
        inNameOrder(documents).map(([name, { modifiedAt, damaged }]) => ({
          name,
          modifiedAt,
          ...(damaged && {
            damaged: damaged.wholeIn === undefined ? ('in parts' as const) : ('whole before' as const),
            isOfNewerVersion: isOfNewerVersion(damaged),
          }),
        })),
      ),

      read: readCanvas,
      readWithIntentWitness,

      write: Effect.fnUntraced(function* (rawName, doc, expectedRevision) {
        const name = yield* canonicalName(rawName)
        const authored = yield* author(name, 'write', (stored) => {
          const current = stored.get(name)
          // Comes before the revision check, so a damaged canvas refuses a write that expects no
          // revision too. `restore` is the way to make it writable again.
          requireWhole(name, current)
          // A canvas that does not exist has no revision, so expecting one is a conflict as well.
          // Without an expectation the same write creates the canvas.
          if (expectedRevision !== undefined && current?.revision !== expectedRevision) {
            throw new CanvasError(`${canvasLabel(name)} ${REFUSALS.conflict}`)
          }
          return withCanvas(stored, name, normalizeCanvas(name, doc, now(), 'write'))
        })
        announce(name, authored)
        // The change has either thrown or left this name in the map, so there is a stored canvas
        // even when nothing was committed.
        return { revision: authored.stored!.revision }
      }),

      mutate: Effect.fnUntraced(function* (rawName, change) {
        const name = yield* canonicalName(rawName)
        const authored = yield* author(name, 'mutate', (stored) => {
          const current = stored.get(name)
          if (!current) throw new CanvasError(`${canvasLabel(name)} does not exist in SQLite authority`)
          requireWhole(name, current)
          // `change` runs inside the transaction on the stored document. If it throws, nothing is
          // committed and the error reaches the caller.
          return withCanvas(stored, name, normalizeCanvas(name, change(current.doc), now(), 'mutate'))
        })
        announce(name, authored)
      }),

      create: Effect.fnUntraced(function* (rawName) {
        const name = yield* canonicalName(rawName)
        const authored = yield* author(name, 'create', (stored) => {
          if (stored.has(name)) throw new CanvasError(`${canvasLabel(name)} ${REFUSALS['name taken']}`)
          return withCanvas(stored, name, normalizeCanvas(name, EMPTY_CANVAS, now(), 'create'))
        })
        announce(name, authored)
        // Read back through the service and not built from the commit, so the answer has the same
        // shape as any other read, with work and actor references.
        return yield* readCanvas(name)
      }),

      remove: Effect.fnUntraced(function* (rawName) {
        const name = yield* canonicalName(rawName)
        const authored = yield* author(name, 'remove', (stored) => {
          // A copy, because the old map is still needed: `author` takes the removed document from
          // it for the listeners.
          const remaining = new Map(stored)
          if (!remaining.delete(name)) throw new CanvasError(`${canvasLabel(name)} does not exist`)
          return remaining
        })
        // Only after the commit, so a refused removal keeps its files. A failure here is
        // swallowed, since the canvas itself is gone by then.
        yield* Effect.promise(() => removeCanvasProjectionSidecars(name).catch(() => {}))
        announce(name, authored)
        return { name }
      }),

      restore: Effect.fnUntraced(function* (rawName) {
        const name = yield* canonicalName(rawName)
        // Runs before the transaction, which then reads whatever this has left in the store. Only
        // a canvas that is still damaged after it is changed below.
        yield* takeFromBackups(state, portfolio).pipe(Effect.mapError(toCanvasError))
        const authored = yield* author(name, 'write', (stored) => {
          const current = stored.get(name)
          if (!current) throw new CanvasError(`${canvasLabel(name)} does not exist`)
          const { damaged, ...whole } = current
          // Dropping the mark is the whole change: document, revision and time stay as they are.
          // An undamaged canvas answers the same map, so restoring it twice does no harm.
          return damaged ? new Map(stored).set(name, whole) : stored
        })
        announce(name, authored)
      }),

      ensureSeed: author(SEED_CANVAS_NAME, 'seed', (stored) =>
        stored.size > 0
          ? stored
          : withCanvas(
              stored,
              SEED_CANVAS_NAME,
              normalizeCanvas(SEED_CANVAS_NAME, EMPTY_CANVAS, now(), 'seed'),
            ),
      ).pipe(Effect.map((authored) => announce(SEED_CANVAS_NAME, authored))),

      // Passes the name on as given and does not look whether such a canvas exists.
      writeSidecar: (name, suffix, contents) =>
        Effect.tryPromise({
          try: () => writeCanvasProjectionSidecar(name, suffix, contents),
          catch: toCanvasError,
        }),

      start: ensureReady.pipe(
        // Before anything is removed, and before agents and Remotes see the canvases.
        Effect.andThen(takeFromBackups(state, portfolio)),
        Effect.andThen(Effect.forkDetach(removeAllOutdated(state, keptIn))),
        Effect.catch((error) =>
          Effect.sync(() => console.error('[canvases] SQLite authority bootstrap failed:', error)),
        ),
        Effect.asVoid,
      ),

      announceChangesOf: (operation) =>
        Effect.gen(function* () {
          // An effect and not a value: it is run twice below and reads the documents anew each
          // time.
          const documents = readActive('canvas.documents', (active) => active.documents)
          // What cannot be read any more is replaced by what comes.
          const before = yield* documents.pipe(Effect.orElseSucceed((): StoredCanvases => new Map()))
          // If the operation fails, the rest is skipped and no listener hears anything.
          const result = yield* operation
          // Has no fallback, unlike the read before: documents that cannot be read now fail the
          // whole effect.
          const after = yield* documents
          // The names of both sides are needed, as a removed canvas is only in `before` and a new
          // one only in `after`.
          for (const name of new Set([...before.keys(), ...after.keys()])) {
            const [previous, next] = [before.get(name), after.get(name)]
            // A new canvas compares undefined with its revision and is told with only `next`.
            // Equal revisions mean equal content, so nobody is told.
            if (previous?.revision === next?.revision) continue
            subscribers.tell([name, { previous: previous?.doc, next: next?.doc }])
          }
          return result
        }),

      subscribeChanges: (listener) => subscribers.add(([name, detail]) => listener(name, detail)),

      liveDocuments: readActive('canvas.live-documents', ({ documents }) =>
        inNameOrder(documents).map(([canvasName, { doc }]) => ({ canvasName, doc })),
      ),

      authoritySnapshot: read('canvas.authority-snapshot', (db) => {
        const { generation, intentSha256, documents } = portfolio.readAuthority(db)
        // No intent hash means that no generation is in force. An empty snapshot would look like
        // an installation whose canvases were all removed.
        if (intentSha256 === undefined) {
          throw new CanvasError('cannot read canvas authority snapshot without an active authorial head')
        }
        const docs = new Map([...documents].map(([name, { doc }]) => [name, doc]))
        return { generation, intentSha256, documents: docs }
      }),

      activeIntentWitness: readActive('canvas.active-intent-witness', intentWitnessFromSnapshot),
      activeActorRefs: readActive('canvas.active-actor-refs', ({ actorRefs }) => actorRefs),
    }
  }),
)

/**
 * `detail` is there only after a commit, and `stored` is missing when the name has no canvas
 * afterwards, as after a remove.
 */
interface Authored {
  readonly stored?: StoredCanvas
  readonly detail?: CanvasChangeDetail
}

/** Generations without a head mean that the head was lost: going on would start the numbering anew. */
function assertHeadPresent(db: StateReader): void {
  const { heads, generations } = db.get<{ heads: number; generations: number }>(
    `SELECT (SELECT count(*) FROM canvas_head) AS heads,
       (SELECT count(*) FROM canvas_generations) AS generations`,
  )!
  // A new database counts 0 heads and 0 generations and passes. With 0 heads and 1 generation it
  // throws.
  if (heads > 0 || generations === 0) return
  throw new CanvasError('canvas database head is missing while generation rows exist; recovery required')
}

const canonicalName = (raw: string) => Effect.try({ try: () => canvasNameFrom(raw), catch: toCanvasError })

/** A body that did not change keeps its time. */
function withCanvas(stored: StoredCanvases, name: string, canvas: StoredCanvas): StoredCanvases {
  // Answering the same map is how a change says that nothing is new. Writing equal content again
  // thus keeps modifiedAt and adds no generation. A damaged canvas is replaced even when the
  // revisions match, as otherwise its mark would stay.
  const current = stored.get(name)
  const isSame = current?.revision === canvas.revision && !current.damaged
  return isSame ? stored : new Map(stored).set(name, canvas)
}

function requireWhole(name: string, canvas: StoredCanvas | undefined): void {
  if (canvas?.damaged) throw new CanvasError(`${canvasLabel(name)} ${REFUSALS.damaged}`)
}

const inNameOrder = (documents: StoredCanvases) => [...documents].toSorted(([a], [b]) => byCanvasName(a, b))

const doctorItem = (status: 'ok' | 'error', detail: string) =>
  ({ id: 'canvases', label: 'Canvas Documents', status, detail }) as const

/** A document with its work stays the same object until either changes. */
function keepProjections() {
  // Keyed by the stored canvas itself, so an entry can be collected together with it. Only the
  // latest projection of each is kept.
  const known = new WeakMap<StoredCanvas, { readonly work: CanvasWorkProjection; readonly doc: CanvasDoc }>()
  return (stored: StoredCanvas, work: CanvasWorkProjection): CanvasDoc => {
    const before = known.get(stored)
    // Compares by identity, which pays off only as long as currentWork answers the same object for
    // unchanged work.
    if (before?.work === work) return before.doc
    // The same object goes to several readers, so it is frozen in depth: a change by one would
    // show up for the others.
    const doc = deepFreeze(projectWorkSnapshots(stored.doc, work.snapshots))
    known.set(stored, { work, doc })
    return doc
  }
}

const now = () => new Date().toISOString()

function toCanvasError(error: unknown): CanvasError {
  if (error instanceof CanvasError) return error
  // What is thrown inside a read or transaction can arrive wrapped by the state engine. Taking the
  // cause out keeps messages such as the revision conflict in their own words.
  if (error instanceof StateEngineError && error.cause instanceof CanvasError) return error.cause
  return new CanvasError(messageOf(error))
}
