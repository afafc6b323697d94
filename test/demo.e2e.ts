/*
 * Starts the application with its demo argument, plays the film with F9 and waits until the
 * opening line is back without any complaint. Progress is read from a record on the disk and not
 * from the picture.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { DemoEdl } from '../shared/ipc/records/demo.ts'
import { startApplication } from './harness/application.ts'

test('F9 plays the trailer to its end', async () => {
  await using app = await startApplication({ args: ['--orlend-demo'] })
  const { page } = app
  const line = page.getByText('DEMO · F9 to roll · trailer-60')
  await line.waitFor()
  expect(await page.getByRole('dialog').count()).toBe(0)
  await page.keyboard.press('F9')
  await page.getByText('Agents do it.').waitFor()
  expect(await line.count()).toBe(0)

  // The film alone takes a minute.
  const folder = join(app.home, '.orlend', 'demo')
  // Reads the folder's first file anew at each poll, so the growing number of entries becomes
  // visible.
  const record = () => JSON.parse(readFileSync(join(folder, readdirSync(folder)[0]!), 'utf8')) as DemoEdl
  await expect.poll(() => record().entries.length, { timeout: 180_000 }).toBe(178)
  await expect.poll(() => page.locator('[data-flag]').count()).toBe(0)
  await line.waitFor()
  expect(app.complaints()).toBe('')
})
