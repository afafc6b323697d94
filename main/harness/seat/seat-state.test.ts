/*
 * Drives one seat, b, through made-up screens under a fake clock and checks which events the
 * runtime tells of and which field it offers for typing. Each test starts with claude bound in run
 * e1; look feeds a screen, and during collects what is published while a step runs. Time moves
 * only when a test advances or sets it, so limits can be met to the millisecond.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { SeatStateRuntime } from '../seat-state-runtime.ts'
import { terminalObserverPlane } from '../../terminal/screen/terminal-observer-plane.ts'
import { LEFT_TEXT_MS, STANDS_STILL_MS } from './state-machine.ts'

const modes = { bracketedPaste: false, synchronizedOutput: false }
const unread = { text: 'x' }
const busy = { title: '◐ x' }
const atPrompt = { text: '❯ ' }
const withText = { text: '❯ half a line' }
const form = { text: 'Yes? Enter to select · ↑/↓ to navigate · Esc to cancel' }

let runtime: SeatStateRuntime
let events: string[]

beforeEach(() => {
  // The fake clock comes first, because a state machine that is given no clock keeps the Date.now
  // it finds when it is built.
  vi.useFakeTimers()
  events = []
  runtime = new SeatStateRuntime()
  runtime.subscribe(({ state, reason, epoch }) => events.push(`${epoch} ${state} ${reason}`))
  runtime.bindHarness('b', 'claude', 'e1')
})
afterEach(() => {
  runtime.stop()
  vi.useRealTimers()
})

function look({ text = '', title = '' }: { text?: string; title?: string }, epoch = 'e1') {
  const signals = { title, osc9: '', modes }
  const lines = text.split('\n')
  const cursorRow = lines.length - 1
  const snapshot = { cols: 80, rows: 1, lines, text, cursorRow, cursorLine: lines[cursorRow]!, signals }
  runtime.onSnapshot({ ...snapshot, seq: 1, epoch, bindingId: 'b' })
}

/** The events of what happens inside, without their epoch. */
function during(act: () => void): readonly string[] {
  // The listener reads the variable at each event, so a new array is enough to drop what came
  // before.
  events = []
  act()
  return events.map((event) => event.slice(event.indexOf(' ') + 1))
}

describe('a run of a seat', () => {
  it('is announced once, and a newer one replaces it', () => {
    runtime.bindHarness('b', 'claude', 'e1')
    runtime.bindHarness('b', 'codex', 'e1')
    runtime.bindHarness('b', 'codex', 'e2')
    runtime.unbind('b', 'e1', 'generation_exited')
    expect(runtime.getState('b')).toBe('unknown')
    runtime.unbind('b', 'e2', 'generation_exited')
    runtime.unbind('b', 'e2', 'generation_exited')
    look(atPrompt, 'e2')
    expect(events).toEqual([
      'e1 unknown generation_bound',
      'e1 unknown binding_reconfigured',
      'e2 unknown generation_replaced',
      'e2 gone generation_exited',
    ])
    expect(runtime.fieldOf('b')).toBeUndefined()
  })
})

describe('a screen that cannot be read', () => {
  it.each([
    ['a working agent', busy],
    ['an idle agent', atPrompt],
  ])('changes nothing for %s, until it stands still', (_, before) => {
    look(before)
    expect(during(() => look(unread))).toEqual([])
    expect(runtime.fieldOf('b')).toBeUndefined()
    expect(during(() => vi.advanceTimersByTime(STANDS_STILL_MS - 1))).toEqual([])
    // Other text starts the 30 seconds anew: 29,999 ms pass twice without an event, and the call
    // comes 59,999 ms after the first unread screen.
    look({ text: 'it moves' })
    expect(during(() => vi.advanceTimersByTime(STANDS_STILL_MS - 1))).toEqual([])
    expect(during(() => vi.advanceTimersByTime(1))).toEqual(['attention stands_still'])
    expect(during(() => look(atPrompt))).toEqual(['idle rule:live_prompt_box'])
  })

  it('needs the operator also when the program never shows anything', () => {
    expect(during(() => vi.advanceTimersByTime(STANDS_STILL_MS))).toEqual(['attention stands_still'])
  })

  it('is told of when it is gone, unless it was only half drawn', () => {
    look(atPrompt)
    look(unread)
    expect(during(() => look(atPrompt))).toEqual([])
    look(unread)
    vi.advanceTimersByTime(1000)
    // After 1000 ms unread, more than the 250 allowed for half a drawing, the same idle is
    // published again; the return at 0 ms above was not.
    expect(during(() => look(atPrompt))).toEqual(['idle rule:live_prompt_box'])
  })
})

