/*
 * Drives attachTerminal against a fake bridge and a fake view. Each attach leaves a pending
 * promise in `answers`, which the test settles by hand, so events and keys can be placed before or
 * after the answer. Output gathers in `screen`, and calls are logged as strings in `calls`, where
 * their order can be compared. These records are module state, made anew before each test.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type {
  JournalEntry,
  TerminalAttachResult,
  TermHostEvent,
} from '../../../shared/ipc/records/terminal.ts'
import type { PageBridge } from '../../app/bridge.ts'
import { attachTerminal } from './terminal-attachment.ts'
import type { AttachmentOptions } from './terminal-attachment.ts'

let screen: string
let room: Promise<void> | undefined
let statuses: string[]
let calls: string[]
/**
 * One entry for each attach, in order. Used entries stay, so the length counts the attaches made
 * so far.
 */
let answers: ((answer: TerminalAttachResult | Error) => void)[]
let publish: (event: TermHostEvent) => unknown
let view: AttachmentOptions['view']

beforeEach(() => {
  screen = ''
  room = undefined
  statuses = []
  calls = []
  answers = []
  const output = {
    write: (text: string) => void (screen += text),
    // A getter, so that a test can still change `room` after the view was handed over.
    get room() {
      return room
    },
  }
  view = { output, replay: (text) => (screen = text), session: undefined }
})

const api: PageBridge = {
  terminalAttach: ({ bindingId, hostId }) => {
    calls.push(`attach ${bindingId} on ${hostId}`)
    return new Promise((resolve, reject) => {
      answers.push((answer) => (answer instanceof Error ? reject(answer) : resolve(answer)))
    })
  },
  terminalRelease: async (leaseId) => calls.push(`release ${leaseId}`) > 0,
  // The new length that push gives is above 0, so this resolves to true: the write was accepted
  // and control is still here.
  terminalWrite: async (leaseId, text) => calls.push(`write ${leaseId} ${text}`) > 0,
  terminalResize: async () => true,
  onTerminalEvent: (listener) => {
    publish = listener
    return () => (publish = () => undefined)
  },
}

const attach = (options: Partial<AttachmentOptions> = {}) =>
  attachTerminal({
    api,
    view,
    bindingId: 'b',
    hostId: 'box',
    onStatus: (status) => statuses.push(status),
    onAttached: () => calls.push('attached'),
    onExit: (epoch) => calls.push(`exit of ${epoch}`),
    onMissing: () => calls.push('nothing there'),
    ...options,
  })

const output = (seq: number, data: string): JournalEntry => ({ type: 'output', seq, data })
const event = (entry: JournalEntry, epoch = 'e1', bindingId = 'b'): TermHostEvent => ({
  bindingId,
  epoch,
  ...entry,
})

interface Session {
  lines?: string[]
  seq?: number
  journal?: JournalEntry[]
  status?: 'running' | 'exited'
}

/**
 * Settles the newest attach as a success. Without `lines` the answer has no screen at all, which
 * makes attachTerminal fall back to the journal.
 */
