/*
 * Runs one exchange with a Remote over an open session. It checks the Remote's status, sends the
 * projection if the Remote shows something else, and then trades reports until both sides are
 * done. The projection goes first because records may concern nodes that the Remote learns of only
 * through it, and it is looked at again before each report that carries records. Failures leave as
 * named invariants, so that the caller can tell a restored Remote from an outdated one.
 */
import { isDeepStrictEqual } from 'node:util'
import type { Run } from '../base/subsystem.ts'
import { StationApiService } from './api/types.ts'
import { MOST_LOST } from '../records/index.ts'
import type { RouteCursor } from '../records/index.ts'
import type { StationPeerSession } from './peer/peer-session.ts'
import { STATION_API_PROTOCOL, StationRepository } from '../station/index.ts'
import type { ReportRequest, StationFleetTargetIdentity, StatusResponse } from '../station/index.ts'
import { invariant } from './failures.ts'
import type { ProjectionSource } from './projection-source.ts'
import type { Shown } from './undecided-machines.ts'

/**
 * When the rounds are used up, the backlog goes on later if anything was accepted, and otherwise
 * the exchange fails.
 */
export const STATION_PROPAGATION_MAX_REPORT_ROUNDS = 32

interface Options {
  readonly run: Run<StationApiService | StationRepository>
  readonly source: ProjectionSource
  /** Called when a long backlog has to go on later: there may be something else to do first. */
  readonly goOnSoon: () => void
}

const statusRequest = { protocol: STATION_API_PROTOCOL, op: 'status' } as const

/** Brings a Remote up to date: it shows the canvases as they are, and both know of each other's work. */
export async function propagate(
  target: StationFleetTargetIdentity,
  session: Pick<StationPeerSession, 'request'>,
  options: Options,
): Promise<StatusResponse> {
  const { run, source } = options
  const { installationId } = await run(StationRepository)
  const status = await session.request(statusRequest)
  mustBeReady(status, target, installationId)
  const shown = await project(target, session, status.projection, source)
  await synchronizeReport(target, session, shown, options, status.peerAcknowledgedThrough)
  // Asked anew because the first status is from before the projection and the reports; its
  // generation is what counts as caught up.
  const last = await session.request(statusRequest)
  if (last.installationId !== target.stationInstallationId) throw invariant('station-identity-mismatch')
  // Not awaited: if old projections cannot be cleared away, the exchange has still succeeded.
  source
    .caughtUp(target.stationInstallationId, last.projection?.generation ?? shown.generation)
    .catch((error: unknown) => console.warn('[station-fleet] old projections stay for now:', error))
  return last
}

function mustBeReady(
  { installationId, configuration, readiness }: StatusResponse,
  { stationInstallationId, hostId }: StationFleetTargetIdentity,
  own: string,
): void {
  // Identity comes before everything else, since the rest of the status means nothing if another
  // station answered.
  if (installationId !== stationInstallationId) throw invariant('station-identity-mismatch')
  if (configuration?.role !== 'remote') throw invariant('remote-configuration-required')
  if (configuration.hostId !== hostId) throw invariant('station-host-mismatch')
  if (configuration.commandCenterInstallationId !== own) throw invariant('command-center-mismatch')
  if (!readiness.database) throw invariant('database-unavailable')
  if (!readiness.workControl) throw invariant('work-control-unavailable')
  if (!readiness.simulation) throw invariant('simulation-unavailable')
  if (!readiness.session) throw invariant('session-unavailable')
}

