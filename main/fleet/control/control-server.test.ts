/*
 * Talks to the control server of a station as its Ruvoded Center does, through a real SSH server
 * that forwards to the socket. One station, paired with `center`, and one control server serve all
 * tests, and the server takes one session at a time. Hence a test has to wait until the session
 * before it has ended, or it would be turned away for the wrong reason. The tests send lines of
 * JSON and look at what comes back, at when the line is closed, and at whether the next one is let
 * in.
 */
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import type { Socket } from 'node:net'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { text } from 'node:stream/consumers'
import { afterAll, beforeAll, expect, it, onTestFinished, vi } from 'vitest'
import { startSshServer } from '../../../test/harness/ssh-server.ts'
import type { SshServer } from '../../../test/harness/ssh-server.ts'
import { until } from '../../process/testing/running.ts'
import { configuring, pairing, startStation, statusRequest } from '../api/stations.fixture.ts'
import type { OpenStation } from '../api/stations.fixture.ts'
import { STATION_API_PROTOCOL } from '../../station/protocol/api-records.ts'
import { CURRENT_STATION_PROTOCOL_SUPPORT, stationProtocolOffer } from '../../station/protocol/preface.ts'
import {
  stationControlErr,
  stationSessionRequest,
  stationSessionResponse,
} from '../../station/protocol/session-frames.ts'
import { startStationControlServer, streamsOf } from './control-server.ts'
import type { StationControlServer } from './control-server.ts'

const diagnostics = { appVersion: '1', stateSchemaVersion: 1, support: CURRENT_STATION_PROTOCOL_SUPPORT }
const offer = stationProtocolOffer(diagnostics)
/**
 * Sockets are made below this directory, and the path of a Unix socket may have no more than about
 * a hundred bytes.
 */
const home = mkdtempSync('/tmp/oc-')
let remote: OpenStation
let control: StationControlServer
let machine: SshServer
/** The way of another machine to the socket. */
let door: string

beforeAll(async () => {
  remote = await startStation(join(home, 'remote'))
  // From here on the station belongs to `center`. The test with the stranger depends on that.
  await remote.answer(pairing({ id: 'center' }, remote))
  await remote.answer(configuring({ id: 'center' }, remote))
  // One second of silence instead of the usual ninety, so that the cases in which the peer just
  // stops talking end soon.
  control = await startStationControlServer({
    home,
    diagnostics,
    run: remote.run,
    readiness: () => ({ database: true, workControl: true, simulation: true }),
    longestSilenceMs: 1000,
  })
  machine = await startSshServer({ home })
  door = await machine.forward(join(home, '.orlend/station/control.sock'))
})
afterAll(async () => {
  // The control server goes first, because it answers its requests through the station that is
  // closed last.
  expect(await control.close()).toMatchObject({ clean: true })
  await machine[Symbol.asyncDispose]()
  await remote.close()
  rmSync(home, { recursive: true, force: true })
})

/** Somebody at the door of a Remote. */
function call() {
  const socket: Socket = connect(door)
  const heard: any[] = []
  const lines = createInterface(socket).on('line', (line) => heard.push(JSON.parse(line)))
  lines.on('error', () => {})
  const closed = new Promise<void>((done) => socket.once('close', () => done()))
  // Text goes out as it is, without a line end, so that broken and half lines can be sent. Objects
  // become one line each.
  const say = (...values: (object | string)[]) => {
    for (const value of values) socket.write(typeof value === 'string' ? value : `${JSON.stringify(value)}\n`)
  }
  return { say, heard, closed, hangUp: () => socket.destroy(), finish: () => void socket.end() }
}

const status = stationSessionRequest(statusRequest, 'q1')

/** What somebody hears who keeps to the rules. He is let in as soon as nobody else is there. */
async function answersTo(...requests: object[]): Promise<any[]> {
  // Being closed without having heard a word means that the place was still taken, so it is tried
  // again. Otherwise one line for the accepted offer and one for each request are awaited: with
  // two requests, three lines. The first is cut off, and the answers remain.
  for (;;) {
    const { say, heard, closed, hangUp } = call()
    say(offer, ...requests)
    const isTurnedAway = closed.then(() => heard.length === 0)
    if (await Promise.race([isTurnedAway, until(() => heard.length > requests.length)])) continue
    hangUp()
    return heard.slice(1)
  }
}

/**
 * An answer that is well formed, but is sent by the side that was asked nothing.
 */
const refused = stationSessionResponse(status, stationControlErr('unavailable', 'no', true))

