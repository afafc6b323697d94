/*
 * Measures how long a large output takes to appear in the view of a herdr pane, against the same
 * output in a terminal of the application. Both are opened from one canvas and stay open together
 * while they are timed. The browser connection that set them up is closed first, and a second,
 * lighter one waits for the last line. Each round times the terminal and then the pane, and the
 * medians are handed to the benchmark.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { unwatchedPage } from '../platform/testing/unwatched-page.ts'
import { packageApplication } from '../scripts/package/folder.ts'
import type { CanvasDoc } from '../shared/canvas/types.ts'
import { type Benchmark, median } from './benchmark.ts'
import { HomeWithAgents } from './harness/agents.ts'
import { startApplication } from './harness/application.ts'
import { becomeCenter, writeAside } from './harness/canvas.ts'
import { Flood, untilShown } from './harness/flood.ts'
import { StandInHerdr } from './harness/herdr.ts'
import { idle } from './harness/usage.ts'

const ROUNDS = 3

/** Both stand side by side, so that they are of one size, and take turns. */
async function measure() {
  using home = new HomeWithAgents()
  using flood = new Flood()
  await using herdr = new StandInHerdr(home.path)
  await herdr.start()
  const { root_pane: pane } = await herdr.ask('workspace.create', { cwd: home.path })
  await using app = await startApplication({ home: home.path, program: await packageApplication() })
  const { page } = app
  await becomeCenter(page)
  await writeAside(page, canvasWith(pane, flood.command('native')))
  await page.reload()
  for (const name of ['native', 'pane']) {
    // Pinned, so that opening the second view leaves the first in place.
    await page.getByRole('group', { name }).dblclick()
    await page.getByRole('button', { name: 'Pin', exact: true }).click()
  }
  await page.getByRole('button', { name: /^Layout/ }).click()
  await page.getByText(/^control · /).waitFor()
  await sleep(2000)
  await page.context().browser()!.close()

  const unwatched = await unwatchedPage(app.userData, 'renderer.orlend-app')
  // The clock starts before `print` is called, so the time to set off the output counts. The end
  // is the moment the page reports, so waiting for the application to become idle does not.
  const timeUntilShown = async (print: () => string | Promise<string>) => {
    const start = Date.now()
    const { at } = await unwatched.evaluate(untilShown, await print())
    // The application may still read for itself what its page has long shown.
    await idle(app.process.pid!)
    return at - start
  }
  // A bare newline would move the cursor down without taking it back to the first column.
  const text = flood.text.replaceAll('\n', '\r\n')
  const file = join(flood.folder, 'pane')
  const ours: number[] = []
  const native: number[] = []
  // Taking turns spreads a slow spell of the machine over both sides, and the median of three
  // drops a single outlier.
  for (let round = 1; round <= ROUNDS; round++) {
    native.push(await timeUntilShown(() => flood.start('native', round)))
    // Carries the number of the round, so that the line of an earlier round still on the screen is
    // not taken for this one.
    const lastLine = `that was all of pane ${round}`
    writeFileSync(file, `${text}${lastLine}\r\n`)
    const print = () => herdr.ask('pane.print', { pane_id: pane.pane_id, file })
    // The answer of the server is of no use here. What has to be passed on is the line to wait
    // for.
    ours.push(await timeUntilShown(() => print().then(() => lastLine)))
  }
  unwatched.close()
  return { ours: median(ours), yardstick: median(native), unit: 'ms' }
}

interface Pane {
  readonly pane_id: string
  readonly terminal_id: string
}

/**
 * The texts `native` and `pane` are the names by which the cards are found. At a height of 120,
 * the second at 200 leaves a gap of 80.
 */
function canvasWith({ pane_id, terminal_id }: Pane, argv: readonly string[]): CanvasDoc {
  const card = { type: 'text', width: 240, height: 120, x: 0 } as const
  const terminal = { bindingId: 'native', launch: { kind: 'command', argv } } as const
  const herdr = { host: 'local', paneId: pane_id, terminalId: terminal_id }
  return {
    nodes: [
      { ...card, id: 'native', text: 'native', y: 0, devev: { entity: { kind: 'terminal' }, terminal } },
      { ...card, id: 'pane', text: 'pane', y: 200, devev: { entity: { kind: 'herdr' }, herdr } },
    ],
    edges: [],
  }
}

export default [
  {
    name: '50 MB from a herdr pane to its view, against a terminal of our own',
    limit: 1.3,
    measure,
  },
] satisfies Benchmark[]
