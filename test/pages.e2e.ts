/*
 * Exercises web pages embedded in the canvas: how long a login lasts, where links lead, and when
 * an open page ends. Sites come from openSite, and the environment it returns goes to
 * startApplication along with the test's own settings. Native dialogs are answered from a file
 * named in ORLEND_DIALOGS, so an answer must be set before the click that raises the question.
 * Where links leave the application, a replaced xdg-open notes each address in a file that the
 * test reads back.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { OrlendRendererApi } from '../shared/ipc/page-api.ts'
import { HomeWithAgents } from './harness/agents.ts'
import { startApplication } from './harness/application.ts'
import { becomeCenter, writeAside } from './harness/canvas.ts'
import { openSite } from './harness/site.ts'

/**
 * Declares the global for the callbacks given to page.evaluate. They run inside the page, and the
 * test process itself has no such value.
 */
declare const orlend: OrlendRendererApi

/** A shop that greets whoever has told it his name. */
const openShop = () =>
  openSite('shop.example.com', async (request, response) => {
    // False for anything but a POST, and null when the form has no such field. An empty name is
    // falsy as well, so all three fall through to the question below.
    const told = request.method === 'POST' && new URLSearchParams(await text(request)).get('name')
    if (told) {
      // Max-Age makes this a persistent cookie. A session cookie could vanish with the
      // application, and the restart below would prove nothing. Encoding keeps a semicolon in the
      // name from ending the value early.
      const cookie = `name=${encodeURIComponent(told)}; Max-Age=3600`
      // After a 303 the browser fetches the location with GET, so the next request carries the
      // cookie and gets the greeting.
      response.writeHead(303, { location: '/', 'set-cookie': cookie }).end()
      return
    }
    const name = /name=([^;]+)/.exec(request.headers.cookie ?? '')?.[1]
    response.setHeader('content-type', 'text/html')
    response.end(
      `<!doctype html><title>${name ? `Hello ${decodeURIComponent(name)}` : 'Who are you?'}</title>
       <form method="post"><input name="name" autofocus></form>`,
    )
  })

const button = (place: Page | Locator, name: string) => place.getByRole('button', { name, exact: true })
/**
 * Matches by contained text, so a path such as '/one' finds a single card while the bare origin
 * finds each card that shows it.
 */
const cardOf = (page: Page, url: string) => page.locator('.react-flow__node').filter({ hasText: url })

/**
 * Leaves the new card unopened; callers press its 'open' button themselves.
 */
async function addPage(page: Page, url: string): Promise<void> {
  await button(page, 'Add canvas item').click()
  await button(page, 'Add browser page work surface').click()
  await page.getByRole('textbox', { name: 'Edit URL' }).fill(url)
  await page.keyboard.press('Enter')
}

test('a page on the canvas keeps its login until its profile is wiped', async () => {
  const { origin, env } = await openShop()
  using home = new HomeWithAgents()
  // Both starts share these options, so the second one finds the home, and with it the profile, of
  // the first.
  const options = { home: home.path, env: { ORLEND_DIALOGS: home.dialogs, ...env } }
  const card = (page: Page) => cardOf(page, origin)

  await using first = await startApplication(options)
  const { page } = first
  await becomeCenter(page)
  await addPage(page, origin)
  await button(card(page), 'open').click()
  await card(page).getByText('Who are you?').waitFor()
  // Typing must wait for the embedded view. The name then reaches the form without a click,
  // because its field has autofocus.
  await page.locator('[data-embedded-view] > *').waitFor()
  await page.keyboard.type('Ada')
  await page.getByText('leaves the page').waitFor()
  await page.keyboard.press('Enter')
  await card(page).getByText('Hello Ada').waitFor()

  // The page stays in its place when the keyboard leaves.
  const place = () => page.locator('[data-embedded-view]').boundingBox()
  const before = await place()
  await page.keyboard.press('Control+F6')
  await page.getByText('leaves the page').waitFor({ state: 'hidden' })
  // The hint disappears when the keyboard leaves, and that must not shift or resize the view.
  expect(await place()).toEqual(before)

  await button(page, 'Close').click()
  await card(page).dblclick({ position: { x: 100, y: 10 } })
  await card(page).getByText('Hello Ada').waitFor()
  await page.getByRole('status').getByText('saved').waitFor()
  // Stopped here rather than at the end of the scope, since the second start needs the same home.
  expect(await first.stop()).toMatchObject({ code: 0 })

  await using second = await startApplication(options)
  await button(card(second.page), 'open').click()
  await card(second.page).getByText('Hello Ada').waitFor()
  // Set ahead, so that a native dialog raised from here on finds button 1 as its answer.
  home.answerDialogs(1)
  await button(second.page, 'Open settings').click()
  const settings = second.page.getByRole('dialog', { name: 'Settings' })
  await settings.getByRole('navigation').getByRole('button', { name: 'Browser' }).click()
  await button(settings, 'wipe…').first().click()
  await settings.getByRole('textbox', { name: /^Type personal/ }).fill('personal')
  await button(settings, 'Wipe profile').click()
  await settings.getByText('Storage removal is complete').waitFor()
  await second.page.keyboard.press('Escape')
  await button(second.page, 'Open it again').click()
  // The same card, opened again, asks for the name: the cookie went with the profile.
  await card(second.page).getByText('Who are you?').waitFor()
  expect(second.complaints()).toBe('')
})

