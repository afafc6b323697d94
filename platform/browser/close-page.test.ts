import { expect, test } from 'vitest'
import { closePage } from './close-page.ts'
import type { ProtocolSession } from './connection.ts'

test('a page that stays is asked to close until it has gone', async () => {
  let timesAsked = 0
  const send = async () => {
    // The browser says that it closes the page, and the first time it does not.
    if (++timesAsked > 2) throw new Error('No target with given id found')
    return { success: true }
  }
  await closePage({ send } as unknown as ProtocolSession, 'page')
  expect(timesAsked).toBe(3)
})
