/*
 * Ends the application in many ways, from a closed window to SIGKILL, and checks that notes
 * survive and that its processes go away. Most tests await app.exited and then look at the same
 * home again, through a new window or a headless start. Some inject a module through NODE_OPTIONS
 * to hold or disturb the main process at a chosen moment. A further launch() on a home in use is
 * expected to exit cleanly by itself and leave the work to the application already there.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import type { OrlendRendererApi } from '../shared/ipc/page-api.ts'
import { launch, type RunningApplication, startApplication, until } from './harness/application.ts'
import { addNote, becomeCenter } from './harness/canvas.ts'

declare const orlend: OrlendRendererApi

/**
 * A null signal matters for the signal tests: the process handled the signal and exited by itself
 * instead of being struck down by it.
 */
const CLEAN = { code: 0, signal: null }

/** The notes in the database, as a start without a window finds them. */
async function notesAfterwards(home: string): Promise<string[]> {
  await using app = launch({ home, args: ['--orlend-headless'] })
  // A failed read means that the canvas is not served yet, so it becomes false and the wait goes
  // on.
  const served = () => app.canvas().then(Boolean, () => false)
  await until(served, () => `no canvas was served:\n${app.log()}`)
  // A node without text appears under its id, so an unexpected one breaks the comparison instead
  // of going unnoticed.
  return (await app.canvas()).nodes.map((node) => ('text' in node ? node.text : node.id))
}

test('every way out saves what was drawn a moment before, ends soon, and leaves nothing behind', async () => {
  // Times the first start to derive the limit for a quit: a start of 500 ms gives the floor of
  // 2000, one of 1500 ms gives 4500.
  const began = performance.now()
  await using first = await startApplication()
  // A quit takes less than a start, however slow the machine is; what it does beside this test comes and goes.
  const longestQuit = Math.max(2000, 3 * (performance.now() - began))
  const { home } = first
  await becomeCenter(first.page)

  await addNote(first.page, 'before the page was killed')
  await first.killPage()
  await first.logged('[renderer:gone] in-place reload 1/3')
  // The reload must have been logged before this connects to the page again. Later steps read
  // first.page anew for that reason.
  await first.connect()
  await first.page.getByRole('group', { name: 'before the page was killed' }).waitFor()

  const ways: Record<string, (app: RunningApplication) => unknown> = {
    closed: (app) => app.closeWindow(),
    SIGTERM: (app) => app.process.kill('SIGTERM'),
    SIGINT: (app) => app.process.kill('SIGINT'),
    SIGHUP: (app) => app.process.kill('SIGHUP'),
  }
  for (const [way, leave] of Object.entries(ways)) {
    // The first way uses the application that already runs; the others start a new one on the same
    // home, one after the other. `await using` accepts undefined and then disposes of nothing.
    await using later = way === 'closed' ? undefined : await startApplication({ home })
    const app = later ?? first
    await addNote(app.page, way, { leaveOpen: true })
    await app.page.evaluate(() => {
      // The hundred calls are not awaited, so the quit begins while requests from the page may
      // still be under way.
      for (let n = 0; n < 100; n++) void orlend.stateBackupsList()
    })
    const asked = performance.now()
    await leave(app)
    expect(await app.exited).toEqual(CLEAN)
    expect(performance.now() - asked).toBeLessThan(longestQuit)
    // Looks for the line form of a stack trace, so other output is tolerated here.
    expect(app.complaints()).not.toContain('\n    at ')
    // Helper processes may outlive the main one for a moment, hence the poll.
    await expect.poll(() => app.processes()).toEqual([])
    expect(existsSync(join(home, '.orlend/canvas/control.sock'))).toBe(false)
  }
  expect(await notesAfterwards(home)).toEqual(['before the page was killed', ...Object.keys(ways)])
})

