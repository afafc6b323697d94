import { createHash } from 'node:crypto'
import { CanvasError, isCanonicalCanvasName } from '../../shared/canvas/canvas-name.ts'
import { serializeCanvas } from '../../shared/canvas/canonical-text.ts'
import { decodeCanvasDoc } from '../../shared/canvas/decode-canvas.ts'
import { deepFreeze } from '../../shared/canvas/deep-freeze.ts'
import { applyMirrorLaw } from '../../shared/canvas/mirror-law.ts'
import { byCodeUnits } from '../../shared/canvas/text-order.ts'
import type { CanvasDoc } from '../../shared/canvas/types.ts'
import { containsWorkProjection, stripRuntimeWorkProjection } from '../../shared/work/canvas-projection.ts'
import type { StateReader, StateWriter } from '../state/index.ts'

export interface StoredCanvas {
  /** All readers get this very object, so it is frozen. */
  readonly doc: CanvasDoc
  /** The canonical text of the document. */
  readonly body: string
  /** The SHA-256 of the body. */
  readonly revision: string
  readonly modifiedAt: string
  /** Set when the canvas cannot be read: the other fields then show its newest readable state. */
  readonly damaged?: DamagedCanvas
}

/** What the database holds in its place. It is passed on as it is, until the operator restores or deletes the canvas. */
export interface DamagedCanvas {
  readonly body: string
  readonly revision: string
  readonly modifiedAt: string
  readonly reason: string
  /** The generation that still has the canvas whole. Without one the operator sees what can be made out. */
  readonly wholeIn?: string
}

export type StoredCanvases = ReadonlyMap<string, StoredCanvas>

/** All canvases of one generation. Without a head there is no generation yet, and its number is "0". */
export interface CanvasAuthority {
  readonly hasHead: boolean
  readonly generation: string
  readonly createdAt?: string
  readonly intentSha256?: string
  readonly documents: StoredCanvases
  /** The database holds less than this: what is missing there came from the generation before, or from memory. */
  readonly isCompleted?: boolean
}

export type CommitCause = 'seed' | 'create' | 'write' | 'mutate' | 'remove'

export interface GenerationCommit {
  readonly generation: string
  readonly changed: boolean
  /** The head as it stands after the commit. */
  readonly authority: CanvasAuthority
}

export const canvasLabel = (name: string): string => `canvas "${name}"`

export const revisionOf = (body: string): string => createHash('sha256').update(body).digest('hex')

/** "_" before "-" before digits before letters, wherever canvas names are listed. */
export const byCanvasName = (a: string, b: string): number =>
  byCodeUnits(a.replaceAll('_', ','), b.replaceAll('_', ','))

export function intentSha256Of(
  documents: ReadonlyMap<string, Pick<StoredCanvas, 'revision' | 'damaged'>>,
): string {
  const hash = createHash('sha256')
  for (const [name, { revision, damaged }] of inNameOrder(documents)) {
    hash.update(`${Buffer.byteLength(name)}\0${name}\0${damaged?.revision ?? revision}\0`)
  }
  return hash.digest('hex')
}

const inNameOrder = <Entry>(documents: ReadonlyMap<string, Entry>): [string, Entry][] =>
  [...documents].toSorted(([a], [b]) => byCanvasName(a, b))

/** The document as it will be stored: without work lists, checked, coloured and in canonical text. */
export function normalizeCanvas(
  name: string,
  proposed: CanvasDoc,
  modifiedAt: string,
  operation: Exclude<CommitCause, 'remove'>,
): StoredCanvas {
  const decoded = decodeCanvasDoc(stripRuntimeWorkProjection(proposed))
  if (!decoded.ok) throw new CanvasError(`cannot ${operation} ${canvasLabel(name)}: ${decoded.message}`)
  const doc = deepFreeze(applyMirrorLaw(decoded.value))
  const body = serializeCanvas(doc)
  return { doc, body, revision: revisionOf(body), modifiedAt }
}

