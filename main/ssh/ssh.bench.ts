/*
 * Measures what SshTransport adds to the time of a remote echo, with the ssh program called
 * directly as the yardstick. Both sides talk to the same server, started for this run with a
 * temporary folder as its home. Each round appends one time to either list, and the medians of the
 * two lists are the result.
 */
import { execFile } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { type Benchmark, median } from '../../test/benchmark.ts'
import { startSshServer } from '../../test/harness/ssh-server.ts'
import { createAppProcessPlane } from '../process/app-process-plane.ts'
import { oneShot } from './programs.ts'
import { makeRemoteCommand } from './remote-command.ts'
import { parseSshRoute } from './route.ts'
import { SshTransport } from './ssh-transport.ts'

const ROUNDS = 40

async function measure() {
  const folder = mkdtempSync('/tmp/ob-')
  await using server = await startSshServer({ home: folder })
  const processes = createAppProcessPlane()
  const ssh = new SshTransport({
    controlDir: join(folder, 'ssh'),
    sshExecutable: server.program,
    environment: () => Promise.resolve(process.env),
    processes,
  })
  const command = makeRemoteCommand('/bin/echo', ['ready'])
  const route = parseSshRoute({ endpoint: 'box' })
  const run = promisify(execFile)
  const ours: number[] = []
  const bare: number[] = []
  const timed = async (times: number[], work: () => Promise<unknown>) => {
    const start = performance.now()
    await work()
    times.push(performance.now() - start)
  }
  // By turns, since the machine may have other things to do at times.
  for (let round = 0; round < ROUNDS; round++) {
    await timed(ours, () => ssh.run(oneShot(route, command)))
    // The endpoint and the rendered command are the same as on the other side, so the two times
    // differ only by what the transport does around the program.
    await timed(bare, () => run(server.program, ['box', command.render()]))
  }
  // The control folder lies inside the folder removed next, so the transport's processes have to
  // be gone first.
  await processes.drainOnQuit()
  rmSync(folder, { recursive: true, force: true })
  return { ours: median(ours), yardstick: median(bare), unit: 'ms' }
}

export default [
  { name: 'a command on another machine against a bare ssh', limit: 1.3, measure },
] satisfies readonly Benchmark[]
