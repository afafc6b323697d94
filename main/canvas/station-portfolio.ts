/*
 * Packs canvases, their actor seats and what is paused into one canonical text, and reads such a
 * text back strictly. Compiling drops agents without a seat, sorts, serializes and finally decodes
 * its own result. Decoding checks the outer shape, then each canvas, then the seats and pauses
 * against these canvases. Two caches carry the cost: one keeps the text of a document by object
 * identity, the other the last portfolios by the hash of their body.
 */
import { hash } from 'node:crypto'
import { Data } from 'effect'
import { isCanonicalCanvasName } from '../../shared/canvas/canvas-name.ts'
import { serializeCanvas } from '../../shared/canvas/canonical-text.ts'
import { decodeCanvasDoc } from '../../shared/canvas/decode-canvas.ts'
import { deepFreeze } from '../../shared/canvas/deep-freeze.ts'
import { PLAYING_CANVAS } from '../../shared/canvas/factory-pause.ts'
import { byCodeUnits } from '../../shared/canvas/text-order.ts'
import type { CanvasDoc } from '../../shared/canvas/types.ts'
import type { PauseState } from '../../shared/ipc/records/factory.ts'
import { containsWorkProjection } from '../../shared/work/canvas-projection.ts'
import { decode } from '../../shared/work/strict-decoder.ts'
import {
  ActorSeatCompilationError,
  compileActorSeatRegistry,
  decodeActorSeatRegistry,
  validateActorSeatRegistry,
} from './actor-seats.ts'
import type { ProjectedActorSeatRegistry, CanvasDocuments, Topology } from './actor-seats.ts'
import { pauseOfPortfolio, pauseStatesOf, portfolioPause } from './portfolio-pause.ts'
import type { PortfolioPause } from './portfolio-pause.ts'

export const STATION_PORTFOLIO_PROTOCOL = 'orlend/station-portfolio/v2'
export const STATION_PORTFOLIO_MAX_CANVASES = 256
export const STATION_PORTFOLIO_MAX_ACTOR_SEATS = 16384
/**
 * 67108864, compared with the `length` of a string, so it counts UTF-16 code units and not bytes.
 */
export const STATION_API_MAX_PROJECTION_CHARS = 64 * 1024 * 1024

export interface StationPortfolio {
  readonly documents: CanvasDocuments
  readonly actorSeats: ProjectedActorSeatRegistry
  /**
   * Missing when everything plays.
   */
  readonly paused?: PortfolioPause
}

export class StationPortfolioError extends Data.TaggedError('StationPortfolioError')<{
  readonly operation: 'compile' | 'decode'
  readonly message: string
}> {}

function refuse(operation: StationPortfolioError['operation'], message: string): never {
  throw new StationPortfolioError({ operation, message })
}

/**
 * The text in which a Ruvoded Center hands its canvases to a Remote. An agent that cannot be seated, such as one on a
 * machine that is not enrolled any more, stays at home: a Remote would refuse all canvases for it.
 */
export function compileStationPortfolioBody(
  authored: CanvasDocuments,
  topology: Topology,
  pauseOf: (canvasName: string) => PauseState = () => PLAYING_CANVAS,
): string {
  if (authored.size > STATION_PORTFOLIO_MAX_CANVASES) {
    refuse('compile', `projection exceeds ${STATION_PORTFOLIO_MAX_CANVASES} canvases`)
  }
  for (const name of authored.keys()) {
    if (!isCanonicalCanvasName(name)) refuse('compile', `invalid projection canvas name "${name}"`)
  }
  // Must come before serializing, since it takes nodes and edges out of the documents.
  const { documents, actorSeats } = seated(authored, topology)
  const records = [...documents]
    .toSorted(([a], [b]) => byCodeUnits(a, b))
    .map(([name, doc]) => ({ name, body: canonicalTextOf(doc) }))
  if (actorSeats.length > STATION_PORTFOLIO_MAX_ACTOR_SEATS) {
    refuse('compile', `projection exceeds ${STATION_PORTFOLIO_MAX_ACTOR_SEATS} actor seats`)
  }
  // `undefined` when everything plays, and `JSON.stringify` then leaves the key out.
  const paused = pauseOfPortfolio(documents.keys(), pauseOf)
  const portfolio = { protocol: STATION_PORTFOLIO_PROTOCOL, documents: records, actorSeats, paused }
  const body = JSON.stringify(portfolio)
  if (body.length > STATION_API_MAX_PROJECTION_CHARS) {
    refuse('compile', `projection exceeds ${STATION_API_MAX_PROJECTION_CHARS} characters`)
  }
  // Whatever the decoder would refuse fails here already, with `decode` as its operation. It also
  // puts the portfolio among the known ones.
  decodeStationPortfolioBody(body)
  return body
}

