/*
 * Defines the records of the station API twice over: as types, and as strict decoders that check a
 * received value against them. The decoders are built from the bottom up, from ids, generations
 * and digests through configurations, projections and batches to the two unions at the end, which
 * pick the record by its op. Rules that concern several members together run in the callback of a
 * record. Limits on length and count sit in the same decoders, since the types cannot express
 * them.
 */
import { STATION_HOST_ID_PATTERN } from '../../../shared/canvas/station-hosts.ts'
import type { HostCapability } from '../../../shared/ipc/records/hosts.ts'
import { displayTimestamp, installationId } from '../../../shared/work/decoders.ts'
import {
  boundedText,
  choice,
  Fault,
  flag,
  list,
  matching,
  oneOf,
  optional,
  record,
  rule,
  sha256,
} from '../../../shared/work/strict-decoder.ts'
import type { Decoder } from '../../../shared/work/strict-decoder.ts'
import type { InstallationId } from '../../../shared/work/types.ts'
import type { SeatNow } from '../../../shared/ipc/records/terminal.ts'
import { STATION_API_MAX_PROJECTION_CHARS, STATION_PORTFOLIO_MAX_ACTOR_SEATS } from '../../canvas/index.ts'
import type { RemoteConfiguration, StationConfiguration } from '../../state/index.ts'
import {
  STATION_API_MAX_ACKS_PER_REPORT,
  STATION_API_MAX_RECORDS_PER_REPORT,
  decideReportBatchAdmission,
  decideReportDirection,
  reportBatchAdmissionMessage,
  reportDirectionMessage,
  routeCursor,
  workRecord,
} from '../../records/index.ts'
import type { ReportBatch, RouteCursor } from '../../records/index.ts'

/** What a Ruvoded Center and a Remote say to each other: five operations, each a request and its response. */
export const STATION_API_PROTOCOL = 'orlend/station-api/v2'
/**
 * Holds for each of the two cursor lists of a status separately, not for their sum.
 */
export const STATION_API_MAX_STATUS_CURSORS = 256

/** How the Ruvoded Center has registered the Remote. */
export interface RemoteHostRegistration {
  readonly id: string
  readonly label: string
  readonly kind: 'remote'
  /**
   * At least one, and none twice; the type does not say so, the decoder does.
   */
  readonly capabilities: readonly HostCapability[]
  /**
   * Leave it out when there is none: a null is refused.
   */
  readonly hermesId?: string
}

/** One state of all canvases of the Ruvoded Center. */
export interface StationProjectionBody {
  readonly scope: 'full'
  /** Decimal text of any size, as all generations. */
  readonly generation: string
  readonly sourceCanvasGeneration: string
  readonly sourceIntentSha256: string
  /**
   * May be empty. Its limit counts characters of the string, not bytes.
   */
  readonly body: string
  readonly contentSha256: string
  readonly createdAt: string
}

export interface StationProjectionReference {
  readonly generation: string
  readonly contentSha256: string
  readonly receivedAt: string
}

export type ProjectionInstallDecision = 'install' | 'idempotent' | 'stale' | 'conflict'
export type StationApiStatusState = 'unenrolled' | 'paired' | 'configured' | 'ready' | 'degraded'

export interface StationReadiness {
  readonly database: boolean
  readonly workControl: boolean
  readonly simulation: boolean
  readonly session: boolean
}

/**
 * The literal type of op is what lets the compiler tell the members of the two unions apart.
 */
interface Head<Op extends string> {
  readonly protocol: typeof STATION_API_PROTOCOL
  readonly op: Op
}

export interface PairRequest extends Head<'pair'> {
  readonly commandCenterInstallationId: InstallationId
  readonly stationInstallationId: InstallationId
  readonly stationLabel: string
  readonly appVersion: string
}

export interface PairResponse extends Head<'pair'> {
  readonly commandCenterInstallationId: InstallationId
  readonly stationInstallationId: InstallationId
  readonly pairedAt: string
}

export interface ConfigureRequest extends Head<'configure'> {
  readonly installationId: InstallationId
  /**
   * Just the remote role fits here. A request that would make the receiver a Ruvoded Center does
   * not decode.
   */
  readonly configuration: RemoteConfiguration
  readonly host: RemoteHostRegistration
}

/**
 * Repeats the whole request and adds the time, so the asking side can see which installation and
 * which settings the answer is about.
 */
export interface ConfigureResponse extends ConfigureRequest {
  readonly configuredAt: string
}