const SELECT_HEAD = `SELECT generation, created_at AS createdAt, intent_sha256 AS intentSha256, document_count AS documentCount
  FROM canvas_head JOIN canvas_generations USING (generation) WHERE singleton = 1`
const SELECT_DOCUMENTS = `SELECT name, body, sha256, modified_at AS modifiedAt
  FROM canvas_generation_documents WHERE generation = ? ORDER BY name`
const SELECT_DOCUMENTS_BEFORE = `SELECT name, body, sha256, modified_at AS modifiedAt
  FROM canvas_generation_documents WHERE generation = (
    SELECT generation FROM canvas_generation_documents WHERE (length(generation), generation) < (length(?), ?)
    ORDER BY length(generation) DESC, generation DESC LIMIT 1
  )`
const INSERT_GENERATION = `INSERT INTO canvas_generations (generation, created_at, cause, intent_sha256, document_count)
  VALUES (?, ?, ?, ?, ?)`
const INSERT_DOCUMENT = `INSERT INTO canvas_generation_documents (generation, name, body, sha256, modified_at)
  VALUES (?, ?, ?, ?, ?)`
const MOVE_HEAD = `INSERT INTO canvas_head (singleton, generation) VALUES (1, ?)
  ON CONFLICT (singleton) DO UPDATE SET generation = excluded.generation`

export interface HeadRow {
  readonly generation: string
  readonly createdAt: string
  readonly intentSha256: string
  readonly documentCount: number
}

export const selectHead = (db: StateReader): HeadRow | undefined => db.get<HeadRow>(SELECT_HEAD)

interface DocumentRow {
  readonly name: string
  readonly body: string
  readonly sha256: string
  readonly modifiedAt: string
}

/** Reads and verifies every canvas of the head. One that is damaged keeps nobody from the others. */
export function readStoredAuthority(db: StateReader): CanvasAuthority {
  const head = selectHead(db)
  if (!head) return { hasHead: false, generation: '0', documents: new Map() }
  const { generation, createdAt, intentSha256, documentCount } = head

  const documents = new Map<string, StoredCanvas>()
  const add = (rows: readonly DocumentRow[]) => {
    for (const row of rows) {
      if (!isCanonicalCanvasName(row.name) || documents.has(row.name)) continue
      documents.set(row.name, wholeOrNewestWhole(db, row))
    }
  }
  add(db.all(SELECT_DOCUMENTS, [generation]))
  const authority = { hasHead: true, generation, createdAt, intentSha256, documents }
  // A damaged canvas may be why the digest is another one, and is known already.
  const isKnownDamage = damagedIn(documents).length > 0 && documents.size === documentCount
  if (isKnownDamage || intentSha256Of(documents) === intentSha256) return authority

  // Some have lost their rows or names. A commit changes one canvas, so the others are in the generation before as well.
  add(db.all(SELECT_DOCUMENTS_BEFORE, [generation, generation]))
  if (documents.size >= documentCount) return { ...authority, isCompleted: true }
  throw new CanvasError(
    `canvas generation ${generation} expected ${documentCount} documents but loaded ${documents.size}`,
  )
}

/** Every letter is there, and this version does not understand them all. */
export const isOfNewerVersion = ({ body, revision }: DamagedCanvas): boolean => revisionOf(body) === revision

export const damagedIn = (documents: StoredCanvases): [string, DamagedCanvas][] =>
  [...documents].flatMap(([name, { damaged }]) => (damaged ? [[name, damaged]] : []))

const SELECT_OTHER_STATES = `SELECT generation FROM canvas_generation_documents
  WHERE name = ? AND (body, sha256) <> (?, ?) ORDER BY length(generation) DESC, generation DESC`
const SELECT_STATE = `SELECT name, body, sha256, modified_at AS modifiedAt
  FROM canvas_generation_documents WHERE generation = ? AND name = ?`

export interface WholeState {
  readonly generation: string
  readonly canvas: StoredCanvas
}