/** Notes what the operator's own browser gets. */
function noteOpened(home: HomeWithAgents) {
  const file = join(home.path, 'opened')
  // Appends one line for each call, so repeated openings show up as repeated lines.
  home.replaceTool('xdg-open', `echo "$1" >> '${file}'`)
  // The home's bin directory comes first in PATH, so a tool there wins over the system's tool of
  // the same name.
  const env = { ORLEND_DIALOGS: home.dialogs, PATH: `${home.path}/bin:${process.env.PATH}` }
  return { opened: () => readLines(file), env }
}

test('a link to a new tab leads into the operator’s own browser, and one that leads nowhere says so', async () => {
  const { origin, env: hosts } = await openSite('links.example.com', (_, response) => {
    response.setHeader('content-type', 'text/html')
    response.end(`<style>a { display: block; height: 40px; margin: 0 }</style><a target=_blank href="/other">other</a>
      <a href="mailto:ada@example.com">mail</a><a href="http://127.0.0.1:9/">here</a>`)
  })
  using home = new HomeWithAgents()
  const { opened, env } = noteOpened(home)
  await using app = await startApplication({ home: home.path, env: { ...env, ...hosts } })
  const { page } = app
  await becomeCenter(page)
  await addPage(page, origin)
  await button(cardOf(page, origin), 'open').click()
  await page.getByText('· ready').waitFor()
  // The links are blocks 40 pixels high below the body's default margin of 8, so they cover 8 to
  // 48, 48 to 88 and 88 to 128. The heights 25, 65 and 105 each hit one of them.
  const press = (y: number) => page.locator('[data-embedded-view] > *').click({ position: { x: 20, y } })
  await press(25)
  await page.getByRole('status').getByText(`This page wants to open ${origin}/other`).waitFor()
  await button(page, 'Open in your browser').click()
  await expect.poll(opened).toEqual([`${origin}/other`])
  // Unlike the link before, these two are refused without an offer to open them. An address on
  // this machine counts as refused when a web page leads there; the next test reaches one from the
  // operator's own card.
  for (const [y, address] of [
    [65, 'mailto:ada@example.com'],
    [105, 'http://127.0.0.1:9/'],
  ] as const) {
    await press(y)
    await page.getByRole('status').getByText(`Not opened: ${address}`).waitFor()
  }
  await button(page, 'Close').click()
  await cardOf(page, 'links.example.com').getByText('Not opened: http://127.0.0.1:9/').waitFor()
})

test('an address on this machine opens in the operator’s own browser, once he has said yes', async () => {
  using home = new HomeWithAgents()
  const { opened, env } = noteOpened(home)
  await using app = await startApplication({ home: home.path, env })
  const { page } = app
  await becomeCenter(page)
  const card = { id: 'site', type: 'link', x: 0, y: 0, width: 260, height: 110 } as const
  await writeAside(page, { nodes: [{ ...card, url: 'http://localhost:3000' }], edges: [] })
  const site = cardOf(page, 'localhost')
  // Each dialog that was shown leaves one line of JSON in this file.
  const asked = () => readLines(`${home.dialogs}.asked`).map((line) => JSON.parse(line).options.message)
  // The index serves as the answer: the first button is pressed with answer 0, the second with
  // answer 1. Both raise a question, but one address is opened in the end, so 0 means no and 1
  // means yes.
  for (const [answer, name] of ['Open external link', 'page'].entries()) {
    home.answerDialogs(answer)
    await button(site, name).click()
    await expect.poll(asked).toHaveLength(answer + 1)
  }
  // The opened address has gained a slash from URL normalisation, while the question shows it as
  // the card has it.
  await expect.poll(opened).toEqual(['http://localhost:3000/'])
  expect(new Set(asked())).toEqual(new Set(['Open http://localhost:3000 in your browser?']))
  expect((await app.canvas()).nodes).toMatchObject([{ id: 'site', type: 'link' }])
  expect(await button(site, 'open').count()).toBe(0)
})

/**
 * A missing file counts as no lines, which lets callers poll before the first entry. The filter
 * drops the empty string that splitting an empty file yields.
 */
const readLines = (file: string) =>
  existsSync(file) ? readFileSync(file, 'utf8').trim().split('\n').filter(Boolean) : []

test('the page that ends next says so before, and all end with their canvas', async () => {
  const { origin, env } = await openShop()
  await using app = await startApplication({ env })
  const { page } = app
  await becomeCenter(page)
  for (const path of ['/one', '/two', '/three']) {
    await addPage(page, origin + path)
    await button(cardOf(page, path), 'open').click()
    await cardOf(page, path).getByText('Who are you?').waitFor()
    // This closes the view but not the page behind it, as the three sessions counted below show.
    await button(page, 'Close').click()
  }
  // The first one says it in place of its address.
  await page.getByText('ends when you open one more page').waitFor()
  expect(await cardOf(page, origin).count()).toBe(2)
  const open = () => page.evaluate(async () => orlend.browserSessionList())
  expect(await open()).toMatchObject({ data: { length: 3 } })
  await button(page, 'Delete canvas').click()
  await button(page.getByRole('dialog', { name: 'Delete canvas' }), 'delete').click()
  // Polled, because the sessions may end a little after the canvas has gone.
  await expect.poll(open).toEqual({ ok: true, data: [] })
  expect(app.complaints()).toBe('')
})