export interface ProjectRequest extends Head<'project'> {
  readonly stationInstallationId: InstallationId
  readonly projection: StationProjectionBody
}

export interface ProjectResponse extends Head<'project'> {
  readonly stationInstallationId: InstallationId
  readonly decision: ProjectionInstallDecision
  /**
   * Required with each of the four decisions, not just with an install.
   */
  readonly active: StationProjectionReference
}

/** Both directions carry the same record. */
export interface ReportRequest extends Head<'report'> {
  readonly senderInstallationId: InstallationId
  readonly targetInstallationId: InstallationId
  readonly batch: ReportBatch
  /** On a Remote: what all its agents do now. Absent when the Ruvoded Center knows it, and from older Remotes. */
  readonly seats?: readonly SeatNow[]
}

/**
 * The answer to a report is itself a report: it can bring records and acknowledgements of its own
 * back in the other direction.
 */
export type ReportResponse = ReportRequest

export type StatusRequest = Head<'status'>

export interface StatusResponse extends Head<'status'> {
  readonly installationId: InstallationId
  readonly state: StationApiStatusState
  /**
   * Either role can stand here, unlike in a configure request.
   */
  readonly configuration?: StationConfiguration
  readonly configuredAt?: string
  readonly projection?: StationProjectionReference
  readonly receivedThrough: readonly RouteCursor[]
  readonly peerAcknowledgedThrough: readonly RouteCursor[]
  readonly readiness: StationReadiness
  readonly observedAt: string
}

export type StationApiRequest =
  | PairRequest
  | ConfigureRequest
  | ProjectRequest
  | ReportRequest
  | StatusRequest
export type StationApiResponse =
  | PairResponse
  | ConfigureResponse
  | ProjectResponse
  | ReportResponse
  | StatusResponse

/**
 * A report from center to remote is answered by one from remote to center. An echo of the request
 * fails, because its sender is not the request's target.
 */
export const reportResponseSwapsDirection = (request: ReportRequest, response: ReportResponse): boolean =>
  response.senderInstallationId === request.targetInstallationId &&
  response.targetInstallationId === request.senderInstallationId

const hostId = matching(STATION_HOST_ID_PATTERN, 'a host id')
/**
 * Each number has one spelling: '0' and '10' pass, '01' does not, so equal generations are equal
 * strings. With up to 32 digits they exceed what a number holds exactly, and as plain strings '10'
 * sorts before '9'; to order them, convert to BigInt.
 */
const generation = matching(/^(?:0|[1-9][0-9]{0,31})$/, 'a whole number of up to 32 digits')
const short = boundedText(1, 64)

/**
 * Checks the length before any entry is decoded, so an array of 257 with a maximum of 256 fails at
 * once with both numbers in the message. Exactly 256 goes on to the entries. What is no array is
 * left to the list decoder to judge.
 */
function atMost<T>(longest: number, item: Decoder<T>): Decoder<readonly T[]> {
  const items = list(item)
  return (value) => {
    if (Array.isArray(value) && value.length > longest) {
      throw new Fault(`has ${value.length} entries; maximum is ${longest}`)
    }
    return items(value)
  }
}

/**
 * Spread into each record below, so that protocol and op are checked the same way everywhere;
 * another version of the protocol text is refused here.
 */
const head = <Op extends string>(op: Op) => ({ protocol: oneOf(STATION_API_PROTOCOL), op: oneOf(op) })

const commandCenterConfiguration = record<Extract<StationConfiguration, { role: 'command-center' }>>({
  role: oneOf('command-center'),
  hostId,
  supervisedPreferred: flag,
})
const remoteConfiguration = record<RemoteConfiguration>({
  role: oneOf('remote'),
  hostId,
  agentHostId: hostId,
  commandCenterInstallationId: installationId,
  supervisedPreferred: flag,
})
/**
 * The role decides which record applies, so a command-center configuration that carries an
 * agentHostId is refused as having an unknown member.
 */
const configuration = choice<StationConfiguration, 'role'>('role', {
  'command-center': commandCenterConfiguration,
  remote: remoteConfiguration,
})

const registration = record<RemoteHostRegistration>(
  {
    id: hostId,
    label: short,
    kind: oneOf('remote'),
    capabilities: list(oneOf('browser', 'herdr', 'hermes', 'terminal')),
    hermesId: optional(hostId),
  },
  ({ capabilities }) => {
    rule(capabilities.length > 0, 'Remote host has no capability')
    // A set drops repetitions: two times 'terminal' leaves a size of 1 against a length of 2.
    rule(new Set(capabilities).size === capabilities.length, 'Remote host capabilities must be unique')
  },
)

