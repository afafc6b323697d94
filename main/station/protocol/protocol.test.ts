/*
 * Checks the station protocol at three levels: the API records, the session frames that carry
 * them, and the preface in which two ends agree on a version. Valid samples stand at the top, and
 * most refusals are made by changing one member of a sample, so that a failure points to that
 * member. The samples also fit each other: center asks, remote answers, and the same cursor serves
 * reports and status.
 */
import { describe, expect, it } from 'vitest'
import { stationApiRequest, stationApiResponse } from './api-records.ts'
import { decode } from '../../../shared/work/strict-decoder.ts'
import {
  decideStationProtocolPreface,
  decodeStationProtocolPreface,
  negotiateStationProtocol,
  stationProtocolAccept,
  stationProtocolOffer,
  stationProtocolReject,
} from './preface.ts'
import type { StationProtocolSupport } from './preface.ts'
import {
  decideStationSessionCorrelation,
  decodeStationSessionFrame,
  encodeStationControlFrame,
  stationControlErr,
  stationControlOk,
  stationSessionRequest,
  stationSessionResponse,
} from './session-frames.ts'

/**
 * Written out and not imported, so that a change to the constant shows up here as a failure.
 */
const protocol = 'orlend/station-api/v2'
/**
 * Lowercase hexadecimal of the right length, which is all the decoder asks of a digest; the same
 * text in capitals is among the refusals.
 */
const sha = 'a'.repeat(64)
/**
 * The records come from remote, so center may acknowledge them. Through has to be above zero: '0'
 * is refused as a cursor of nothing.
 */
const cursor = { eventHome: 'remote', entityHome: 'remote', through: '3' }

const pair = {
  protocol,
  op: 'pair',
  commandCenterInstallationId: 'center',
  stationInstallationId: 'remote',
  stationLabel: 'Box',
  appVersion: '0.1.0',
} as const
/**
 * The hostId 'box-' is neither the agentHostId nor the id of the host, and the request is still
 * taken: decoding does not compare the three.
 */
const configure = {
  protocol,
  op: 'configure',
  installationId: 'remote',
  configuration: {
    role: 'remote',
    hostId: 'box-',
    agentHostId: 'box',
    commandCenterInstallationId: 'center',
    supervisedPreferred: true,
  },
  host: { id: 'box', label: 'Box', kind: 'remote', capabilities: ['terminal'] },
} as const
/**
 * Generation '0' is the lowest that passes, and 'now' passes as a time because timestamps are not
 * parsed as dates here.
 */
const projection = {
  scope: 'full',
  generation: '0',
  sourceCanvasGeneration: '4',
  sourceIntentSha256: sha,
  body: '{}',
  contentSha256: sha,
  createdAt: 'now',
} as const
const project = { protocol, op: 'project', stationInstallationId: 'remote', projection } as const
const report = {
  protocol,
  op: 'report',
  senderInstallationId: 'center',
  targetInstallationId: 'remote',
  batch: { records: [], acknowledge: [cursor], hasMore: false },
} as const
const status = { protocol, op: 'status' } as const
/**
 * Leaves out configuration, configuredAt and projection, which shows that a status without them is
 * complete.
 */
const statusResponse = {
  ...status,
  installationId: 'remote',
  state: 'paired',
  receivedThrough: [],
  peerAcknowledgedThrough: [cursor],
  readiness: { database: true, workControl: true, simulation: false, session: false },
  observedAt: 'now',
} as const

