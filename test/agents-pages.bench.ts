/*
 * Measures how long a script evaluation takes when an agent asks for it in a page at rest. A small
 * local server supplies the page, an agent is added and joined to it by an edge, and commands open
 * the page and run the timing script, whose `ms` is the result. The yardstick is a fixed budget
 * and not a second measurement.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { edge } from '../shared/canvas/fixtures.ts'
import type { Benchmark } from './benchmark.ts'
import { addAgent, commandsOf, HomeWithAgents, screen } from './harness/agents.ts'
import { startApplication, until } from './harness/application.ts'
import { becomeCenter, writeAside } from './harness/canvas.ts'

const BUDGET_MS = 50

async function measureEvaluation() {
  const site = createServer((_request, response) => {
    response.setHeader('content-type', 'text/html').end('<!doctype html><title>Quiet</title>')
  })
  // Port 0 lets the system choose a free one, which is known only once the server listens; the
  // page's URL is built from it later.
  await new Promise<void>((done) => site.listen(0, '127.0.0.1', done))
  using home = new HomeWithAgents()
  const env = { ORLEND_E2E_HOSTS: 'quiet.example.com=93.184.215.14>127.0.0.1' }
  await using app = await startApplication({ home: home.path, env })
  const { page } = app
  await becomeCenter(page)
  await addAgent(page, 'Claude Code', 'opus', 'high')
  await until(
    async () => (await screen(page)).includes('❯'),
    () => 'the agent never came up',
  )
  // The agent may be up before its card is stored.
  let doc = await app.canvas()
  while (doc.nodes.length === 0) doc = await app.canvas()
  const url = `http://quiet.example.com:${(site.address() as AddressInfo).port}/`
  const devev = { entity: { kind: 'page' }, browser: { profile: 'personal' } }
  const webPage = { id: 'quiet', type: 'link', x: 0, y: 900, width: 260, height: 110, url, devev } as const
  await writeAside(page, {
    ...doc,
    nodes: [...doc.nodes, webPage],
    edges: [edge(doc.nodes[0]!.id, webPage.id)],
  })
  const run = commandsOf(app)
  await run(`orlend browser open --target ${webPage.id}`)
  const script = join(import.meta.dirname, 'harness', 'time-evaluations.ts')
  const { ms } = await run(`${process.execPath} ${script} ${webPage.id}`)
  // `close` by itself does not cut a connection in use, and one that the browser still holds would
  // keep the server open.
  site.close().closeAllConnections()
  return { ours: ms as number, yardstick: BUDGET_MS, unit: 'ms' }
}

export default [
  { name: 'an agent evaluates a script in a quiet page', limit: 1, measure: measureEvaluation },
] satisfies readonly Benchmark[]
