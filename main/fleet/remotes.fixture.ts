/*
 * Runs as a child process that plays several Remotes for one Center. The arguments give a folder,
 * the id of the Center and the host names; each host gets a station, a control server and a report
 * pump. The parent then receives pairs of host and installation id, and its first message starts
 * the making of tasks.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { done } from '../work/factory.fixture.ts'
import { configuring, pairing, startStation } from './api/stations.fixture.ts'
import type { OpenStation } from './api/stations.fixture.ts'
import { startStationControlServer } from './control/control-server.ts'
import { startStationRemoteReportPump } from './control/report-pump.ts'
import { CURRENT_STATION_PROTOCOL_SUPPORT } from '../station/protocol/preface.ts'

// Many Remotes in one process. Each has its home in a folder of its own, under the name of its host, and makes a task in
// its queue once a second.
const [folder = '', centerId = '', ...hosts] = process.argv.slice(2)
const diagnostics = { appVersion: '1', stateSchemaVersion: 1, support: CURRENT_STATION_PROTOCOL_SUPPORT }

const remotes: { readonly host: string; readonly remote: OpenStation }[] = []
for (const host of hosts) {
  const home = `${folder}/${host}`
  const remote = await startStation(home)
  const center = { id: centerId }
  await remote.answer(pairing(center, remote))
  await remote.answer(configuring(center, remote, host))
  const control = await startStationControlServer({
    home,
    diagnostics,
    run: remote.run,
    readiness: () => ({ database: true, workControl: true, simulation: true }),
  })
  await startStationRemoteReportPump({ run: remote.run, control })
  remotes.push({ host, remote })
}
// Works only in a process started with an IPC channel, as send is missing otherwise.
process.send!(remotes.map(({ host, remote }) => [host, remote.id]))

// Without this the endless loop below would outlive the parent.
process.once('disconnect', () => process.exit())
process.once('message', async () => {
  for (let second = 0; ; second++) {
    for (const { host, remote } of remotes) {
      await done(remote.work.workTaskCreate('factory', `q-${host}`, `task ${second}`))
      // With four Remotes the pause is 250 ms, so one pass over all of them takes about a second.
      await sleep(1000 / remotes.length)
    }
  }
})