// All but the last two break a rule of the protocol. In those two the peer falls silent, once
// within a line and once after a proper request, and the limit of one second ends the session.
it.each<[string, (object | string)[]]>([
  ['nonsense', ['GET / HTTP/1.1\n\n']],
  ['an answer to an offer that nobody made', [{ ...offer, frame: 'accept', selected: 2 }]],
  ['an offer with an unknown member', [{ ...offer, more: 1 }]],
  ['a second offer', [offer, offer]],
  ['a request with an unknown member', [offer, { ...status, more: 1 }]],
  ['an answer to a question that nobody asked', [offer, refused]],
  ['half a word, and then nothing', [offer, '{"protocol":']],
  ['nothing more', [offer, status]],
])('%s ends a session, and the next one is let in', async (_, words) => {
  await answersTo(status)
  await expect.poll(() => control.sessionReady()).toBe(false)
  const { say, closed } = call()
  say(...words)
  await closed
  expect(await answersTo(status)).toMatchObject([{ requestId: 'q1', envelope: { ok: true } }])
})

it.each([
  ['without', []],
  ['with', [offer]],
])('who has asked everything still gets his answers, %s an offer', async (_, opening) => {
  await expect.poll(() => control.sessionReady()).toBe(false)
  const { say, heard, closed, finish } = call()
  say(...opening, status, stationSessionRequest(statusRequest, 'q2'))
  // Only the sending half is closed. The server has to keep its own half open until both answers
  // are out.
  finish()
  await closed
  // With an offer, the first line is its acceptance and is skipped. The two answers may come in
  // either order, so they are sorted.
  const answers = heard.slice(opening.length).toSorted((a, b) => a.requestId.localeCompare(b.requestId))
  expect(answers).toMatchObject(['q1', 'q2'].map((requestId) => ({ requestId, envelope: { ok: true } })))
})

it('a session goes on when somebody fails who is told of it', async () => {
  await expect.poll(() => control.sessionReady()).toBe(false)
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  // This listener fails at the beginning and at the end of the session. The error is logged, which
  // is why the console is silenced.
  const leave = control.subscribeSession(() => {
    throw new Error('not now')
  })
  onTestFinished(() => {
    leave()
    log.mockRestore()
  })
  expect(await answersTo(status)).toMatchObject([{ requestId: 'q1', envelope: { ok: true } }])
})

it('a program of this machine is not let in, also when nobody else is there', async () => {
  await expect.poll(() => control.sessionReady()).toBe(false)
  // This goes straight to the socket and not through the forwarded door, so the connection does
  // not come from SSH. It is closed without a word.
  const program = connect(join(home, '.orlend/station/control.sock'))
  program.write(`${JSON.stringify(offer)}\n${JSON.stringify(status)}\n`)
  expect(await text(program)).toBe('')
})

it('a Ruvoded Center that is not his changes nothing', async () => {
  const stranger = { id: 'stranger' }
  const answers = await answersTo(
    stationSessionRequest(pairing(stranger, remote)),
    stationSessionRequest(configuring(stranger, remote)),
  )
  expect(answers.map(({ envelope }) => envelope.ok)).toEqual([false, false])
  expect(await remote.run(remote.station.pairing)).toMatchObject({ commandCenterInstallationId: 'center' })
})

it('a Ruvoded Center that makes no offer hears nothing that it does not know', async () => {
  await expect.poll(() => control.sessionReady()).toBe(false)
  const { say, heard, hangUp } = call()
  say(status)
  // The single line is the answer itself: without an offer there is no acceptance before it.
  await expect.poll(() => heard).toHaveLength(1)
  const batch = { records: [], acknowledge: [], hasMore: false }
  const ids = { senderInstallationId: remote.id, targetInstallationId: 'center' }
  const report = { protocol: STATION_API_PROTOCOL, op: 'report', ...ids, batch } as const
  // `seats` is given here, but must not arrive. Nobody answers the report, so its failure at the
  // hang-up is caught.
  void control.report({ ...report, seats: [] }).catch(() => {})
  await expect.poll(() => heard[1]?.request).toEqual(report)
  hangUp()
})

it('a session of weeks keeps nothing of the writes that had to wait', async () => {
  const path = join(home, 'slow.sock')
  const server = createServer((socket) => void socket.resume()).listen(path)
  const socket = connect(path)
  await once(socket, 'connect')
  // Counts the listeners of all events, those for a single call included.
  const listeners = () => socket.eventNames().flatMap((name) => socket.rawListeners(name)).length
  const before = listeners()
  // A mebibyte is far more than a socket buffers before it asks the writer to wait, so a listener
  // left behind by each wait would show after five rounds.
  for (let round = 0; round < 5; round++) await streamsOf(socket).write(Buffer.alloc(1024 * 1024))
  expect(listeners()).toBe(before)
  socket.destroy()
  server.close()
})
