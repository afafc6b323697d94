import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, afterEach, describe, expect, it, vi } from 'vitest'
import type { CanvasNode, HarnessId } from '../../shared/canvas/types.ts'
import { resolveManagedLaunch } from '../../shared/harness/launch.ts'
import { HARNESS_IDS } from '../../shared/harness/templates.ts'
import type { SeatStateEvent } from '../../shared/ipc/records/terminal.ts'
import { deriveActorSeatId } from '../canvas/actor-seats.ts'
import { createAppProcessPlane } from '../process/app-process-plane.ts'
import { terminalObserverPlane } from '../terminal/screen/terminal-observer-plane.ts'
import { type AgentSeatRequest, LocalSessionHost } from '../terminal/session-host.ts'
import { TermPlane } from '../terminal/term-plane.ts'
import { armFirstTypedMessage } from './first-typed-message.ts'
import { ensureManagedSeatRunning } from './managed-spawn.ts'
import { createSeatKeeper } from './seat-keeper.ts'
import { seatStateRuntime } from './seat-state-runtime.ts'
import { seatTroubles } from './seat-troubles.ts'
import { wireSeats } from './seats.ts'
import { helpNames, toolHelpSettled } from './tool-help.ts'

/**
 * Vitest moves the mock factory above the imports, so the flag it reads is made there too. It is
 * shared, and a test that sets it to false has to set it back.
 */
const clipboard = vi.hoisted(() => ({ isSafe: true }))
vi.mock('./mac-clipboard.ts', () => ({ assertMacClipboardSafeForPaste: async () => clipboard.isSafe }))

const standIns = join(import.meta.dirname, '../../test/stand-ins')
const home = mkdtempSync(join(tmpdir(), 'seat-'))
const processes = createAppProcessPlane({ termGraceMs: 500 })
const plane = new TermPlane(new LocalSessionHost({ processes, killGraceMs: 100 }))
const { host } = plane
/**
 * Gives no canvas by default, and then the keeper opens the request just as it was written; this
 * lets startSeat run without any document.
 */
const readCanvas = vi.fn(async (): Promise<never> => undefined as never)
const open = vi.fn((seat) => plane.router.createAgentSeat(seat))
const events: SeatStateEvent[] = []

// As the application does it.
host.seats = createSeatKeeper({ readCanvas, open })
const { writePrompt } = wireSeats(plane, { on: () => {} }, (_key, event) => {
  events.push(event as SeatStateEvent)
})

afterEach(() => {
  for (const { bindingId } of host.list()) host.kill(bindingId)
})
afterAll(async () => {
  expect(await plane.drainOnQuit()).toMatchObject({ clean: true })
  expect(await processes.drainOnQuit()).toMatchObject({ clean: true })
  rmSync(home, { recursive: true })
})

let seats = 0

/**
 * Starts through the keeper. A new id for each call gives each seat a log file of its own, and env
 * is spread last so that a test can override the defaults, such as the length of a turn.
 */
async function startSeat(harness: HarnessId, env: NodeJS.ProcessEnv = {}, argv?: readonly string[]) {
  const bindingId = `seat-${++seats}`
  const record = join(home, bindingId)
  const launch = {
    kind: 'harness',
    cwd: home,
    argv: argv ?? resolveManagedLaunch(harness, {}).argv!,
    env: {
      HOME: home,
      PATH: `${standIns}:${process.env.PATH}`,
      STAND_IN_LOG: record,
      // Long enough to be seen at work also when the machine is busy.
      STAND_IN_WORK_MS: '1000',
      ...env,
    },
  } as AgentSeatRequest['launch']
  const place = { canvasName: 'main', nodeId: 'n' }
  await host.seats.start({ bindingId, harness, agentKey: `local:${harness}`, launch, ...place })
  return {
    bindingId,
    type: (text: string) => writePrompt(bindingId, text),
    press: (key: string) => host.type(bindingId, key),
    /** As the operator does in the window. */
    typeByHand: (text: string) => {
      // Writing needs a control lease, so each call takes one over from whoever holds it; the text
      // goes to the program without passing through writePrompt.
      const attached = host.attach({ bindingId, mode: 'control', takeover: true })
      expect(attached.ok && host.write(attached.lease, text)).toBe(true)
    },
    comesUp: () => vi.waitFor(() => expect(stateOf(bindingId)).toMatchObject({ hasComeUp: true }), PATIENCE),
    is: (state: string) =>
      vi.waitFor(() => expect(stateOf(bindingId)).toMatchObject({ state, confidence: 'high' }), PATIENCE),
    screen: () => terminalObserverPlane.snapshot(bindingId)?.text,
    calledFor: () =>
      events.filter((event) => event.bindingId === bindingId && DRIVE_REASONS.includes(event.reason)),
    log: () =>
      (existsSync(record) ? readFileSync(record, 'utf8').trim().split('\n') : []).map(
        (line) => JSON.parse(line) as { event: string; text?: string; yes?: boolean; argv?: string[] },
      ),
  }
}

