import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { HomeWithAgents } from './harness/agents.ts'
import { startApplication } from './harness/application.ts'
import { becomeCenter, spotOf } from './harness/canvas.ts'

/** A shop that greets whoever has told it his name. The field takes the whole page. */
async function openShop() {
  const server = createServer(async (request, response) => {
    const told = request.method === 'POST' && new URLSearchParams(await text(request)).get('name')
    if (told) {
      const cookie = `name=${encodeURIComponent(told)}; Max-Age=3600`
      response.writeHead(303, { location: '/', 'set-cookie': cookie }).end()
      return
    }
    const name = /name=([^;]+)/.exec(request.headers.cookie ?? '')?.[1]
    response.setHeader('content-type', 'text/html')
    response.end(
      `<!doctype html><title>${name ? `Hello ${decodeURIComponent(name)}` : 'Who are you?'}</title>
       <body style="margin: 0"><form method="post">
       <input name="name" style="width: 100vw; height: 100vh; font-size: 60px"></form>`,
    )
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  const { port } = server.address() as AddressInfo
  return { url: `http://shop.example.com:${port}/`, close: () => server.close() }
}

const button = (place: Page | Locator, name: string) => place.getByRole('button', { name, exact: true })

test('a page on the canvas keeps its login until its profile is wiped', async () => {
  const shop = await openShop()
  using home = new HomeWithAgents()
  const options = {
    home: home.path,
    env: {
      ORLEND_DIALOGS: home.dialogs,
      ORLEND_E2E_HOSTS: 'shop.example.com=93.184.215.14>127.0.0.1',
    },
  }
  const cardOf = (page: Page) => page.locator('.react-flow__node').filter({ hasText: shop.url })

  await using first = await startApplication(options)
  const { page } = first
  await becomeCenter(page)
  await button(page, 'Add canvas item').click()
  await button(page, 'Add browser page work surface').click()
  await page.getByRole('textbox', { name: 'Edit URL' }).fill(shop.url)
  await page.keyboard.press('Enter')

  await button(cardOf(page), 'open').click()
  const surface = page.getByRole('region', { name: 'Web page' })
  await cardOf(page).getByText('Who are you?').waitFor()
  await surface.locator('[data-embedded-view] > *').waitFor()
  const middle = await spotOf(surface)
  await page.mouse.click(middle.x, middle.y)
  await page.keyboard.type('Ada')
  await page.keyboard.press('Enter')
  await cardOf(page).getByText('Hello Ada').waitFor()

  await button(page, 'Close').click()
  await cardOf(page).dblclick({ position: { x: 100, y: 10 } })
  await cardOf(page).getByText('Hello Ada').waitFor()
  await page.getByRole('status').getByText('saved').waitFor()
  expect(await first.stop()).toMatchObject({ code: 0 })

  await using second = await startApplication(options)
  await button(cardOf(second.page), 'open').click()
  await cardOf(second.page).getByText('Hello Ada').waitFor()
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
  await cardOf(second.page).getByText('Who are you?').waitFor()
  expect(second.complaints()).toBe('')
  shop.close()
})
