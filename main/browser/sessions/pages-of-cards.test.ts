/*
 * Opens four pages for the operator, then reports canvas changes by hand and looks at which pages
 * are left.
 */
import { expect, test } from 'vitest'
import { canvas } from '../../../shared/canvas/fixtures.ts'
import { page } from '../authority/edge-grants.fixture.ts'
import { BROWSER_UI_SESSION_OWNER as OPERATOR } from '../types.ts'
import { endPagesWithCards } from './pages-of-cards.ts'
import { openSessions, pageTarget, succeeded } from './sessions.fixture.ts'

test('the operator’s pages end with their cards, unless these let them go', async () => {
  // Nine leaves room for all four, so no page ends for want of space.
  const { service } = openSessions({ maxWarmSessions: 9 })
  const browser = { profile: 'personal', onDelete: 'detach' } as const
  const freed = page('freed', { devev: { entity: { kind: 'page' }, browser } })
  const cards = [page('gone'), freed, page('kept'), page('last')]
  for (const { id } of cards) await succeeded(service.openForOwner(OPERATOR, pageTarget(id)))
  const open = async () => (await succeeded(service.listForOwner(OPERATOR))).map(({ nodeId }) => nodeId)
  const changed = endPagesWithCards(service)
  const left = canvas(cards.slice(2), [])
  // Without a previous canvas no card can have gone. The next call names another canvas, whose
  // refs match none of the open pages.
  changed('factory')
  changed('other', { previous: canvas(cards, []) })
  expect(await open()).toHaveLength(4)
  changed('factory', { previous: canvas(cards, []), next: left })
  expect(await open()).toEqual(['freed', 'kept', 'last'])
  // Without a next canvas, both cards still on it count as gone.
  changed('factory', { previous: left })
  expect(await open()).toEqual(['freed'])
})
