import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { resolveManagedLaunch } from '../../shared/harness/launch.ts'
import { managedPulseDeliver, subscribeManagedPulseReady } from '../harness/managed-pulse.ts'
import { createSeatKeeper } from '../harness/seat-keeper.ts'
import { wireSeats } from '../harness/seats.ts'
import { createAppProcessPlane } from '../process/app-process-plane.ts'
import { LocalSessionHost } from '../terminal/session-host.ts'
import { TermPlane } from '../terminal/term-plane.ts'
import { done, letter, openFactory } from './factory.fixture.ts'
import { createMessageDelivery } from './message-delivery.ts'

const home = mkdtempSync('/tmp/ms-')
const log = join(home, 'log')
const processes = createAppProcessPlane({ termGraceMs: 500 })
const plane = new TermPlane(new LocalSessionHost({ processes, killGraceMs: 100 }))
// Set after the plane exists, since opening a seat goes back through the router of that same
// plane.
plane.host.seats = createSeatKeeper({
  readCanvas: async () => undefined,
  open: (seat) => plane.router.createAgentSeat(seat),
})
const { writePrompt } = wireSeats(plane, { on: () => {} }, () => {})

const factory = await openFactory(home)
const mail = createMessageDelivery({
  canvases: factory.canvases,
  work: factory.repository,
  seatPaused: () => false,
  type: managedPulseDeliver,
})
// The two occasions to deliver: a letter has come, or a terminal has become idle. Both are wired
// before the first letter is sent.
factory.repository.subscribeChanges(mail.onInboxChanged)
subscribeManagedPulseReady(({ bindingId }) => mail.onManagedTerminalIdle(bindingId))

afterAll(async () => {
  // The terminals end before the processes below them, and the folder goes last, as the log and
  // the database lie in it. A drain that does not end well fails the run.
  expect(await plane.drainOnQuit()).toMatchObject({ clean: true })
  expect(await processes.drainOnQuit()).toMatchObject({ clean: true })
  await factory.close()
  rmSync(home, { recursive: true })
})

const send = (text: string) =>
  done(factory.work.workMessageAppend('factory', 'w2', null, letter(text), factory.actor('w1')))
/**
 * One JSON object a line, of which the prompts count. The empty piece after the last line break is
 * dropped before parsing.
 */
const prompts = () =>
  readFileSync(log, 'utf8')
    .split('\n')
    .filter(Boolean)
    .map((line) => JSON.parse(line) as { readonly event: string; readonly text?: string })
    .flatMap(({ event, text }) => (event === 'prompt' ? [text!.trimEnd()] : []))

it('an agent gets all its mail, one by one, however busy it is', async () => {
  // No seat is running yet, so this letter has to wait in the inbox until there is one.
  await send('before it started')
  // Comes first in the PATH of the seat, so a program in it wins over an installed one of the same
  // name.
  const standIns = join(import.meta.dirname, '../../test/stand-ins')
  await plane.host.seats.start({
    bindingId: 'b-w2',
    harness: 'claude',
    agentKey: 'local:w2',
    launch: {
      kind: 'harness',
      cwd: home,
      argv: resolveManagedLaunch('claude', {}).argv!,
      env: {
        HOME: home,
        PATH: `${standIns}:${process.env.PATH}`,
        STAND_IN_LOG: log,
        STAND_IN_WORK_MS: '800',
      },
    },
  })
  await expect.poll(prompts).toEqual(['[message · user] before it started'])
  await Promise.all(['one', 'two'].map(send))
  // Not awaited, so that the operator and the mail compete for the same prompt.
  const asked = writePrompt('b-w2', 'from the operator')
  await send('three')
  const expected = ['before it started', 'one', 'two', 'three'].map((text) => `[message · user] ${text}`)
  // Where the operator's prompt lands among the letters is left open; the order of the letters is
  // not.
  await expect.poll(() => prompts().filter((text) => text !== 'from the operator')).toEqual(expected)
  expect(await asked).toBe(true)
  // By now a prompt that seemed lost would have been typed again.
  await new Promise((resolve) => setTimeout(resolve, 5500))
  // Four letters and the prompt of the operator. A sixth would be one typed twice.
  expect(prompts()).toHaveLength(5)
})

it('an agent gets its mail also when the operator was at its terminal as it came', async () => {
  const attached = plane.host.attach({ bindingId: 'b-w2', mode: 'control' })
  // Moves the cursor without leaving text on the line, so the terminal has been touched but
  // nothing is half typed.
  const arrowRight = '\x1b[C'
  expect(attached.ok && plane.host.write(attached.lease, arrowRight)).toBe(true)
  await send('four')
  // Looks for the one line, since the log still holds the prompts of the first test.
  await expect.poll(prompts).toContain('[message · user] four')
})
