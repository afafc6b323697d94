/*
 * Tests the report pump between two stations made by openPair. The first test runs it against a
 * real control server reached through a forwarded socket, with timers faked so that an hour passes
 * at once, and watches a silent client lose its session. The second hands the pump a small control
 * object whose report calls the center directly, so the test itself decides when an answer comes
 * back and when a report fails. Both rely on cleanup registered with onTestFinished.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { connect } from 'node:net'
import type { Socket } from 'node:net'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, it, onTestFinished, vi } from 'vitest'
import { startSshServer } from '../../../test/harness/ssh-server.ts'
import { farSeats } from '../../harness/far-seats.ts'
import { SeatStateRuntime } from '../../harness/seat-state-runtime.ts'
import { done } from '../../work/factory.fixture.ts'
import { openPair } from '../api/stations.fixture.ts'
import { CURRENT_STATION_PROTOCOL_SUPPORT, stationProtocolOffer } from '../../station/protocol/preface.ts'
import { startStationControlServer } from './control-server.ts'
import { startStationRemoteReportPump } from './report-pump.ts'

/**
 * Used as the proof-of-life interval in the second test, so that no periodic wake can deliver what
 * a change should have delivered.
 */
const HOUR_MS = 3_600_000
const diagnostics = { appVersion: '1', stateSchemaVersion: 1, support: CURRENT_STATION_PROTOCOL_SUPPORT }

it('a Ruvoded Center that sleeps for an hour finds the door of its Remote open', async () => {
  const { remote } = await openPair()
  const home = mkdtempSync('/tmp/op-')
  const machine = await startSshServer({ home })
  const door = await machine.forward(join(home, '.orlend/station/control.sock'))
  // Faked before the control server and the pump start, because a timer set earlier would run on
  // the real clock and not move with the advances below.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] })
  const readiness = () => ({ database: true, workControl: true, simulation: true })
  const control = await startStationControlServer({ home, diagnostics, run: remote.run, readiness })
  // Without proofOfLifeMs the pump falls back to 60 seconds, which is the step by which the loop
  // below moves the clock.
  const pump = await startStationRemoteReportPump({ run: remote.run, control })
  const sockets: Socket[] = []
  onTestFinished(async () => {
    // Real timers come back first, so that a timer set during the awaited closing can still fire.
    vi.useRealTimers()
    for (const socket of sockets) socket.destroy()
    await pump.close()
    await control.close()
    await machine[Symbol.asyncDispose]()
    rmSync(home, { recursive: true, force: true })
  })
  const knock = async () => {
    // A socket error without a listener would be thrown and end the test run; here the close event
    // tells the outcome.
    const socket = connect(door).on('error', () => {})
    sockets.push(socket)
    socket.write(`${JSON.stringify(stationProtocolOffer(diagnostics))}\n`)
    // Whichever event comes first settles the promise, so a close after an accept changes nothing.
    return new Promise<string>((done) => {
      socket.once('data', (text) => done(String(text)))
      socket.once('close', () => done('turned away'))
    })
  }
  expect(await knock()).toContain('accept')
  // The first socket is still open and holds the session, so a second client finds no room.
  expect(await knock()).toBe('turned away')
  await vi.waitFor(() => expect(control.sessionReady()).toBe(true))
  // The client took the offer but answers no report. Sixty steps of 60,000 ms make the hour at
  // most; the loop stops as soon as the session is gone.
  for (let minute = 0; minute < 60 && control.sessionReady(); minute++)
    await vi.advanceTimersByTimeAsync(60_000)
  expect(control.sessionReady()).toBe(false)
  // Knocks again with a new socket until one is let in.
  await vi.waitFor(async () => expect(await knock()).toContain('accept'))
})

it('what changes while a report is under way is told right behind it, and then there is silence', async () => {
  const { center, remote } = await openPair()
  const seats = new SeatStateRuntime()
  const readiness = { database: true, workControl: true, simulation: true, session: true }
  const peer = { kind: 'enrolled-remote', installationId: remote.id } as const
  let reports = 0
  let isRefused = false
  let wayBack = Promise.resolve()
  const control: Parameters<typeof startStationRemoteReportPump>[0]['control'] = {
    sessionReady: () => true,
    subscribeSession: (listener) => {
      listener(true)
      return () => {}
    },
    report: async (request) => {
      // Counted before the refusal, so that failed attempts weigh in the final count too.
      reports++
      if (isRefused) throw new Error('refused')
      // The center takes in the request before the wait, so the test can see its effect while the
      // pump still lacks the answer.
      const answer = await center.run(center.api.handle(request, readiness, peer))
      if (request.seats?.some(({ state }) => state === 'working')) await wayBack
      return answer as typeof request
    },
  }
  const pump = await startStationRemoteReportPump({ run: remote.run, control, seats, proofOfLifeMs: HOUR_MS })
  onTestFinished(pump.close)
  const expectHeard = (state: string) => expect.poll(() => farSeats.stateOf(remote.id, 'b-away')).toBe(state)
  const duringReport = async (change: () => unknown) => {
    const { promise, resolve: arrive } = Promise.withResolvers<void>()
    // Must be in place before the seat starts working, or the report would wait on the previous
    // promise, already resolved, and return at once.
    wayBack = promise
    seats.machine.force('b-away', 'working', 'types')
    await expectHeard('working')
    await change()
    // Longer than agents are told of together.
    await sleep(300)
    arrive()
  }
  const rest = () => seats.machine.force('b-away', 'idle', 'waits')
  const makeTask = () => done(remote.work.workTaskCreate('factory', 'far', 'new'))
  rest()
  await expectHeard('idle')
  // The seat turns idle while the report of it working is unanswered. Without a second report the
  // center would stay at working.
  await duringReport(rest)
  await expectHeard('idle')
  await duringReport(makeTask)
  const tasks = () => center.run(center.state.read('tasks', (db) => db.all('SELECT * FROM work_tasks')))
  await expect.poll(tasks).toHaveLength(1)

  // The refusal is a plain Error, which the pump does not retry but logs. The spy keeps the log
  // quiet and shows when the failure has happened.
  vi.spyOn(console, 'warn').mockReturnValue()
  isRefused = true
  rest()
  await expect.poll(() => vi.mocked(console.warn).mock.calls.length).toBeGreaterThan(0)
  isRefused = false
  // The new task wakes the pump. As the failure made it forget what it had told, the idle seat
  // travels along with this report.
  await makeTask()
  await expectHeard('idle')
  await expect.poll(tasks).toHaveLength(2)
  const before = reports
  await sleep(500)
  // Up to four late reports are tolerated; a pump whose reports set off further reports would go
  // far beyond that.
  expect(reports).toBeLessThan(before + 5)
})
