/*
 * Builds, checks and reads the frames that carry station API calls. A request is wrapped with an
 * id, and its answer comes back in a response frame that repeats the id and holds an envelope: a
 * response, or an error with a code. One correlation rule decides whether a response frame belongs
 * to a request, and stationSessionResponse applies it before it hands a frame out. Incoming values
 * pass the strict decoder, and outgoing ones are turned into lines of limited size. Nothing is
 * remembered between calls, so matching answers to waiting requests is up to the caller.
 */
import {
  boundedText,
  choice,
  decode,
  exactly,
  flag,
  matching,
  oneOf,
  record,
} from '../../../shared/work/strict-decoder.ts'
import type { Decoded, Decoder } from '../../../shared/work/strict-decoder.ts'
import { STATION_API_MAX_PROJECTION_CHARS } from '../../canvas/index.ts'
import { reportResponseSwapsDirection, stationApiRequest, stationApiResponse } from './api-records.ts'
import type { StationApiRequest, StationApiResponse } from './api-records.ts'

/** How requests and responses travel between two stations: one JSON object a line, each answer by its id. */
export const STATION_SESSION_PROTOCOL = 'orlend/station-session/v2'
/**
 * Names the envelope inside a response frame, while the session protocol names the frame around
 * it. Each is decoded against its own constant.
 */
export const STATION_CONTROL_PROTOCOL = 'orlend/station-control/v2'
/** Room for four bytes to each character of the largest projection, and for what stands around it. */
export const STATION_CONTROL_MAX_FRAME_BYTES = 4 * STATION_API_MAX_PROJECTION_CHARS + 1024 * 1024
/** A Remote sends reports, with the state of all its seats, and no projections. */
export const LONGEST_FRAME_OF_REMOTE = 32 * 1024 * 1024
export const STATION_CONTROL_REQUEST_TIMEOUT_MS = 30_000

export interface StationSessionRequestFrame {
  readonly protocol: typeof STATION_SESSION_PROTOCOL
  readonly frame: 'request'
  readonly requestId: string
  readonly request: StationApiRequest
}

export interface StationSessionResponseFrame {
  readonly protocol: typeof STATION_SESSION_PROTOCOL
  readonly frame: 'response'
  readonly requestId: string
  /**
   * A call that failed still travels as a response frame; the failure shows only in here.
   */
  readonly envelope: StationControlEnvelope
}

export type StationSessionFrame = StationSessionRequestFrame | StationSessionResponseFrame

export interface StationControlOk {
  readonly protocol: typeof STATION_CONTROL_PROTOCOL
  readonly ok: true
  readonly response: StationApiResponse
}

export interface StationControlErr {
  readonly protocol: typeof STATION_CONTROL_PROTOCOL
  readonly ok: false
  readonly error: StationControlError
}

export type StationControlEnvelope = StationControlOk | StationControlErr

export interface StationControlError {
  readonly code: StationControlErrorCode
  readonly message: string
  readonly retryable: boolean
}

/**
 * The error code type and the decoder of error envelopes both come from this list, so a new code
 * is added in one place.
 */
const ERROR_CODES = [
  'protocol_error',
  'authorization_denied',
  'request_rejected',
  'state_conflict',
  'integrity_error',
  'runtime_down',
  'unavailable',
  'internal_error',
] as const

export type StationControlErrorCode = (typeof ERROR_CODES)[number]

export const stationControlOk = (response: StationApiResponse): StationControlOk => ({
  protocol: STATION_CONTROL_PROTOCOL,
  ok: true,
  response,
})

export const stationControlErr = (
  code: StationControlErrorCode,
  message: string,
  retryable: boolean,
): StationControlErr => ({
  protocol: STATION_CONTROL_PROTOCOL,
  ok: false,
  error: { code, message, retryable },
})

export const defaultRequestId = (): string => crypto.randomUUID()

export const stationSessionRequest = (
  request: StationApiRequest,
  requestId = defaultRequestId(),
): StationSessionRequestFrame => ({
  protocol: STATION_SESSION_PROTOCOL,
  frame: 'request',
  requestId,
  request,
})

/** Only a fault in this application answers a request with something else. */
export function stationSessionResponse(
  request: StationSessionRequestFrame,
  envelope: StationControlEnvelope,
): StationSessionResponseFrame {
  // The literal types have to survive, or the object would not fit StationSessionResponseFrame.
  const response = {
    protocol: STATION_SESSION_PROTOCOL,
    frame: 'response',
    requestId: request.requestId,
    envelope,
  } as const
  // The id was just copied, so only the operation or the named parties can still differ. An error
  // envelope passes in any case.
  const correlation = decideStationSessionCorrelation(request, response)
  if (correlation._tag === 'operation-mismatch') {
    throw new Error(
      `Station session response operation ${correlation.responseOperation} does not match request operation ${correlation.requestOperation}`,
    )
  }
  // What remains here is a response of the right operation that names other parties.
  if (correlation._tag !== 'correlated') {
    throw new Error(`Station session response does not correlate: ${correlation._tag}`)
  }
  return response
}