describe('a request of another station', () => {
  it.each([pair, configure, project, report, status])('is taken as it is: $op', (request) => {
    expect(decode(stationApiRequest, request)).toEqual({ ok: true, value: request })
  })

  // Both helpers copy a valid request and replace members one level down, so the refusal can come
  // from the change alone.
  const host = (change: object) => ({ ...configure, host: { ...configure.host, ...change } })
  const projected = (change: object) => ({ ...project, projection: { ...projection, ...change } })
  it.each([
    ['an unknown member', { ...status, extra: 1 }],
    ['another protocol', { ...status, protocol: 'orlend/station-api/v3' }],
    [
      'the role of a Ruvoded Center',
      { ...configure, configuration: { role: 'command-center', hostId: 'a', supervisedPreferred: true } },
    ],
    ['a host id that reads as an option', host({ id: '-oProxyCommand' })],
    ['no capability', host({ capabilities: [] })],
    ['a capability twice', host({ capabilities: ['terminal', 'terminal'] })],
    ['a null where nothing may stand', host({ hermesId: null })],
    ['a generation with a leading zero', projected({ generation: '01' })],
    ['a generation of 33 digits', projected({ generation: '1'.repeat(33) })],
    ['a digest in capitals', projected({ contentSha256: 'A'.repeat(64) })],
    ['an installation that reports to itself', { ...report, targetInstallationId: 'center' }],
    [
      'an acknowledgement of its own records',
      { ...report, batch: { ...report.batch, acknowledge: [{ ...cursor, eventHome: 'center' }] } },
    ],
    [
      'a cursor of nothing',
      { ...report, batch: { ...report.batch, acknowledge: [{ ...cursor, through: '0' }] } },
    ],
    [
      'too many acknowledgements',
      { ...report, batch: { ...report.batch, acknowledge: Array(257).fill(cursor) } },
    ],
  ])('is refused with %s', (_what, request) => {
    expect(decode(stationApiRequest, request)).toMatchObject({ ok: false })
  })

  // The last length that passes and the first that does not. All entries are the same cursor, so
  // repetitions are no obstacle here.
  it('a status tells of at most 256 routes', () => {
    const many = (length: number) => ({ ...statusResponse, receivedThrough: Array(length).fill(cursor) })
    expect(decode(stationApiResponse, many(256))).toMatchObject({ ok: true })
    expect(decode(stationApiResponse, many(257))).toMatchObject({ ok: false })
  })
})

describe('frames of a session', () => {
  it('come back as they were sent, one line each', () => {
    const request = stationSessionRequest(pair)
    // The message contains a line break on purpose: JSON writes it as an escape, and the line
    // stays whole.
    const answer = stationSessionResponse(request, stationControlErr('unavailable', 'later\nplease', true))
    for (const frame of [request, answer]) {
      const line = encodeStationControlFrame(frame)
      // The first line break is also the last character, so there is exactly one.
      expect(line.indexOf('\n')).toBe(line.length - 1)
      expect(decodeStationSessionFrame(JSON.parse(line))).toEqual({ ok: true, value: frame })
    }
    // The limit counts bytes with the line end. The JSON has 9 characters, of which é takes two
    // bytes: 10 bytes, and 11 with the line end. So 10 is too little and 11 is enough, while the
    // string itself has a length of 10.
    expect(() => encodeStationControlFrame({ a: 'é' }, 10)).toThrow('exceeds 10 bytes')
    expect(encodeStationControlFrame({ a: 'é' }, 11)).toHaveLength(10)
  })

  it.each(['', '-a', '.a', 'a b', 'a/b', 'a'.repeat(65)])('have no id like "%s"', (requestId) => {
    expect(decodeStationSessionFrame({ ...stationSessionRequest(status), requestId })).toMatchObject({
      ok: false,
    })
  })

  it('are refused with an error that says too much, or nothing', () => {
    const request = stationSessionRequest(status)
    // One message is empty and one is a character past 512. Building such an answer succeeds; it
    // is the decoder that refuses it.
    for (const message of ['', 'a'.repeat(513)]) {
      const answer = stationSessionResponse(request, stationControlErr('unavailable', message, true))
      expect(decodeStationSessionFrame(answer)).toMatchObject({ ok: false })
    }
  })

  it.each([
    [
      'the answer itself',
      'correlated',
      pair,
      {
        protocol,
        op: 'pair',
        commandCenterInstallationId: 'center',
        stationInstallationId: 'remote',
        pairedAt: 'now',
      },
    ],
    ['an answer to something else', 'operation-mismatch', pair, statusResponse],
    [
      'another station',
      'response-identity-mismatch',
      configure,
      { ...configure, installationId: 'other', configuredAt: 'now' },
    ],
    ['a report that goes the same way', 'response-identity-mismatch', report, report],
    [
      'a report that comes back',
      'correlated',
      report,
      {
        ...report,
        senderInstallationId: 'remote',
        targetInstallationId: 'center',
        batch: { ...report.batch, acknowledge: [] },
      },
    ],
  ] as const)('answer a request only with what belongs to it: %s', (_what, outcome, asked, response) => {
    const request = stationSessionRequest(asked)
    // The first envelope merely yields an answer with the right request id. It is then replaced by
    // the response of the row, so that nothing but the response can cause a mismatch.
    const answer = {
      ...stationSessionResponse(request, stationControlErr('unavailable', 'x', true)),
      envelope: stationControlOk(response),
    }
    expect(decideStationSessionCorrelation(request, answer)._tag).toBe(outcome)
    // Holds for the rows with a wrong response too, so the request id is compared before the
    // content.
    expect(decideStationSessionCorrelation({ ...request, requestId: 'other' }, answer)._tag).toBe(
      'request-id-mismatch',
    )
  })
})