/** The newest state of the canvas that passes every check, and is not this one. */
export function newestWholeState(
  db: StateReader,
  name: string,
  body = '',
  sha256 = '',
): WholeState | undefined {
  for (const { generation } of db.all<{ generation: string }>(SELECT_OTHER_STATES, [name, body, sha256])) {
    try {
      return {
        generation,
        canvas: decodeStoredCanvas(db.get<DocumentRow>(SELECT_STATE, [generation, name])!),
      }
    } catch {
      // This older state is damaged as well.
    }
  }
  return undefined
}

function wholeOrNewestWhole(db: StateReader, row: DocumentRow): StoredCanvas {
  try {
    return decodeStoredCanvas(row)
  } catch (error) {
    const { name, body, sha256, modifiedAt } = row
    const damaged = { body, revision: sha256, modifiedAt, reason: (error as Error).message }
    const whole = newestWholeState(db, name, body, sha256)
    const rest = legibleRest(row)
    // Every canvas was whole when it was new and empty, which helps nobody.
    const isOfUse = whole && (whole.canvas.doc.nodes.length > 0 || rest.doc.nodes.length === 0)
    if (isOfUse) return { ...whole.canvas, damaged: { ...damaged, wholeIn: whole.generation } }
    return { ...rest, damaged }
  }
}

/** A changed word makes a text another one, and leaves most of it. */
function legibleRest({ name, body, modifiedAt }: DocumentRow): StoredCanvas {
  try {
    return normalizeCanvas(name, JSON.parse(body), modifiedAt, 'write')
  } catch {
    return normalizeCanvas(name, { nodes: [], edges: [] }, modifiedAt, 'write')
  }
}

function decodeStoredCanvas({ name, body, sha256, modifiedAt }: DocumentRow): StoredCanvas {
  const label = canvasLabel(name)
  const revision = revisionOf(body)
  if (revision !== sha256) throw new CanvasError(`canvas database body hash mismatch: ${label}`)
  let parsed: unknown
  try {
    parsed = JSON.parse(body)
  } catch (error) {
    throw new CanvasError(`${label} in the database is not valid JSON: ${(error as Error).message}`)
  }
  if (containsWorkProjection(parsed)) {
    throw new CanvasError(
      `${label} in the database contains runtime work projection data; authorial canvas rows must contain structure and intent only`,
    )
  }
  const decoded = decodeCanvasDoc(parsed)
  if (!decoded.ok) throw new CanvasError(`${label} in the database failed validation: ${decoded.message}`)
  return { doc: deepFreeze(decoded.value), body, revision, modifiedAt }
}

/** Numbers outgrow what an integer column holds, so they are counted as text. */
export const nextGenerationAfter = ({ hasHead, generation }: CanvasAuthority): string =>
  hasHead ? String(BigInt(generation) + 1n) : '1'

/** Stores all canvases anew under the next number, unless none of them changed. */
export function commitFullGeneration(
  db: StateWriter,
  previous: CanvasAuthority,
  documents: StoredCanvases,
  cause: CommitCause,
): GenerationCommit {
  const intentSha256 = intentSha256Of(documents)
  const unchanged =
    previous.hasHead &&
    !previous.isCompleted &&
    previous.intentSha256 === intentSha256 &&
    previous.documents.size === documents.size &&
    damagedIn(previous.documents).length === damagedIn(documents).length
  if (unchanged) return { generation: previous.generation, changed: false, authority: previous }

  const generation = nextGenerationAfter(previous)
  const createdAt = new Date().toISOString()
  insertFullGeneration(db, generation, createdAt, cause, documents)
  return {
    generation,
    changed: true,
    authority: { hasHead: true, generation, createdAt, intentSha256, documents },
  }
}

function insertFullGeneration(
  db: StateWriter,
  generation: string,
  createdAt: string,
  cause: CommitCause,
  documents: StoredCanvases,
): void {
  db.run(INSERT_GENERATION, [generation, createdAt, cause, intentSha256Of(documents), documents.size])
  for (const [name, canvas] of inNameOrder(documents)) {
    const { body, revision, modifiedAt } = canvas.damaged ?? canvas
    db.run(INSERT_DOCUMENT, [generation, name, body, revision, modifiedAt])
  }
  db.run(MOVE_HEAD, [generation])
}
