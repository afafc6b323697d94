/*
 * Covers the mail pane in two ways: deliveryOf directly with plain values, and the button for a
 * shortened letter in a real browser on the development page.
 */
import { expect, test } from 'vitest'
import { findBrowser } from '../../../platform/browser/find-browser.ts'
import type { Message } from '../../../shared/work/types.ts'
import { openDevPage } from '../../dev/open-page.ts'
import { deliveryOf } from './agent-messages-pane.tsx'

test('a message is delivered once a time of it is known', () => {
  const delivery = (role: Message['role'], deliveredAt?: unknown) =>
    deliveryOf({ messageId: 'm', role, parts: [], metadata: { deliveredAt } })
  // The agent's own message stays "own" even with a time. For the user, a missing time, a string
  // and Infinity are all no finite number.
  expect([delivery('agent', 1), delivery('user'), delivery('user', '1'), delivery('user', Infinity)]).toEqual(
    ['own', 'pending', 'pending', 'pending'],
  )
  // Formats in the locale and time zone of the machine that runs the test, so no fixed text is
  // expected.
  const time = (at: number) => new Date(at).toLocaleTimeString(undefined, { timeStyle: 'short' })
  const now = Date.now()
  expect(delivery('user', now)).toBe(`delivered · ${time(now)}`)
  const longAgo = delivery('user', 0)
  // Time 0 is midnight UTC at the start of 1970, which is still 1969 in zones west of it. An old
  // message has to show its year besides the time.
  expect(longAgo).toMatch(/^delivered · .*19(69|70)/)
  expect(longAgo).toContain(time(0))
  // A finite number, yet far beyond the 8.64e15 milliseconds that a Date can hold.
  expect(delivery('user', 1e300)).toBe('delivered · unknown time')
})

test('of a long letter the beginning stands there until somebody wants all of it', async () => {
  const { page, errors, close } = await openDevPage({
    name: 'work',
    hash: '#mail',
    executablePath: findBrowser(),
  })
  try {
    const letter = page.getByRole('region', { name: 'messages' }).getByRole('listitem').last()
    expect(await letter.textContent()).toContain('A long story…')
    await letter.getByRole('button', { name: 'Show all of it' }).click()
    await letter.getByText('A long story, with its end.').waitFor()
    // With the whole letter there, nothing is left to ask for, so the button has to be gone.
    expect(await letter.getByRole('button').count()).toBe(0)
    expect(errors).toEqual([])
  } finally {
    await close()
  }
})
