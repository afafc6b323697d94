/*
 * Tests how the parts of subsystems are joined by node kind, then opens the development page of
 * cards in a real browser, once for each subsystem left out. The browser page is shared by those
 * runs.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { findBrowser } from '../../platform/browser/find-browser.ts'
import { openDevPage } from '../dev/open-page.ts'
import { listSubsystems, nodePart } from './subsystem-parts.ts'
import type { PageSubsystem } from './subsystem.ts'
import { subsystems } from './subsystems.ts'

const open = () => undefined

test('several subsystems may share a kind of node, but none of its parts', () => {
  const Mark = () => null
  const terminals: PageSubsystem = { name: 'terminals', nodes: { agent: { open } } }
  listSubsystems([terminals, { name: 'chats', nodes: { agent: { Mark } } }])
  expect(nodePart('agent')).toEqual({ open, Mark })
  // Every object inherits a "constructor", so a lookup in a plain object would find something
  // here.
  expect(nodePart('constructor')).toEqual({})
  // Both entries bring `open` for "agent", and the join refuses to let one silently replace the
  // other.
  expect(() => listSubsystems([terminals, { ...terminals, name: 'others' }])).toThrow(/"open" for "agent"/)
})

let page: Page
let errors: string[]
let close: () => Promise<void>

beforeAll(async () => {
  ;({ page, errors, close } = await openDevPage({ name: 'cards', executablePath: findBrowser() }))
})
afterAll(() => close())

test.each(subsystems.filter(({ name }) => name !== 'canvas'))(
  'all cards show without $name',
  async ({ name }) => {
    // Going to an address that differs only after the # would not load the page again, so a blank
    // page comes between.
    await page.goto('about:blank')
    await page.goto(`http://page.localhost/dev/cards.html#without ${name}`)
    const cards = page.locator('.react-flow__node[data-id]')
    for (const id of ['working', 'shell', 'scout', 'pane', 'page', 'timer']) {
      await cards.and(page.locator(`[data-id="${id}"]`)).dblclick({ position: { x: 60, y: 8 } })
    }
    expect(await page.getByRole('alert').allTextContents()).toEqual([])
    expect(errors).toEqual([])
  },
)
