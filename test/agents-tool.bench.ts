/*
 * Compares a listing of tasks by the built `orlend` program with the start of an empty script in
 * the same runtime. A work server runs inside the benchmark, which binds its own process to node
 * `w1`; the timed programs are its children and find the server by the socket path in their
 * environment. The medians of both series are the result.
 */
import { execFile } from 'node:child_process'
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { startWorkControlServer } from '../main/work/control-server.ts'
import { factory, openControlServices } from '../main/work/control.fixture.ts'
import { makeProcessIdentityMap } from '../main/process/identity-map.ts'
import { buildPrograms } from '../scripts/programs.ts'
import { median, type Benchmark } from './benchmark.ts'

const ROUNDS = 40

/** Both in turn, so that whatever else the machine does slows both. */
async function measureStart() {
  const folder = realpathSync(mkdtempSync('/tmp/ob-'))
  const empty = join(folder, 'empty.cjs')
  writeFileSync(empty, '')
  await buildPrograms(folder, process.execPath)
  const processMap = makeProcessIdentityMap()
  processMap.bind(process.pid, { bindingId: 'b1', canvasName: factory, nodeId: 'w1' })
  const server = await startWorkControlServer({
    ...openControlServices().context,
    workHome: folder,
    processMap,
  })
  const env = { ...process.env, ORLEND_WORK_SOCKET: server.socketPath }
  // The time runs from launch to exit, so it includes the start of the runtime. A program that
  // fails rejects here and ends the benchmark.
  const timeOf = async (program: string, ...args: string[]) => {
    const start = performance.now()
    await promisify(execFile)(program, args, { env })
    return performance.now() - start
  }

  const times: { readonly ours: number; readonly bare: number }[] = []
  for (let round = 0; round < ROUNDS; round++) {
    const bare = await timeOf(process.execPath, empty)
    times.push({ bare, ours: await timeOf(join(folder, 'orlend'), 'tasks', 'list', '--target', 'todo') })
  }
  // The server has this folder as its home, so it is shut down before the folder is removed.
  await server.drainOnQuit()
  rmSync(folder, { recursive: true })
  return {
    ours: median(times.map(({ ours }) => ours)),
    yardstick: median(times.map(({ bare }) => bare)),
    unit: 'ms',
  }
}

export default [
  { name: '`orlend tasks list` against an empty program', limit: 1.5, measure: measureStart },
] satisfies readonly Benchmark[]