async function project(
  target: StationFleetTargetIdentity,
  session: Pick<StationPeerSession, 'request'>,
  shown: Shown | undefined,
  source: ProjectionSource,
): Promise<Shown> {
  const { stationInstallationId } = target
  let desired = await source.currentFor(stationInstallationId)
  if (shown?.generation === desired.generation) {
    if (shown.contentSha256 === desired.contentSha256) return shown
    if ((await source.insteadFor(target, shown, desired)) === 'as they are') return shown
  }
  if (shown && BigInt(shown.generation) >= BigInt(desired.generation)) {
    // The Remote has it from before a backup was restored here.
    if (BigInt(shown.generation) - BigInt(desired.generation) > MOST_LOST) throw invariant('projection-stale')
    // With 12 shown and 9 here, the new projection has to be numbered above 12, or the Remote
    // would take it for stale. Equal numbers with different contents end up here too.
    desired = await source.currentFor(stationInstallationId, shown.generation)
  }
  const instead = shown && (await source.insteadFor(target, shown, desired))
  if (shown && instead) {
    if (instead === 'as they are' || instead.contentSha256 === shown.contentSha256) return shown
    // Only the body and its hash are replaced; the generation stays that of the real projection.
    desired = { ...desired, ...instead }
  }
  const { generation, contentSha256 } = desired
  // Noted before the request goes out, so the generation is on record even if the answer is lost.
  source.sent(stationInstallationId, generation)
  const { decision, active } = await session.request({
    protocol: STATION_API_PROTOCOL,
    op: 'project',
    stationInstallationId,
    projection: desired,
  })
  if (decision === 'stale') throw invariant('projection-stale')
  if (decision === 'conflict') throw invariant('projection-conflict')
  if (active.generation !== generation || active.contentSha256 !== contentSha256) {
    throw invariant('projection-result-mismatch')
  }
  return active
}

/** Round after round, until neither has more to say. */
export async function synchronizeReport(
  target: StationFleetTargetIdentity,
  session: Pick<StationPeerSession, 'request'>,
  projected: Shown | undefined,
  { run, source, goOnSoon }: Options,
  /** What the Remote knows to have arrived, where that has to be seen again. */
  acknowledged?: readonly RouteCursor[],
): Promise<void> {
  const { stationInstallationId } = target
  const api = await run(StationApiService)
  let shown = projected
  let heldBack = acknowledged
  let news = 0
  for (let round = 0; round < STATION_PROPAGATION_MAX_REPORT_ROUNDS; round++) {
    const prepared = await run(api.prepareReport(stationInstallationId, heldBack))
    // Work for a node that the Remote does not know yet would be refused for good.
    if (prepared.batch.records.length > 0) shown = await project(target, session, shown, source)
    // While it is unread what the machine shows, it gets no records, but its own are still taken
    // in.
    const request = source.undecided.isUnread(stationInstallationId) ? withoutRecords(prepared) : prepared
    const response = await session.request(request).catch(explain)
    const { accepted, peerHasMore, receivedThrough } = await run(
      api.acceptReportResponse(stationInstallationId, request, response),
    ).catch(explain)
    // Can be true only in the first round, and only if the Remote's acknowledgements were passed
    // in. When the cursors then differ from those in the request, another round follows although
    // neither side says it has more.
    const mayHoldBack =
      heldBack !== undefined && !isDeepStrictEqual(receivedThrough, request.batch.acknowledge)
    heldBack = undefined
    news += accepted
    if (!request.batch.hasMore && !peerHasMore && !mayHoldBack) return
  }
  // 32 rounds without one accepted record mean no progress; a single accepted record is enough to
  // go on later.
  if (news === 0) throw invariant('report-round-limit')
  goOnSoon()
}

const withoutRecords = (report: ReportRequest): ReportRequest => ({
  ...report,
  batch: { ...report.batch, records: [], hasMore: false },
})

/** A Remote whose log does not go on where it was will never be understood again. */
function explain(error: unknown): never {
  // The fallback to an empty object lets a thrown null or undefined pass through to the last line,
  // which throws it on unchanged.
  const { _tag, code, reason, sequence } = (error ?? {}) as Readonly<Record<string, unknown>>
  if (_tag === 'WorkReplicationError' && reason === 'sequence-gap') throw invariant('remote-outdated')
  const isOtherLog =
    (_tag === 'StationPeerRejectedError' && code === 'state_conflict') ||
    (_tag === 'WorkReplicationError' && reason === 'identity-conflict' && sequence !== undefined)
  throw isOtherLog ? invariant('remote-restored') : error
}
