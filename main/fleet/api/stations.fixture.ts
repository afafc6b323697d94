/*
 * Starts stations for tests, each with the live services over a real database in its own home, and
 * carries the messages between them. A station starts alone with no role; openPair then makes one
 * the Ruvoded Center and takes the other through pairing, configuration and a first projection, in
 * that order. What joined returns moves canvases, pauses and reports between the two only when a
 * test calls it. Requests and answers pass through JSON and their decoders on the way, so the two
 * databases meet only in what a message can carry.
 */
import { copyFileSync } from 'node:fs'
import { join } from 'node:path'
import { Effect, Layer, ManagedRuntime } from 'effect'
import { onTestFinished } from 'vitest'
import { decoded } from '../../../shared/work/strict-decoder.ts'
import type { Decoder } from '../../../shared/work/strict-decoder.ts'
import { givePast } from '../../../test/harness/past.ts'
import { CanvasesLive } from '../../canvas/canvases-live.ts'
import { CanvasesService } from '../../canvas/canvases-service.ts'
import { compileStationPortfolioBody } from '../../canvas/station-portfolio.ts'
import { PausePlane, PausePlaneLive } from '../../kernel/pause-plane.ts'
import { temporaryHome } from '../../state/home.fixture.ts'
import { makeStateEngineLive, StateEngine } from '../../state/state-engine.ts'
import { writeStationConfiguration } from '../../state/station-configuration.ts'
import { factory } from '../../work/factory.fixture.ts'
import { WorkLive } from '../../work/work-live.ts'
import { WorkRepository, WorkRepositoryLive } from '../../records/work-repository.ts'
import { WorkService } from '../../work/work-service.ts'
import { ProjectionSource } from '../projection-source.ts'
import { propagate } from '../propagate.ts'
import { StationPeerRejectedError } from '../session/failures.ts'
import { StationLivePeerRegistry } from '../../station/live-peers.ts'
import type { LivePeers } from '../../station/live-peers.ts'
import {
  STATION_API_PROTOCOL,
  stationApiRequest,
  stationApiResponse,
} from '../../station/protocol/api-records.ts'
import type {
  ConfigureRequest,
  PairRequest,
  ProjectRequest,
  ReportRequest,
  StationApiRequest,
} from '../../station/protocol/api-records.ts'
import {
  StationFleetTargetRepository,
  StationFleetTargetRepositoryLive,
} from '../../station/state/fleet-targets.ts'
import { StationRepositoryLive } from '../../station/state/station-repository-live.ts'
import { StationRepository } from '../../station/state/station-repository.ts'
import { admitOwnerLocalStationHandoff, dispatchStationApiRequest } from './dispatch.ts'
import { StationApiLive } from './station-api-live.ts'
import { StationApiService } from './types.ts'

const READY = { database: true, workControl: true, simulation: true, session: true }
const protocol = STATION_API_PROTOCOL
/**
 * The same host id has to stand in the Remote's configuration, in the map of homes for a
 * projection and in the bound target, as these together tie the host to the Remote's installation.
 */
const HOST = 'studio'

/**
 * Stands in for the registry of live sessions: whichever peer is asked for counts as connected,
 * and an operation runs without a look at its witness. No test here can therefore fail for a
 * missing connection.
 */
const ALWAYS_CONNECTED: LivePeers = {
  require: (hostId, installationId) => Effect.succeed({ hostId, installationId }),
  withSession: (_witness, operation) => operation,
}

/**
 * Each provideMerge feeds the layers above it and also keeps its own services in the result, which
 * is why a test can ask for the repositories and the state engine directly. The engine comes last
 * because a layer only feeds those before it in the pipe. The peer registry goes in through plain
 * provide and so stays hidden.
 */
const services = (path: string) =>
  Layer.mergeAll(StationApiLive, WorkLive).pipe(
    Layer.provide(Layer.succeed(StationLivePeerRegistry)(ALWAYS_CONNECTED)),
    Layer.provideMerge(Layer.mergeAll(CanvasesLive, PausePlaneLive)),
    Layer.provideMerge(WorkRepositoryLive),
    Layer.provideMerge(Layer.mergeAll(StationRepositoryLive, StationFleetTargetRepositoryLive)),
    Layer.provideMerge(makeStateEngineLive(path)),
  )

