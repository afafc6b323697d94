/*
 * Measures what the control server costs the main process, and how long its slowest call takes,
 * while many agents use it. A run fills a real factory with tasks, starts the server in this
 * process and lets a child process make the calls. The child prints its times as JSON, together
 * with those of a bare server as a yardstick. Both benchmarks read the same run.
 */
import { execFile, spawn } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { agent, canvas, edge, queue } from '../../shared/canvas/fixtures.ts'
import type { Benchmark } from '../../test/benchmark.ts'
import { makeProcessIdentityMap } from '../process/identity-map.ts'
import { readUnixPeerPid } from '../process/unix-peer.ts'
import { startWorkControlServer } from './control-server.ts'
import { done, openFactory } from './factory.fixture.ts'
import { createSeatBlocks, stopDirectiveFromBlock } from './seat-blocks.ts'

const AGENTS = 20
const TASKS = 2000
const CALLS_PER_SECOND = 10
const SECONDS = 10
const SLOWEST_CALL_MS = 50
const CORES = 1 / 3

const ids = Array.from({ length: AGENTS }, (_, index) => `w${index}`)
const nodes = ids.map((id) => agent(id, { terminal: { bindingId: `binding-${id}`, harness: 'claude' } }))
const plant = canvas(
  [...nodes, queue('todo'), queue('short')],
  ids.flatMap((id) => [edge(id, 'todo'), edge(id, 'short')]),
)

/** All agents at once: each looks around, lists its tasks and reports on one in a queue that holds the work of months. */
async function measureCalls() {
  // Kept short, because the socket lies below it and the system allows a socket path only about a
  // hundred bytes.
  const home = mkdtempSync('/tmp/ow-')
  const factory = await openFactory(home)
  await factory.run(factory.canvases.write('plant', plant))
  const tasks: string[] = []
  for (let task = 0; task < TASKS; task++) {
    tasks.push((await done(factory.work.workTaskCreate('plant', 'todo', `Task ${task}`))).id)
  }
  const processMap = makeProcessIdentityMap()
  const seats = ids.map((id) => {
    // Does nothing, but has a real process id that can be bound to a seat.
    const seat = spawn('sleep', ['600'])
    processMap.bind(seat.pid!, { bindingId: `binding-${id}`, canvasName: 'plant', nodeId: id })
    return seat
  })
  // Gives the lookups to the seats in turn: with 20 agents the 21st lookup gets the first seat
  // again.
  let calls = 0
  const server = await startWorkControlServer({
    run: factory.run,
    version: '1.2.3',
    gates: {
      ...createSeatBlocks(),
      seatPaused: () => false,
      markHeldBack: () => {},
      markStored: () => {},
      stopDirectiveFromBlock,
    },
    workHome: join(home, 'work'),
    processMap,
    // One program calls for all of them, and one caller may have few connections at a time.
    readPeerPid: async (socket) => (await readUnixPeerPid(socket)) && seats[calls++ % AGENTS]!.pid,
  })
  const token = readFileSync(server.tokenPath, 'utf8').trim()
  // Three requests for each of the first 20 tasks, so 60 in all. The list is asked of the empty
  // queue, the messages go to the full one.
  const requests = tasks.slice(0, AGENTS).flatMap((taskId) => [
    { token, op: 'onboard' },
    { token, op: 'tasks.list', args: { target: 'short' } },
    { token, op: 'msg.send', args: { target: 'todo', taskId, text: 'Half of the tests pass.' } },
  ])
  const callers = join(import.meta.dirname, 'control-callers.fixture.ts')
  const args = [callers, server.socketPath, JSON.stringify(requests), AGENTS, CALLS_PER_SECOND, SECONDS]
  const [start, cpu] = [performance.now(), process.cpuUsage()]
  // A process of its own, so that its work does not count in `cpuUsage` here. It must be awaited
  // without blocking, as this process has to answer it.
  const { stdout } = await promisify(execFile)(process.execPath, args.map(String))
  const { user, system } = process.cpuUsage(cpu)
  const elapsed = performance.now() - start
  const { ours, bare, bareCpu } = JSON.parse(stdout) as Record<'ours' | 'bare' | 'bareCpu', number>
  for (const seat of seats) seat.kill()
  // The server goes before the factory that its requests need, and the folder last.
  await server.drainOnQuit()
  await factory.close()
  rmSync(home, { recursive: true })
  // Microseconds become milliseconds before the division: 2,000,000 µs within 10,000 ms are 0.2
  // cores.
  return { ours, bare, cores: (user + system) / 1000 / elapsed, bareCores: bareCpu / elapsed }
}

let measured: ReturnType<typeof measureCalls> | undefined
/**
 * Keeps the promise, not the result, so a second caller joins a run that is still under way.
 */
const calls = () => (measured ??= measureCalls())
const name = `${AGENTS} agents that call ${CALLS_PER_SECOND} times a second`

// On a machine that others keep busy even a server that does nothing is late and takes long, and one that works still more.
export default [
  {
    name: `${name}, the main process`,
    limit: 1,
    measure: async () => {
      const { cores, bareCores } = await calls()
      // If the bare server takes 0.05 cores, five times that is 0.25 and the limit stays at a
      // third; at 0.1 it rises to 0.5.
      return { ours: cores, yardstick: Math.max(CORES, 5 * bareCores), unit: 'cores' }
    },
  },
  {
    name: `${name}, the slowest call`,
    limit: 1,
    measure: async () => {
      const { ours, bare } = await calls()
      // The same for the time: a bare call of 10 ms leaves the limit at 50 ms, one of 20 ms raises
      // it to 80 ms.
      return { ours, yardstick: Math.max(SLOWEST_CALL_MS, 4 * bare), unit: 'ms' }
    },
  },
] satisfies readonly Benchmark[]
