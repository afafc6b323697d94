import { expect, test } from 'vitest'
import { startControl } from './control.fixture.ts'

test('opens', async () => {
  const { open } = await startControl()
  expect(await open('shop')).toMatchObject({ state: 'ready' })
})
