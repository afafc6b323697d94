/*
 * Checks how an operator learns that work stands still, and how agents learn what the operator has
 * written. Both tests share one application, its home and its log, which are set up before the
 * first of them. The first makes one agent fail and another ask, on two canvases, and ends with
 * nothing held up. The second reads the log of the agents to see which briefing a pulse carried.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { agent, canvas, edge, inbox, queue, region } from '../shared/canvas/fixtures.ts'
import type { OrlendRendererApi } from '../shared/ipc/page-api.ts'
import { HomeWithAgents, standIn } from './harness/agents.ts'
import { startApplication } from './harness/application.ts'
import { becomeCenter, writeAside } from './harness/canvas.ts'
import { forAllTests } from './harness/for-all-tests.ts'

declare const orlend: OrlendRendererApi

/**
 * These three are filled by the setup below, so they can be read inside tests and helpers but not
 * while the module loads.
 */
let home: HomeWithAgents
let page: Page
let log: string

forAllTests(async (things) => {
  home = things.use(new HomeWithAgents())
  log = join(home.path, 'agents.log')
  const env = { ORLEND_DIALOGS: home.dialogs, STAND_IN_FACTORY: '1', STAND_IN_LOG: log }
  ;({ page } = things.use(await startApplication({ home: home.path, env })))
  await becomeCenter(page)
})

/**
 * `place` is spread last and so may override the size. The id serves as the binding of the
 * terminal too, and must differ between the agents.
 */
const seat = (id: string, harness: 'claude' | 'codex', place: object) =>
  agent(
    id,
    {
      host: 'local',
      terminal: { bindingId: id, harness, launch: { kind: 'harness', argv: [harness], cwd: home.path } },
    },
    { width: 260, height: 110, ...place },
  )
const notify = () => page.getByRole('group', { name: 'Notifications' })
const play = (name: string) =>
  page.evaluate((name) => orlend.factoryPauseSet(name, { kind: 'canvas' }, false), name)
const add = (name: string, queue: string, brief: string) =>
  page.evaluate(([name, queue, brief]) => orlend.workTaskCreate(name!, queue!, brief!), [name, queue, brief])

test('what stands still on any canvas is named, until it goes on', async () => {
  await notify().getByText('Nothing is held up.').waitFor()
  // Must come before the factory plays, so that the very first start of this agent ends at once
  // with an error.
  home.replaceTool('codex', `STAND_IN_START="exit 1" exec ${standIn('codex')} "$@"`)
  await writeAside(page, canvas([queue('q'), seat('Miner', 'codex', { x: 400 })], [edge('Miner', 'q')]))
  const shop = canvas(
    [queue('q'), inbox('ask', [], { y: 300 }), seat('Scout', 'claude', { x: 400 })],
    [edge('Scout', 'q'), edge('Scout', 'ask')],
  )
  // A canvas has to be created first, because writing it takes the revision that creating it
  // returns.
  await page.evaluate(async (shop) => {
    await orlend.writeCanvas('shop', shop, (await orlend.createCanvas('shop')).revision)
  }, shop)
  await play('factory')
  await play('shop')
  await add('factory', 'q', 'do the digging')
  await add('shop', 'q', 'ask for the colour')

  const miner = notify().getByRole('button', {
    name: /^Miner end(s|ed) at .* start: “Codex is not logged in”/,
  })
  await miner.waitFor()
  // The task stays in the queue and is counted as waiting, although its agent has failed.
  await page.getByRole('status').filter({ hasText: '1 task waits: Miner end' }).waitFor()
  await notify()
    .getByRole('button', { name: /^Scout asks: .* shop · Answer it/ })
    .click()
  await page.getByRole('textbox', { name: 'Your response' }).fill('Red')
  await page.keyboard.press('Control+Enter')
  await page.getByRole('button', { name: 'Close input requests' }).click()

  // Puts the working tool back. Nobody presses anything after that, so the agent has to be started
  // again by itself for the notice to go.
  home.replaceTool('codex')
  await notify().getByText('Nothing is held up.').waitFor()
})

test('a pulse tells the agents what the operator has just written', async () => {
  const yard = region('yard', { width: 900, height: 600, label: 'Yard' })
  const doc = canvas([yard, seat('Reader', 'claude', { x: 300, y: 100 })])
  await page.evaluate(async (doc) => {
    await orlend.writeCanvas('yard', doc, (await orlend.createCanvas('yard')).revision)
    await orlend.armRegion('yard', 'yard', true)
  }, doc)
  await play('yard')
  await page.getByRole('button', { name: 'Active canvas' }).click()
  await page.getByRole('option', { name: 'yard' }).click()
  await page.locator('[data-id=Reader] [data-occupancy=idle]').waitFor()
  await page.getByRole('button', { name: /^Region slot 1: Yard/ }).click()
  await page.getByRole('button', { name: 'Open fields' }).click()
  // The log is missing until an agent has written to it, which counts as having heard nothing.
  const heard = () =>
    (existsSync(log) ? readFileSync(log, 'utf8') : '').split('\n').filter((line) => line.includes('[pulse]'))

  await page.getByLabel('Region pulse briefing').fill('Do NOT delete any branch.')
  // An agent counts as free half a second after its screen says so.
  await expect
    .poll(async () => {
      // Pressed again on each round, since a pulse that comes too early reaches nobody. The first
      // line heard is the one compared, so a pulse that carried an older briefing would fail the
      // test for good.
      await page.getByRole('button', { name: 'pulse now', exact: true }).click()
      return heard()[0]
    })
    .toContain('Do NOT delete any branch.')
})
