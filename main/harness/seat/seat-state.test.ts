import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { SeatStateRuntime } from '../seat-state-runtime.ts'
import { terminalObserverPlane } from '../../terminal/screen/terminal-observer-plane.ts'
import { hookStateFromSnapshot } from './hook-evidence.ts'

const modes = { bracketedPaste: false, synchronizedOutput: false }
const vague = { text: 'x' }
const busy = { title: '⠋ x' }
const atPrompt = { text: '❯ ' }
const form = { text: 'Enter to select · ↑/↓ to navigate · Esc to cancel' }
const transcript = { text: 'showing detailed transcript · ? for shortcuts' }

let runtime: SeatStateRuntime
let events: string[]

beforeEach(() => {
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
  const snapshot = { cols: 80, rows: 1, lines: [text], text, signals: { title, osc9: '', modes } }
  runtime.onSnapshot({ ...snapshot, seq: 1, epoch, bindingId: 'b' })
}

/** The events of what happens inside, without their epoch. */
function during(act: () => void): readonly string[] {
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
    expect(runtime.isSeatIdle('b')).toBe(false)
  })

  it('starts without what the title of the last run said', () => {
    runtime.machine.setHookState('b', { state: 'working', reason: 'osc9_progress', at: 1 })
    look(vague)
    expect(runtime.getState('b')).toBe('working')
    look(vague, 'e2')
    expect(runtime.getState('b')).toBe('idle')
  })
})

describe('a working agent', () => {
  beforeEach(() => look(busy))
  const doubtful = 'idle default_known_agent_idle_fallback+debounced_idle'

  it('is idle at once when its prompt shows', () => {
    expect(during(() => look(atPrompt))).toEqual(['idle rule:live_prompt_box'])
  })

  it('is idle after three vague looks', () => {
    for (const events of [[], [], [doubtful]]) expect(during(() => look(vague))).toEqual(events)
    expect(during(() => vi.advanceTimersByTime(2000))).toEqual([])
  })

  it('is idle some time after a single vague look, whatever covers the screen meanwhile', () => {
    look(vague)
    look(transcript)
    expect(during(() => vi.advanceTimersByTime(699))).toEqual([])
    expect(during(() => vi.advanceTimersByTime(1))).toEqual([doubtful])
  })

  it('works on when it shows so in time', () => {
    expect(
      during(() => {
        look(vague)
        look(busy)
        vi.advanceTimersByTime(2000)
      }),
    ).toEqual([])
  })
})

it('an agent that waits for the operator says so again, but not all the time', () => {
  look(form)
  const again = during(() => {
    for (let time = 0; time < 1700; time += 100) {
      vi.advanceTimersByTime(100)
      look(form)
    }
  })
  expect(again).toEqual(Array(2).fill('attention rule:live_permission_form'))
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
  expect(runtime.isSeatIdle('b')).toBe(true)
  await show(`\r\n${form.text}`, 2)
  expect(runtime.getState('b')).toBe('idle')
  expect(runtime.isSeatIdle('b')).toBe(false)
  terminalObserverPlane.detach('b')
})

describe('title and progress', () => {
  it.each([
    ['claude', ' ⠋ x', '4;0', 'working osc_title_braille'],
    ['claude', '✳ x', '4;3', 'working osc9_progress'],
    ['claude', '', '4;0;', 'idle osc9_idle'],
    ['grok', 'grok', '4;1', 'working osc9_activity'],
    ['grok', '', '4;0;0', undefined],
    ['Hermes', 'Warning', '', 'attention osc_title_warn'],
    ['codex', '⠋ x', '4;3', undefined],
  ])('of %s: %j and %j', (harness, title, osc9, says) => {
    const evidence = hookStateFromSnapshot({ signals: { title, osc9, modes } }, harness)
    expect(evidence && `${evidence.state} ${evidence.reason}`).toBe(says)
  })
})