const PATIENCE = { timeout: 60_000, interval: 10 }
const DRIVE_REASONS = ['clipboard-unsafe', 'queue-timeout', 'write-failed', 'prompt-stalled']
const stateOf = (bindingId: string) => seatStateRuntime.machine.getSlot(bindingId)

describe.each(HARNESS_IDS)('a seat of %s', (harness) => {
  it('works for a prompt, waits while it asks for permission, and gets the next prompt after its turn', async () => {
    const seat = await startSeat(harness)
    await seat.comesUp()
    expect(await seat.type('first line\nsecond line')).toBe(true)
    await seat.is('working')
    expect(await seat.type('/ask')).toBe(true)
    await seat.is('attention')

    // Not awaited, because it cannot end before the dialog is answered. Had it been typed at once,
    // its text or its Enter could have shown up in the log as an answer within the 600 ms.
    const queued = seat.type('after the dialog')
    await sleep(600)
    expect(seat.log().filter(({ event }) => event === 'answer')).toEqual([])
    seat.press('\r')
    expect(await queued).toBe(true)
    await expect.poll(seat.screen).toContain('Done: after the dialog')

    const told = seat.log().filter(({ event }) => event === 'prompt' || event === 'answer')
    // An answer has no text, so its yes stands in the list: true between /ask and the last prompt
    // proves that the operator's Enter came before the queued text.
    expect(told.map(({ text, yes }) => text ?? yes)).toEqual([
      'first line\nsecond line',
      '/ask',
      true,
      'after the dialog',
    ])
    expect(seat.calledFor()).toEqual([])
  })
})

it('types nothing into a dialog that opens while the seat looks idle', async () => {
  const seat = await startSeat('claude', { STAND_IN_START: 'ask 250' })
  await seat.is('idle')
  // Called while the seat is idle, yet the dialog opens before anything is typed, so the state
  // seen at the call is not enough to go by.
  const typed = seat.type('not an answer')
  await seat.is('attention')
  await sleep(1000)
  expect(seat.log().filter(({ event }) => event === 'answer')).toEqual([])
  seat.press('2')
  expect(await typed).toBe(true)
  await expect.poll(seat.screen).toContain('Done: not an answer')
  expect(seat.log().find(({ event }) => event === 'answer')).toMatchObject({ yes: false })
})

it('types nothing to an agent while the operator has a line there that he has not sent', async () => {
  const seat = await startSeat('claude')
  await seat.is('idle')
  seat.typeByHand('half a ')
  const first = seat.type('one')
  // A prompt that did not wait would join the operator's words within this second; as he sends
  // them first, the log must show half a line before one.
  await sleep(1000)
  seat.typeByHand('line\r')
  expect(await first).toBe(true)
  await expect.poll(seat.screen).toContain('Done: one')
  await seat.is('idle')
  seat.typeByHand('never mi')
  const second = seat.type('two')
  await sleep(1000)
  seat.typeByHand('\x7f'.repeat(8))
  expect(await second).toBe(true)
  await expect.poll(seat.screen).toContain('Done: two')
  const prompts = seat.log().flatMap(({ event, text }) => (event === 'prompt' ? [text] : []))
  expect(prompts).toEqual(['half a line', 'one', 'two'])
})

it.each([
  ['line', 'x', '❯ x'],
  ['long text', `\x1b[200~x${' '.repeat(100_000)}\x1b[201~`, '❯ [Pasted'],
])('sends no %s of the operator that its tool does not show yet', async (_, text, shown) => {
  const seat = await startSeat('claude')
  await seat.is('idle')
  const { pid } = host.get(seat.bindingId)!
  // The stopped program reads nothing, so the operator's text is on its way but not on the screen,
  // which still shows an empty field.
  process.kill(pid!, 'SIGSTOP')
  // On a busy machine more time would pass than the text needs.
  const typedAt = performance.now()
  const clock = vi.spyOn(performance, 'now').mockReturnValue(typedAt)
  seat.typeByHand(text)
  // The clock is held and then moved by exactly 600 ms, so the writer sees a pause of that length
  // since the operator typed, however long the steps really take.
  clock.mockReturnValue(typedAt + 600)
  const typed = seat.type('a task')
  process.kill(pid!, 'SIGCONT')
  await expect.poll(seat.screen).toContain(shown)
  clock.mockRestore()
  // The operator's own Enter sends his text. A writer that went by the empty screen would have put
  // the task behind the x and sent both as one prompt.
  seat.typeByHand('\r')
  expect(await typed).toBe(true)
  const prompts = () => seat.log().flatMap(({ event, text }) => (event === 'prompt' ? [text] : []))
  await expect.poll(prompts).toEqual(['x', 'a task'])
})

