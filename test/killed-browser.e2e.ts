import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { kill, startApplication } from './harness/application.ts'
import { addNote, becomeCenter } from './harness/canvas.ts'

test('what was saved stays as it is when the browser is killed', async () => {
  await using app = await startApplication()
  let { page } = app
  await becomeCenter(page)
  await addNote(page, 'moved')
  const saved = () => page.getByRole('status').getByText('saved', { exact: true }).waitFor()
  const place = async () => {
    const { x, y } = (await app.canvas()).nodes[0]!
    return { x, y }
  }

  for (const keys of [['ArrowRight'], ['ArrowDown', 'ArrowDown', 'ArrowUp'], ['ArrowLeft', 'Control+z']]) {
    await page.getByRole('group', { name: 'moved' }).click()
    // Long enough for the browser to write some of its own files, which are out of date from then on.
    for (const end = Date.now() + 7000; Date.now() < end; await sleep(300)) {
      for (const key of keys) await page.keyboard.press(key)
    }
    await page.keyboard.press('ArrowUp')
    await saved()
    const before = await place()

    const pids = app.processes().map((line) => Number.parseInt(line))
    pids.filter((pid) => pid !== app.process.pid).forEach(kill)
    await sleep(500)
    page = await app.connect()
    await page.getByRole('group', { name: 'moved' }).waitFor()
    await saved()
    // An edit that was found would be written within this time.
    await sleep(1500)
    expect(await place()).toEqual(before)
  }
})
