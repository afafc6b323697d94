import { expect, test } from 'vitest'
import { startApplication } from './harness/application.ts'

test('shows the page, and only that page reaches the application', async () => {
  await using app = await startApplication()
  const { page } = app
  expect(await page.title()).toBe('Orlend Ruvoded')

  // A frame of the page, another page at the same address, and the page after it has tried to leave.
  const api = () => typeof (globalThis as { orlend?: unknown }).orlend
  expect(await page.evaluate(api)).toBe('object')
  await page.evaluate(`document.body.append(document.createElement('iframe'))`)
  expect(await page.frames()[1]!.evaluate(api)).toBe('undefined')

  const stranger = await page.context().newPage()
  await stranger.goto(page.url())
  expect(await stranger.evaluate(api)).toBe('undefined')
  await stranger.close()

  const home = page.url()
  await page.evaluate(`void (location.href = 'http://localhost:9/')`)
  await page.waitForTimeout(300)
  expect(page.url()).toBe(home)
  expect(await page.evaluate('orlend.listCanvases()')).toHaveLength(1)
})
