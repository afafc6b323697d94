// Runs the application with the agents' real tools, as many of Claude Code, Codex and Grok as are on the PATH, against a
// stand-in of their models' services: without an account, and at no cost. Says how each of their screens was read, and
// whether they begin, work, ask and go on as they should. To be run when a tool has changed; words choose tools.
import { execFileSync } from 'node:child_process'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { SessionObserver } from '../main/terminal/screen/session-observer.ts'
import { agent, canvas, edge, inbox, queue } from '../shared/canvas/fixtures.ts'
import type { HarnessId } from '../shared/canvas/types.ts'
import { resolveManagedLaunch } from '../shared/harness/launch.ts'
import type { OrlendRendererApi } from '../shared/ipc/page-api.ts'
import type { SeatStateEvent } from '../shared/ipc/records/terminal.ts'
import { kill, startApplication } from '../test/harness/application.ts'
import { becomeCenter, writeAside } from '../test/harness/canvas.ts'
import { startModelService } from '../test/harness/model-service.ts'
import { ensureBrowser } from './browser.ts'
import { buildPage } from './build.ts'

declare const orlend: OrlendRendererApi
/** In the page: what has changed since the last look. */
declare let changes: SeatStateEvent[]

const TOOLS = ['claude', 'codex', 'grok'] as const satisfies readonly HarnessId[]
/** The answer that lets a tool into its folder, once it is marked. */
const YES = /[❯›] (?:\d\. )?(?:Yes|Trust)/
/** An agent whose program has ended is started again within a minute. */
const PATIENCE_MS = 120_000
const KEY = `sk-ant-api03-${'0'.repeat(40)}`

const wanted = process.argv.slice(2)
const tools = TOOLS.filter((tool) => wanted.length === 0 || wanted.includes(tool)).filter(
  (tool) => versionOf(tool) !== undefined,
)
if (tools.length === 0) {
  console.error('None of claude, codex and grok is on the PATH.')
  process.exit(1)
}
for (const tool of tools) console.log(`${tool}: ${versionOf(tool)}`)

ensureBrowser()
await buildPage()
using models = await startModelService()
// Codex behaves differently below the folder for temporary files. What was left there can be looked at until the next run.
const home = join(homedir(), '.orlend-agents')
rmSync(home, { recursive: true, force: true, maxRetries: 5 })
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => process.exit(1))
furnish(home, models.url)

await using app = await startApplication({
  home,
  env: {
    ANTHROPIC_BASE_URL: models.url,
    ANTHROPIC_API_KEY: KEY,
    XAI_API_KEY: 'stand-in',
    GROK_MODELS_BASE_URL: `${models.url}/v1`,
  },
})
const { page } = app
await becomeCenter(page)
await page.evaluate(() => {
  Object.assign(globalThis, { changes: [] })
  orlend.onAgentSeatStateChanged((event) => changes.push(event))
})
await writeAside(page, plant())
await page.evaluate(() => orlend.factoryPauseSet('factory', { kind: 'canvas' }, false))

const start = performance.now()
const states = new Map<string, SeatStateEvent>()
/** Prints every change with the end of the screen behind it, for as long as something is awaited. */
async function look(): Promise<void> {
  for (const event of await page.evaluate(() => changes.splice(0))) {
    const { bindingId, state, reason } = event
    const isNews = states.get(bindingId)?.reason !== reason
    states.set(bindingId, event)
    if (!isNews) continue
    const seconds = ((performance.now() - start) / 1000).toFixed(1)
    console.log(`\n${seconds} s  ${bindingId}: ${state}, ${reason}`)
    console.log((await screenOf(bindingId)).slice(-6).join('\n'))
  }
}

let failures = 0
async function step(name: string, holds: () => boolean | Promise<boolean>): Promise<void> {
  const end = performance.now() + PATIENCE_MS
  let isDone = false
  while (!isDone && performance.now() < end) {
    await sleep(50)
    await look()
    isDone = await holds()
  }
  if (!isDone) failures++
  console.log(`\n${isDone ? 'yes' : 'NO'}: ${name}`)
}

const all = (state: string) => () => tools.every((tool) => states.get(tool)?.state === state)
const tasks = async () => (await app.canvas()).nodes.flatMap(({ devev }) => devev?.tasks?.items ?? [])
const questions = async () => (await app.canvas()).nodes.flatMap(({ devev }) => devev?.requests?.items ?? [])
const areDone = async () => (await tasks()).every(({ state }) => state === 'completed')
const timesTold = (id: string) =>
  models.heard.filter((text) => text.includes(`[factory claim] task ${id}`)).length
const addTasks = async (kind: string) => {
  for (const tool of tools)
    await page.evaluate((brief) => orlend.workTaskCreate('factory', 'q', brief), `${kind} ${tool}`)
}

