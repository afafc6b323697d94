/*
 * Drives the running application through its window as an operator would: agents are added, given
 * work, killed, started again and finally ended by a quit. The tests depend on their order, for
 * they share one home, one application and one `page`. The first four close their terminal at the
 * end, which leaves the canvas free for the next one. The third closes the window and puts the new
 * one into `page`, and the last ends the application, so no test can come after it.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { TermControlClient } from '../main/terminal/control-client.ts'
import { addAgent, descendants, HomeWithAgents, screen, standIn } from './harness/agents.ts'
import { type RunningApplication, startApplication } from './harness/application.ts'
import { becomeCenter, showAll, typeText } from './harness/canvas.ts'
import { forAllTests } from './harness/for-all-tests.ts'

// One operator's day: the tests share an application, and each has agents of its own.
let home: HomeWithAgents
let app: RunningApplication
/**
 * Changes when the window is closed and connected to again. The helpers below read it at each call
 * and so follow it, but a locator made earlier stays with the old page.
 */
let page: Page

forAllTests(async (things) => {
  home = things.use(new HomeWithAgents())
  app = things.use(await startApplication({ home: home.path, env: { ORLEND_DIALOGS: home.dialogs } }))
  page = app.page
  await becomeCenter(page)
})

const button = (name: string) => page.getByRole('button', { name, exact: true })
const shows = (text: string | RegExp) => expect.poll(() => screen(page)).toMatch(text)
const type = async (text: string) => {
  await typeText(page, text)
  await page.keyboard.press('Enter')
}
/** The frame around the card. */
const looks = (card: Locator, occupancy: string) => card.locator(`[data-occupancy=${occupancy}]`).waitFor()
const open = async (card: Locator) => {
  await card.dblclick()
  await page.getByText(/^control · /).waitFor()
}
const kill = async () => {
  await button('Kill session').click()
  await button('Confirm kill session').click()
  await page.getByText('The program has ended.').waitFor()
}
const closeWindow = async () => {
  // Whether the page may go is the application's question; without a listener the test's browser says yes.
  page.on('dialog', () => undefined)
  await app.closeWindow()
}

test('an agent is added, works, asks, gets its answer, is killed and starts again', async () => {
  const card = await addAgent(page, 'Claude Code', 'opus', 'high')
  await shows('❯')
  const [session] = /session id: \S+/.exec(await screen(page))!
  await button('Pin').click()
  await looks(card, 'idle')
  // The new screen has to begin with the name and the same session line, and no answer sign ● may
  // stand between them and an empty prompt. So a restart keeps the id but shows no old answers.
  const startAgain = async () => {
    await kill()
    await looks(card, 'gone')
    await card.click()
    await button('Open terminal pinned').click()
    await shows(new RegExp(`^Claude Code.*\\n${session}[^●]*❯\\n`))
  }
  // Nobody has spoken to it yet: there is no session that it could resume.
  await typeText(page, 'not sent')
  await shows('❯ not sent')
  await startAgain()

  await type('/work 4')
  // Waiting for `working` first gives the next line its meaning: the card was idle before the
  // command, so a lone wait for `idle` could pass before any work began.
  await looks(card, 'working')
  await looks(card, 'idle')
  await shows('● Done: /work 4')

  await type('/ask')
  await card.getByText('!', { exact: true }).waitFor()
  await looks(card, 'attention')
  await page.keyboard.press('1')
  await shows('● Allowed')
  await looks(card, 'idle')
  await card.getByText('!', { exact: true }).waitFor({ state: 'detached' })

  await startAgain()
  await type('again')
  await shows('● Done: again')
  await button('Close').click()
})

/** Draws an edge as the menu does it: one card is selected, the other one is the target. */
const connect = async (from: Locator, to: Locator) => {
  await showAll(page)
  await from.click()
  await to.click({ button: 'right' })
  await page.getByRole('menuitem', { name: /^Connect → target/ }).click()
}