it('is told its task while the operator clicks in and out of its window', async () => {
  const seat = await startSeat('claude')
  await seat.is('idle')
  // These are the reports of a terminal that loses and gains focus. They come in as input like
  // typed keys, every 5 ms, but must not count as a line the operator has begun.
  const clicks = setInterval(() => seat.typeByHand('\x1b[O\x1b[I'), 5)
  const typed = seat.type('all the same').finally(() => clearInterval(clicks))
  expect(await typed).toBe(true)
  await expect.poll(seat.screen).toContain('Done: all the same')
  expect(seat.calledFor()).toEqual([])
})

it('types nothing twice because no turn was seen', async () => {
  const seat = await startSeat('claude')
  await seat.comesUp()
  await seat.type('/ignore')
  await expect.poll(seat.screen).toContain('Done: /ignore')
  await seat.is('idle')
  await seat.type('say it once')
  await sleep(5500)
  expect(seat.log().filter(({ text }) => text === 'say it once')).toHaveLength(1)
  expect(seat.calledFor()).toEqual([])
})

it('needs the operator while a picture is on the clipboard, and goes on by itself', async () => {
  const seat = await startSeat('claude')
  await seat.is('idle')
  clipboard.isSafe = false
  expect(await seat.type('into the picture')).toBe(false)
  await seat.is('attention')
  // Only the flag changes, with no key and no new prompt, so the seat has to find out by itself
  // that the clipboard may be used again.
  clipboard.isSafe = true
  await seat.is('idle')
  expect(seat.log().filter(({ event }) => event === 'input')).toEqual([])
})

it('takes a prompt also when the clock is set back', async () => {
  const seat = await startSeat('claude')
  await seat.is('idle')
  // Only Date is faked, and put at 1970; timers stay real so that waits inside the writer still
  // end. The real clock is back before the check, so a failed one leaves nothing behind.
  vi.useFakeTimers({ toFake: ['Date'], now: 0 })
  const isTyped = await seat.type('hello')
  vi.useRealTimers()
  expect(isTyped).toBe(true)
})

it('gets its first message once it listens, and once only', async () => {
  const seat = await startSeat('grok', { STAND_IN_START: 'deaf 300' })
  armFirstTypedMessage(seat.bindingId, 'who you are')
  await expect.poll(seat.screen).toContain('Done: who you are')
  await seat.is('idle')
  await sleep(800)
  expect(seat.log().filter(({ event }) => event === 'prompt')).toHaveLength(1)
})

it('gets its first message also when the operator was faster, once he has cleared his line', async () => {
  const seat = await startSeat('claude')
  armFirstTypedMessage(seat.bindingId, 'who you are')
  seat.typeByHand('hm')
  await seat.is('idle')
  await sleep(1000)
  expect(seat.screen()).toContain('❯ hm')
  seat.typeByHand('\x7f\x7f')
  await expect.poll(seat.screen).toContain('Done: who you are')
})

describe('a seat whose tool refuses to resume a session that it never saw', () => {
  it('starts a new session under the same id, and resumes it from then on', async () => {
    const resume = resolveManagedLaunch('grok', { resumeId: 'chosen-before' }).argv!
    const seat = await startSeat('grok', {}, resume)
    await seat.comesUp()
    const starts = seat.log().filter(({ event }) => event === 'start')
    // The first start asks to resume and is refused; the second passes the same id as a new
    // session, hence false and then true.
    expect(starts.map(({ argv }) => argv!.includes('--session-id'))).toEqual([false, true])
    expect(host.get(seat.bindingId)).toMatchObject({ canvasName: 'main', nodeId: 'n' })
    await seat.type('hello')
    await seat.is('working')

    const again = await startSeat('grok', {}, resume)
    await again.comesUp()
    expect(again.screen()).toContain('session id: chosen-before')
    expect(again.log().filter(({ event }) => event === 'start')).toHaveLength(1)
  })

  it('is not tried over and over', async () => {
    const script = join(home, 'grok')
    writeFileSync(script, `#!/bin/sh\necho "$@" >> ${home}/starts; exit 1\n`)
    chmodSync(script, 0o755)
    const { bindingId } = await startSeat('grok', {}, [script, '-r', 'x'])
    // With a Grok on this machine that knows them, further options stand before these.
    const starts = () =>
      existsSync(`${home}/starts`) && readFileSync(`${home}/starts`, 'utf8').match(/\S+ x$/gm)
    await expect.poll(starts).toEqual(['-r x', '--session-id x'])
    await sleep(300)
    expect(starts()).toEqual(['-r x', '--session-id x'])
    expect(host.get(bindingId)).toMatchObject({ status: 'exited' })
  })
})

