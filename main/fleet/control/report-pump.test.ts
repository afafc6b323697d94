import { mkdtempSync, rmSync } from 'node:fs'
import { connect } from 'node:net'
import type { Socket } from 'node:net'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { startSshServer } from '../../../test/harness/ssh-server.ts'
import { openPair } from '../api/stations.fixture.ts'
import { CURRENT_STATION_PROTOCOL_SUPPORT, stationProtocolOffer } from '../../station/protocol/preface.ts'
import { startStationControlServer } from './control-server.ts'
import { startStationRemoteReportPump } from './report-pump.ts'

const diagnostics = { appVersion: '1', stateSchemaVersion: 1, support: CURRENT_STATION_PROTOCOL_SUPPORT }

it('a Ruvoded Center that sleeps for an hour finds the door of its Remote open', async () => {
  const { remote } = await openPair()
  const home = mkdtempSync('/tmp/op-')
  const machine = await startSshServer({ home })
  const door = await machine.forward(join(home, '.orlend/station/control.sock'))
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] })
  const readiness = () => ({ database: true, workControl: true, simulation: true })
  const control = await startStationControlServer({ home, diagnostics, run: remote.run, readiness })
  const pump = await startStationRemoteReportPump({ run: remote.run, control })
  const sockets: Socket[] = []
  onTestFinished(async () => {
    vi.useRealTimers()
    for (const socket of sockets) socket.destroy()
    await pump.close()
    await control.close()
    await machine[Symbol.asyncDispose]()
    rmSync(home, { recursive: true, force: true })
  })
  const knock = async () => {
    const socket = connect(door).on('error', () => {})
    sockets.push(socket)
    socket.write(`${JSON.stringify(stationProtocolOffer(diagnostics))}\n`)
    return new Promise<string>((done) => {
      socket.once('data', (text) => done(String(text)))
      socket.once('close', () => done('turned away'))
    })
  }
  expect(await knock()).toContain('accept')
  expect(await knock()).toBe('turned away')
  await vi.waitFor(() => expect(control.sessionReady()).toBe(true))
  for (let minute = 0; minute < 60 && control.sessionReady(); minute++)
    await vi.advanceTimersByTimeAsync(60_000)
  expect(control.sessionReady()).toBe(false)
  await vi.waitFor(async () => expect(await knock()).toContain('accept'))
})
