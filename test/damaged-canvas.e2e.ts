/*
 * Alters one word of a stored canvas while no application runs, then walks through what the
 * operator can still do. The first run stores two notes; the second, on the same home, reports the
 * damage, makes another canvas, restores the damaged one and exports it. The inner block sets the
 * order: the first application and the database handle are disposed of at its end, before the
 * second run opens the same files.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { expect, onTestFinished, test } from 'vitest'
import { startApplication } from './harness/application.ts'
import { addNote, becomeCenter } from './harness/canvas.ts'

test('one changed word in the database costs one canvas its newest edit, and the operator nothing else', async () => {
  const home = mkdtempSync('/tmp/or-')
  onTestFinished(() => rmSync(home, { recursive: true }))
  {
    await using app = await startApplication({ home })
    await becomeCenter(app.page)
    await addNote(app.page, 'first')
    // Waits until the first note is stored alone, so that an older state without the second exists
    // to fall back on.
    await expect.poll(async () => (await app.canvas()).nodes).toMatchObject([{ text: 'first' }])
    await addNote(app.page, 'second')
    await expect.poll(async () => (await app.canvas()).nodes).toMatchObject([{}, { text: 'second' }])
    await app.stop()
    using database = app.openDatabase()
    // Touches only the generation that `canvas_head` names. Both words have six letters, so the
    // length of the body stays the same and only its content differs.
    database.exec(`UPDATE canvas_generation_documents SET body = replace(body, 'second', 'spoilt')
      WHERE generation = (SELECT generation FROM canvas_head)`)
  }

  await using app = await startApplication({ home })
  const { page } = app
  const press = (name: string) => page.getByRole('button', { name, exact: true }).press('Enter')
  await page.getByText('This canvas was damaged on the disk.').waitFor()
  await page.getByRole('group', { name: 'first' }).waitFor()
  await press('New canvas')
  await page.getByRole('textbox', { name: 'Canvas name' }).fill('other')
  await page.keyboard.press('Enter')
  await expect.poll(() => page.getByRole('button', { name: 'Active canvas' }).textContent()).toBe('other')
  await addNote(page, 'works')
  await expect.poll(async () => (await app.canvas('other')).nodes).toMatchObject([{ text: 'works' }])

  await press('Active canvas')
  await page.getByRole('option', { name: 'factory · damaged' }).click()
  await press('Restore')
  await page.getByText('This canvas was damaged on the disk.').waitFor({ state: 'detached' })
  await addNote(page, 'third')
  await expect.poll(async () => (await app.canvas()).nodes.at(-1)).toMatchObject({ text: 'third' })

  await press('Export digest')
  const digest = page.getByRole('dialog', { name: 'Canvas digest' })
  await digest.getByText('canvas :: factory').waitFor()
  expect(readFileSync(`${home}/.orlend/canvases/factory.digest.txt`, 'utf8')).toContain('canvas :: factory')
  await page.keyboard.press('Escape')
  await digest.waitFor({ state: 'detached' })
  // The keyboard has to return to the button that opened the dialog. It is polled, since the focus
  // may move a moment after the dialog has gone.
  await expect
    .poll(() => page.evaluate(() => document.activeElement?.getAttribute('aria-label')))
    .toBe('Export digest')
})
