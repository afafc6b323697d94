import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { DemoEdl } from '../shared/ipc/records/demo.ts'
import { startApplication, until } from './harness/application.ts'

test('F9 plays the trailer to its end', async () => {
  await using app = await startApplication({ args: ['--orlend-demo'] })
  const { page } = app
  await page.getByText('DEMO · F9 to roll · trailer-60').waitFor()
  expect(await page.getByRole('dialog').count()).toBe(0)
  await page.keyboard.press('F9')
  await page.getByText('Release 2.0').first().waitFor()
  expect(await page.getByText('DEMO · F9').count()).toBe(0)

  const folder = join(app.home, '.orlend', 'demo')
  const records = () => readdirSync(folder, { recursive: true }).map(String)
  await until(
    () => records.length >= 0 && tryList(records).length === 1,
    () => `the take did not end:\n${app.log()}`,
  )
  const { scenarioId, entries } = JSON.parse(readFileSync(join(folder, records()[0]!), 'utf8')) as DemoEdl
  expect(scenarioId).toBe('trailer-60')
  expect(entries).toHaveLength(178)
  await page.getByText('Shipped').first().waitFor()
  expect(await page.locator('[data-flag="blocker"]').count()).toBe(0)
  expect(app.complaints()).toBe('')
})
