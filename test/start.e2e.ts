import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { BUNDLE_LABEL } from '../main/base/product.ts'
import { spoilPage, tamper } from '../main/state/home.fixture.ts'
import { formatNodeRef } from '../shared/canvas/node-ref.ts'
import type { OrlendRendererApi } from '../shared/ipc/page-api.ts'
import { launch, type RunningApplication, startApplication, until } from './harness/application.ts'
import { addNote, becomeCenter, typeText } from './harness/canvas.ts'

declare const orlend: OrlendRendererApi

test('a first start asks for the role and has a canvas; later starts open what was drawn', async () => {
  await using first = await startApplication()
  await becomeCenter(first.page)
  await addNote(first.page, 'drawn first')
  await first.page.getByRole('status').getByText('saved').waitFor()
  const [note] = (await first.canvas()).nodes
  await first.page.getByRole('button', { name: 'New canvas' }).click()
  await first.page.getByRole('textbox', { name: 'Canvas name' }).fill('aside')
  await first.page.keyboard.press('Enter')
  await first.page.getByText('empty canvas').waitFor()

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
  // As in a terminal of a desktop that systemd runs.
  const env = { INVOCATION_ID: 'a'.repeat(32), XDG_RUNTIME_DIR: '/tmp' }
  await using app = launch({ args: ['--orlend-headless'], env })
  await until(
    () => app.canvas().then(Boolean, () => false),
    () => `no canvas was served:\n${app.log()}`,
  )
  expect(app.processes()).toHaveLength(1)
  app.process.kill('SIGTERM')
  expect(await app.exited).toEqual({ code: 0, signal: null })
  expect(app.complaints()).toBe('')
})

test.each([
  ['opens the application', 1, {}],
  // After a failure macOS would start it again, and he would read so every ten seconds.
  ['logs in', 0, { XPC_SERVICE_NAME: BUNDLE_LABEL }],
])('whoever %s where it runs as a service reads so in a window', async (_, code, env) => {
  await using service = launch({ args: ['--orlend-headless'] })
  await until(
    () => service.canvas().then(Boolean, () => false),
    () => `no canvas was served:\n${service.log()}`,
  )
  const dialogs = join(service.home, 'dialogs.json')
  writeFileSync(dialogs, '{}')
  const click = launch({ home: service.home, env: { ...env, ORLEND_DIALOGS: dialogs } })
  expect(await click.exited).toEqual({ code, signal: null })
  const { options } = JSON.parse(readFileSync(`${dialogs}.asked`, 'utf8'))
  expect(options.detail).toContain('already running but opened no window here: it runs without a window')
})

test('a headless start beside a window fails, so that its service manager tries again, and moves no window', async () => {
  await using app = await startApplication()
  const env = { DISPLAY: ':77' }
  const refused = launch({ home: app.home, args: ['--orlend-headless'], env })
  expect(await refused.exited).toEqual({ code: 1, signal: null })
  expect(refused.complaints()).toMatch(/^Orlend Ruvoded is already running; [^\n]+\n$/)
  expect(app.page.isClosed()).toBe(false)
  await app.stop()
  await using next = launch({ home: app.home, args: ['--orlend-headless'] })
  await until(
    () => next.canvas().then(Boolean, () => false),
    () => `no canvas was served:\n${next.log()}`,
  )
})

test('a service that is started beside a window waits for its end, to be started anew, and can be stopped', async () => {
  await using app = await startApplication()
  const runtimeFolder = mkdtempSync('/tmp/os-')
  mkdirSync(join(runtimeFolder, 'orlend-remote'))
  const env = { INVOCATION_ID: 'a'.repeat(32), XDG_RUNTIME_DIR: runtimeFolder }
  const start = async () => {
    const service = launch({ home: app.home, args: ['--orlend-headless'], env })
    await service.logged('As a service it does so by itself.')
    return service
  }
  const [stopped, waiting] = [await start(), await start()]
  stopped.process.kill('SIGTERM')
  expect(await stopped.exited).toEqual({ code: null, signal: 'SIGTERM' })
  await sleep(3000)
  expect(waiting.process.exitCode).toBeNull()
  await app.stop()
  expect(await waiting.exited).toEqual({ code: 1, signal: null })
  rmSync(runtimeFolder, { recursive: true })
})

const DAMAGED = 'state database is damaged: .* move its folder away .* start again'

