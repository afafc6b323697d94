/*
 * Measures what the application's process costs in processor time and memory while twenty agents
 * work, and how quickly one more, idle seat still answers. All seats are put on the canvas and
 * started; the busy ones first print a long history and are then set to work. Usage is sampled
 * before and after a fixed wait, and only then do the prompts to the idle seat begin. The three
 * benchmarks share the one run through `once`.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { packageApplication } from '../scripts/package/folder.ts'
import type { CanvasNode } from '../shared/canvas/types.ts'
import { HARNESS_IDS, templateFor } from '../shared/harness/templates.ts'
import type { OrlendRendererApi } from '../shared/ipc/page-api.ts'
import type { Benchmark } from './benchmark.ts'
import { HomeWithAgents } from './harness/agents.ts'
import { startApplication, until } from './harness/application.ts'
import { becomeCenter } from './harness/canvas.ts'
import { usage } from './harness/usage.ts'

declare const orlend: OrlendRendererApi

const BUSY = 20
/** More than a terminal remembers: the memory of a long day. */
const LINES_OF_A_DAY = 30_000
const MEASURED_SECONDS = 20
const PROMPTS = 20

interface Measured {
  /**
   * Processor seconds used per second of real time, so 1 stands for one core that is fully busy.
   */
  readonly cores: number
  readonly megabytes: number
  readonly slowestPromptMs: number
}

async function measure(): Promise<Measured> {
  using home = new HomeWithAgents()
  const program = await packageApplication()
  await using app = await startApplication({ program, home: home.path })
  const { page } = app
  await becomeCenter(page)
  // One seat more than the busy ones: the first stays idle and receives the timed prompts.
  const nodes = Array.from({ length: BUSY + 1 }, (_, index) => seatNode(index))
  await show(page, nodes)
  // The seats start side by side, yet `Promise.all` answers in the order of `nodes`, so `idle` is
  // surely `seat-0`.
  const [idle, ...busy] = await Promise.all(nodes.map((node) => start(page, node)))
  // Each call returns only when the seat has shown that it is done, so every history is complete
  // before any work begins.
  for (const seat of busy) await tell(page, seat, `/print ${LINES_OF_A_DAY}`, '● Done')
  // Waits for the echo of the command only, since the work itself has to go on during the
  // measurement.
  for (const seat of busy) await tell(page, seat, '/work 600', '> /work')
  await sleep(3000)

  const before = usage(app.process.pid!)
  const since = performance.now()
  await sleep(MEASURED_SECONDS * 1000)
  const after = usage(app.process.pid!)
  const working = await page.locator('[data-occupancy=working]').count()
  // Agents that had stopped early would make the figures look better than they are, so the run
  // fails instead.
  if (working !== BUSY) throw new Error(`${working} of ${BUSY} agents were at work`)
  // Divides by the time that really passed, as a sleep can last longer than asked. A rise of 8
  // processor seconds over 20 seconds gives 0.4 cores.
  const cores = (after.seconds - before.seconds) / ((performance.now() - since) / 1000)
  const promptTimes: number[] = []
  for (let round = 0; round < PROMPTS; round++) {
    // The round number makes every awaited text different, so leftovers of an earlier prompt
    // cannot end the wait.
    promptTimes.push(await tell(page, idle!, `prompt ${round}`, `> prompt ${round}\r`))
    await sleep(700)
  }
  // The memory is that of the second sample, taken before the prompts were sent.
  return { cores, megabytes: after.megabytes, slowestPromptMs: Math.max(...promptTimes) }
}

/**
 * The harnesses take turns by index, and the cards stand six to a row. Index 20 falls into column
 * 2 of row 3, both counted from 0, which is x 600 and y 450.
 */
function seatNode(index: number): CanvasNode {
  const harness = HARNESS_IDS[index % HARNESS_IDS.length]!
  return {
    id: `agent-${index}`,
    type: 'text',
    text: `${templateFor(harness).displayName} ${index}`,
    x: (index % 6) * 300,
    y: Math.floor(index / 6) * 150,
    width: 260,
    height: 110,
    devev: {
      entity: { kind: 'agent', name: `local:${harness}` },
      host: 'local',
      terminal: { bindingId: `seat-${index}`, harness, launch: { kind: 'harness', argv: [harness] } },
    },
  }
}