async function answer(session: Session = {}, epoch = 'e1'): Promise<void> {
  const { lines, seq = 0, journal = [], status = 'running' } = session
  answers.at(-1)!({
    ok: true,
    lease: { leaseId: `lease of ${epoch}`, bindingId: 'b', epoch, mode: 'control' },
    cols: 80,
    rows: 24,
    ...(lines && { screen: { bindingId: 'b', epoch, cols: 80, rows: 24, seq, lines } }),
    journal,
    status,
  })
  await settled()
}
/**
 * The timer fires after the promise callbacks that are already queued, so awaits that need no
 * timer of their own are through by then.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve))

// The screen stands at seq 7, so the early 7 is a repeat and 8 is new. The two strangers differ in
// epoch and in binding. Later the second 9 is not above the last seq, 9, and is dropped.
test('shows the screen, then what came while it was on its way, each piece once', async () => {
  attach()
  publish(event(output(7, 'in the screen already')))
  publish(event(output(8, 'd')))
  publish(event(output(9, 'other run'), 'e0'))
  publish(event(output(9, 'other terminal'), 'e1', 'c'))
  await answer({ lines: ['a', 'b', 'c'], seq: 7, journal: [output(1, 'not this')] })
  publish(event(output(9, 'e')))
  publish(event(output(9, 'e')))
  publish(event(output(10, 'f')))
  expect(screen).toBe('a\r\nb\r\ncdef')
  expect(statuses).toEqual(['attaching…', 'control'])
  expect(calls).toEqual(['attach b on box', 'attached'])
})

// The resize prints nothing but is the journal's last entry, so the last seq becomes 3 and the
// early output with seq 4 is still shown.
test('shows the journal when there is no screen', async () => {
  attach()
  publish(event(output(4, 'c')))
  await answer({ journal: [output(1, 'a'), output(2, 'b'), { type: 'resize', seq: 3, cols: 9, rows: 9 }] })
  expect(screen).toBe('abc')
})

// An attach reports 'control' first in each of these cases and 'exited' after it, so the last
// status is the one to compare.
test.each<[string, () => void, Session]>([
  ['an exit while the attach is answered', () => publish(event({ type: 'exit', seq: 3 })), {}],
  ['a session that ended before', () => undefined, { status: 'exited' }],
  ['a journal that ends with the exit', () => undefined, { journal: [{ type: 'exit', seq: 1 }] }],
])('%s shows as exited', async (_, before, session) => {
  attach()
  before()
  await answer(session)
  expect(statuses.at(-1)).toBe('exited')
  expect(calls).toContain('exit of e1')
})

test('says why there is nothing to show', async () => {
  attach({ api: undefined })
  attach({ bindingId: '' })
  expect(statuses).toEqual(['terminal unavailable', 'terminal unavailable'])
  attach()
  answers.at(-1)!({ ok: false, message: 'session not found' })
  await settled()
  expect(statuses.at(-1)).toBe('session not found')
  // Nobody told that it ended, as when its machine was switched off: from now on the terminal can be started again.
  expect(calls).toContain('nothing there')
  // A rejected call takes another way than a refusal: its message becomes the status, but
  // onMissing is not called.
  attach()
  answers.at(-1)!(new Error('orlend: backend did not respond'))
  await settled()
  expect(statuses.at(-1)).toBe('orlend: backend did not respond')
})

test('gives the lease back, also one that comes too late', async () => {
  const { release } = attach()
  await answer()
  view.session!.input('l')
  view.session!.input('s')
  // `l` is still being written, so `s` waits. Release has to write it before it returns the lease,
  // as no write can follow that.
  release()
  expect(view.session).toBeUndefined()
  await settled()
  expect(calls.slice(-3)).toEqual(['write lease of e1 l', 'write lease of e1 s', 'release lease of e1'])

  // Release has moved the attempt counter on, so the late answer is taken for an outdated one: its
  // lease goes back and the view is not touched.
  const late = attach()
  late.release()
  await answer({ lines: ['late'] }, 'e2')
  expect(calls.at(-1)).toBe('release lease of e2')
  expect(screen).toBe('')
})

test('follows a terminal that was started again', async () => {
  const { follow } = attach()
  await answer({ lines: ['first run'], status: 'exited' })
  follow('e1')
  expect(answers).toHaveLength(1)
  // The first call sets off an attach; the second finds it under way and does nothing.
  follow('e2')
  follow('e2')
  expect(answers).toHaveLength(2)
  publish(event(output(1, ' goes on'), 'e2'))
  await answer({ lines: ['second run'] }, 'e2')
  expect(screen).toBe('second run goes on')
  expect(statuses.at(-1)).toBe('control')
})

test('has further output wait while the view is busy', async () => {
  attach()
  await answer()
  expect(publish(event(output(1, 'a')))).toBeUndefined()
  room = Promise.resolve()
  expect(publish(event(output(2, 'b')))).toBe(room)
})

test('what is typed before the answer reaches the program once, in order, and no other one', async () => {
  const { follow } = attach()
  view.session!.input('l')
  view.session!.input('s')
  await answer()
  view.session!.input('\r')
  await settled()
  expect(calls.filter((call) => call.startsWith('write'))).toEqual([
    'write lease of e1 ls',
    'write lease of e1 \r',
  ])

  // Keys for a run that has ended are emptied unsent. `a` comes after follow has begun the next
  // attach, so it waits for e2.
  calls = []
  publish(event({ type: 'exit', seq: 1 }))
  view.session!.input('for the program that has ended')
  follow('e2')
  view.session!.input('a')
  await answer({}, 'e2')
  expect(calls).toContain('write lease of e2 a')
  expect(calls.filter((call) => call.startsWith('write'))).toHaveLength(1)

  // The refusal leaves no lease, and the waiting text is emptied when that attach ends, so e4 gets
  // none of it.
  follow('e3')
  view.session!.input('for a program that cannot be had')
  answers.at(-1)!({ ok: false, message: 'session not found' })
  await settled()
  follow('e4')
  calls = []
  await answer({}, 'e4')
  expect(calls).toEqual(['attached'])
})

test('takes control back from another client as soon as somebody types here', async () => {
  let refuses = true
  const terminalWrite = async (leaseId: string, text: string) => {
    calls.push(`write ${leaseId} ${text}`)
    return !refuses
  }
  attach({ api: { ...api, terminalWrite } })
  await answer()
  calls = []
  // `a` is refused, which sets off a new attach, while `b` and `c` gather. The answer has the same
  // epoch, so `a` is written again and `bc` after it.
  view.session!.input('a')
  view.session!.input('b')
  await settled()
  view.session!.input('c')
  refuses = false
  await answer({ lines: ['a screen'] })
  await settled()
  expect(calls.slice(-2)).toEqual(['write lease of e1 a', 'write lease of e1 bc'])

  // This time the new attach finds another run, e2, and the refused text is dropped instead of
  // being typed into it.
  refuses = true
  view.session!.input('for the first run')
  await settled()
  refuses = false
  calls = []
  await answer({}, 'e2')
  expect(calls).toEqual(['attached'])

  publish(event({ type: 'exit', seq: 9, code: 0 }, 'e2'))
  refuses = true
  calls = []
  view.session!.input('d')
  await settled()
  expect(calls).toEqual([])
})

// A rejected write leaves open whether the keys got through. It counts as written, because only an
// answer of false leads to a new attach and a repeat; otherwise the command could run twice.
test('what may have arrived is not typed a second time', async () => {
  const terminalWrite = (leaseId: string, text: string) => {
    calls.push(`write ${leaseId} ${text}`)
    return Promise.reject(new Error('term control socket closed'))
  }
  attach({ api: { ...api, terminalWrite } })
  await answer()
  view.session!.input('rm it\r')
  await settled()
  expect(calls.slice(1)).toEqual(['attached', 'write lease of e1 rm it\r'])
  expect(answers).toHaveLength(1)
})

test('a terminal whose line breaks says so, takes no keys, and is back by itself', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  // Hides the helper of the same name, whose timer is faked here and fires only when time is
  // advanced. For the same reason `answer` is not awaited in this test.
  const settled = () => vi.advanceTimersByTimeAsync(0)
  const lost = (leaseId: string) =>
    publish({ type: 'lost', bindingId: 'b', epoch: 'e1', leaseId: `lease of ${leaseId}` })
  const { follow, release } = attach()
  void answer({ lines: ['before'] })
  await settled()
  lost('an earlier attach')
  expect(statuses.at(-1)).toBe('control')

  lost('e1')
  expect(statuses.at(-1)).toBe('out of reach')
  expect(view.session).toBeUndefined()
  // The wait doubles: 1000 ms before the second attach, 2000 before the third. After 1999 ms there
  // are still two, and one more millisecond makes the third.
  await vi.advanceTimersByTimeAsync(1000)
  answers.at(-1)!({ ok: false, message: 'no route', unreachable: true })
  await vi.advanceTimersByTimeAsync(1999)
  expect(answers).toHaveLength(2)
  await vi.advanceTimersByTimeAsync(1)
  expect(view.session).toBeUndefined()
  answers.at(-1)!({ ok: false, message: 'no route', unreachable: true })
  await settled()
  // Something is told of its session, which is no reason to take keys.
  follow('e1')
  expect(view.session).toBeUndefined()
  // This answers the fourth attach, which follow made without waiting out the next 4000 ms. As a
  // retry it does not report 'attaching…'.
  void answer({ lines: ['before and after'] })
  await settled()
  expect(screen).toBe('before and after')
  expect(statuses).toEqual(['attaching…', 'control', ...Array(3).fill('out of reach'), 'control'])
  view.session!.input('a')
  expect(calls.at(-1)).toBe('write lease of e1 a')

  // The loss has set another retry. Release must clear it, or a fifth attach would follow.
  lost('e1')
  release()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(answers).toHaveLength(4)
})
