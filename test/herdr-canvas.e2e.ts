import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { HomeWithAgents, screen } from './harness/agents.ts'
import { startApplication } from './harness/application.ts'
import { becomeCenter, pause, rest, typeText } from './harness/canvas.ts'
import { StandInHerdr } from './harness/herdr.ts'

/**
 * Port 0 lets the system choose a free one, and the line it prints is how the test gets to know
 * it.
 */
const SERVER = `import { createServer } from 'node:http'
const server = createServer().listen(0, '127.0.0.1', () => console.log('port', server.address().port))`

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

async function openWizard(page: Page) {
  await button(page, 'Add canvas item').click()
  await button(page, 'Add herdr work surface').click()
  return page.getByRole('dialog', { name: 'Attach herdr pane' })
}

test('a pane is found, put on the canvas, watched, opened, lost and had again', async () => {
  using home = new HomeWithAgents()
  await using herdr = new StandInHerdr(home.path)
  await herdr.start()
  // Makes two workspaces and answers the pane of the second. A server that starts afresh gives the
  // same ids for the same two calls, which the return of the session below relies on.
  const makePane = async () => {
    await herdr.ask('workspace.create', { cwd: '/', label: 'docs' })
    return (await herdr.ask('workspace.create', { cwd: home.path, label: 'shop' })).root_pane.pane_id
  }
  const report = (agent_status: string) =>
    herdr.ask('agent.report', { pane_id: paneId, agent: 'claude', agent_status })
  const paneId = await makePane()
  await report('working')

  await using app = await startApplication({ home: home.path })
  const { page } = app
  await becomeCenter(page)
  const card = page.getByRole('group', { name: `claude · ${paneId}` })

  // By keyboard alone.
  const wizard = await openWizard(page)
  const filter = wizard.getByRole('textbox', { name: 'Filter' })
  // The source of each pattern is also what is typed into the filter, so these patterns must be
  // plain words. Typing waits for the row and for the focus, or the first letters of a step could
  // be lost.
  const pick = async (...rows: RegExp[]) => {
    for (const name of rows) {
      await wizard.getByRole('button', { name }).waitFor()
      await filter.and(page.locator(':focus')).waitFor()
      await page.keyboard.type(name.source)
      await page.keyboard.press('ArrowDown')
      await page.keyboard.press('Enter')
    }
  }
  await pick(/local/, /default/, /shop/, /shell/, /claude/)
  await card.waitFor()
  await page.getByText(`Attached herdr · local · ${paneId}`).waitFor()

  // By mouse. A double-click is one step, and does nothing to the canvas under the last one.
  await openWizard(page)
  for (const name of [/local/, /default/, /docs/, /shell/, /p\d+ /]) {
    await wizard.getByRole('button', { name }).dblclick()
    // As long as the wizard takes a click for the second half of a double-click.
    await pause(page, 300)
  }
  // No agent was reported in this pane, so its card goes by the id of the pane.
  await page.getByRole('group', { name: /^w\d+:p/ }).waitFor()
  await expect.poll(async () => (await app.canvas()).nodes).toHaveLength(2)

  const mark = (name: string | RegExp) => card.getByRole('status', { name })
  await mark('working').waitFor()
  await report('blocked')
  await mark('blocked').waitFor()
  await card.getByText('blocker').waitFor()
  await report('done')
  await mark(/^done/).waitFor()
  await rest(page)
  await card.click({ position: { x: 200, y: 100 } })
  const bar = page.getByRole('region', { name: 'RTS bottom bar' })
  await bar.getByText('shop', { exact: true }).first().waitFor()
  await button(page, 'Mark seen').click()
  await mark('idle').waitFor()
  // Asks the server itself, since the mark on the card alone would not show that the state was
  // passed on.
  await expect
    .poll(async () => (await herdr.ask('pane.get', { pane_id: paneId })).pane.agent_status)
    .toBe('idle')

  await card.dblclick({ position: { x: 200, y: 100 } })
  const view = page.getByRole('dialog', { name: /^Workbench/ })
  await view.waitFor()
  await expect.poll(() => screen(page)).toContain('$')
  // The result is not part of what is typed, so 42 on the screen can only be the answer of the
  // shell.
  await typeText(page, 'echo $((6*7))\n')
  await expect.poll(() => screen(page)).toContain('42')

  // Nor can the application start another server.
  herdr.behave('fail the machine is down')
  await herdr.stop('SIGKILL')
  await view.getByText('The pane cannot be reached.').waitFor()
  await card.getByText('the machine is down').waitFor()

  // The session comes back as it was.
  herdr.behave('')
  await herdr.start()
  // The view and the card hold on to this id, so the new pane must have the same one to be taken
  // for the old.
  expect(await makePane()).toBe(paneId)
  // An exact match: the prompt is alone on the screen, and the 42 of the lost session is gone.
  await expect.poll(() => screen(page)).toBe('$')
  await view.getByRole('status', { name: 'connected', exact: true }).waitFor()
  await typeText(page, 'echo $((7*8))\n')
  await expect.poll(() => screen(page)).toContain('56')
  await mark('idle').waitFor()

  // What was started in the view is known on its card.
  writeFileSync(join(home.path, 'server.mjs'), SERVER)
  await typeText(page, 'node ~/server.mjs\n')
  await expect.poll(() => screen(page)).toMatch(/port \d+/)
  const [, port] = /port (\d+)/.exec(await screen(page))!
  // The view is closed while the server in it keeps running, so the card has to find the port
  // without it.
  await page.keyboard.press('Meta+W')
  await card.getByText(`node · :${port}`).waitFor()
  expect(app.complaints()).toBe('')
})