/** All their cards are in sight, and follow what the agents do. */
async function show(page: Page, nodes: readonly CanvasNode[]): Promise<void> {
  await page.evaluate(async (added) => {
    const { doc, revision } = await orlend.readCanvas('factory')
    await orlend.writeCanvas('factory', { ...doc, nodes: added }, revision)
  }, nodes)
  await page.reload()
  // `agent-20` becomes ` 20`, the end of the text on the last card.
  await page.getByRole('group', { name: nodes.at(-1)!.id.replace('agent-', ' ') }).waitFor()
}

/** As an operator's double click does it. Answers the seat once it listens. */
async function start(page: Page, { id, devev }: CanvasNode): Promise<string> {
  const { bindingId, harness, launch } = devev!.terminal!
  await page.evaluate((input) => orlend.terminalCreate(input), {
    bindingId,
    harness,
    launch,
    agentKey: devev!.entity!.name,
    canvasName: 'factory',
    nodeId: id,
  })
  const listens = () =>
    page.evaluate(async (seat) => {
      // Only looks on, and gives the lease back after every attempt, so repeated polling leaves
      // none behind. Screen and journal are searched together, as the awaited words may stand in
      // either.
      const attached = await orlend.terminalAttach({ bindingId: seat, mode: 'observe' })
      if (!attached.ok) return false
      await orlend.terminalRelease(attached.lease.leaseId)
      return JSON.stringify([attached.screen, attached.journal]).includes('session id')
    }, bindingId)
  await until(listens, () => `${bindingId} never came up`)
  return bindingId
}

/** Types a prompt and answers how long it took until the terminal showed what was awaited. */
const tell = (page: Page, seat: string, prompt: string, awaited: string) =>
  page.evaluate(
    async ([bindingId, text, end]) => {
      // Writing needs a lease with control, and `takeover` asks for it even if another holds it.
      // Attaching happens before the clock starts, so it is not part of the answer.
      const attached = await orlend.terminalAttach({ bindingId, mode: 'control', takeover: true })
      if (!attached.ok) throw new Error(attached.message)
      const { leaseId } = attached.lease
      const since = performance.now()
      await new Promise<void>((resolve) => {
        let shown = ''
        // The listener is in place before the prompt is written, so even an immediate answer is
        // heard.
        const stop = orlend.onTerminalEvent((event) => {
          if (event.type !== 'output' || event.bindingId !== bindingId) return
          // Output arrives in pieces that may cut the awaited text in two, such as `● Do` and
          // `ne`. The last 200 characters are carried over to join them, so an awaited text must
          // not be much longer than that.
          shown = shown.slice(-200) + event.data
          if (!shown.includes(end)) return
          stop()
          resolve()
        })
        // Not awaited, because the output decides when the promise resolves, not the end of the
        // write.
        void orlend.terminalWrite(leaseId, `${text}\r`)
      })
      const took = performance.now() - since
      await orlend.terminalRelease(leaseId)
      return took
    },
    [seat, prompt, awaited] as const,
  )

let measured: Promise<Measured> | undefined
/**
 * Holds the promise, so the seats are set up once, however many benchmarks ask.
 */
const once = () => (measured ??= measure())

export default [
  {
    name: 'the main process beside twenty busy seats, processor',
    limit: 1,
    measure: async () => ({ ours: (await once()).cores, yardstick: 0.5, unit: 'cores' }),
  },
  {
    name: 'the main process beside twenty busy seats, memory',
    limit: 1,
    measure: async () => ({ ours: (await once()).megabytes, yardstick: 500, unit: 'MB' }),
  },
  {
    name: 'the slowest of twenty prompts to an idle seat beside twenty busy ones',
    limit: 1,
    measure: async () => ({ ours: (await once()).slowestPromptMs, yardstick: 200, unit: 'ms' }),
  },
] satisfies readonly Benchmark[]
