/*
 * Kills or hangs pages and checks what outlives them: notes, half-written text, running programs
 * and an orderly exit. After a kill the tests connect again before they look at the page. Where
 * text in an open editor matters, they first wait until it has reached the page's IndexedDB, since
 * a kill before that could lose it. Each test owns its application through `await using`, which
 * disposes of it on failure too.
 */
import { expect, test } from 'vitest'
import type { OrlendRendererApi } from '../shared/ipc/page-api.ts'
import { kill, launch, type RunningApplication, startApplication, until } from './harness/application.ts'
import { addNote, becomeCenter } from './harness/canvas.ts'

declare const orlend: OrlendRendererApi

/** Pages of the application, not those that the browser keeps for itself. */
const pageProcesses = (app: RunningApplication) =>
  app
    .processes()
    .filter((line) => line.includes('--type=renderer') && !line.includes('top-chrome'))
    .map((line) => Number.parseInt(line, 10))

/**
 * Signal 0 delivers nothing and only asks whether the process can be signalled. `process.kill`
 * throws when there is no such process, which becomes false here.
 */
const isAlive = (pid: number) => {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

/** What the page keeps of its unsaved edits. */
const KEPT = `new Promise((resolve, reject) => {
  const opening = indexedDB.open('unsaved edits')
  opening.onerror = reject
  opening.onsuccess = () => {
    const reading = opening.result.transaction('unsaved edits').objectStore('unsaved edits').getAll()
    reading.onsuccess = () => (opening.result.close(), resolve(JSON.stringify(reading.result)))
  }
})`

test('a page that dies at its first load comes back', async () => {
  await using app = launch()
  await until(
    () => pageProcesses(app).length > 0,
    () => 'no page was started',
  )
  // The wait above has seen at least one page process, so the test cannot pass by killing nothing.
  pageProcesses(app).forEach(kill)
  await becomeCenter(await app.connect())
})

test('programs go on when the page cannot be brought back, and another start opens it again', async () => {
  await using app = await startApplication()
  await becomeCenter(app.page)
  await addNote(app.page, 'kept')
  const { pid } = await app.page.evaluate(() =>
    orlend.terminalCreate({ bindingId: 'work', launch: { kind: 'command', argv: ['/bin/sleep', '600'] } }),
  )
  // Of what stands in an open editor, no more is lost than the last moment's typing.
  await addNote(app.page, 'half written', { leaveOpen: true })
  await expect.poll(() => app.page.evaluate(KEPT)).toContain('half written')
  // Uses up all three reloads. Each round waits for its own log line before it connects, so a
  // reload is not mistaken for the one before.
  for (const reload of [1, 2, 3]) {
    await app.killPage()
    await app.logged(`[renderer:gone] in-place reload ${reload}/3`)
    await app.connect()
  }
  await app.killPage()
  await app.logged('[renderer:gone] reloads exhausted')
  // The second start on the same home ends by itself with code 0. The page it brings back belongs
  // to the first application, which is why `app` connects and not the new process.
  expect(await launch({ home: app.home }).exited).toEqual({ code: 0, signal: null })
  await app.connect()
  await app.page.getByRole('group', { name: 'kept' }).waitFor()
  await app.page.getByRole('group', { name: 'half written' }).waitFor()
  // The pid dates from before the four kills, so the program ran through them and was not started
  // anew.
  expect(isAlive(pid!)).toBe(true)
})

test.runIf(process.platform === 'linux')(
  'programs and half-written texts go on when the browser can start no more pages',
  async () => {
    await using app = await startApplication()
    await becomeCenter(app.page)
    const { pid } = await app.page.evaluate(() =>
      orlend.terminalCreate({ bindingId: 'work', launch: { kind: 'command', argv: ['/bin/sleep', '600'] } }),
    )
    await addNote(app.page, 'half written', { leaveOpen: true })
    await expect.poll(() => app.page.evaluate(KEPT)).toContain('half written')
    // These start all others.
    const helpers = app.processes().filter((line) => line.includes('--type=zygote'))
    for (const line of helpers) kill(Number.parseInt(line, 10))
    await app.killPage()
    await app.connect()
    await app.page.getByRole('group', { name: 'half written' }).waitFor()
    expect(isAlive(pid!)).toBe(true)
  },
)

test('a page that hangs does not keep the application', async () => {
  await using app = await startApplication()
  await becomeCenter(app.page)
  await addNote(app.page, 'saved')
  // The note has to be saved before the hang, because the page can write nothing once its loop
  // runs.
  await app.page.getByRole('status').getByText('saved').waitFor()
  // A timer starts the loop, so that `evaluate` can return first. Run directly, it would block the
  // page before the answer and the test would get no further.
  await app.page.evaluate(
    () =>
      void setTimeout(() => {
        for (;;);
      }),
  )
  app.process.kill('SIGTERM')
  // Code 0 with no signal means that the application handled SIGTERM and left by itself, and was
  // not cut down by it.
  expect(await app.exited).toEqual({ code: 0, signal: null })
  await expect.poll(() => app.complaints()).toContain('[renderer:gone] hung')
  await using next = await startApplication({ home: app.home })
  await next.page.getByRole('group', { name: 'saved' }).waitFor()
})
