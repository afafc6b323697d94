import { expect, test } from 'vitest'
import { startApplication } from './harness/application.ts'

test('opens its window and shows the page', async () => {
  await using app = await startApplication()
  await app.page.screenshot({ path: '/tmp/shot.png' })
  expect(await app.page.title()).toBe('Orlend Ruvoded')
})