/** For canvases that are frozen: most are asked for again with the next edit of another one. */
export function canonicalTextOf(doc: CanvasDoc): string {
  // Goes by the object and not by its contents: a document that is changed after the first call
  // would keep its old text.
  const text = texts.get(doc) ?? serializeCanvas(doc)
  texts.set(doc, text)
  return text
}
const texts = new WeakMap<CanvasDoc, string>()

function seated(authored: CanvasDocuments, topology: Topology): StationPortfolio {
  const documents = new Map(authored)
  // The callback is called for an agent that gets no seat. It reads from `documents` and not from
  // `authored`, so that a second removal in one canvas builds on the first. The authored map and
  // its documents stay untouched.
  const actorSeats = compileActorSeatRegistry(authored, topology, (_, { canvasName, nodeId }) => {
    const { nodes, edges, ...doc } = documents.get(canvasName)!
    documents.set(canvasName, {
      ...doc,
      nodes: nodes.filter(({ id }) => id !== nodeId),
      edges: edges.filter(({ fromNode, toNode }) => fromNode !== nodeId && toNode !== nodeId),
    })
  })
  return { documents, actorSeats }
}

/** By the hashes of their texts. It takes far longer to read large canvases than to use them. */
const known = new Map<string, StationPortfolio>()
const MOST_KNOWN = 4

/** Spares whoever has only a hash the reading of the text, if that was decoded before. */
export const knownPortfolio = (contentSha256: string): StationPortfolio | undefined =>
  known.get(contentSha256)

/** Accepts exactly what `compileStationPortfolioBody` can make. */
export function decodeStationPortfolioBody(body: unknown): StationPortfolio {
  if (typeof body !== 'string' || body.length < 1 || body.length > STATION_API_MAX_PROJECTION_CHARS) {
    refuse('decode', 'projection body length is out of bounds')
  }
  // Hashed only after the length check, so an oversized body costs no hashing.
  const contentSha256 = hash('sha256', body)
  const portfolio = known.get(contentSha256) ?? decodePortfolio(body)
  // A `Map` keeps the order of insertion, so removing and setting again moves the entry to the
  // end. The first key is then the one unused for longest, and it goes when a fifth arrives. A
  // body that is refused throws before this and is not kept.
  known.delete(contentSha256)
  known.set(contentSha256, portfolio)
  if (known.size > MOST_KNOWN) known.delete(known.keys().next().value!)
  return portfolio
}

