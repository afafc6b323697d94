import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { CanvasNode } from '../shared/canvas/types.ts'
import type { OrlendRendererApi } from '../shared/ipc/page-api.ts'
import { HomeWithAgents, idle, screen, standIn } from './harness/agents.ts'
import { type RunningApplication, startApplication } from './harness/application.ts'
import { becomeCenter, rest, writeAside } from './harness/canvas.ts'
import { forAllTests } from './harness/for-all-tests.ts'

declare const orlend: OrlendRendererApi

let app: RunningApplication
let page: Page

const AGENTS = 20
/**
 * Only these three get a terminal; the other seventeen are cards without a program.
 */
const ASKING = [3, 11, 17]
const ASKING_IDS = ASKING.map((index) => `agent-${index}`)

/**
 * Cards lie in rows of five. Index 11 gives x = (11 % 5) * 300 = 300 and y = floor(11 / 5) * 150 =
 * 300. A card measures 260 by 110, which leaves 40 free between neighbours both ways.
 */
const agent = (index: number): CanvasNode => ({
  id: `agent-${index}`,
  type: 'text',
  text: `Worker ${index}`,
  x: (index % 5) * 300,
  y: Math.floor(index / 5) * 150,
  width: 260,
  height: 110,
  devev: {
    entity: { kind: 'agent', name: 'local:claude' },
    host: 'local',
    terminal: {
      bindingId: `seat-${index}`,
      harness: 'claude',
      launch: { kind: 'harness', argv: ['claude'] },
    },
  },
})
/**
 * Encloses the grid by position alone. The cards end at 4 * 300 + 260 = 1460 across and 3 * 150 +
 * 110 = 560 down, the group at 1520 and 660. A fifth row would end at 710, so more agents need a
 * taller group.
 */
const YARD: CanvasNode = {
  id: 'yard',
  type: 'group',
  label: 'Yard',
  x: -40,
  y: -40,
  width: 1560,
  height: 700,
}

forAllTests(async (things) => {
  const home = things.use(new HomeWithAgents())
  home.replaceTool('claude', `STAND_IN_START=trust exec ${standIn('claude')} "$@"`)
  app = things.use(await startApplication({ home: home.path, env: { ORLEND_DIALOGS: home.dialogs } }))
  page = app.page
  await page.setViewportSize({ width: 1320, height: 900 })
  await becomeCenter(page)
  const nodes = Array.from({ length: AGENTS }, (_, index) => agent(index))
  await writeAside(page, { nodes: [YARD, ...nodes], edges: [] })
  await page.getByRole('button', { name: /^Region slot 1: Yard/ }).waitFor()
})

const bar = () => page.getByRole('region', { name: 'RTS bottom bar' })
const key = (name: string) => bar().getByRole('button', { name, exact: true })
const shows = (text: string | RegExp) => expect.poll(() => screen(page)).toMatch(text)
/** The card that has the keyboard. */
const focused = () => page.evaluate<string | null>('document.activeElement.getAttribute("data-id")')
/**
 * The reduce chains the promises, so a key goes out only when the one before it is done.
 */
const press = (...keys: readonly string[]) =>
  keys.reduce((done, one) => done.then(() => page.keyboard.press(one)), Promise.resolve())

/** Starts an agent out of sight; it begins with a question. */
async function start({ devev, id }: CanvasNode): Promise<void> {
  const { bindingId, harness, launch } = devev!.terminal!
  const agentKey = devev!.entity!.name
  const seat = { bindingId, harness, launch, agentKey, canvasName: 'factory', nodeId: id }
  await page.evaluate((input) => orlend.terminalCreate(input), seat)
  await page.locator(`[data-id="${id}"] [data-occupancy=attention]`).waitFor()
}

test('of twenty agents three ask, and are answered without the mouse', async () => {
  await Promise.all(ASKING.map((index) => start(agent(index))))
  await page.getByRole('button', { name: 'Region slot 1: Yard, attention' }).waitFor()

  const answered = new Set<string>()
  // The order in which agents come up is not fixed, so each round accepts whichever has no answer
  // yet. The bar counts down 3, 2, 1, and `needs?` also matches the singular of the last round.
  for (const _ of ASKING) {
    const waiting = ASKING_IDS.filter((id) => !answered.has(id))
    await bar()
      .getByText(new RegExp(`^${waiting.length} needs? you`))
      .waitFor()
    await press('Space')
    await expect.poll(focused).toBeOneOf(waiting)
    await rest(page)
    // Taken down before Enter opens the terminal, because `focused` reads whatever element is
    // active at the time of the call.
    const id = (await focused())!
    await press('Enter')
    await shows('Trust this folder?')
    await press('ArrowDown', 'Enter')
    await idle(page)
    await press('Control+F6', 'Enter')
    // Without this wait the next round could still find this agent among those that need the
    // operator.
    await page.locator(`[data-id="${id}"] [data-occupancy=idle]`).waitFor()
    answered.add(id)
  }
  expect([...answered].toSorted()).toEqual(ASKING_IDS.toSorted())
  await page.getByRole('button', { name: 'Region slot 1: Yard, idle' }).waitFor()
})

test('a region is put on a key, armed and pulsed; the kernel tells what came of it', async () => {
  await press('Escape', '1')
  await bar().getByText('command · region').waitFor()
  await key('Arm region').click()
  await key('Disarm region').waitFor()
  await key('Pulse region').click()
  await bar().getByText('Yard pulsed · 0 agents · dry').waitFor()
  await key('Pause region').click()
  await page.getByRole('button', { name: 'Region slot 1: Yard, paused' }).waitFor()

  await key('Open fields').click()
  await page.getByLabel('Region pulse briefing').fill('Look at your queue')
  await page.getByRole('button', { name: 'Close fields' }).last().click()
  // Fetches the canvas anew at each poll. It gives undefined when the group has no region, which
  // is what the undo has to bring back.
  const briefing = async () => (await app.canvas()).nodes.find(({ id }) => id === 'yard')?.devev?.region
  await expect.poll(briefing).toEqual({ instruction: 'Look at your queue' })
  await press('Control+z')
  await expect.poll(briefing).toBeUndefined()
})
