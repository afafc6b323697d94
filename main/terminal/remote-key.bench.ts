/*
 * Measures how long a key takes to come back from a terminal on another machine, through the app's
 * own line and through a bare ssh session. Both go through one ssh server on this computer, slowed
 * down by the same delay, while another process holds the terminals. The keys alternate between
 * the two, one at a time, and the medians are compared.
 */
import { fork, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { type Benchmark, median } from '../../test/benchmark.ts'
import { startSshServer } from '../../test/harness/ssh-server.ts'
import { setHostsSnapshot } from '../hosts/routing-snapshot.ts'
import { createAppProcessPlane } from '../process/app-process-plane.ts'
import { SshTransport } from '../ssh/ssh-transport.ts'
import { connectTerminals } from './terminal-line.ts'

const KEYS = 200
const REST_MS = 20
/** In each direction. */
const LINE_MS = 10

/** From the key until the program's answer is here. */
async function measure() {
  const home = mkdtempSync('/tmp/ok-')
  const remote = fork(join(import.meta.dirname, 'far-terminals.fixture.ts'), [home], {
    execArgv: process.execArgv,
  })
  // The other process has to report first, since the terminal named "far" is reached through it.
  await once(remote, 'message')
  await using server = await startSshServer({ home })
  // Both sides pay this delay, about 20 ms for a key and its answer, so it does not favour either
  // of them.
  server.line.slowDown(LINE_MS)
  setHostsSnapshot([
    { id: 'box', label: 'Box', kind: 'remote', sshEndpoint: 'box', capabilities: ['terminal'] },
  ])
  const processes = createAppProcessPlane()
  const ssh = new SshTransport({
    controlDir: join(home, 'ssh'),
    sshExecutable: server.program,
    environment: () => Promise.resolve(process.env),
    processes,
  })
  const { client, close } = await connectTerminals(ssh, 'box')
  const attached = await client.attach({ bindingId: 'far', mode: 'control' })
  if (!attached.ok) throw new Error(attached.message)
  // Standard input is a pipe here, and -tt asks for a terminal all the same. That terminal echoes
  // the key; cat itself would wait for the end of the line.
  const bare = spawn(server.program, ['-tt', 'box', 'cat'], { stdio: ['pipe', 'pipe', 'ignore'] })
  // Both listeners call whatever stands here, without telling whose output it was. That works
  // because only one key is under way at a time, with a rest after each answer.
  let heard = () => {}
  client.subscribe(({ type }) => type === 'output' && heard())
  bare.stdout.on('data', () => heard())
  const timeOf = async (press: () => unknown) => {
    const answer = new Promise<void>((done) => (heard = done))
    const start = performance.now()
    // The output is what counts, so the promise of the write is not awaited. The listener is
    // already in place by now, or a quick answer could be missed.
    void press()
    await answer
    const time = performance.now() - start
    await sleep(REST_MS)
    return time
  }
  const ours: number[] = []
  const theirs: number[] = []
  // By turns, since the machine may have other things to do at times.
  for (let key = 0; key < KEYS; key++) {
    theirs.push(await timeOf(() => bare.stdin.write('x')))
    ours.push(await timeOf(() => client.write(attached.lease.leaseId, 'x')))
  }
  bare.kill()
  await close()
  // Closing the channel lets the other process end. Its exit is awaited before the home folder
  // that it uses is removed.
  remote.disconnect()
  await once(remote, 'exit')
  await processes.drainOnQuit()
  rmSync(home, { recursive: true, force: true })
  return { ours: median(ours), yardstick: median(theirs), unit: 'ms' }
}

export default [
  { name: 'a key in a terminal of another machine against a bare ssh session', limit: 1.3, measure },
] satisfies readonly Benchmark[]
