import { expect, test } from 'vitest'
import { formatNodeRef } from '../shared/canvas/node-ref.ts'
import { launch, startApplication, until } from './harness/application.ts'
import { addNote, becomeCenter } from './harness/canvas.ts'

test('a first start asks for the role and has a canvas; later starts open what was drawn', async () => {
  await using first = await startApplication()
  await becomeCenter(first.page)
  await addNote(first.page)
  await first.page.getByRole('status').getByText('saved').waitFor()
  const [note] = (await first.canvas()).nodes
  await first.page.getByRole('button', { name: 'New canvas' }).click()
  await first.page.getByRole('textbox').fill('aside')
  await first.page.keyboard.press('Enter')
  await first.page.getByText('This canvas is empty.').waitFor()

  // A second start hands its reference over and ends; the window shows the node.
  const ref = formatNodeRef({ canvasName: 'factory', nodeId: note!.id })
  const second = launch({ home: first.home, args: [ref] })
  expect(await second.exited).toEqual({ code: 0, signal: null })
  await first.page.locator(`[data-id="${note!.id}"].selected`).waitFor()
  await first.stop()

  await using third = await startApplication({ home: first.home, args: [ref] })
  await third.page.locator(`[data-id="${note!.id}"].selected`).waitFor()
  expect(await third.page.getByRole('dialog').count()).toBe(0)
  expect(third.complaints()).toBe('')
})

test('a headless start serves the canvases and opens no window', async () => {
  await using app = launch({ args: ['--orlend-headless'] })
  await until(() => app.canvas().then(Boolean, () => false), 10_000, `no canvas was served:\n${app.log()}`)
  expect(app.processes()).toHaveLength(1)
  app.process.kill('SIGTERM')
  expect(await app.exited).toEqual({ code: 0, signal: null })
  expect(app.complaints()).toBe('')
})
