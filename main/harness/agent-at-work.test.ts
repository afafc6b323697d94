import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, describe, expect, it, vi } from 'vitest'
import type { HarnessId } from '../../shared/canvas/types.ts'
import { resolveManagedLaunch } from '../../shared/harness/launch.ts'
import type { ManagedLaunchChoices } from '../../shared/harness/launch.ts'
import { HARNESS_IDS } from '../../shared/harness/templates.ts'
import { createAppProcessPlane } from '../process/app-process-plane.ts'
import { launchWithNewSession } from './managed-spawn.ts'
import { ManagedTerminalDrive } from './managed-terminal-drive.ts'
import { seatStateRuntime } from './seat-state-runtime.ts'
import { terminalObserverPlane } from './terminal-observer-plane.ts'

const standIns = join(import.meta.dirname, '../../test/stand-ins')
const home = mkdtempSync(join(tmpdir(), 'seat-'))
const plane = createAppProcessPlane({ termGraceMs: 500 })
seatStateRuntime.start()

// The programs have to end before the directory goes, since they run in it and keep their logs
// there.
afterAll(async () => {
  expect(await plane.drainOnQuit()).toMatchObject({ clean: true })
  rmSync(home, { recursive: true })
})

let seats = 0

/** An agent tool in a terminal whose screen is watched, with a drive that types into it. */
function startSeat(harness: HarnessId, choices: ManagedLaunchChoices = {}, env: NodeJS.ProcessEnv = {}) {
  const launch = resolveManagedLaunch(harness, choices)
  return startLaunch(harness, launch.argv!, env)
}

function startLaunch(harness: HarnessId, [command, ...args]: readonly string[], env: NodeJS.ProcessEnv = {}) {
  // The number also names the log file, so that two seats of the same tool do not mix their
  // events.
  const bindingId = `seat-${++seats}`
  const record = join(home, bindingId)
  const size = { cols: 100, rows: 30 }
  const PATH = `${standIns}:${process.env.PATH}`
  const { io } = plane.spawnTerminal({
    source: 'test',
    purpose: 'seat',
    command: command!,
    args,
    cwd: home,
    // Long enough to be seen at work also when the machine is busy.
    env: { ...process.env, HOME: home, PATH, STAND_IN_LOG: record, STAND_IN_WORK_MS: '1000', ...env },
    ...size,
  })
  let seq = 0
  io.onData((text) => terminalObserverPlane.feed(bindingId, text, ++seq))
  terminalObserverPlane.attach({ bindingId, epoch: 'ep', ...size })
  seatStateRuntime.bindHarness(bindingId, harness, 'ep')
  const states: string[] = []
  const attention: string[] = []
  const drive = new ManagedTerminalDrive({
    write: (_, data) => {
      io.write(data)
      return true
    },
    isSeatIdle: (id) => seatStateRuntime.isSeatIdle(id),
    onAttention: (_, reason) => attention.push(reason),
    stallTimeoutMs: 3000,
  })
  // The runtime is shared, so events of other seats arrive here too. Without the check, another
  // seat's idle state would make this drive type.
  seatStateRuntime.subscribe((event) => {
    if (event.bindingId !== bindingId) return
    states.push(event.state)
    if (event.state === 'idle') drive.onSeatIdle(bindingId)
    if (event.state === 'working') drive.onTurnStart(bindingId)
  })
  const seat = {
    bindingId,
    io,
    drive,
    states,
    attention,
    type: (text: string) => drive.writePrompt(bindingId, text),
    comesUp: () => seat.is('idle', 'high'),
    // Looks every 10 ms at the present state, not at past ones: a state that comes and goes
    // between two looks is missed.
    is: (state: string, confidence = 'high') =>
      vi.waitFor(
        () => expect(seatStateRuntime.machine.getSlot(bindingId)).toMatchObject({ state, confidence }),
        { timeout: 60_000, interval: 10 },
      ),
    screen: () => terminalObserverPlane.snapshot(bindingId)!.text,
    // One JSON object stands on each line. The trim takes away the last line break, after which an
    // empty line would fail to parse.
    log: () =>
      readFileSync(record, 'utf8')
        .trim()
        .split('\n')
        .map((line) => JSON.parse(line) as { event: string; text?: string; yes?: boolean }),
  }
  return seat
}

describe.each(HARNESS_IDS)('a seat of %s', (harness) => {
  it('works for a prompt, waits while it asks for permission, and gets the next prompt after its turn', async () => {
    const seat = startSeat(harness)
    await seat.comesUp()
    // The line break must not send the first half alone: the log below expects both lines as one
    // prompt.
    expect(await seat.type('first line\nsecond line')).toBe(true)
    await seat.is('working')
    expect(await seat.type('/ask')).toBe(true)
    await seat.is('attention')

    // Not awaited here, since the prompt can only go through after the dialog is answered further
    // down.
    const queued = seat.type('after the dialog')
    await new Promise((resolve) => setTimeout(resolve, 600))
    // Had the queued prompt been typed into the dialog, its Enter could have answered the
    // question. No answer after 600 ms shows that it was held back.
    expect(seat.log().filter(({ event }) => event === 'answer')).toEqual([])
    // The operator's Enter goes straight to the terminal, past the drive.
    seat.io.write('\r')
    expect(await queued).toBe(true)
    await expect.poll(seat.screen).toContain('Done: after the dialog')

    const told = seat.log().filter(({ event }) => event === 'prompt' || event === 'answer')
    // An answer has no text, so its `yes` stands in the list: the `true` between '/ask' and the
    // last prompt.
    expect(told.map(({ text, yes }) => text ?? yes)).toEqual([
      'first line\nsecond line',
      '/ask',
      true,
      'after the dialog',
    ])
    expect(seat.attention).toEqual([])
  })
})

it('types a prompt again that the agent did not take', async () => {
  const seat = startSeat('claude')
  await seat.comesUp()
  await seat.type('/ignore')
  await expect.poll(seat.screen).toContain('Done: /ignore')
  await seat.is('idle')
  await seat.type('say it twice')
  await expect.poll(seat.screen).toContain('Done: say it twice')
  // One call, two entries: the tool logged the first typing without acting on it, and the drive
  // typed the text again.
  expect(seat.log().filter(({ text }) => text === 'say it twice')).toHaveLength(2)
  expect(seat.attention).toEqual([])
})

it('starts a new session where the tool refuses to resume one that it never saw', async () => {
  const resume = resolveManagedLaunch('grok', { resumeId: 'chosen-before' })
  const refused = startLaunch('grok', resume.argv!)
  expect(await refused.io.exited).toMatchObject({ code: 1 })
  await terminalObserverPlane.get(refused.bindingId)!.snapshot()
  // This tells a launch that was refused from a session that ran and ended later.
  expect(seatStateRuntime.machine.getSlot(refused.bindingId)).toMatchObject({ hasComeUp: false })

  const seat = startLaunch('grok', launchWithNewSession('grok', resume)!.argv!)
  await seat.comesUp()
  await seat.type('hello')
  await seat.is('working')
  expect(seatStateRuntime.machine.getSlot(seat.bindingId)).toMatchObject({ hasComeUp: true })

  // The same arguments that failed above work now, because the launch in between created the
  // session under the chosen id in the shared home.
  const again = startLaunch('grok', resume.argv!)
  await again.comesUp()
  expect(again.screen()).toContain('session id: chosen-before')
})