test('a quit asks before it ends live work, and can be called off', async () => {
  const folder = mkdtempSync('/tmp/or-')
  const answers = join(folder, 'answers.json')
  // Writes the index of the button: 0 for Cancel, 1 for Quit. The file is replaced before the
  // second attempt to change the answer.
  const answer = (button: 'Cancel' | 'Quit') =>
    writeFileSync(answers, JSON.stringify({ messageBox: ['Cancel', 'Quit'].indexOf(button) }))
  answer('Cancel')
  await using app = await startApplication({ env: { ORLEND_DIALOGS: answers } })
  await becomeCenter(app.page)
  const { pid } = await app.page.evaluate(() =>
    orlend.terminalCreate({
      bindingId: 'live-work',
      launch: { kind: 'command', argv: ['/bin/sleep', '600'] },
    }),
  )
  const running = () => {
    try {
      // Signal 0 delivers nothing and merely tests whether the process exists. It throws once the
      // process is gone, which becomes false.
      return process.kill(pid!, 0)
    } catch {
      return false
    }
  }

  await addNote(app.page, 'kept')
  // Kept because app.page stands for another page after connect(), while the check below is about
  // the closed one.
  const { page } = app
  await app.closeWindow()
  await expect.poll(() => readFileSync(`${answers}.asked`, 'utf8')).toContain('• 1 local terminal session')
  // A new window comes in the place of the closed one.
  await expect.poll(() => page.isClosed()).toBe(true)
  await app.connect()
  await app.page.getByRole('group', { name: 'kept' }).waitFor()
  expect(running()).toBe(true)

  answer('Quit')
  await app.closeWindow()
  expect(await app.exited).toEqual(CLEAN)
  await expect.poll(running).toBe(false)
  rmSync(folder, { recursive: true })
})

test('a quit takes an open question for a no', async () => {
  await using app = await startApplication()
  await becomeCenter(app.page)
  await addNote(app.page, 'kept')
  // The key goes to whatever has the focus, so the card needs it before Delete is pressed.
  await app.page.getByRole('group', { name: 'kept' }).focus()
  // The page does not even tell that it has the key until it has its answer.
  const dialog = app.page.context().waitForEvent('page')
  // Not awaited, since the press stays pending while the question is open. The quit then cuts it
  // off, and the catch swallows that rejection.
  void app.page.keyboard.press('Delete').catch(() => undefined)
  await (await dialog).getByText('Delete this node?').waitFor()
  app.process.kill('SIGINT')
  expect(await app.exited).toEqual(CLEAN)
  expect(app.complaints()).toBe('')
  expect(await notesAfterwards(app.home)).toEqual(['kept'])
})

test.each(['waits', 'goes on working', 'opens it again'])(
  'a quit that cannot save; the operator %s',
  async (then) => {
    await using app = await startApplication()
    await becomeCenter(app.page)
    const other = app.openDatabase()
    // The write lock is taken before the note is drawn, so the note cannot be saved until the
    // ROLLBACK.
    other.exec('BEGIN IMMEDIATE')
    await addNote(app.page, 'one')
    app.process.kill('SIGTERM')
    // The quit must be known to have failed before the cases part, or the operator's next step
    // could come too early.
    await app.logged('[quit] signal attempt blocked (SIGTERM)')
    // Drawing on calls the quit off, so this case needs a second SIGTERM below. The one who waits
    // sends none: releasing the lock is enough for the first quit to finish.
    if (then === 'goes on working') await addNote(app.page, 'two')
    if (then === 'opens it again') expect(await launch({ home: app.home }).exited).toEqual(CLEAN)
    other.exec('ROLLBACK')
    other.close()

    if (then === 'opens it again') {
      await app.page.getByRole('status').getByText('saved').waitFor()
      // Gives a quit that was still pending time to happen, so that finding the card afterwards
      // shows it was called off.
      await sleep(1000)
      await app.page.getByRole('group', { name: 'one' }).waitFor()
      app.process.kill('SIGTERM')
    }
    if (then === 'goes on working') {
      await app.page.getByRole('status').getByText('saved').waitFor()
      await app.logged('[canvas] edits are still unsaved')
      app.process.kill('SIGTERM')
    }
    // Who waits is not asked to quit again.
    expect(await app.exited).toEqual(CLEAN)
    expect(await notesAfterwards(app.home)).toEqual(then === 'goes on working' ? ['one', 'two'] : ['one'])
  },
)