type Operation = StationApiRequest['op']

/**
 * A mismatch is returned as data, and stationSessionResponse turns it into an exception.
 */
export type StationSessionCorrelation =
  | { readonly _tag: 'request-id-mismatch' | 'correlated' }
  | {
      readonly _tag: 'operation-mismatch'
      readonly requestOperation: Operation
      readonly responseOperation: Operation
    }
  | { readonly _tag: 'response-identity-mismatch'; readonly operation: Operation }

export function decideStationSessionCorrelation(
  { requestId, request }: StationSessionRequestFrame,
  { requestId: answered, envelope }: StationSessionResponseFrame,
): StationSessionCorrelation {
  // The id comes first: a frame with another id answers some other request, and comparing its
  // content would mean nothing.
  if (answered !== requestId) return { _tag: 'request-id-mismatch' }
  // An error envelope names neither an operation nor an installation, so the id alone ties it to
  // its request.
  if (!envelope.ok) return { _tag: 'correlated' }
  const { response } = envelope
  // Settled before the parties are compared, so that a wrong operation is reported with both names
  // and not as an identity mismatch.
  if (response.op !== request.op) {
    return { _tag: 'operation-mismatch', requestOperation: request.op, responseOperation: response.op }
  }
  return responseIdentityMatchesRequest(request, response)
    ? { _tag: 'correlated' }
    : { _tag: 'response-identity-mismatch', operation: request.op }
}

/** Whether a response names the same parties as its request. Who reports a status is for the session to judge. */
export function responseIdentityMatchesRequest(
  request: StationApiRequest,
  response: StationApiResponse,
): boolean {
  // Each case tests response.op again. This narrows the response to the type whose fields are
  // read, and makes the function answer false for unlike operations when it is called on its own.
  switch (request.op) {
    case 'pair':
      return (
        response.op === 'pair' &&
        response.commandCenterInstallationId === request.commandCenterInstallationId &&
        response.stationInstallationId === request.stationInstallationId
      )
    case 'configure':
      return response.op === 'configure' && response.installationId === request.installationId
    case 'project':
      return response.op === 'project' && response.stationInstallationId === request.stationInstallationId
    case 'report':
      return response.op === 'report' && reportResponseSwapsDirection(request, response)
    case 'status':
      return response.op === 'status'
  }
}

/**
 * One letter or digit and up to 63 further characters, so 1 to 64 in all. A UUID from
 * defaultRequestId has 36 and fits. Ids that callers choose themselves have to fit too, for they
 * are tested on decoding and not when the request is built.
 */
const requestId = matching(/^[A-Za-z0-9][A-Za-z0-9._:-]{0,63}$/, 'a request id')

const ok = record<StationControlOk>({
  protocol: oneOf(STATION_CONTROL_PROTOCOL),
  ok: exactly(true),
  response: stationApiResponse,
})
/**
 * The limits on the message are applied on decoding; stationControlErr takes the text as it is
 * given.
 */
const err = record<StationControlErr>({
  protocol: oneOf(STATION_CONTROL_PROTOCOL),
  ok: exactly(false),
  error: record<StationControlError>({
    code: oneOf(...ERROR_CODES),
    message: boundedText(1, 512),
    retryable: flag,
  }),
})
/**
 * Looks at ok before anything is decoded, so the value may still be null or undefined, and the
 * optional chaining keeps that from throwing. Whatever does not have exactly true there, such as
 * the string "true", is left to the error decoder.
 */
const envelope: Decoder<StationControlEnvelope> = (value) =>
  (value as Partial<StationControlEnvelope> | null | undefined)?.ok === true ? ok(value) : err(value)

/**
 * The text in the frame field picks the decoder, so a request is never tried as a response or the
 * other way round.
 */
const frame = choice<StationSessionFrame, 'frame'>('frame', {
  request: record<StationSessionRequestFrame>({
    protocol: oneOf(STATION_SESSION_PROTOCOL),
    frame: oneOf('request'),
    requestId,
    request: stationApiRequest,
  }),
  response: record<StationSessionResponseFrame>({
    protocol: oneOf(STATION_SESSION_PROTOCOL),
    frame: oneOf('response'),
    requestId,
    envelope,
  }),
})

/**
 * Expects a value already parsed from JSON, not the line itself.
 */
export const decodeStationSessionFrame = (value: unknown): Decoded<StationSessionFrame> =>
  decode(frame, value)

/** One line, its newline included. */
export function encodeStationControlFrame(value: object, longest = STATION_CONTROL_MAX_FRAME_BYTES): string {
  // JSON.stringify escapes line breaks inside strings, so the newline at the end is the only one
  // and can mark where the frame stops.
  const line = `${JSON.stringify(value)}\n`
  // Bytes of UTF-8 are counted, not characters: {"a":"é"} has 9 characters but takes 10 bytes, 11
  // with the newline. A line of exactly the longest size still passes.
  if (Buffer.byteLength(line) > longest) throw new Error(`station control frame exceeds ${longest} bytes`)
  return line
}
