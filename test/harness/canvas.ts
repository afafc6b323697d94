import type { Locator, Page } from 'playwright-core'
import type { CanvasDoc } from '../../shared/canvas/types.ts'
import type { OrlendRendererApi } from '../../shared/ipc/page-api.ts'
import { until } from './application.ts'
import { startsWithYear } from './past.ts'

declare const orlend: OrlendRendererApi

/** Answers the question of the first start. */
export async function becomeCenter(page: Page): Promise<void> {
  if (startsWithYear()) return
  const choice = page.getByRole('button', { name: 'Set up as Ruvoded Center' })
  await choice.click()
  await choice.waitFor({ state: 'detached' })
}

/** Writes a note on the open canvas. With `leaveOpen` its editor stays as it is after the last key. */
export async function addNote(page: Page, text: string, { leaveOpen = false } = {}): Promise<void> {
  await page.getByRole('button', { name: 'Add canvas item' }).click()
  await page.getByRole('button', { name: 'Add note' }).click()
  await page.getByRole('textbox', { name: 'Note markdown' }).fill(text)
  if (leaveOpen) return
  await page.getByRole('button', { name: 'done' }).click()
  await page.getByRole('group', { name: text }).waitFor()
}

/** Writes the first canvas as another program does, without the page's knowledge. */
export async function writeAside(page: Page, doc: CanvasDoc): Promise<void> {
  await page.evaluate(async (doc) => {
    await orlend.writeCanvas('factory', doc, (await orlend.readCanvas('factory')).revision)
  }, doc)
}

export interface Spot {
  readonly x: number
  readonly y: number
}

/** A point of an element, as a share of its size: the middle, unless told otherwise. */
export async function spotOf(element: Locator, across = 0.5, down = 0.5): Promise<Spot> {
  const { x, y, width, height } = (await element.boundingBox())!
  return { x: x + width * across, y: y + height * down }
}

/** Presses, moves as a hand does, and releases. */
export async function drag(
  page: Page,
  from: Spot,
  to: Spot,
  button: 'left' | 'middle' = 'left',
): Promise<void> {
  await page.mouse.move(from.x, from.y)
  await page.mouse.down({ button })
  await page.mouse.move((from.x + to.x) / 2, (from.y + to.y) / 2, { steps: 4 })
  await page.mouse.move(to.x, to.y, { steps: 4 })
  await page.mouse.up({ button })
}

/** The page itself counts the time: however slow it is, what it had planned to do by then is done. */
export async function pause(page: Page, ms: number): Promise<void> {
  await page.evaluate(`new Promise((done) => setTimeout(() => requestAnimationFrame(done), ${ms}))`)
}

/** Waits until the view rests. A movement has a moment to begin. */
export async function rest(page: Page): Promise<void> {
  await pause(page, 50)
  await page.locator('.is-viewport-busy').waitFor({ state: 'detached' })
}

/** Brings all cards into view. They are at rest then, and can be pressed. */
export async function showAll(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Fit all nodes', exact: true }).click()
  await rest(page)
}

/** Types as soon as a field has the keyboard: what has just opened gets it a moment after it is seen. */
export async function typeText(page: Page, text: string): Promise<void> {
  await page.locator('input:focus, textarea:focus').waitFor({ state: 'attached' })
  await page.keyboard.type(text)
}

/** While its user is asked something, the page takes neither keys nor clicks. */
export async function takesInput(page: Page): Promise<void> {
  const isTaken = `dispatchEvent(new Event('auxclick', { cancelable: true }))`
  await until(
    () => page.evaluate(isTaken),
    () => 'The page still waits for an answer.',
  )
}