it('what nobody has typed is wiped from the field, and the agent goes on', async () => {
  const script = join(home, 'codex')
  const draw = (text: string) => `printf '\\033]0;x\\007\\033[2J\\033[H› ${text}'`
  // The program never reads its input. It redraws with an empty field only when the window size
  // changes, so half can vanish in no other way. The short sleep matters because the shell runs a
  // trap only after the command in front has ended.
  writeFileSync(
    script,
    `#!/bin/sh\ntrap "${draw('')}" WINCH\n${draw('half')}\nwhile :; do sleep 0.05; done\n`,
  )
  chmodSync(script, 0o755)
  const { bindingId } = await startSeat('codex', {}, [script])
  await expect.poll(() => stateOf(bindingId)?.field, PATIENCE).toBe('› half')
  await expect.poll(() => stateOf(bindingId)?.field, PATIENCE).toBe('')
})

it('an agent that ends at each start is named with its last words, until it comes up', async () => {
  const script = join(home, 'codex')
  writeFileSync(script, `#!/bin/sh\nprintf '\\033[31mNo network\\033[0m\\r\\n\\n'; exit 1\n`)
  chmodSync(script, 0o755)
  const trouble = { kind: 'ends-at-start', lastLine: 'No network' }
  const { bindingId } = await startSeat('codex', {}, [script])
  await expect.poll(() => seatTroubles.of(bindingId)).toEqual({ ...trouble, runs: 1 })
  const again = { bindingId, harness: 'codex', agentKey: 'local:codex' } as const
  // The host is called directly to start again under the same binding, as startSeat would take a
  // new one and the count would begin at 1.
  host.createAgentSeat({ ...again, launch: { kind: 'harness', argv: [script], cwd: home } })
  await expect.poll(() => seatTroubles.of(bindingId)).toEqual({ ...trouble, runs: 2 })

  host.createAgentSeat({ ...again, launch: { kind: 'harness', argv: [join(home, 'missing')], cwd: home } })
  await expect.poll(() => seatTroubles.of(bindingId)).toMatchObject({ kind: 'cannot-start' })
  host.createAgentSeat({ ...again, launch: { kind: 'harness', argv: [join(standIns, 'codex')], cwd: home } })
  await expect.poll(() => stateOf(bindingId)?.hasComeUp).toBe(true)
  expect(seatTroubles.of(bindingId)).toBeUndefined()
})

it('a tool that was replaced by a version with other options starts again', async () => {
  const script = join(home, 'claude')
  const install = (help: string, run: string) => {
    const text = `#!/bin/sh\nif [ "$1" = --help ]; then echo "${help}"; else ${run}; fi\n`
    writeFileSync(script, text, { mode: 0o755 })
  }
  vi.stubEnv('PATH', `${home}:${process.env.PATH}`)
  const knows = () => helpNames('claude', '--system-prompt-snapshot')
  install('--system-prompt-snapshot', 'exit 1')
  await expect.poll(() => toolHelpSettled().then(knows), PATIENCE).toBe(true)

  // The help read before still names the option, but this version exits with 1 when an argument
  // contains snapshot. So the seat can come up only from a start that leaves the option out.
  install('', `case "$*" in *snapshot*) exit 1;; esac; exec ${standIns}/claude "$@"`)
  const launch = { kind: 'harness', argv: [script], cwd: home } as const
  const seat = { bindingId: 'replaced', harness: 'claude', agentKey: 'local:claude', launch } as const
  // As the factory does it.
  const comesUp = () => {
    // A live run is left alone, since creating the seat at each poll could replace it before it
    // comes up; with no seat yet the status is empty and the first poll starts it.
    if (!['starting', 'running'].includes(host.get(seat.bindingId)?.status ?? '')) host.createAgentSeat(seat)
    return stateOf(seat.bindingId)?.hasComeUp
  }
  await expect.poll(comesUp, PATIENCE).toBe(true)
  vi.unstubAllEnvs()
})