test.each([
  ['a damaged database', 'state/orlend.db', 'startup', DAMAGED, 1, {}],
  ['a control socket that has no place', 'canvas', 'canvas-control', 'file already exists', 1, {}],
  // After a failure macOS would start it again, every ten seconds.
  ['at login too,', 'state/orlend.db', 'startup', DAMAGED, 0, { XPC_SERVICE_NAME: BUNDLE_LABEL }],
  ['a folder that is none', '../data', 'startup', 'cannot be written', 0, { XPC_SERVICE_NAME: BUNDLE_LABEL }],
])('%s ends the start with its reason', async (_, file, tag, reason, code, env) => {
  const home = mkdtempSync('/tmp/or-')
  const path = join(home, '.orlend', file)
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
  writeFileSync(path, 'this is something else\n'.repeat(400), { mode: 0o600 })
  const dialogs = join(home, 'dialogs.json')
  writeFileSync(dialogs, '{}')
  await using app = launch({ home, env: { ...env, ORLEND_DIALOGS: dialogs } })
  expect(await app.exited).toEqual({ code, signal: null })
  await expect.poll(() => app.complaints()).toMatch(new RegExp(`^\\[${tag}\\] .*${reason}`, 's'))
  // Whoever started it from a desktop sees no log.
  expect(readFileSync(`${dialogs}.asked`, 'utf8')).toMatch(new RegExp(`could not start.*${reason}`, 's'))
  await expect.poll(() => app.processes()).toEqual([])
  rmSync(home, { recursive: true })
})

test.each<[string, (path: string) => void]>([
  [
    'in which something is missing, though its canvases are shown',
    (path) =>
      tamper(path, (database) =>
        database.exec(`PRAGMA foreign_keys = OFF;
          INSERT INTO factory_pause_scopes VALUES ('factory', 'node', 'n1', 'now')`),
      ),
  ],
  ['whose canvases cannot be read', (path) => spoilPage(path, 'canvas_generations', 'leaf')],
])('a database %s, ends the start with what can be done', async (_, spoil) => {
  await using first = await startApplication()
  await first.stop()
  spoil(join(first.home, '.orlend/state/orlend.db'))
  await using second = launch({ home: first.home })
  expect(await second.exited).toEqual({ code: 1, signal: null })
  expect(second.complaints()).toMatch(/state database is damaged: .* start again/s)
})

test('an error that nobody caught is reported, and the application goes on', async () => {
  const stray = "process.on('SIGUSR2', () => Promise.reject(new Error('stray')))"
  const env = { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(stray)}` }
  await using app = await startApplication({ env })
  app.process.kill('SIGUSR2')
  await app.logged('[runtime] unexpected error: Error: stray')
  await becomeCenter(app.page)
  expect(await app.canvas()).toMatchObject({ nodes: [] })
})

/** The main process has come to the end of its start; the page may still be on its way. */
const isServed = (app: RunningApplication) =>
  until(
    () => existsSync(join(app.home, '.orlend/browser/control.sock')),
    () => `the start did not come to its end:\n${app.log()}`,
  )

test('a start can be broken off at any moment', async () => {
  const moments = [600, 1200, 1800, 2400].map((ms) => () => sleep(ms))
  for (const moment of [...moments, isServed]) {
    await using app = launch()
    await moment(app)
    app.process.kill('SIGTERM')
    const end = await app.exited
    // Before its first line has run, the signal itself ends the process.
    expect([
      { code: 0, signal: null },
      { code: null, signal: 'SIGTERM' },
    ]).toContainEqual(end)
    expect(app.complaints()).toBe('')
    // The browser's own helpers end when they miss it.
    await expect.poll(() => app.processes()).toEqual([])
  }
})

test('a quit is no failed start, though the database is still being checked', async () => {
  const args = ['--orlend-headless']
  await using first = launch({ args })
  await isServed(first)
  await first.stop()
  // Its check runs in a thread.
  const slow = `import { isMainThread } from 'node:worker_threads'
    if (!isMainThread) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 5000)`
  const env = { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(slow)}` }
  await using second = launch({ home: first.home, args, env })
  await isServed(second)
  await sleep(500)
  second.process.kill('SIGTERM')
  expect(await second.exited).toEqual({ code: 0, signal: null })
  expect(second.complaints()).toBe('')
})

test('the canvas that one worked on opens again', async () => {
  await using first = await startApplication()
  await becomeCenter(first.page)
  const picker = (app: RunningApplication) => app.page.getByRole('button', { name: 'Active canvas' })
  await first.page.getByRole('button', { name: 'New canvas' }).click()
  await typeText(first.page, 'yard')
  await first.page.keyboard.press('Enter')
  await picker(first).getByText('yard').waitFor()

  await first.killPage()
  await first.logged('[renderer:gone] in-place reload 1/3')
  await first.connect()
  await picker(first).getByText('yard').waitFor()
  await first.stop()

  await using second = await startApplication({ home: first.home })
  await picker(second).getByText('yard').waitFor()
  await second.page.evaluate(() => orlend.settingsPatch({ advanced: { openLastCanvas: false } }))
  await second.stop()
  await using third = await startApplication({ home: first.home })
  await picker(third).getByText('factory').waitFor()
})
