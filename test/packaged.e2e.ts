import { expect, test } from 'vitest'
import { packageApplication } from '../scripts/package.ts'
import type { OrlendRendererApi } from '../shared/ipc/page-api.ts'
import { startApplication } from './harness/application.ts'
import { addNote, becomeCenter } from './harness/canvas.ts'

declare const orlend: OrlendRendererApi

test('the application that npm packages has everything in it', async () => {
  await using app = await startApplication({ program: await packageApplication() })
  const { page } = app
  await becomeCenter(page)
  await addNote(page, 'packaged')
  await expect.poll(async () => (await app.canvas()).nodes).toHaveLength(1)

  // Native code, and a thread of its own.
  const launch = { kind: 'command', argv: ['/bin/sh', '-c', 'echo up; sleep 600'] } as const
  await page.evaluate((given) => orlend.terminalCreate({ bindingId: 'shell', launch: given }), launch)
  const screen = () => page.evaluate(() => orlend.terminalAttach({ bindingId: 'shell', mode: 'observe' }))
  await expect.poll(async () => JSON.stringify(await screen())).toContain('up')
  expect(await page.evaluate(() => orlend.stateBackupsList())).toMatchObject({ outcome: 'listed' })

  expect(await app.stop()).toEqual({ code: 0, signal: null })
  expect(app.complaints()).toBe('')
})
