/*
 * Reads from the state database what this installation is and which canvases it has been given.
 * The configured role decides much of it: a command center binds its own host in the topology, and
 * a Remote reads pauses from its projection and may not author canvases. A projection is found
 * through its head, a generation with a content hash, and its stored body is decoded only if the
 * portfolio is not already known by that hash. Invalid stored data surfaces as `CanvasError`.
 */
import { CanvasError } from '../../shared/canvas/canvas-name.ts'
import { deepFreeze } from '../../shared/canvas/deep-freeze.ts'
import { STATION_HOST_ID_PATTERN } from '../../shared/canvas/station-hosts.ts'
import type { ActorRef, StationRole } from '../../shared/canvas/types.ts'
import type { PauseState } from '../../shared/ipc/records/factory.ts'
import { installationId } from '../../shared/work/decoders.ts'
import { decode, matching } from '../../shared/work/strict-decoder.ts'
import type { Decoder } from '../../shared/work/strict-decoder.ts'
import type { InstallationId } from '../../shared/work/types.ts'
import { selectInstallationId, selectStationConfiguration } from '../state/index.ts'
import type { StateReader } from '../state/index.ts'
import { actorRefsFromSeats } from './actor-seats.ts'
import type { Topology } from './actor-seats.ts'
import type { IntentWitness } from './canvases-service.ts'
import { revisionOf } from './generations.ts'
import type { CanvasAuthority } from './generations.ts'
import { pauseStatesOf } from './portfolio-pause.ts'
import type { PortfolioPause } from './portfolio-pause.ts'
import { canonicalTextOf, decodeStationPortfolioBody, knownPortfolio } from './station-portfolio.ts'
import type { StationPortfolio } from './station-portfolio.ts'

/** The canvases that this installation works on, with every place where an agent seat is shown. */
export interface ActivePortfolio extends CanvasAuthority {
  /**
   * One entry for each pair of seat and place, so a seat shown on two canvases appears twice.
   */
  readonly actorRefs: readonly ActorRef[]
}

/** Empty until the operator has picked a role. */
export function readLocalStationRole(db: StateReader): StationRole | '' {
  return stationConfiguration(db)?.role ?? ''
}

function stationConfiguration(db: StateReader) {
  try {
    // The role readers and the topology all come through here, so a broken configuration fails
    // them with the same error instead of passing for a missing one.
    return selectStationConfiguration(db)?.configuration
  } catch (error) {
    throw new CanvasError(`canonical station configuration is invalid: ${(error as Error).message}`)
  }
}

export function assertAuthorialInstallation(db: StateReader, operation: string): void {
  // Only `remote` is refused; an installation without a role yet may author.
  if (readLocalStationRole(db) !== 'remote') return
  throw new CanvasError(
    `cannot ${operation}: Remote installations consume Ruvoded Center projection and never author canvases`,
  )
}

export function intentWitnessFromSnapshot({
  hasHead,
  generation,
  intentSha256,
}: CanvasAuthority): IntentWitness {
  // Both are checked because the hash is optional in the type even where a head exists.
  if (!hasHead || intentSha256 === undefined) throw new CanvasError('installation has no active intent')
  return { generation, contentSha256: intentSha256 }
}

/**
 * Retired targets are left out, so their hosts no longer resolve to an installation.
 */
const SELECT_TARGETS = `SELECT host_id AS hostId, station_installation_id AS id
  FROM station_fleet_targets WHERE retired_at IS NULL ORDER BY host_id`
const SELECT_PROJECTION_HEAD = `SELECT generation, content_sha256 AS contentSha256
  FROM station_projection_head WHERE singleton = 1`
/**
 * A version is named by generation and hash together; the head supplies both.
 */
const SELECT_TIMES = `SELECT created_at AS createdAt, received_at AS receivedAt
  FROM station_projection_versions WHERE generation = ? AND content_sha256 = ?`
const SELECT_BODY = 'SELECT body FROM station_projection_versions WHERE generation = ? AND content_sha256 = ?'
/**
 * Takes the pause out of the stored JSON, which spares decoding the whole body. `->` yields JSON
 * text, or SQL NULL when the member is absent.
 */
const SELECT_PROJECTED_PAUSE = `SELECT body -> '$.paused' AS paused
  FROM station_projection_versions JOIN station_projection_head USING (generation, content_sha256)`

const hostId = matching(STATION_HOST_ID_PATTERN, 'a host id')