describe('a start', () => {
  const terminal = { bindingId: 'planned', harness: 'claude', sessionId: 'S' } as const
  const node = {
    id: 'n',
    type: 'text',
    x: 0,
    y: 0,
    width: 1,
    height: 1,
    text: '',
    devev: { entity: { kind: 'agent', name: 'local:claude' }, terminal },
  } as CanvasNode
  const doc = { nodes: [node], edges: [] }
  const request: AgentSeatRequest = {
    bindingId: 'planned',
    canvasName: 'main',
    nodeId: 'n',
    harness: 'claude',
    agentKey: 'local:claude',
    launch: { kind: 'harness', argv: ['claude', '--model', 'x'] },
  }

  it('is planned anew with the canvas as it is now, and as it was written when that cannot be read', async () => {
    // From here on open is a mock that starts no process, and nothing below puts the real one
    // back, so a later test that needs a running agent calls the host without the keeper.
    open.mockResolvedValue({} as never)
    readCanvas.mockResolvedValueOnce(doc as never)
    await host.seats.start(request)
    // The canvas node carries session S, so the plan gains --resume S while --model x comes from
    // the request. The second start gets no canvas, and the request goes through unchanged.
    expect(open.mock.lastCall![0].launch!.argv).toEqual(
      expect.arrayContaining(['claude', '--resume', 'S', '--model', 'x']),
    )
    await host.seats.start(request)
    expect(open.mock.lastCall![0]).toMatchObject(request)
  })

  it.each([
    [{ harness: 'vi' }, 'terminal ipc: unknown harness template vi'],
    [{ agentKey: ' ' }, 'terminal ipc: agent seat requires an agent key'],
  ])('of %o is refused', async (wrong, message) => {
    await expect(host.seats.start({ ...request, ...wrong })).rejects.toThrow(message)
  })

  it('leaves room for others when many are wanted at once', async () => {
    const order: string[] = []
    open.mockImplementation(async () => void order.push('start') as never)
    const starts = ['a', 'b', 'c'].map((bindingId) => host.seats.start({ ...request, bindingId }))
    let areStarting = true
    void Promise.all(starts).then(() => (areStarting = false))
    while (areStarting) {
      // Each round lets the event loop turn once and notes it. Three starts in a row without a
      // pause would read start start start; exactly one other has to stand between them.
      await new Promise(setImmediate)
      order.push('other')
    }
    expect(order.join(' ')).toMatch(/start other start other start/)
  })

  it('happens once for a node that needs its agent', () => {
    const launch = {
      kind: 'harness',
      argv: ['codex'],
      env: { PATH: `${standIns}:${process.env.PATH}` },
    } as const
    const own = { bindingId: 'ensured', harness: 'codex', launch } as const
    const agent = {
      ...node,
      devev: { entity: { kind: 'agent', name: 'local:codex' }, terminal: own },
    } as CanvasNode
    const actor = { seatId: deriveActorSeatId('here', 'ensured'), canvasName: 'main', nodeId: 'n' }
    const authority = { actor, installationId: 'here', hostId: 'local' }
    const ensure = () =>
      ensureManagedSeatRunning('main', { nodes: [agent], edges: [] }, agent, authority, host)
    expect(ensure()).toBe(true)
    const { epoch } = host.get('ensured')!
    expect(ensure()).toBe(true)
    expect(host.get('ensured')).toMatchObject({ epoch, status: 'running', canvasName: 'main', nodeId: 'n' })
  })

  it.each([
    [undefined, 'the seat carries no launch profile'],
    [{ kind: 'shell' }, "the seat's launch profile is a shell"],
    [{ kind: 'harness', argv: [''] }, "the seat's launch profile carries no argv"],
  ] as const)('never gives a shell in place of the agent: %o', (launch, reason) => {
    host.createAgentSeat({ bindingId: 'b', harness: 'codex', agentKey: 'local:codex', launch })
    // The journal has to hold exactly this one message, so no shell has printed a prompt. An argv
    // of one empty string counts as no argv.
    expect(host.attach({ bindingId: 'b', mode: 'observe' })).toMatchObject({
      journal: [{ data: `\r\n[orlend] failed to spawn: codex seat launch unresolvable: ${reason}\r\n` }],
    })
  })
})
