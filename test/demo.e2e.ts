import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { DemoEdl } from '../shared/ipc/records/demo.ts'
import { startApplication, until } from './harness/application.ts'

test('F9 plays the trailer to its end', async () => {
  await using app = await startApplication({ args: ['--orlend-demo'] })
  const { page } = app
  const line = page.getByText('DEMO · F9 to roll · trailer-60')
  await line.waitFor()
  expect(await page.getByRole('dialog').count()).toBe(0)
  await page.keyboard.press('F9')
  await page.getByText('Agents do it.').waitFor()
  expect(await line.count()).toBe(0)

  const folder = join(app.home, '.orlend', 'demo')
  const records = () => (existsSync(folder) ? readdirSync(folder) : [])
  await until(
    () => records().length > 0,
    () => `the take did not end:\n${app.log()}`,
  )
  const { entries } = JSON.parse(readFileSync(join(folder, records()[0]!), 'utf8')) as DemoEdl
  expect(entries).toHaveLength(178)
  await expect.poll(() => page.locator('[data-flag]').count()).toBe(0)
  await line.waitFor()
  expect(app.complaints()).toBe('')
})
