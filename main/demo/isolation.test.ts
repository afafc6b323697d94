/*
 * Starts the real application twice as a demo, kills the first run and ends the second in an
 * orderly way. The second start must clear away the folder of the first, and its own must go with
 * it. The operator's files are compared before and after.
 */
import { spawn } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { until } from '../../test/harness/application.ts'

const root = mkdtempSync('/tmp/or-demo-')
const home = join(root, 'home')
const temporary = join(root, 'tmp')
const main = join(import.meta.dirname, '..', 'main.ts')
afterAll(() => rmSync(root, { recursive: true, force: true }))

/**
 * Maps relative paths to contents, so one comparison finds files that were added, lost or changed.
 */
const filesOf = (folder: string) =>
  Object.fromEntries(
    readdirSync(folder, { recursive: true, encoding: 'utf8' })
      .filter((name) => statSync(join(folder, name)).isFile())
      .map((name) => [name, readFileSync(join(folder, name), 'utf8')]),
  )

function startDemo() {
  // The environment is built from nothing, so no setting of the tester reaches the demo; TMPDIR
  // decides where its folder arises.
  return spawn(process.execPath, [main, '--orlend-demo', '--orlend-headless'], {
    env: { PATH: process.env.PATH, HOME: home, TMPDIR: temporary, SHELL: '/bin/sh' },
    stdio: 'ignore',
  })
}

test('a demo leaves the home of the operator alone, and nothing behind, not even after it was killed', async () => {
  const operators = {
    '.orlend/state/orlend.db': 'the work of a day',
    '.orlend/canvases/factory.canvas': '{}',
    '.config/Orlend Ruvoded/browser/Default/Preferences': '{}',
  }
  mkdirSync(temporary)
  for (const [name, text] of Object.entries(operators)) {
    mkdirSync(join(home, name, '..'), { recursive: true })
    writeFileSync(join(home, name), text)
  }
  const runs = () => readdirSync(temporary)
  // The folder exists earlier than this socket, so the folder alone would not show that the run is
  // up.
  const isServing = (run: string) => existsSync(join(temporary, run, '.orlend', 'station', 'control.sock'))
  const killed = startDemo()
  await until(
    () => runs().some(isServing),
    () => 'the demo did not start',
  )
  const [left] = runs()
  // This signal cannot be handled, so the exit handler that removes the folder does not run.
  killed.kill('SIGKILL')
  // The next demo spares folders whose process still runs, so this one must be gone first.
  await new Promise((done) => killed.once('exit', done))
  expect(runs()).toEqual([left])

  const next = startDemo()
  const others = () => runs().filter((run) => run !== left)
  await until(
    () => others().some(isServing),
    () => 'the next demo did not start',
  )
  // Holds only if the folder of the killed run has vanished, because `others` leaves it out.
  expect(runs()).toEqual(others())
  next.kill('SIGTERM')
  await new Promise((done) => next.once('exit', done))
  expect(runs()).toEqual([])
  expect(filesOf(home)).toEqual(operators)
})
