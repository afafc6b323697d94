/*
 * Tests with real processes what `endLeftRunning` ends and what it spares. A stubborn program and
 * its child are found by a marker in their arguments, noted in a temporary folder through
 * `noteRunning`, and counted again afterwards. The last test turns this round: the process that
 * calls `endLeftRunning` runs below the noted one and has to survive.
 */
import { spawn, spawnSync } from 'node:child_process'
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { endLeftRunning, noteRunning } from './left-running.ts'
import { makeMarker, runningWith, until } from './testing/running.ts'

function makeFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'running-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  return folder
}

/** It does not end when it is asked to, and what it runs has a session of its own. */
async function startStubborn(marker: string, argv0 = 'sleep'): Promise<number> {
  // The marker is an argument of the child and also part of this script, so the search finds two
  // processes.
  const script = `process.on('SIGTERM', () => {})
    require('node:child_process').spawn('sleep', ['${marker}'], { detached: true, argv0: '${argv0}' })`
  const { pid } = spawn(process.execPath, ['-e', script], { detached: true, stdio: 'ignore' })
  // Registered before the wait, so that both are killed even if the wait fails.
  onTestFinished(() => runningWith(marker).forEach((left) => process.kill(left, 'SIGKILL')))
  await until(() => runningWith(marker).length === 2)
  return pid!
}

test('what was left running ends with all that it runs, and nobody who has only taken its number', async () => {
  const [folder, other, mine, foreign] = [makeFolder(), makeFolder(), makeMarker(), makeMarker()]
  const [left, stranger] = await Promise.all([startStubborn(mine), startStubborn(foreign)])
  // The note is written now; the function that comes back runs when the test ends.
  onTestFinished(noteRunning(folder, left))
  onTestFinished(noteRunning(other, stranger))
  // A note's name holds pid, start and machine, joined by encoded spaces. A real one is the
  // pattern for the forged names.
  const [, began, machine] = readdirSync(other)[0]!.split('%20')
  // Each name is off by one detail or malformed. '-1' matters most: as a pid for `kill` it means
  // every process that may be signalled.
  const names = [
    `${stranger}%20${Number(began) + 1}%20${machine}`,
    `${stranger}%20${began}%20another-start-of-the-machine`,
    `${stranger}`,
    '-1',
    'no%process',
  ]
  for (const name of names) writeFileSync(join(folder, name), '')

  await endLeftRunning(folder)
  await until(() => runningWith(mine).length === 0)
  expect(runningWith(foreign)).toHaveLength(2)
  // A second call, with the program gone, must leave no note behind, not even a malformed one.
  await endLeftRunning(folder)
  expect(readdirSync(folder)).toEqual([])
})

test('what a program runs ends, too, when the program itself has ended meanwhile', async () => {
  // Only intervals are faked; other timers keep real time.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const [folder, marker] = [makeFolder(), makeMarker()]
  const program = await startStubborn(marker)
  const forget = noteRunning(folder, program)
  // Lets the repeated look at the program happen at once. It adds a note for the child, hence two
  // files.
  vi.advanceTimersByTime(20_000)
  await until(() => readdirSync(folder).length === 2)
  // SIGTERM would be ignored. The child lives on in its own session, without the parent through
  // which it could be found.
  process.kill(program, 'SIGKILL')
  await until(() => runningWith(marker).length === 1)
  await endLeftRunning(folder)
  await until(() => runningWith(marker).length === 0)
  forget()
  expect(readdirSync(folder)).toEqual([])
})

test('what serves other agents as well goes on, whoever has started it', async () => {
  const [folder, marker] = [makeFolder(), makeMarker()]
  // The child bears the command of a shared server as its name. Its parent does not, so one of the
  // two remains.
  onTestFinished(noteRunning(folder, await startStubborn(marker, '/opt/claude daemon run')))
  await endLeftRunning(folder)
  expect(runningWith(marker)).toHaveLength(1)
})

test('a program that has started this application anew does not take it along', () => {
  const folder = makeFolder()
  const script = `import { endLeftRunning, noteRunning } from '${join(import.meta.dirname, 'left-running.ts')}'
    noteRunning('${folder}', process.ppid)
    await endLeftRunning('${folder}')
    console.log('goes on')`
  // The trailing `true` keeps sh alive as the parent, so `process.ppid` in the script is sh and
  // the script itself belongs to what the noted program runs.
  const { stdout } = spawnSync(
    'sh',
    ['-c', '"$@"; true', 'sh', process.execPath, '--input-type=module', '-e', script],
    {
      encoding: 'utf8',
    },
  )
  // Printed only after `endLeftRunning` has returned, which proves that the caller was spared.
  expect(stdout).toBe('goes on\n')
})
