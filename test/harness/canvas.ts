import type { Page } from 'playwright-core'

/** Answers the question of the first start. */
export async function becomeCenter(page: Page): Promise<void> {
  const choice = page.getByRole('button', { name: 'Set up as Ruvoded Center' })
  await choice.click()
  await choice.waitFor({ state: 'detached' })
}

/** Writes a note on the open canvas. With `leaveOpen` its editor stays as it is after the last key. */
export async function addNote(page: Page, text: string, { leaveOpen = false } = {}): Promise<void> {
  await page.getByRole('button', { name: 'Add canvas item' }).click()
  // A canvas that has just opened still moves its view, away from a note that is added meanwhile.
  await page.waitForTimeout(500)
  await page.getByRole('button', { name: 'Add note' }).click()
  await page.getByRole('textbox', { name: 'Note markdown' }).fill(text)
  if (leaveOpen) return
  await page.getByRole('button', { name: 'done' }).click()
  await page.getByRole('group', { name: text }).waitFor()
}