test('an agent is told its work once, and not before its question is answered', async () => {
  home.replaceTool('codex', `STAND_IN_START=trust exec ${standIn('codex')} "$@"`)
  const codex = await addAgent(page, 'Codex', 'gpt-small')
  await shows('Trust this folder?')
  await kill()
  await button('Close').click()
  await button('Add canvas item').click()
  await button('Add tasks').click()
  await connect(codex, page.getByRole('group', { name: 'tasks' }))

  await open(codex)
  await codex.getByText('!', { exact: true }).waitFor()
  // The pause gives a text typed too early the time to show. The pattern then wants the question's
  // last line, ending in `quit`, to be the end of the screen still.
  await page.waitForTimeout(2500)
  await shows(/Trust this folder\?[^]*2\. Back.*\n\n.*quit$/)
  await page.keyboard.press('Enter')
  await shows('● Done: # Orlend')
  await type('what now?')
  await shows('● Done: what now?')
  // By now a prompt that seemed lost would have been typed again.
  await page.waitForTimeout(5500)
  // `[^●]*` allows no further answer between these two or after them, so the work was not told a
  // second time.
  expect(await screen(page)).toMatch(/● Done: # Orlend[^●]*● Done: what now\?[^●]*$/)
  await button('Close').click()
})

test('the program runs on while its viewers come and go, and no other program can take part', async () => {
  const card = await addAgent(page, 'Grok', 'grok-4', 'low')
  await shows('Shift+Tab:mode')
  await type('/print 60')
  await shows('● Done: /print 60')
  // The loop ends only when the file `enough` exists in the home, so the agent stays at work
  // through the reload and the closed window, until the test writes that file.
  await type('/run until [ -e ~/enough ]; do sleep 0.1; done')
  const before = /line 60\n● Done[^]*> \/run until .*; done\n(?!Shift)/
  await shows(before)

  await page.reload()
  await looks(card, 'working')
  await open(card)
  await shows(before)
  await page.mouse.move(480, 400)
  await page.mouse.wheel(0, -10_000)
  await shows(/^Grok .*\nsession id: .*\n\n> \/print 60\nline 1\nline 2\n/)

  // The answer to the question whether to quit is no.
  await closeWindow()
  await expect.poll(() => existsSync(`${home.dialogs}.asked`) && page.isClosed()).toBe(true)
  page = await app.connect()
  const again = page.getByRole('group', { name: /^Grok/ })
  await looks(again, 'working')
  await open(again)
  await shows(before)
  writeFileSync(join(home.path, 'enough'), '')
  await shows('● Exit code 0')

  const term = join(home.path, '.orlend/term')
  const token = readFileSync(join(term, 'token'), 'utf8').trim()
  // An agent can read it too, and would type into all others.
  const connecting = TermControlClient.connect({ socketPath: join(term, 'control.sock'), token })
  await expect(connecting).rejects.toThrow()
  await type('and from here')
  await shows('● Done: and from here')
  await button('Close').click()
})

test('an agent that cannot start says why, once, and starts when its trouble is over', async () => {
  home.replaceTool(
    'hermes',
    `case $1 in profile | version) exec ${standIn('hermes')} "$@" ;; esac
echo run >> $HOME/hermes-runs; echo 'Hermes is not logged in'; exit 1`,
  )
  const card = await addAgent(page, 'Hermes', 'research')
  await page.getByText('The program has ended.').waitFor()
  await shows('Hermes is not logged in')
  await looks(card, 'gone')
  await page.waitForTimeout(2000)
  expect(readFileSync(join(home.path, 'hermes-runs'), 'utf8')).toBe('run\n')
  await button('Close').click()

  home.replaceTool('hermes')
  await open(card)
  await shows('Ready')
  await type('/ask')
  await looks(card, 'attention')
  await button('Close').click()
})

test('a quit ends every terminal with everything that was started in it', async () => {
  await addAgent(page, 'Claude Code', 'sonnet')
  await shows('❯')
  await type('/run sleep 1000')
  await button('Close').click()
  await button('Add canvas item').click()
  await button('Add native terminal work surface').click()
  await button('Create terminal').click()
  await shows(/[$#]$/)
  // The terminal also shows the command as typed, with `$((1 + 1))` in it. Only its output reads
  // `two 2 jobs`, so the wait cannot end before the shell has run the line. The job under `nohup`
  // ignores a hangup, so merely closing the terminal would not end it.
  await type('sleep 2000 & (nohup sleep 3000 &) ; echo two $((1 + 1)) jobs')
  await shows('two 2 jobs')
  for (const job of ['sleep 1000', 'sleep 2000', 'sleep 3000']) {
    await expect.poll(() => descendants(app)).toContainEqual(expect.stringContaining(job))
  }

  home.answerDialogs(1)
  await closeWindow()
  expect(await app.exited).toEqual({ code: 0, signal: null })
  // The browser's own helpers end when they miss it.
  await expect.poll(() => descendants(app)).toEqual([])
  expect(app.complaints()).toBe('')
})