const projection = record<StationProjectionBody>({
  scope: oneOf('full'),
  generation,
  sourceCanvasGeneration: generation,
  sourceIntentSha256: sha256,
  body: boundedText(0, STATION_API_MAX_PROJECTION_CHARS),
  contentSha256: sha256,
  createdAt: displayTimestamp,
})
const projectionReference = record<StationProjectionReference>({
  generation,
  contentSha256: sha256,
  receivedAt: displayTimestamp,
})

/** The counts come first: what is far too long is not looked at piece by piece. */
const reportBatch = record<ReportBatch>(
  {
    records: atMost(STATION_API_MAX_RECORDS_PER_REPORT, workRecord),
    acknowledge: atMost(STATION_API_MAX_ACKS_PER_REPORT, routeCursor),
    hasMore: flag,
  },
  (batch) => {
    // Looks at the batch by itself, after its entries have been decoded. What depends on who sends
    // it has to wait for the rule of the report.
    const admission = decideReportBatchAdmission(batch)
    if (admission._tag !== 'admitted') throw new Fault(reportBatchAdmissionMessage(admission))
  },
)
/**
 * The epoch and the reason may be empty text but must be there; the binding id and the harness
 * need at least one character.
 */
const seat = record<SeatNow>({
  bindingId: boundedText(1, 512),
  epoch: boundedText(0, 64),
  state: oneOf('idle', 'working', 'attention', 'unknown', 'gone'),
  reason: boundedText(0, 512),
  confidence: oneOf('high', 'low'),
  harness: short,
})
/**
 * Used for requests and responses alike, so a change here changes both directions at once.
 */
const report = record<ReportRequest>(
  {
    ...head('report'),
    senderInstallationId: installationId,
    targetInstallationId: installationId,
    batch: reportBatch,
    seats: optional(atMost(STATION_PORTFOLIO_MAX_ACTOR_SEATS, seat)),
  },
  (value) => {
    // Needs the whole record, since sender and target are not known inside the batch. That a
    // station does not report to itself or acknowledge its own records can therefore be settled
    // here and not earlier.
    const direction = decideReportDirection(value)
    if (direction._tag !== 'valid') throw new Fault(reportDirectionMessage(direction))
  },
)

/**
 * Plain members and not a finished record, so that the response can take them over and add its
 * time.
 */
const configured = {
  ...head('configure'),
  installationId,
  configuration: remoteConfiguration,
  host: registration,
}

export const stationApiRequest = choice<StationApiRequest, 'op'>('op', {
  pair: record<PairRequest>({
    ...head('pair'),
    commandCenterInstallationId: installationId,
    stationInstallationId: installationId,
    stationLabel: boundedText(1, 128),
    appVersion: short,
  }),
  configure: record<ConfigureRequest>(configured),
  project: record<ProjectRequest>({ ...head('project'), stationInstallationId: installationId, projection }),
  report,
  status: record<StatusRequest>(head('status')),
})

/**
 * Has the same five ops as the request. That an answer has the op that was asked for is not
 * visible here, as the decoder sees one value at a time.
 */
export const stationApiResponse = choice<StationApiResponse, 'op'>('op', {
  pair: record<PairResponse>({
    ...head('pair'),
    commandCenterInstallationId: installationId,
    stationInstallationId: installationId,
    pairedAt: displayTimestamp,
  }),
  configure: record<ConfigureResponse>({ ...configured, configuredAt: displayTimestamp }),
  project: record<ProjectResponse>({
    ...head('project'),
    stationInstallationId: installationId,
    decision: oneOf('install', 'idempotent', 'stale', 'conflict'),
    active: projectionReference,
  }),
  report,
  status: record<StatusResponse>({
    ...head('status'),
    installationId,
    state: oneOf('unenrolled', 'paired', 'configured', 'ready', 'degraded'),
    configuration: optional(configuration),
    configuredAt: optional(displayTimestamp),
    projection: optional(projectionReference),
    receivedThrough: atMost(STATION_API_MAX_STATUS_CURSORS, routeCursor),
    peerAcknowledgedThrough: atMost(STATION_API_MAX_STATUS_CURSORS, routeCursor),
    readiness: record<StationReadiness>({
      database: flag,
      workControl: flag,
      simulation: flag,
      session: flag,
    }),
    observedAt: displayTimestamp,
  }),
})