/**
 * Works only inside a running test, since onTestFinished needs one to attach to. A caller that
 * wants to close the station itself, for instance to start it again on the same home, uses
 * startStation.
 */
export async function openStation(home = temporaryHome()) {
  const station = await startStation(home)
  onTestFinished(station.close)
  return station
}

/** Answers a way back to how the station is now. */
export async function backupOf({ run, state }: OpenStation) {
  // The backup is made once, and each call of the returned function copies it into a new home. The
  // same moment can thus be opened several times, and what happens in one copy does not reach the
  // next.
  const { path } = await run(state.backup())
  return () => {
    const home = temporaryHome()
    copyFileSync(path, join(home, 'orlend.db'))
    return openStation(home)
  }
}

/** One installation with all that its station API stands on, over a real database. */
export async function startStation(home: string) {
  givePast(join(home, 'orlend.db'))
  // The runtime builds its layers at the first run and keeps them until it is disposed, so the
  // services gathered below share one state engine with whatever a test runs later.
  const runtime = ManagedRuntime.make(services(join(home, 'orlend.db')))
  const run = runtime.runPromise.bind(runtime)
  const admission = admitOwnerLocalStationHandoff()
  const station = await run(StationRepository)
  return {
    run,
    close: () => runtime.dispose(),
    id: station.installationId,
    station,
    state: await run(StateEngine),
    targets: await run(StationFleetTargetRepository),
    canvases: await run(CanvasesService),
    pause: await run(PausePlane),
    repository: await run(WorkRepository),
    work: await run(WorkService),
    api: await run(StationApiService),
    /** What its control server answers to its Ruvoded Center. */
    answer: async (request: StationApiRequest) => {
      // A refusal comes back as a plain error value and does not reject, so a caller has to look
      // at the answer to notice it. Only a success has an "op".
      const envelope = await dispatchStationApiRequest(
        admission,
        overTheWire(stationApiRequest, request),
        READY,
        run,
      )
      return envelope.ok ? overTheWire(stationApiResponse, envelope.response) : envelope.error
    },
  }
}

export type OpenStation = Awaited<ReturnType<typeof openStation>>

/**
 * The round trip leaves out properties that are undefined and makes new objects, so neither
 * station can change what the other holds. A message that its decoder does not accept throws here.
 */
const overTheWire = <T>(decoder: Decoder<T>, message: T): T =>
  decoded(decoder, JSON.parse(JSON.stringify(message)))

export const statusRequest = { protocol, op: 'status' } as const

/**
 * Only the id is needed, so a test can also name a third installation, or the same one on both
 * sides.
 */
type Named = Pick<OpenStation, 'id'>

export const pairing = (center: Named, remote: Named): PairRequest => ({
  protocol,
  op: 'pair',
  commandCenterInstallationId: center.id,
  stationInstallationId: remote.id,
  stationLabel: 'Studio',
  appVersion: '1.0.0',
})

/**
 * The host id goes into the configuration twice and into the host once. They have to agree: a host
 * "box" beside a configuration for "studio" is refused as host-registration-mismatch.
 */
export const configuring = (center: Named, remote: Named, hostId = HOST): ConfigureRequest => ({
  protocol,
  op: 'configure',
  installationId: remote.id,
  configuration: {
    role: 'remote',
    hostId,
    agentHostId: hostId,
    commandCenterInstallationId: center.id,
    supervisedPreferred: false,
  },
  host: { id: hostId, label: 'Studio', kind: 'remote', capabilities: ['terminal'] },
})

/** The canvases of the Ruvoded Center as they are now. */
export async function projecting(center: OpenStation, remote: OpenStation): Promise<ProjectRequest> {
  const { documents, generation, intentSha256 } = await center.run(center.canvases.authoritySnapshot)
  // Tells the compile step which installation stands behind each host id on the canvases.
  const homes = new Map([
    ['local', center.id],
    [HOST, remote.id],
  ])
  // The body carries the pauses as well as the documents, which is how a pause at the Ruvoded
  // Center reaches the Remote. Generation and hash come from the same snapshot as the documents,
  // so they describe exactly this body.
  const projection = await center.run(
    center.station.archiveProjection({
      scope: 'full',
      sourceCanvasGeneration: generation,
      sourceIntentSha256: intentSha256,
      body: compileStationPortfolioBody(documents, homes, center.pause.stateFor),
      createdAt: new Date().toISOString(),
    }),
  )
  return { protocol, op: 'project', stationInstallationId: remote.id, projection }
}