await addTasks('do')
await step('each tool asks about its folder, and needs the operator', all('attention'))
await step('none of them has a task', async () => (await tasks()).every(({ state }) => state === 'submitted'))
for (const tool of tools) await letIn(tool)
await step('let in by hand, they do their tasks', areDone)

await addTasks('ask')
await step('each asks as itself', async () => {
  const askers = (await questions()).map(({ claimedBy }) => claimedBy)
  return new Set(askers).size === tools.length
})
for (const { id } of await questions()) {
  await page.evaluate(
    (id) => orlend.workRequestResolve('factory', 'ask', id, 'As you like.', 'completed'),
    id,
  )
}
await step('each hears the answer, and goes on', areDone)

await addTasks('fail')
await step('each is told its task again when its service has failed, and does it', areDone)

await addTasks('hang')
await step('each is at work', () => models.unanswered.size === tools.length && all('working')())
const interrupted = (await tasks()).filter(({ state }) => state === 'working').map(({ id }) => id)
for (const { pid } of await page.evaluate(() => orlend.terminalList())) kill(pid!)
await step('killed in the middle, they go on', areDone)

const ids = (await tasks()).map(({ id }) => id)
const told = ids.filter((id) => timesTold(id) !== (interrupted.includes(id) ? 2 : 1))
await step('every task was told once in each run', () => told.length === 0)

await app.stop()
for (const line of app.processes()) kill(Number.parseInt(line, 10))
process.exitCode = failures === 0 ? 0 : 1

function versionOf(tool: string): string | undefined {
  try {
    return execFileSync(tool, ['--version'], { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] }).trim()
  } catch {
    return undefined
  }
}

/** What the tools want to know before their first question, and leave to call `orlend`. */
function furnish(home: string, url: string): void {
  const write = (name: string, text: string) => {
    mkdirSync(join(home, name, '..'), { recursive: true })
    writeFileSync(join(home, name), text)
  }
  write('.profile', `PATH="${process.env.PATH}"\n`)
  const customApiKeyResponses = { approved: [KEY.slice(-20)], rejected: [] }
  write(
    '.claude.json',
    JSON.stringify({ hasCompletedOnboarding: true, theme: 'dark', customApiKeyResponses }),
  )
  write('.claude/settings.json', '{"permissions":{"allow":["Bash(orlend *)"]}}')
  write('.codex/rules/default.rules', 'prefix_rule(pattern=["orlend"], decision="allow")\n')
  write(
    '.codex/config.toml',
    `model_provider = "local"\n[model_providers.local]\nname = "Stand-in"\nbase_url = "${url}/v1"\nwire_api = "responses"\n`,
  )
  for (const tool of tools) {
    // Codex and Grok ask only about folders that bring settings.
    write(`${tool}/.codex/config.toml`, 'model = "gpt-6-sol"\n')
    write(`${tool}/.grok/hooks/none.json`, '{"hooks":{}}')
    execFileSync('git', ['init', '-q', join(home, tool)])
  }
}

function plant() {
  const agents = tools.map((tool, n) => {
    const launch = resolveManagedLaunch(tool, { cwd: join(home, tool) })
    const terminal = { bindingId: tool, harness: tool, label: tool, launch }
    return agent(tool, { host: 'local', terminal }, { x: 400 + 300 * n, width: 260, height: 110 })
  })
  return canvas(
    [queue('q'), inbox('ask', [], { y: 200 }), ...agents],
    tools.flatMap((tool) => [edge(tool, 'q'), edge(tool, 'ask')]),
  )
}

async function letIn(tool: HarnessId): Promise<void> {
  if (tool === 'grok') return press(tool, 'y')
  if (!YES.test((await screenOf(tool)).join('\n'))) await press(tool, '\x1b[B')
  await press(tool, '\r')
}

async function press(bindingId: string, key: string): Promise<void> {
  await page.evaluate(
    async ([bindingId, key]) => {
      const attached = await orlend.terminalAttach({ bindingId, mode: 'control', takeover: true })
      if (!attached.ok) throw new Error(attached.message)
      await orlend.terminalWrite(attached.lease.leaseId, key)
      await orlend.terminalRelease(attached.lease.leaseId)
    },
    [bindingId, key] as const,
  )
  await sleep(300)
}

/** The lines with text. */
async function screenOf(bindingId: string): Promise<readonly string[]> {
  const attached = await page.evaluate(async (bindingId) => {
    const attached = await orlend.terminalAttach({ bindingId, mode: 'observe' })
    if (attached.ok) await orlend.terminalRelease(attached.lease.leaseId)
    return attached
  }, bindingId)
  if (!attached.ok) return []
  const { cols, rows, journal } = attached
  const observer = new SessionObserver({ bindingId, epoch: '', cols, rows })
  for (const entry of journal) if (entry.type === 'output') observer.feed(entry.data, entry.seq)
  const { lines } = await observer.snapshot()
  observer.dispose()
  return lines.map((line) => `    ${line.trimEnd()}`).filter((line) => line.trim() !== '')
}
