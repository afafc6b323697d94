import { hash } from 'node:crypto'
import {
  StationPortfolioError,
  decodeStationPortfolioBody,
  selectProjectionHead,
} from '../../canvas/index.ts'
import type { ProjectionHead } from '../../canvas/index.ts'
import { FORGOTTEN_CANVASES } from '../../records/index.ts'
import { withoutTriggers } from '../../state/index.ts'
import type { StateReader, StateWriter } from '../../state/index.ts'
import type {
  ProjectionInstallDecision,
  ProjectResponse,
  StationProjectionBody,
  StationProjectionReference,
} from '../protocol/api-records.ts'
import { StationProjectionIntegrityError } from './failures.ts'

/** One state of all canvases, as it was sent or received. Its name stays for ever, since work names it. */
export interface StoredProjection extends StationProjectionBody {
  readonly receivedAt: string
}

type WithoutCanvases = Omit<StoredProjection, 'body'>

/** The projection that counts. Its canvases may be megabytes: they are read once, to see whether they are whole. */
export class ActiveProjection {
  #known: WithoutCanvases | undefined

  read(db: StateReader): WithoutCanvases | undefined {
    const head = selectProjectionHead(db)
    const isKnown =
      this.#known?.generation === head?.generation && this.#known?.contentSha256 === head?.contentSha256
    if (!isKnown) this.#known = head && withoutCanvases(selectProjection(db, head)!)
    return this.#known
  }

  write(db: StateWriter, projection: StationProjectionBody, receivedAt: string): void {
    const { generation, contentSha256, sourceCanvasGeneration, sourceIntentSha256, body, createdAt } =
      projection
    const source = [sourceCanvasGeneration, sourceIntentSha256]
    db.run(INSERT_VERSION, [generation, contentSha256, ...source, body, createdAt, receivedAt])
    db.run(MOVE_HEAD, [generation, contentSha256])
    this.#known = withoutCanvases({ ...projection, receivedAt })
  }
}

function withoutCanvases(projection: StoredProjection): WithoutCanvases {
  const { body: _, ...rest } = projection
  return rest
}

export const selectProjection = (
  db: StateReader,
  { generation, contentSha256 }: ProjectionHead,
): StoredProjection | undefined =>
  projectionFrom(db.get<ProjectionRow>(SELECT_VERSION, [generation, contentSha256]))

export const hasProjection = (db: StateReader, { generation, contentSha256 }: ProjectionHead): boolean =>
  db.get(SELECT_NAME, [generation, contentSha256]) !== undefined

/** What was sent until now counts as if it had been lost here. */
export const disownProjections = (db: StateWriter): void =>
  withoutTriggers(db, ['station_projection_version_immutable_update'], () => db.run(DISOWN))

/** As `compileStationPortfolioBody` made it, which sees to it that a Remote will take it. */
export type NewProjection = Omit<StationProjectionBody, 'generation' | 'contentSha256'>

/** On a Ruvoded Center each new state of the canvases gets the next number, which is above the one given. */
export function archiveProjection(
  db: StateWriter,
  stored: ActiveProjection,
  projection: NewProjection,
  above: string,
  now: string,
): StationProjectionBody {
  const contentSha256 = hash('sha256', projection.body)
  const active = stored.read(db)
  const isActive =
    active?.contentSha256 === contentSha256 &&
    BigInt(active.generation) > BigInt(above) &&
    active.sourceCanvasGeneration === projection.sourceCanvasGeneration &&
    active.sourceIntentSha256 === projection.sourceIntentSha256
  if (isActive) {
    const { generation, createdAt } = active
    return { ...projection, generation, contentSha256, createdAt }
  }
  const last = BigInt(active?.generation ?? 0)
  const generation = String((last > BigInt(above) ? last : BigInt(above)) + 1n)
  const archived = { ...projection, generation, contentSha256 }
  stored.write(db, archived, now)
  return archived
}

/** On a Remote. Answers which projection is active now, and how it came to that. */
export function installProjection(
  db: StateWriter,
  stored: ActiveProjection,
  projection: StationProjectionBody,
  now: string,
): Pick<ProjectResponse, 'decision' | 'active'> {
  const current = stored.read(db)
  const decision = decideProjectionInstall(current, projection)
  if (decision === 'install') stored.write(db, projection, now)
  const active = decision === 'install' ? { ...projection, receivedAt: now } : current!
  return { decision, active: referenceTo(active) }
}

export const referenceTo = ({
  generation,
  contentSha256,
  receivedAt,
}: WithoutCanvases): StationProjectionReference => ({ generation, contentSha256, receivedAt })

/** Generations only go forward, and one generation is one content. */
export function decideProjectionInstall(
  current: ProjectionHead | undefined,
  incoming: ProjectionHead,
): ProjectionInstallDecision {
  if (current === undefined) return 'install'
  const [held, offered] = [BigInt(current.generation), BigInt(incoming.generation)]
  if (offered !== held) return offered > held ? 'install' : 'stale'
  return current.contentSha256 === incoming.contentSha256 ? 'idempotent' : 'conflict'
}

/** Throws when the body is not the one that was declared. */
export function assertWhole({ generation, contentSha256, body }: DeclaredProjection): void {
  const actualContentSha256 = hash('sha256', body)
  if (actualContentSha256 === contentSha256) return
  throw new StationProjectionIntegrityError({
    generation,
    declaredContentSha256: contentSha256,
    actualContentSha256,
  })
}

type DeclaredProjection = Pick<StationProjectionBody, 'generation' | 'contentSha256' | 'body'>

/** A Remote installs only canvases that it can show. */
export function assertPortfolio(body: string): void {
  try {
    decodeStationPortfolioBody(body)
  } catch (error) {
    if (error instanceof StationPortfolioError) throw error
    const message = 'station portfolio could not be decoded'
    throw new StationPortfolioError({ operation: 'decode', message })
  }
}

type ProjectionRow = Omit<StoredProjection, 'scope'>

function projectionFrom(row: ProjectionRow | undefined): StoredProjection | undefined {
  if (row === undefined || row.body === FORGOTTEN_CANVASES) return undefined
  assertWhole(row)
  return { scope: 'full', ...row }
}

const SELECT_VERSION = `SELECT generation, source_canvas_generation AS sourceCanvasGeneration,
  source_intent_sha256 AS sourceIntentSha256, body, content_sha256 AS contentSha256,
  created_at AS createdAt, received_at AS receivedAt FROM station_projection_versions
  WHERE generation = ? AND content_sha256 = ?`
const DISOWN = `UPDATE station_projection_versions SET source_canvas_generation = '0'
  WHERE source_canvas_generation <> '0'`
/** Without those that were lost here: a Remote has named them since, or their canvases are damaged. */
const SELECT_NAME = `SELECT generation FROM station_projection_versions
  WHERE generation = ? AND content_sha256 = ? AND source_canvas_generation <> '0'`
const INSERT_VERSION = `INSERT INTO station_projection_versions (generation, content_sha256,
  source_canvas_generation, source_intent_sha256, body, created_at, received_at) VALUES (?, ?, ?, ?, ?, ?, ?)`
const MOVE_HEAD = `INSERT INTO station_projection_head (singleton, generation, content_sha256) VALUES (1, ?, ?)
  ON CONFLICT DO UPDATE SET generation = excluded.generation, content_sha256 = excluded.content_sha256`