describe('the choice of a version', () => {
  const support = (preferred: number, compatibleFrom: number, warnBelow: number): StationProtocolSupport => ({
    preferred,
    compatibleFrom,
    warnBelow,
  })
  const side = (of: StationProtocolSupport) => ({ appVersion: '1.0.0', stateSchemaVersion: 7, support: of })

  // The second row: the floor is the larger of 2 and 1, the choice the smaller of 4 and 3, so 3 is
  // selected. In the last row the floor is 3 and the choice 2, which leaves nothing in common.
  it.each([
    [support(2, 2, 2), support(2, 2, 2), 2],
    [support(4, 2, 3), support(3, 1, 3), 3],
    [support(3, 2, 2), support(2, 1, 1), 2],
    [support(4, 3, 3), support(2, 1, 2), undefined],
  ])('falls on the newest that both speak', (a, b, selected) => {
    // Each pair is tried both ways round, as the result must not depend on which end offers.
    for (const [own, peer] of [
      [a, b],
      [b, a],
    ] as const) {
      const outcome = negotiateStationProtocol(own, peer)
      expect(outcome._tag === 'selected' ? outcome.selected : undefined).toBe(selected)
      const offer = stationProtocolOffer(side(own))
      // A reject is believed only where the offerer's own count finds no common version either.
      expect(decideStationProtocolPreface(offer, stationProtocolReject(side(peer)))._tag).toBe(
        selected ? 'invalid-reject' : 'no-common',
      )
      // Without a common version stationProtocolAccept throws, so the rest applies to the other
      // rows.
      if (!selected) continue
      const accept = stationProtocolAccept(offer, side(peer))
      expect(decideStationProtocolPreface(offer, accept)).toEqual({ _tag: 'accepted', selected })
      // No row selects 9, so this accept contradicts the offerer's own count each time.
      expect(decideStationProtocolPreface(offer, { ...accept, selected: 9 })._tag).toBe('invalid-accept')
    }
  })

  const offer = stationProtocolOffer(side(support(2, 2, 2)))
  // Support of 2, 3, 3 breaks the order because warnBelow exceeds preferred. 2 ** 53 is a whole
  // number but no longer a safe integer.
  it.each([
    ['one that prefers what it does not take', { ...offer, support: support(2, 3, 3) }],
    ['a version of half a step', { ...offer, support: support(2.5, 1, 1) }],
    ['a version past all counting', { ...offer, stateSchemaVersion: 2 ** 53 }],
    ['a nameless application', { ...offer, appVersion: '' }],
    ['a member of its own', { ...offer, selected: 2 }],
    ['a refusal that may be tried again', { ...stationProtocolReject(offer), retryable: true }],
  ])('refuses %s', (_what, frame) => {
    // The unchanged offer has to pass first; otherwise the refusal below would prove nothing about
    // the change.
    expect(decodeStationProtocolPreface(offer)).toEqual({ ok: true, value: offer })
    expect(decodeStationProtocolPreface(frame)).toMatchObject({ ok: false })
  })
})
