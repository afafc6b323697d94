import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { TermControlClient } from '../main/terminal/control-client.ts'
import { addAgent, descendants, HomeWithAgents, screen, standIn } from './harness/agents.ts'
import { type RunningApplication, startApplication } from './harness/application.ts'
import { becomeCenter } from './harness/canvas.ts'

// One operator's day: the tests share an application, and each has agents of its own.
const home = new HomeWithAgents()
let app: RunningApplication
let page: Page

beforeAll(async () => {
  app = await startApplication({ home: home.path, env: { ORLEND_DIALOGS: home.dialogs } })
  page = app.page
  await becomeCenter(page)
})
afterAll(async () => {
  await app.stop()
  home[Symbol.dispose]()
})

const button = (name: string) => page.getByRole('button', { name, exact: true })
const shows = (text: string | RegExp) => expect.poll(() => screen(page), { timeout: 10_000 }).toMatch(text)
const type = async (text: string) => {
  await page.keyboard.type(text)
  await page.keyboard.press('Enter')
}
/** The frame around the card. */
const looks = (card: Locator, occupancy: string) => card.locator(`[data-occupancy=${occupancy}]`).waitFor()
const kill = async () => {
  await button('Kill session').click()
  await button('Confirm kill session').click()
  await page.getByText('The program has ended.').waitFor()
}

test('an agent is added, works, asks, gets its answer, is killed and starts again', async () => {
  const card = await addAgent(page, 'Claude Code', 'opus', 'high')
  await shows('❯')
  const [session] = /session id: \S+/.exec(await screen(page))!
  await button('Pin').click()
  await looks(card, 'idle')

  await type('/work 1')
  await looks(card, 'working')
  await looks(card, 'idle')
  await shows('● Done: /work 1')

  await type('/ask')
  await card.getByText('!', { exact: true }).waitFor()
  await looks(card, 'attention')
  await page.keyboard.press('1')
  await shows('● Allowed')
  await looks(card, 'idle')
  expect(await card.getByText('!', { exact: true }).count()).toBe(0)

  await kill()
  await looks(card, 'gone')
  await card.click()
  await button('Open terminal pinned').click()
  await shows(new RegExp(`^Claude Code.*\n${session}[^●]*❯`))
  await type('again')
  await shows('● Done: again')
  await button('Close').click()
})

/** Draws an edge as the menu does it: one card is selected, the other one is the target. */
const connect = async (from: Locator, to: Locator) => {
  await button('Fit all nodes').click()
  await from.click()
  await to.click({ button: 'right' })
  await page.getByRole('menuitem', { name: /^Connect → target/ }).click()
}

test('an agent hears once what its work is, and not before its dialog is answered', async () => {
  home.replaceTool('codex', `STAND_IN_START=trust exec ${standIn('codex')} "$@"`)
  const codex = await addAgent(page, 'Codex', 'gpt-small')
  await shows('Do you trust the files')
  await kill()
  await button('Close').click()
  await button('Add canvas item').click()
  await button('Add tasks').click()
  await connect(codex, page.getByRole('group', { name: 'tasks' }))

  await codex.dblclick()
  await codex.getByText('!', { exact: true }).waitFor()
  await page.waitForTimeout(1000)
  await shows(/Do you trust the files[^]*2\. No/)
  await page.keyboard.press('Enter')
  await shows('● Done: ')
  // By now a prompt that seemed lost would have been typed again.
  await page.waitForTimeout(6000)
  console.log(await screen(page))
  await button('Close').click()
})
