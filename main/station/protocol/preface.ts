import type { DevevNodeExtension } from '../../../shared/canvas/types.ts'
import {
  boundedText,
  choice,
  decode,
  exactly,
  Fault,
  oneOf,
  record,
  rule,
} from '../../../shared/work/strict-decoder.ts'
import type { Decoded, Decoder } from '../../../shared/work/strict-decoder.ts'
import { decodeStationSessionFrame } from './session-frames.ts'

/**
 * Before anything else the two ends of a connection agree on a version of the station protocol: the Ruvoded
 * Center offers, the Remote accepts or rejects. This exchange has a version of its own.
 */
export const STATION_PROTOCOL_PREFACE = 'orlend/station-protocol-preface/v1'

export interface StationProtocolSupport {
  readonly preferred: number
  readonly compatibleFrom: number
  /** Versions below are still spoken, but on their way out. */
  readonly warnBelow: number
}

/**
 * The version with which each kind of data that cards have came in. An older Remote refuses a canvas that holds what it
 * does not know: what is new here needs a new version, and both ends have to speak it.
 */
const CARD_DATA_SINCE: { readonly [data in keyof DevevNodeExtension]-?: number } = {
  entity: 2,
  flags: 2,
  view: 2,
  region: 2,
  watch: 2,
  timer: 2,
  tasks: 2,
  requests: 2,
  artifacts: 2,
  messages: 2,
  herdr: 2,
  terminal: 2,
  browser: 2,
  host: 2,
  workRole: 2,
}

export const CURRENT_STATION_PROTOCOL_SUPPORT: StationProtocolSupport = {
  preferred: 2,
  compatibleFrom: Math.max(...Object.values(CARD_DATA_SINCE)),
  warnBelow: 2,
}

/** How one end describes itself. */
export interface StationProtocolPeerDiagnostics {
  readonly appVersion: string
  readonly stateSchemaVersion: number
  readonly support: StationProtocolSupport
}

interface PrefaceFrame<Frame extends string> extends StationProtocolPeerDiagnostics {
  readonly protocol: typeof STATION_PROTOCOL_PREFACE
  readonly frame: Frame
}

export type StationProtocolOffer = PrefaceFrame<'offer'>
export interface StationProtocolAccept extends PrefaceFrame<'accept'> {
  readonly selected: number
}
export interface StationProtocolReject extends PrefaceFrame<'reject'> {
  readonly reason: 'no-common-version'
  readonly retryable: false
}
export type StationProtocolPreface = StationProtocolOffer | StationProtocolAccept | StationProtocolReject

export type NegotiatedStationProtocol =
  | { readonly _tag: 'selected'; readonly selected: number }
  | {
      readonly _tag: 'no-common'
      readonly local: StationProtocolSupport
      readonly peer: StationProtocolSupport
    }

export function negotiateStationProtocol(
  local: StationProtocolSupport,
  peer: StationProtocolSupport,
): NegotiatedStationProtocol {
  const floor = Math.max(local.compatibleFrom, peer.compatibleFrom)
  const selected = Math.min(local.preferred, peer.preferred)
  return floor > selected ? { _tag: 'no-common', local, peer } : { _tag: 'selected', selected }
}

export type StationProtocolPrefaceDecision =
  | { readonly _tag: 'accepted'; readonly selected: number }
  | { readonly _tag: 'invalid-accept' | 'no-common' | 'invalid-reject' }

/** The offerer counts for itself and never takes the other's word for the version. */
export function decideStationProtocolPreface(
  offer: StationProtocolOffer,
  response: StationProtocolAccept | StationProtocolReject,
): StationProtocolPrefaceDecision {
  const own = negotiateStationProtocol(offer.support, response.support)
  if (response.frame === 'reject') return { _tag: own._tag === 'no-common' ? 'no-common' : 'invalid-reject' }
  return own._tag === 'selected' && own.selected === response.selected
    ? { _tag: 'accepted', selected: own.selected }
    : { _tag: 'invalid-accept' }
}

const frameHead = ({ appVersion, stateSchemaVersion, support }: StationProtocolPeerDiagnostics) => ({
  appVersion,
  stateSchemaVersion,
  support,
})

export const stationProtocolOffer = (own: StationProtocolPeerDiagnostics): StationProtocolOffer => ({
  protocol: STATION_PROTOCOL_PREFACE,
  frame: 'offer',
  ...frameHead(own),
})

export function stationProtocolAccept(
  offer: StationProtocolOffer,
  own: StationProtocolPeerDiagnostics,
): StationProtocolAccept {
  const negotiated = negotiateStationProtocol(own.support, offer.support)
  if (negotiated._tag === 'no-common') {
    throw new Error('Cannot accept Station protocol with no common version')
  }
  const { selected } = negotiated
  return { protocol: STATION_PROTOCOL_PREFACE, frame: 'accept', ...frameHead(own), selected }
}

export const stationProtocolReject = (own: StationProtocolPeerDiagnostics): StationProtocolReject => ({
  protocol: STATION_PROTOCOL_PREFACE,
  frame: 'reject',
  ...frameHead(own),
  reason: 'no-common-version',
  retryable: false,
})

/** Reads the frames of a version. Nothing when this build does not speak it. */
export const selectStationProtocolCodec = (version: number): typeof decodeStationSessionFrame | undefined =>
  version === 2 ? decodeStationSessionFrame : undefined

const version =
  (name: string): Decoder<number> =>
  (value) => {
    if (typeof value !== 'number' || !Number.isInteger(value) || value < 1) {
      throw new Fault('expected a whole number of at least 1')
    }
    rule(Number.isSafeInteger(value), `${name} must be a safe integer`)
    return value
  }

const protocolVersion = version('Station protocol version')

export const stationProtocolSupport = record<StationProtocolSupport>(
  { preferred: protocolVersion, compatibleFrom: protocolVersion, warnBelow: protocolVersion },
  ({ preferred, compatibleFrom, warnBelow }) =>
    rule(
      compatibleFrom <= warnBelow && warnBelow <= preferred,
      'Station protocol support must satisfy compatibleFrom <= warnBelow <= preferred',
    ),
)

const head = <Frame extends string>(frame: Frame) => ({
  protocol: oneOf(STATION_PROTOCOL_PREFACE),
  frame: oneOf(frame),
  appVersion: boundedText(1, 64),
  stateSchemaVersion: version('state schema version'),
  support: stationProtocolSupport,
})

const preface = choice<StationProtocolPreface, 'frame'>('frame', {
  offer: record<StationProtocolOffer>(head('offer')),
  accept: record<StationProtocolAccept>({ ...head('accept'), selected: protocolVersion }),
  reject: record<StationProtocolReject>({
    ...head('reject'),
    reason: oneOf('no-common-version'),
    retryable: exactly(false),
  }),
})

export const decodeStationProtocolPreface = (value: unknown): Decoded<StationProtocolPreface> =>
  decode(preface, value)
