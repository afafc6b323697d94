import type { Page } from 'playwright-core'

/** Answers the question of the first start. */
export async function becomeCenter(page: Page): Promise<void> {
  const choice = page.getByRole('button', { name: 'Set up as Ruvoded Center' })
  await choice.click()
  await choice.waitFor({ state: 'detached' })
}

/** Puts a note on an empty spot of the open canvas. */
export async function addNote(page: Page): Promise<void> {
  await page.getByRole('group', { name: 'Canvas field tools' }).waitFor()
  const notes = page.getByRole('group', { name: 'new note' })
  const before = await notes.count()
  await page.mouse.dblclick(200 + before * 30, 150 + before * 160)
  await notes.nth(before).waitFor()
}
