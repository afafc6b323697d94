/*
 * Measures what a fleet costs the center, and how long an edit takes to show at every healthy
 * Remote. One run starts a center here and the Remotes in a forked process, joins them through
 * forwarded sockets and waits until all show the first canvas. Only then does it set the Remotes
 * to work, count the processor time, and time edits with and without a silent machine enrolled.
 * Both benchmarks at the end read their figures from that single run, so its steps share one
 * canvas generation count and must stay in this order.
 */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { Effect, Layer } from 'effect'
import { agent, canvas, edge, note } from '../../shared/canvas/fixtures.ts'
import type { InstallationId } from '../../shared/work/types.ts'
import { type Benchmark, median } from '../../test/benchmark.ts'
import { startSshServer } from '../../test/harness/ssh-server.ts'
import type { Run } from '../base/subsystem.ts'
import { setHostsSnapshot } from '../hosts/routing-snapshot.ts'
import { Ssh } from '../ssh/ssh-service.ts'
import type { SshTransport } from '../ssh/ssh-transport.ts'
import { SettingsLive } from '../state/settings-service.ts'
import { StateEngine } from '../state/state-engine.ts'
import { becomeCenter, startStation } from './api/stations.fixture.ts'
import { streamsOf } from './control/control-server.ts'
import { CURRENT_STATION_PROTOCOL_SUPPORT } from '../station/protocol/preface.ts'
import { startFleet } from './start-fleet.ts'
import type { FleetServices } from './start-fleet.ts'

const REMOTES = 30
const SECONDS = 20
const EDITS = 15
const HOSTS = Array.from({ length: REMOTES }, (_, n) => `r-${n}`)
/** It takes connections, and never says a word. */
const BROKEN = 'broken'

/** Every Remote has a queue and an agent on the canvas. */
const plant = (text: string) =>
  canvas(
    [
      note('edited', undefined, { text }),
      ...HOSTS.flatMap((host) => [
        note(`q-${host}`, { entity: { kind: 'task' }, host }),
        agent(`a-${host}`, { host, terminal: { bindingId: `b-${host}`, harness: 'claude' } }),
      ]),
    ],
    HOSTS.map((host) => edge(`a-${host}`, `q-${host}`)),
  )

