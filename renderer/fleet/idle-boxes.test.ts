/*
 * Opens the shell in a real browser with a made-up list of rented machines, and follows the notice
 * about them over several page loads. The list is put into the page's own bridge before the page
 * uses it.
 */
import { expect, test } from 'vitest'
import { findBrowser } from '../../platform/browser/find-browser.ts'
import type { BoxResourceRow } from '../../shared/ipc/records/hosts.ts'
import type { PageBridge } from '../app/bridge.ts'
import { openDevPage } from '../dev/open-page.ts'

/**
 * Without a hostId by default, so a box counts as outside the fleet unless a test gives it one.
 */
const box = (id: string, fields: Partial<BoxResourceRow>): BoxResourceRow => ({
  boxId: `bx_${id.repeat(8)}`,
  name: 'rented',
  ip: null,
  state: 'provisioning',
  createdAt: null,
  updatedAt: null,
  enrolledAt: '2026-01-01T00:00:00Z',
  ...fields,
})

test('rented machines outside the fleet are named at each start, until the operator has had enough', async () => {
  const { page, errors, close } = await openDevPage({ name: 'shell', executablePath: findBrowser() })
  // Only a and d belong in the notice: b is stopped and c has a host.
  const boxes = [
    box('a', {}),
    box('b', { state: 'stopped' }),
    box('c', { hostId: 'box-c' }),
    box('d', { state: 'idle' }),
  ]
  // Runs at every later load, before the page's scripts. The setter catches the bridge as the page
  // assigns it.
  await page.addInitScript((boxes) => {
    const boxListOwned: PageBridge['boxListOwned'] = async () => ({ ok: true, boxes })
    Object.defineProperty(window, 'bridge', {
      set: (bridge) => {
        Object.assign(bridge, { boxListOwned })
      },
    })
  }, boxes)
  const notice = page
    .getByRole('alert')
    .filter({ hasText: 'Rented, but not in your fleet: bx_aaaaaaaa, bx_dddddddd.' })
  // The page was open before the script was added, so only a reload brings the list in.
  await page.reload()
  await notice.waitFor()
  await page.reload()
  await notice.getByRole('button', { name: 'Do not remind me again' }).click()
  await page.reload()
  // count does not wait, so the page must have drawn itself first.
  await page.getByText('saved').waitFor()
  expect(await page.getByRole('alert').count()).toBe(0)
  expect(errors).toEqual([])
  await close()
})
