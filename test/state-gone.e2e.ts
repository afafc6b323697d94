import { mkdtempSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startApplication } from './harness/application.ts'
import { addNote, becomeCenter } from './harness/canvas.ts'

test('edits without a database say so, hold up no quit, and are saved once it is back', async () => {
  const home = mkdtempSync('/tmp/or-')
  onTestFinished(() => rmSync(home, { recursive: true }))
  const [state, aside] = [join(home, '.orlend', 'state'), join(home, 'aside')]

  const app = await startApplication({ home })
  await becomeCenter(app.page)
  await addNote(app.page, 'kept')
  await app.page.getByText('saved', { exact: true }).waitFor()
  renameSync(state, aside)
  await addNote(app.page, 'waits')
  await app.page.getByText('the state database was moved, deleted or replaced').waitFor()
  expect(await app.stop()).toEqual({ code: 0, signal: null })

  renameSync(aside, state)
  await using next = await startApplication({ home })
  await next.page.getByRole('group', { name: 'waits' }).waitFor()
  await next.page.getByText('saved', { exact: true }).waitFor()
  await expect
    .poll(async () => (await next.canvas()).nodes)
    .toMatchObject([{ text: 'kept' }, { text: 'waits' }])
})
