import { Effect } from 'effect'
import type { StateEngineShape, StateReader, StateWriter } from '../state/index.ts'

/**
 * Every generation holds all canvases, which would fill any disk in the end. The documents of the newest generations
 * stay, and of older ones those of the last generation of each day. The generations themselves are cited for ever.
 */
const NEWEST = 200n
/** Whatever the operator does comes in between. */
const PAUSE_MS = 5

/** The canvases that nothing newer has whole. They stay, however old the generation is. */
export type KeptIn = (db: StateReader, generation: string) => readonly string[]

/** Removes what has become old with the commit of this generation. */
export const removeOutdatedBy = (
  state: StateEngineShape,
  head: string,
  keptIn: KeptIn,
): Effect.Effect<void> => removeDocuments(state, String(BigInt(head) - NEWEST), keptIn).pipe(Effect.ignore)

/** Removes what an earlier run of the application has left. */
export const removeAllOutdated = (state: StateEngineShape, keptIn: KeptIn): Effect.Effect<void> =>
  Effect.gen(function* () {
    let generation: string | undefined = ''
    while (true) {
      generation = yield* state.read('canvas.old-documents', (db) => nextWithDocuments(db, generation!))
      if (generation === undefined) return
      yield* removeDocuments(state, generation, keptIn)
      yield* Effect.sleep(PAUSE_MS)
    }
  }).pipe(Effect.ignore)

const removeDocuments = Effect.fnUntraced(function* (
  state: StateEngineShape,
  generation: string,
  keptIn: KeptIn,
) {
  while (yield* state.transaction('canvas.old-documents', (db) => removeDocument(db, generation, keptIn))) {
    yield* Effect.sleep(PAUSE_MS)
  }
})

const SELECT_NEXT = `SELECT generation FROM canvas_generation_documents
  WHERE generation > ? ORDER BY generation LIMIT 1`
const SELECT_HEAD = 'SELECT generation FROM canvas_head'
const SELECT_DAY = 'SELECT substr(created_at, 1, 10) AS day FROM canvas_generations WHERE generation = ?'
const SELECT_DOCUMENT = `SELECT name FROM canvas_generation_documents
  WHERE generation = ? AND name NOT IN (SELECT value FROM json_each(?)) LIMIT 1`
const DELETE_DOCUMENT = 'DELETE FROM canvas_generation_documents WHERE generation = ? AND name = ?'

const nextWithDocuments = (db: StateReader, generation: string) =>
  db.get<{ generation: string }>(SELECT_NEXT, [generation])?.generation

/** One at a time: a large document takes a millisecond. Answers whether there was one to remove. */
function removeDocument(db: StateWriter, generation: string, keptIn: KeptIn): boolean {
  const document =
    isOutdated(db, generation) &&
    db.get<{ name: string }>(SELECT_DOCUMENT, [generation, JSON.stringify(keptIn(db, generation))])
  if (document) db.run(DELETE_DOCUMENT, [generation, document.name])
  return Boolean(document)
}

function isOutdated(db: StateReader, generation: string): boolean {
  const head = db.get<{ generation: string }>(SELECT_HEAD)?.generation
  if (head === undefined || BigInt(head) - BigInt(generation) < NEWEST) return false
  const dayOf = (number: string) => db.get<{ day: string }>(SELECT_DAY, [number])?.day
  return dayOf(generation) === dayOf(String(BigInt(generation) + 1n))
}
