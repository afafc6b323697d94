import { execFile } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { Effect } from 'effect'
import { agent, edge, queue } from '../../shared/canvas/fixtures.ts'
import type { Benchmark } from '../../test/benchmark.ts'
import { openCanvases } from '../canvas/canvases.fixture.ts'
import { makeProcessIdentityMap } from '../process/identity-map.ts'
import { startWorkControlServer } from './control-server.ts'
import { openControlServices } from './control.fixture.ts'
import { WorkService } from './work-service.ts'

const AGENTS = 20
const CALLS_PER_SECOND = 10
const SECONDS = 5
const SLOWEST_CALL_MS = 50

const ids = Array.from({ length: AGENTS }, (_, index) => `w${index}`)
const nodes = ids.map((id) => agent(id, { terminal: { bindingId: `binding-${id}`, harness: 'claude' } }))
const queues = ids.map((id) => queue(`todo-${id}`))
const factory = { nodes: [...nodes, ...queues], edges: ids.map((id) => edge(id, `todo-${id}`)) }

/** All agents at once, over real canvases and with a work service that does nothing. */
async function measureCalls() {
  const canvases = await openCanvases()
  canvases.tamper("INSERT INTO station_known_installations VALUES ('here', 'now')")
  canvases.tamper("INSERT INTO station_installation VALUES (1, 'here', 'now')")
  canvases.tamper(
    "INSERT INTO station_configuration VALUES (1, 'command-center', 'local', NULL, NULL, 0, 'now')",
  )
  await canvases.run(canvases.service.write('factory', factory))
  const processMap = makeProcessIdentityMap()
  processMap.bind(process.pid, { bindingId: 'binding-w0', canvasName: 'factory', nodeId: 'w0' })
  const services = openControlServices()
  const work = await services.context.run(WorkService)
  const server = await startWorkControlServer({
    ...services.context,
    run: (operation) => canvases.run(Effect.provideService(operation, WorkService, work)),
    workHome: join(canvases.home, 'work'),
    processMap,
  })
  const token = readFileSync(server.tokenPath, 'utf8').trim()
  const requests = [
    { token, op: 'onboard' },
    { token, op: 'tasks.list', args: { target: 'todo-w0' } },
    { token, op: 'tasks.claim', args: { target: 'todo-w0', task: 'a' } },
  ]
  const callers = join(import.meta.dirname, 'control-callers.fixture.ts')
  const args = [callers, server.socketPath, JSON.stringify(requests), AGENTS, CALLS_PER_SECOND, SECONDS]
  const [start, cpu] = [performance.now(), process.cpuUsage()]
  const { stdout } = await promisify(execFile)(process.execPath, args.map(String))
  const { user, system } = process.cpuUsage(cpu)
  const cores = (user + system) / 1000 / (performance.now() - start)
  await server.drainOnQuit()
  await canvases.discard()
  return { ...(JSON.parse(stdout) as { readonly ours: number; readonly bare: number }), cores }
}

let measured: ReturnType<typeof measureCalls> | undefined
const calls = () => (measured ??= measureCalls())
const name = `${AGENTS} agents that call ${CALLS_PER_SECOND} times a second`

export default [
  {
    name: `${name}, the main process`,
    limit: 1,
    measure: async () => ({ ours: (await calls()).cores, yardstick: 1 / 3, unit: 'cores' }),
  },
  {
    name: `${name}, the slowest call`,
    limit: 1,
    // On a machine that others keep busy even a server that does nothing is late, and one that works still later.
    measure: async () => {
      const { ours, bare } = await calls()
      return { ours, yardstick: Math.max(SLOWEST_CALL_MS, 4 * bare), unit: 'ms' }
    },
  },
] satisfies readonly Benchmark[]
