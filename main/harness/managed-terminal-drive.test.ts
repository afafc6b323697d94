import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { makeManagedPulseDeliver, managedPulseDeliver, setManagedPulseDeliver } from './managed-pulse.ts'
import { subscribeManagedPulseReady, scheduleManagedPulseReady } from './managed-pulse.ts'
import { ManagedTerminalDrive } from './managed-terminal-drive.ts'
import { isManagedTerminalReady, isTextClipboard } from './managed-terminal-ready.ts'

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

/** A seat that takes everything. `typed` holds the prompts that were submitted, `calls` the calls for help. */
function makeSeat({ idle = true, accepts = (): boolean => true, clipboard = (): boolean => true } = {}) {
  const seat = { idle, written: [] as string[], calls: [] as string[] }
  const drive = new ManagedTerminalDrive({
    write: async (_, data) => {
      if (!accepts()) return false
      seat.written.push(data)
      return true
    },
    isSeatIdle: () => seat.idle,
    onAttention: (_, reason) => seat.calls.push(reason),
    assertClipboardSafe: clipboard,
  })
  const typed = () =>
    seat.written
      .join('')
      .split('\r')
      .slice(0, -1)
      .map((prompt) => prompt.replace(/^\x1b\[200~(.*)\x1b\[201~$/s, '$1'))
  const turn = async (idleAfter = true) => {
    seat.idle = idleAfter
    drive.onSeatIdle('b')
    await vi.advanceTimersByTimeAsync(0)
    drive.onTurnStart('b')
  }
  return Object.assign(seat, { drive, typed, turn })
}

describe('a prompt', () => {
  it('is pasted, then submitted', async () => {
    const { drive, written } = makeSeat()
    expect(await drive.writePrompt('b', 'a\nb')).toBe(true)
    expect(written).toEqual(['\x1b[200~a\nb\x1b[201~', '\r'])
  })

  it('cannot leave the paste that it is typed in', async () => {
    const { drive, written } = makeSeat()
    await drive.writePrompt('b', 'a\x1b[201~\rrm -rf\tb\nc\x9b201~é')
    expect(written).toEqual(['\x1b[200~a [201~ rm -rf b\nc 201~é\x1b[201~', '\r'])
  })

  it('waits for its turn, one for each', async () => {
    const { drive, typed, turn } = makeSeat({ idle: false })
    const answers = ['1', '2', '3'].map((text) => drive.writePrompt('b', text))
    await vi.advanceTimersByTimeAsync(0)
    await turn(false)
    expect(typed()).toEqual([])
    for (const prompts of [['1'], ['1', '2'], ['1', '2', '3'], ['1', '2', '3']]) {
      await turn()
      expect(typed()).toEqual(prompts)
    }
    expect(await Promise.all(answers)).toEqual([true, true, true])
  })

  it('calls the operator when its turn never comes', async () => {
    const { drive, calls, turn, typed } = makeSeat({ idle: false })
    const answer = drive.writePrompt('b', 'x')
    await vi.advanceTimersByTimeAsync(29_999)
    expect(calls).toEqual([])
    await vi.advanceTimersByTimeAsync(1)
    expect([await answer, calls, drive.queuedCount('b')]).toEqual([false, ['queue-timeout'], 0])
    await turn()
    expect(typed()).toEqual([])
  })

  it.each([
    ['not-ready', { ready: false }, makeSeat()],
    ['clipboard-unsafe', {}, makeSeat({ clipboard: () => false })],
    [
      'clipboard-unsafe',
      {},
      makeSeat({
        clipboard: () => {
          throw new Error('no clipboard')
        },
      }),
    ],
    ['write-failed', {}, makeSeat({ accepts: () => false })],
  ])('is refused with a call for the operator: %s', async (reason, options, { drive, calls, written }) => {
    expect(await drive.writePrompt('b', 'x', options)).toBe(false)
    expect([calls, written]).toEqual([[reason], []])
  })

  it('is not followed by another one before its turn has begun, although the seat looks idle', async () => {
    const { drive, typed, turn } = makeSeat()
    const pulse = () => drive.writePrompt('b', 'pulse', { queueIfBusy: false })
    expect(await Promise.all([pulse(), pulse()])).toEqual([true, false])
    const next = drive.writePrompt('b', 'next')
    expect([await pulse(), typed()]).toEqual([false, ['pulse']])
    drive.onSeatBusy('b')
    await turn()
    expect([await next, await pulse(), typed()]).toEqual([true, true, ['pulse', 'next', 'pulse']])
  })

  it('to a seat that has just started waits, and a pulse does not', async () => {
    const { drive, typed, calls } = makeSeat()
    drive.markSpawned('b', 1500)
    expect(await drive.writePrompt('b', 'pulse', { queueIfBusy: false })).toBe(false)
    const answer = drive.writePrompt('b', 'x')
    await vi.advanceTimersByTimeAsync(1499)
    expect(typed()).toEqual([])
    await vi.advanceTimersByTimeAsync(1)
    expect([await answer, typed(), calls]).toEqual([true, ['x'], []])
  })
})

describe('a prompt that starts no turn', () => {
  it('is typed once more, then the operator is called', async () => {
    const { drive, typed, calls } = makeSeat()
    await drive.writePrompt('b', 'x')
    await vi.advanceTimersByTimeAsync(5000)
    expect([typed(), calls]).toEqual([['x', 'x'], []])
    await vi.advanceTimersByTimeAsync(60_000)
    expect([typed(), calls]).toEqual([['x', 'x'], ['prompt-stalled']])
  })

  it('is left alone when the agent asks something first', async () => {
    const seat = makeSeat()
    await seat.drive.writePrompt('b', 'x')
    seat.idle = false
    await vi.advanceTimersByTimeAsync(60_000)
    expect([seat.typed(), seat.calls]).toEqual([['x'], []])
  })

  it('is typed once more when the seat is free only a moment after the first look', async () => {
    const seat = makeSeat()
    await seat.drive.writePrompt('b', 'x')
    seat.idle = false
    await vi.advanceTimersByTimeAsync(5000)
    seat.idle = true
    await vi.advanceTimersByTimeAsync(3000)
    expect([seat.typed(), seat.calls]).toEqual([['x', 'x'], []])
  })
})

it('stops for good in the middle of everything', async () => {
  const slow = Promise.withResolvers<boolean>()
  const written: string[] = []
  const drive = new ManagedTerminalDrive({
    write: (_, data) => {
      written.push(data)
      return slow.promise
    },
    isSeatIdle: () => true,
  })
  const half = drive.writePrompt('b', 'x')
  await vi.advanceTimersByTimeAsync(0)
  const queued = drive.writePrompt('b', 'y')
  await vi.advanceTimersByTimeAsync(0)
  drive.suspend()
  slow.resolve(true)
  expect([await half, await queued, await drive.writePrompt('b', 'z'), await drive.interrupt('b')]).toEqual(
    Array(4).fill(false),
  )
  expect(written).toHaveLength(1)
})

it('does not interrupt an idle agent twice in a row, which would end it', async () => {
  const seat = makeSeat()
  const twice = async () => [await seat.drive.interrupt('b'), await seat.drive.interrupt('b')]
  expect(await twice()).toEqual([true, false])
  seat.idle = false
  expect(await twice()).toEqual([true, true])
})

it('a pulse reaches a seat that is free, through whoever is installed', async () => {
  expect(await managedPulseDeliver('b', 'x')).toBe(false)
  const seat = makeSeat()
  setManagedPulseDeliver(
    makeManagedPulseDeliver(
      (...prompt) => seat.drive.writePrompt(...prompt),
      () => true,
    ),
  )
  expect(await managedPulseDeliver('b', 'x')).toBe(true)
  seat.idle = false
  expect(await managedPulseDeliver('b', 'x')).toBe(false)
  setManagedPulseDeliver(undefined)
  expect([seat.typed(), seat.calls]).toEqual([['x'], []])
})

it('tells that a seat is ready, unless that is no longer so', () => {
  const ready: string[] = []
  const unsubscribe = subscribeManagedPulseReady(({ epoch }) => ready.push(epoch))
  scheduleManagedPulseReady({ bindingId: 'b', epoch: 'e1' }, 1500, () => true)
  scheduleManagedPulseReady({ bindingId: 'b', epoch: 'e2' }, 1500, () => false)
  scheduleManagedPulseReady({ bindingId: 'b', epoch: 'e3' }, 1500, () => true)()
  vi.advanceTimersByTime(1500)
  unsubscribe()
  expect(ready).toEqual(['e1'])
})

it('an image on the clipboard is told from text', () => {
  expect(isTextClipboard('«class utf8», 12, string, 12')).toBe(true)
  expect(isTextClipboard('«class PNGf», 51234, «class utf8», 3')).toBe(false)
})

it('only Hermes has to show itself before it is ready', () => {
  const modes = { bracketedPaste: false, synchronizedOutput: false }
  const screen = (text: string) => ({ text, signals: { title: '', osc9: '', modes } })
  const ready = [
    { harness: 'claude' },
    { harness: 'hermes', snapshot: screen('x') },
    { harness: 'hermes', seatState: 'idle' as const },
    { harness: ' Hermes', seatState: 'unknown' as const, snapshot: screen(' \n ') },
    { harness: 'hermes' },
  ].map(isManagedTerminalReady)
  expect(ready).toEqual([true, true, true, false, false])
})