it('a tool that stands still at its empty field waits there, also when nothing else says so', () => {
  runtime.bindHarness('b', 'codex', 'e1')
  look({ text: '› ' })
  expect(runtime.getState('b')).toBe('unknown')
  // The timer feeds the same screen again with waitsUnread set, which turns unknown into idle from
  // then on, as long as a field can be read.
  expect(during(() => vi.advanceTimersByTime(STANDS_STILL_MS))).toEqual(['idle unread_screen'])
  expect(runtime.fieldOf('b')).toBe('')
  look({ text: '› [task] x' })
  expect(runtime.fieldOf('b')).toBe('› [task] x')
  look({ text: '› 1. Yes\n  2. No' })
  expect(runtime.fieldOf('b')).toBeUndefined()
  // A new epoch makes a new slot, which has to stand still for 30 seconds of its own before its
  // field counts.
  look({ text: '› ' }, 'e2')
  expect(runtime.fieldOf('b')).toBeUndefined()
})

it('text that somebody has left in the field needs the operator, and nobody types behind it', () => {
  look(atPrompt)
  expect(runtime.fieldOf('b')).toBe('')
  look({ text: '❯ half' })
  vi.advanceTimersByTime(LEFT_TEXT_MS - 1)
  look(withText)
  expect(runtime.fieldOf('b')).toBe('❯ half a line')
  expect(during(() => vi.advanceTimersByTime(LEFT_TEXT_MS))).toEqual(['attention unsent_text'])
  // The text is still the one being watched, so feed returns early; otherwise this screen would
  // turn the attention back into idle.
  expect(during(() => look(withText))).toEqual([])
  expect(during(() => look(atPrompt))).toEqual(['idle rule:live_prompt_box'])
})

it('an idle agent says so again when its service has failed, or no longer', () => {
  const failed = { text: '∷ Usage limit reached\n❯ ' }
  look(atPrompt)
  expect(during(() => look(failed))).toEqual(['idle rule:service_failed'])
  expect(during(() => look(failed))).toEqual([])
  expect(during(() => look(atPrompt))).toEqual(['idle rule:live_prompt_box'])
})

it('an agent that waits for the operator says so again, but not all the time', () => {
  look(form)
  vi.advanceTimersByTime(250)
  const again = during(() => {
    for (let time = 0; time < 1700; time += 100) {
      vi.advanceTimersByTime(100)
      look(form)
    }
  })
  // The form is published after 250 ms; of the 17 looks that follow, only those at 800 and 1600 ms
  // meet the 800 ms limit.
  expect(again).toEqual(Array(2).fill('attention rule:live_permission_form'))
})

it('what happens later is told as later, also when the clock is set back', () => {
  const times: number[] = []
  runtime.subscribe(({ at }) => times.push(at))
  look(busy)
  vi.setSystemTime(Date.now() - 3_600_000)
  look(atPrompt)
  // Both events carry the time of the first, since at never falls below the latest one published.
  expect(times).toEqual([times[0], times[0]])
})

it('what looks like a dialog only while the screen is half drawn is none', () => {
  look(atPrompt)
  const flash = () => {
    look(form)
    vi.advanceTimersByTime(200)
    look(atPrompt)
    // The dialog was there for 200 of its 250 ms; this wait shows that its timer was cleared and
    // does not fire later.
    vi.advanceTimersByTime(1000)
  }
  expect(during(flash)).toEqual([])
})

it('a forced state stands until the screen says something else', () => {
  runtime.machine.force('b', 'attention', 'prompt-stalled')
  expect(runtime.getState('b')).toBe('attention')
  expect(during(() => look(atPrompt))).toEqual(['idle rule:live_prompt_box'])
})

it('whoever is about to type hears of a dialog that has only just opened', async () => {
  runtime.start()
  const observer = terminalObserverPlane.attach({ bindingId: 'b', epoch: 'e1', cols: 80, rows: 5 })
  const show = async (text: string, seq: number) => {
    observer.feed(text, seq)
    await vi.advanceTimersByTimeAsync(1)
    expect(observer.snapshotNow().seq).toBe(seq)
  }
  await show('❯ ', 1)
  expect(runtime.fieldOf('b')).toBe('')
  await show(`\r\n${form.text}`, 2)
  // The state lags by 250 ms, but the field is withheld at once, and that is what keeps a prompt
  // out of the dialog.
  expect(runtime.getState('b')).toBe('idle')
  expect(runtime.fieldOf('b')).toBeUndefined()
  await vi.advanceTimersByTimeAsync(250)
  expect(runtime.machine.getSlot('b')).toMatchObject({ state: 'attention', question: 'Yes?' })
  terminalObserverPlane.detach('b')
})