function decodePortfolio(body: string): StationPortfolio {
  const portfolio = parse(body, 'projection body is not valid JSON')
  if (
    !hasExactly(portfolio, ['protocol', 'documents', 'actorSeats'], 'paused') ||
    portfolio['protocol'] !== STATION_PORTFOLIO_PROTOCOL ||
    !isListOfAtMost(portfolio['documents'], STATION_PORTFOLIO_MAX_CANVASES) ||
    !isListOfAtMost(portfolio['actorSeats'], STATION_PORTFOLIO_MAX_ACTOR_SEATS)
  ) {
    refuse('decode', 'projection body violates the portfolio contract')
  }

  const documents = new Map<string, CanvasDoc>()
  // Most canvases are as they were in the last one.
  const last = [...known.values()].at(-1)?.documents
  // Canonical names must rise strictly by code units: `a-b` before `a_b` passes, the same name
  // twice does not.
  let previous = ''
  for (const record of portfolio['documents']) {
    if (
      !hasExactly(record, ['name', 'body']) ||
      typeof record['name'] !== 'string' ||
      typeof record['body'] !== 'string' ||
      !isCanonicalCanvasName(record['name'])
    ) {
      refuse('decode', 'projection contains an invalid canvas record')
    }
    if (record['name'] <= previous) refuse('decode', 'projection canvas names are not strictly sorted')
    previous = record['name']
    const doc = last?.get(previous)
    // An equal text lets the document of the last portfolio be used again, which saves parsing and
    // checking. It stays the same object, so its cached text is found again too.
    const isSame = doc && canonicalTextOf(doc) === record['body']
    documents.set(previous, isSame ? doc : decodeCanonicalCanvas(previous, record['body']))
  }
  // Needs all documents, because the seats must agree with what the canvases say.
  const actorSeats = seatsOf(() =>
    validateActorSeatRegistry(documents, decodeActorSeatRegistry(portfolio['actorSeats'])),
  )
  if (portfolio['paused'] === undefined) return { documents, actorSeats }
  return { documents, actorSeats, paused: decodePause(portfolio['paused'], documents) }
}

function decodePause(value: unknown, documents: CanvasDocuments): PortfolioPause {
  const paused = decode(portfolioPause, value)
  if (!paused.ok) refuse('decode', `projection pause ${paused.message}`)
  const states = pauseStatesOf(paused.value)
  // Rebuilds the pause from the canvases that are really in the body. A name such as `unknown` is
  // never asked for and drops out, and a reversed list comes back sorted, so both differ from what
  // was received. A pause with three empty lists is refused as well, since its canonical form is
  // `undefined`.
  const canonical = pauseOfPortfolio(documents.keys(), (name) => states.get(name) ?? PLAYING_CANVAS)
  if (JSON.stringify(canonical) !== JSON.stringify(value))
    refuse('decode', 'projection pause is not canonical')
  return paused.value
}

export function decodeCanonicalCanvas(name: string, body: string): CanvasDoc {
  const canvas = `projection canvas "${name}"`
  const parsed = parse(body, `${canvas} is not valid JSON`)
  if (containsWorkProjection(parsed)) refuse('decode', `${canvas} contains runtime work projection data`)
  const decoded = decodeCanvasDoc(parsed)
  if (!decoded.ok) refuse('decode', `${canvas} violates the canvas contract`)
  const doc = deepFreeze(decoded.value)
  // Serializing again shows differences that parsing hides, such as indentation. Frozen before
  // this, because the text is remembered for the object.
  if (canonicalTextOf(doc) !== body) refuse('decode', `${canvas} is not canonical authorial content`)
  return doc
}

function seatsOf(read: () => ProjectedActorSeatRegistry): ProjectedActorSeatRegistry {
  try {
    return read()
  } catch (error) {
    // Errors of any other kind pass through unchanged instead of being reported as a bad registry.
    if (!(error instanceof ActorSeatCompilationError)) throw error
    refuse('decode', `projection actor registry is invalid: ${error.message}`)
  }
}

function parse(text: string, message: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    refuse('decode', message)
  }
}

function hasExactly(
  value: unknown,
  keys: readonly string[],
  optional?: string,
): value is Record<string, unknown> {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return false
  // The optional key is set aside before counting. With `paused` present, the three required keys
  // must still be the only others, so an additional `more` makes four and fails.
  const others = Object.keys(value).filter((key) => key !== optional)
  return others.length === keys.length && keys.every((key) => Object.hasOwn(value, key))
}

const isListOfAtMost = (value: unknown, length: number): value is readonly unknown[] =>
  Array.isArray(value) && value.length <= length