/** One Ruvoded Center and its Remotes, with everything between them but the relay. */
async function measure() {
  // The path of a Unix socket has to fit in about a hundred bytes, and the control sockets lie
  // four levels below this folder, so its own name must be short.
  const folder = mkdtempSync('/tmp/of-')
  await using machine = await startSshServer({ home: folder })
  const center = await startStation(join(folder, 'center'))
  await becomeCenter(center)
  const script = join(import.meta.dirname, 'remotes.fixture.ts')
  const env = { ...process.env, ORLEND_BENCH_PAST: '' }
  const remotes = fork(script, [folder, center.id, ...HOSTS], { execArgv: process.execArgv, env })
  const broken = createServer(() => {}).listen(join(folder, 'broken.sock'))
  try {
    // The message carries pairs of host id and installation id. Nothing is awaited between the
    // fork and this listener, so the message cannot be missed.
    const [ids] = (await once(remotes, 'message')) as [[string, InstallationId][]]
    // From ssh endpoint to the local socket that leads there. The snapshot below uses each host id
    // as its endpoint too, which is what makes the lookup in the ssh object work.
    const doors = new Map([[BROKEN, join(folder, 'broken.sock')]])
    for (const host of HOSTS) {
      doors.set(host, await machine.forward(join(folder, host, '.orlend/station/control.sock')))
    }
    setHostsSnapshot(
      [...HOSTS, BROKEN].map((id) => ({
        id,
        label: id,
        kind: 'remote',
        sshEndpoint: id,
        capabilities: ['terminal'],
      })),
    )
    const enrol = (hostId: string, stationInstallationId: InstallationId) =>
      center.run(center.targets.bind({ hostId, stationInstallationId }))
    for (const [host, id] of ids) await enrol(host, id)
    await center.run(center.canvases.write('factory', plant('first')))

    // Every command is answered with Linux, and a connection goes straight to the door of its
    // endpoint. A socket that fails to open rejects through once.
    const ssh = {
      run: async () => ({ stdout: 'Linux\n', stderr: '' }),
      connectWithExitObservation: async ({ route: { endpoint } }, use) => {
        const socket = connect(doors.get(endpoint)!)
        await once(socket, 'connect')
        return use(streamsOf(socket) as never)
      },
    } as Pick<SshTransport, 'run' | 'connectWithExitObservation'> as SshTransport
    const others = Layer.merge(
      Layer.succeed(Ssh)(ssh),
      Layer.provide(SettingsLive, Layer.succeed(StateEngine)(center.state)),
    )
    const run: Run<FleetServices> = (operation) => center.run(Effect.provide(operation, others))
    const diagnostics = {
      appVersion: '1',
      stateSchemaVersion: 1,
      support: CURRENT_STATION_PROTOCOL_SUPPORT,
    }
    const { supervisor, stop } = await startFleet({ run, diagnostics })
    // Polls every 5 ms for at most a minute, so a measured time is only about that exact. A Remote
    // without a projection yields NaN, which is never large enough to count.
    const allShow = async (generation: number) => {
      const isShown = () =>
        supervisor
          .statuses()
          .filter(({ remoteStatus }) => Number(remoteStatus?.projection?.generation) >= generation).length
      for (const end = performance.now() + 60_000; isShown() < REMOTES; await sleep(5)) {
        if (performance.now() > end) throw new Error(`Only ${isShown()} Remotes are up to date`)
      }
    }
    await allShow(1)

    // Two seconds pass before the first reading, which keeps the onset of the work out of the
    // load.
    remotes.send('work')
    await sleep(2000)
    // Counts this process alone: what the forked Remotes use is not in it.
    const before = process.cpuUsage()
    await sleep(SECONDS * 1000)
    const { user, system } = process.cpuUsage(before)

    let edits = 0
    const timeOfEdit = async () => {
      const start = performance.now()
      await center.run(center.canvases.write('factory', plant(`edit ${++edits}`)))
      // The first canvas was generation 1, so edit 1 is shown with generation 2, and the count
      // runs on through both series.
      await allShow(edits + 1)
      return performance.now() - start
    }
    // By turns, since the machine may have other things to do at times.
    const alone: number[] = []
    const beside: number[] = []
    // Each turn makes one edit without the broken machine and one with it, then removes it again,
    // so the next turn starts clean.
    while (beside.length < EDITS) {
      alone.push(await timeOfEdit())
      await enrol(BROKEN, 'silent')
      beside.push(await timeOfEdit())
      await center.run(center.targets.remove(BROKEN))
    }
    await stop()
    // The usage is in microseconds: 10,000,000 of them over 20 seconds are 0.5 cores.
    return { load: (user + system) / 1e6 / SECONDS, alone: median(alone), beside: median(beside) }
  } finally {
    remotes.kill('SIGKILL')
    broken.close()
    await center.close()
    // Comes last, since the center and the Remotes have their files and sockets in this folder.
    rmSync(folder, { recursive: true, force: true })
  }
}

/**
 * Holds the promise and not its result, so a second caller joins a run that is still going, and a
 * failed run fails both benchmarks.
 */
let measured: ReturnType<typeof measure> | undefined

export default [
  {
    name: `${REMOTES} Remotes that each report once a second`,
    limit: 1,
    measure: async () => ({ ours: (await (measured ??= measure())).load, yardstick: 0.5, unit: 'cores' }),
  },
  {
    name: `an edit reaches ${REMOTES} Remotes at work beside a broken one`,
    limit: 1.3,
    measure: async () => {
      const { alone, beside } = await (measured ??= measure())
      return { ours: beside, yardstick: alone, unit: 'ms' }
    },
  },
] satisfies readonly Benchmark[]