/** A Ruvoded Center with a canvas "factory", and a Remote under the host "studio" that shows it. */
export async function openPair() {
  const [center, remote] = [await openStation(), await openStation()]
  await becomeCenter(center)
  await center.run(center.canvases.write('factory', factory))
  // Pairing comes first, as an unpaired installation refuses to be configured. Both answers go
  // unread here, so a refusal would show only in a later step.
  await remote.answer(pairing(center, remote))
  await remote.answer(configuring(center, remote))
  await center.run(center.targets.bind({ hostId: HOST, stationInstallationId: remote.id }))
  const pair = joined(center, remote)
  await pair.project()
  return pair
}

/** A Ruvoded Center and its Remote, and what passes between them. */
export function joined(center: OpenStation, remote: OpenStation) {
  const project = async () => remote.answer(await projecting(center, remote))

  // Reads from the Remote's own database what it shows at present. It needs a projection to have
  // arrived, which holds after openPair; before that there is no head to follow.
  const canvasesOf = async () => {
    const reference = await remote.run(remote.station.projectionHead)
    return (await remote.run(remote.station.projectionByReference(reference!)))!.body
  }
  // Being woken does nothing, so a change at the Ruvoded Center stays there until a test sends it.
  const source = new ProjectionSource(center.run, { canvasesOf, wake: () => {} })
  // Turns the error value of answer back into a thrown rejection, the form in which propagate
  // learns of a refusal.
  const request = async (asked: StationApiRequest) => {
    const answer = await remote.answer(asked)
    if ('op' in answer) return answer as never
    throw new StationPeerRejectedError({ peerInstallationId: remote.id, operation: asked.op, ...answer })
  }
  /** As a new session begins. */
  const connect = async (goOnSoon = () => {}) => {
    // The status goes first, so that the Ruvoded Center knows how far the Remote has what it sent
    // before propagate exchanges anything.
    await center.run(center.api.meet(await request(statusRequest)))
    const target = { hostId: HOST, stationInstallationId: remote.id }
    return propagate(target, { request }, { run: center.run, source, goOnSoon })
  }

  /** The answer may get lost. */
  const centerReports = async (isAnswerLost = false) => {
    const request = await center.run(center.api.prepareReport(remote.id))
    const response = (await remote.answer(request)) as ReportRequest
    if (!('batch' in response)) throw new Error(JSON.stringify(response))
    // By now the peer has taken in the request, but the sender does not learn of it and has to
    // tell the same again next time.
    if (isAnswerLost) return undefined
    return center.run(center.api.acceptReportResponse(remote.id, request, response))
  }
  const remoteReports = async (isAnswerLost = false) => {
    const request = await remote.run(remote.api.prepareReport(center.id))
    const session = { kind: 'enrolled-remote', installationId: remote.id } as const
    // Calls handle directly, because the Ruvoded Center has to see the Remote's enrolled session
    // as the peer. A refusal therefore rejects here and is not returned as a value.
    const answer = center.api.handle(overTheWire(stationApiRequest, request), READY, session)
    const response = overTheWire(stationApiResponse, await center.run(answer)) as ReportRequest
    if (isAnswerLost) return undefined
    return remote.run(remote.api.acceptReportResponse(center.id, request, response))
  }
  return { center, remote, connect, source, project, centerReports, remoteReports }
}

/**
 * Writes the role straight into the state, without any request. From then on this station refuses
 * to be paired or to be configured as a Remote.
 */
export const becomeCenter = ({ run, state }: OpenStation) =>
  run(
    state.transaction('configure', (db) =>
      writeStationConfiguration(
        db,
        { role: 'command-center', hostId: 'local', supervisedPreferred: false },
        'now',
      ),
    ),
  )