test('whoever opens the application while it still quits has it again', async () => {
  const folder = mkdtempSync('/tmp/or-')
  const mayExit = join(folder, 'may-exit')
  // Replaces process.exit with a poll every 25 ms that exits with the given code once the file
  // exists. The application thus stays in its last step for as long as the test wants.
  const slow = `import { existsSync } from 'node:fs'
    const { exit } = process
    process.exit = (code) => void setInterval(() => existsSync('${mayExit}') && exit(code), 25)`
  // Node loads the data URL as a module before the application's own code. Encoding is needed
  // because NODE_OPTIONS is split at spaces.
  const env = { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(slow)}` }
  await using app = await startApplication({ env })
  await becomeCenter(app.page)
  await addNote(app.page, 'kept')
  const { page } = app
  await app.closeWindow()
  await expect.poll(() => page.isClosed()).toBe(true)

  // Must come before the file is written, while the old process is still held in its exit.
  expect(await launch({ home: app.home }).exited).toEqual(CLEAN)
  writeFileSync(mayExit, '')
  expect(await app.exited).toEqual(CLEAN)
  await app.connect()
  await app.page.getByRole('group', { name: 'kept' }).waitFor()
  await app.closeWindow()
  // app.exited has already settled for the old process, so the end of its successor is seen from
  // the list of processes.
  await expect.poll(() => app.processes()).toEqual([])
  rmSync(folder, { recursive: true })
})

test('whoever follows a link while the application saves for a quit has it again, at that card', async () => {
  // When the second start announces itself, this first runs the SIGTERM handlers and delivers the
  // event a turn later. The link therefore arrives with the quit already begun, without depending
  // on timing.
  const quitting = `import { EventEmitter as Emitter } from 'node:events'
    const { emit } = Emitter.prototype
    Emitter.prototype.emit = function (name, ...rest) {
      if (name !== 'second-instance') return emit.call(this, name, ...rest)
      process.emit('SIGTERM')
      setImmediate(() => emit.call(this, name, ...rest))
    }`
  const env = { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(quitting)}` }
  await using app = await startApplication({ env })
  await becomeCenter(app.page)
  await addNote(app.page, 'sought')
  await addNote(app.page, 'other')
  await expect.poll(async () => (await app.canvas()).nodes).toHaveLength(2)
  // The node drawn first is the target. 'other' came after it, so a selected 'sought' points to
  // the link and not to the last thing drawn.
  const link = `orlend://canvas/factory?node=${(await app.canvas()).nodes[0]!.id}`
  expect(await launch({ home: app.home, args: [link] }).exited).toEqual(CLEAN)
  expect(await app.exited).toEqual(CLEAN)
  await app.connect()
  await app.page.locator('.react-flow__node.selected', { hasText: 'sought' }).waitFor()
  await app.closeWindow()
  await expect.poll(() => app.processes()).toEqual([])
})

test('an error in the middle of a quit does not keep the application', async () => {
  // Throws in place of delivering 'will-quit', so none of its listeners run.
  const breaking = `import { EventEmitter as Emitter } from 'node:events'
    const { emit } = Emitter.prototype
    Emitter.prototype.emit = function (name, ...rest) {
      if (name === 'will-quit') throw new Error('stray')
      return emit.call(this, name, ...rest)
    }`
  const env = { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(breaking)}` }
  await using app = await startApplication({ env })
  await becomeCenter(app.page)
  await app.closeWindow()
  // The error shows in the exit code, yet the process ends by itself, as the null signal tells.
  expect(await app.exited).toEqual({ code: 1, signal: null })
  await expect.poll(() => app.processes()).toEqual([])
})

test('a killed application leaves nothing that the next start stumbles over', async () => {
  await using app = await startApplication()
  await becomeCenter(app.page)
  await addNote(app.page, 'kept')
  // SIGKILL cannot be handled, so nothing is saved on the way out. The note must be stored before
  // it is sent.
  await expect.poll(async () => (await app.canvas()).nodes).toHaveLength(1)
  app.process.kill('SIGKILL')
  await app.exited
  await using next = await startApplication({ home: app.home })
  await next.page.getByRole('group', { name: 'kept' }).waitFor()
  next.process.kill('SIGTERM')
  expect(await next.exited).toEqual(CLEAN)
  await expect.poll(() => next.processes()).toEqual([])
})