/** Which installation stands behind each host: this one and every Remote that is enrolled. */
export function readCommandCenterTopology(db: StateReader): Topology {
  const topology = new Map<string, InstallationId>()
  const bind = (host: string, installation: InstallationId) => {
    // Binding a host again to the same installation is harmless. If `a` already leads to
    // installation 1, binding it to 2 throws, whether the first binding came from the
    // configuration or from a target.
    if ((topology.get(host) ?? installation) !== installation) {
      throw new CanvasError(
        `active Station topology maps host ${JSON.stringify(host)} to more than one installation`,
      )
    }
    topology.set(host, installation)
  }

  const configuration = stationConfiguration(db)
  if (configuration?.role === 'command-center') {
    const installation = selectInstallationId(db)
    // Without an identity the own host would silently be missing from the topology, and agents
    // placed on it could not be seated.
    if (!installation) {
      throw new CanvasError('Ruvoded Center configuration exists without a local installation identity')
    }
    bind(configuration.hostId, decoded(installationId, installation))
  }
  for (const target of db.all<{ hostId: string; id: string }>(SELECT_TARGETS)) {
    bind(decoded(hostId, target.hostId), decoded(installationId, target.id))
  }
  return topology
}

/**
 * Turns a failed decoding into a `CanvasError`, so callers need not look at results.
 */
function decoded<T>(decoder: Decoder<T>, value: unknown): T {
  const result = decode(decoder, value)
  if (!result.ok) throw new CanvasError(result.message)
  return result.value
}

export interface ProjectionHead {
  readonly generation: string
  readonly contentSha256: string
}

export const selectProjectionHead = (db: StateReader): ProjectionHead | undefined =>
  db.get<ProjectionHead>(SELECT_PROJECTION_HEAD)

/** What the Ruvoded Center of this Remote says of its own play; nothing on any other installation. */
export function readProjectedPause(db: StateReader): ReadonlyMap<string, PauseState> | undefined {
  // Undefined means that no projection applies here: another role, or a Remote without a head. An
  // empty map means that there is a projection and it pauses nothing.
  const head = readLocalStationRole(db) === 'remote' ? selectProjectionHead(db) : undefined
  if (head === undefined) return undefined
  const { paused } = knownPortfolio(head.contentSha256) ?? { paused: storedPause(db) }
  return paused ? pauseStatesOf(paused) : new Map()
}

function storedPause(db: StateReader): PortfolioPause | undefined {
  // Called only once a head has been read; the assertion relies on that head having its version
  // row.
  const { paused } = db.get<{ readonly paused: string | null }>(SELECT_PROJECTED_PAUSE)!
  return paused === null ? undefined : JSON.parse(paused)
}

/** What the Ruvoded Center has installed on this Remote. */
export function readStationProjection(db: StateReader): ActivePortfolio {
  const head = selectProjectionHead(db)
  const times =
    head &&
    db.get<{ createdAt: string; receivedAt: string }>(SELECT_TIMES, [head.generation, head.contentSha256])
  // A missing head and a head without its version row both give this empty portfolio at generation
  // `0`.
  if (!times) return { hasHead: false, generation: '0', documents: new Map(), actorRefs: [] }

  const { generation, contentSha256 } = head
  const portfolio = knownPortfolio(contentSha256) ?? decodeStored(db, head)
  const documents = new Map(
    [...portfolio.documents].map(([name, doc]) => {
      // Revisions are hashed from the canonical text of each single document, so one changes only
      // with its own content. The time is when the projection was received here, hence the same
      // for all documents.
      const body = canonicalTextOf(doc)
      return [name, { doc, body, revision: revisionOf(body), modifiedAt: times.receivedAt }]
    }),
  )
  return {
    hasHead: true,
    generation,
    createdAt: times.createdAt,
    intentSha256: contentSha256,
    documents,
    actorRefs: deepFreeze(actorRefsFromSeats(portfolio.actorSeats)),
  }
}

function decodeStored(db: StateReader, { generation, contentSha256 }: ProjectionHead): StationPortfolio {
  // The caller has just found the times under the same two keys, so the row exists.
  const { body } = db.get<{ body: string }>(SELECT_BODY, [generation, contentSha256])!
  // Hashed before decoding: a body that no longer matches its head is refused, even if it would
  // still parse.
  if (revisionOf(body) !== contentSha256) {
    throw new CanvasError(`station projection generation ${generation} failed its content hash`)
  }
  return decodeStationPortfolioBody(body)
}
