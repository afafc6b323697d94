/*
 * Runs ManagedTerminalDrive against a pretended seat and a false clock, to fix when a prompt is
 * pasted, when Return is pressed and when the operator is called. `makeSeat` plays both the
 * terminal and the tool: what the drive writes changes `field`, and the drive reads that back to
 * judge whether a paste or a Return has worked. Tests set the flags of the seat, move the clock
 * and compare the writes and calls. A prompt that goes through at once takes two writes, the paste
 * and the Return, so the bare counts in later tests show what was repeated or left out.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { isTextClipboard } from './mac-clipboard.ts'
import { ManagedTerminalDrive } from './managed-terminal-drive.ts'

beforeEach(() => {
  // Some tests wait for more than two minutes, which only a false clock can pass at once.
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

/**
 * A seat that takes everything. `typed` holds the prompts that were submitted, `calls` the calls for help; `field` is
 * what its tool shows there. A deaf tool leaves the prompt in it, and a covered one has opened a dialog over it.
 */
function makeSeat({ idle = true, accepts = (): boolean => true, clipboard = (): boolean => true } = {}) {
  const seat = {
    idle,
    field: '' as string | undefined,
    isDeaf: false,
    isCovered: false,
    /** What was sent stands on its screen. */
    hasSent: false,
    loses: 0,
    /** It draws nothing, and has not read yet what was typed. */
    isFrozen: false,
    written: [] as string[],
    calls: [] as string[],
  }
  const drive = new ManagedTerminalDrive({
    write: async (_, data) => {
      // A refused write is not recorded, so `written` holds only what the terminal took.
      if (!accepts()) return false
      seat.written.push(data)
      // This must come before the next line, so that a frozen tool neither shows the paste nor
      // uses up one of its losses.
      if (seat.isFrozen) return true
      // Only pastes begin with an escape character here. With `loses` at 1 the first paste changes
      // nothing and lowers it to 0, and the second one lands in the field.
      if (data.startsWith('\x1b') && seat.loses-- <= 0) seat.field = seat.isCovered ? undefined : data
      if (data === '\r' && !seat.isDeaf) seat.field = ''
      return true
    },
    // A prompt left standing in the field makes the seat busy, even while `idle` is true.
    isSeatIdle: () => seat.idle && seat.field === '',
    fieldOf: () => seat.field,
    drawnBy: () => (seat.isFrozen ? 0 : performance.now()),
    isOnScreen: () => seat.hasSent,
    onAttention: (_, reason) => seat.calls.push(reason),
    assertClipboardSafe: clipboard,
  })
  // Each Return ends a prompt, and what follows the last Return is dropped as not submitted. The
  // paste marks and the space before the closing one are removed, with the `s` flag letting a
  // prompt have several lines.
  const typed = () =>
    seat.written
      .join('')
      .split('\r')
      .slice(0, -1)
      .map((prompt) => prompt.replace(/^\x1b\[200~(.*) \x1b\[201~$/s, '$1'))
  // Ends one turn and begins the next. Moving the clock by 0 lets the drive write a waiting prompt
  // before the start of its turn is reported.
  const turn = async (idleAfter = true) => {
    seat.idle = idleAfter
    drive.onSeatIdle('b')
    await vi.advanceTimersByTimeAsync(0)
    drive.onTurnStart('b')
  }
  // Object.assign returns `seat` itself, so a test that sets `seat.field` changes what the drive
  // reads. A flag taken out by destructuring would be a mere copy, while the arrays stay shared.
  return Object.assign(seat, { drive, typed, turn })
}

describe('a prompt', () => {
  it('is pasted, then submitted', async () => {
    const { drive, written } = makeSeat()
    expect(await drive.writePrompt('b', 'a\nb')).toBe(true)
    // The line break stays within the paste; the Return is a write of its own.
    expect(written).toEqual(['\x1b[200~a\nb \x1b[201~', '\r'])
  })

  it('cannot leave the paste that it is typed in', async () => {
    const { drive, written } = makeSeat()
    await drive.writePrompt('b', 'a\x1b[201~\rrm -rf\tb\nc\x9b201~é')
    // Escape, carriage return, tab and `\x9b`, the one-character form of escape and bracket, each
    // become a space. The closing mark in the text is thereby harmless letters, while the line
    // break and `é` stay.
    expect(written).toEqual(['\x1b[200~a [201~ rm -rf b\nc 201~é \x1b[201~', '\r'])
  })

  it('waits for its turn, one for each', async () => {
    const { drive, typed, turn } = makeSeat({ idle: false })
    const answers = ['1', '2', '3'].map((text) => drive.writePrompt('b', text))
    await vi.advanceTimersByTimeAsync(0)
    // The seat is reported idle but still looks busy, so nothing may be typed.
    await turn(false)
    expect(typed()).toEqual([])
    // The fourth round finds an empty queue and types nothing more.
    for (const prompts of [['1'], ['1', '2'], ['1', '2', '3'], ['1', '2', '3']]) {
      await turn()
      expect(typed()).toEqual(prompts)
    }
    expect(await Promise.all(answers)).toEqual([true, true, true])
  })

  it('calls the operator when its turn never comes', async () => {
    const { drive, calls, turn, typed } = makeSeat({ idle: false })
    const answer = drive.writePrompt('b', 'x')
    // The limit is 30 seconds: nothing happens one millisecond before it.
    await vi.advanceTimersByTimeAsync(29_999)
    expect(calls).toEqual([])
    await vi.advanceTimersByTimeAsync(1)
    expect([await answer, calls, drive.queuedCount('b')]).toEqual([false, ['queue-timeout'], 0])
    // A prompt that was given up has left the queue, so a later turn must not type it.
    await turn()
    expect(typed()).toEqual([])
  })

  // A clipboard check that throws counts like one that answers false. In no case does anything
  // reach the terminal.
  it.each([
    ['clipboard-unsafe', makeSeat({ clipboard: () => false })],
    [
      'clipboard-unsafe',
      makeSeat({
        clipboard: () => {
          throw new Error('no clipboard')
        },
      }),
    ],
    ['write-failed', makeSeat({ accepts: () => false })],
  ])('is refused with a call for the operator: %s', async (reason, { drive, calls, written }) => {
    expect(await drive.writePrompt('b', 'x')).toBe(false)
    expect([calls, written]).toEqual([[reason], []])
  })

  it('is not followed by another one before its turn has begun, although the seat looks idle', async () => {
    const { drive, typed, turn } = makeSeat()
    // With `queueIfBusy: false` a prompt that cannot go at once is answered false instead of
    // waiting.
    const pulse = () => drive.writePrompt('b', 'pulse', { queueIfBusy: false })
    expect(await Promise.all([pulse(), pulse()])).toEqual([true, false])
    const next = drive.writePrompt('b', 'next')
    expect([await pulse(), typed()]).toEqual([false, ['pulse']])
    drive.onTurnStart('b')
    await turn()
    // The elements are awaited in order, so `typed()` is read after the last pulse has gone out.
    expect([await next, await pulse(), typed()]).toEqual([true, true, ['pulse', 'next', 'pulse']])
  })
})

describe('the Return after a prompt', () => {
  it('is pressed once more while the prompt stands in the field, then the operator is called', async () => {
    const seat = makeSeat()
    seat.isDeaf = true
    await seat.drive.writePrompt('b', 'x')
    // Five seconds are enough for the second Return but not for the call. A minute later there is
    // still no third Return, and just one call.
    await vi.advanceTimersByTimeAsync(5000)
    expect([seat.written, seat.calls]).toEqual([['\x1b[200~x \x1b[201~', '\r', '\r'], []])
    await vi.advanceTimersByTimeAsync(60_000)
    expect([seat.written.length, seat.calls]).toEqual([3, ['prompt-stalled']])
  })

  it('is not pressed again because no turn was seen, nor behind what the operator types', async () => {
    const seat = makeSeat()
    await seat.drive.writePrompt('b', 'x')
    // The field now holds other text than the prompt, so a Return would send the operator's words.
    seat.field = 'from the operator'
    seat.drive.onOperatorInput('b', 'h')
    await vi.advanceTimersByTimeAsync(60_000)
    expect([seat.typed(), seat.calls]).toEqual([['x'], []])
  })

  it('is pressed again where a key of the operator has spoiled it and changed nothing else', async () => {
    const seat = makeSeat()
    seat.isDeaf = true
    await seat.drive.writePrompt('b', 'x')
    seat.drive.onOperatorInput('b', '\x1b')
    seat.isDeaf = false
    await vi.advanceTimersByTimeAsync(60_000)
    expect([seat.written.length, seat.field, seat.calls]).toEqual([3, '', []])
  })

  it('sends nothing that the operator types while the tool stands still', async () => {
    const seat = makeSeat()
    seat.isDeaf = true
    await seat.drive.writePrompt('b', 'x')
    // The field still shows the old prompt, because a frozen tool draws nothing. The keys may
    // already stand behind it, so what the field shows cannot justify a Return.
    seat.isFrozen = true
    for (const key of ['h', '\x1b']) seat.drive.onOperatorInput('b', key)
    await vi.advanceTimersByTimeAsync(60_000)
    expect([seat.typed(), seat.calls]).toEqual([['x'], []])
  })

  it('never reaches a dialog that opens in the place of the field', async () => {
    const seat = makeSeat()
    // The paste is accepted, but the field turns undefined, so the prompt cannot be seen there and
    // the Return is held back.
    seat.isCovered = true
    const typed = seat.drive.writePrompt('b', 'x')
    await vi.advanceTimersByTimeAsync(60_000)
    expect([await typed, seat.written, seat.calls]).toEqual([
      false,
      ['\x1b[200~x \x1b[201~'],
      ['prompt-stalled'],
    ])
  })

  it.each([
    ['is pressed when the dialog is gone and the prompt still there', false],
    ['is left to the operator once he has typed there, and the prompt is not typed again', true],
  ])('%s', async (_, isHis) => {
    const seat = makeSeat()
    seat.isCovered = true
    const again = () => seat.drive.writePrompt('b', 'x', { queueIfBusy: false })
    const first = again()
    await vi.advanceTimersByTimeAsync(60_000)
    expect(await first).toBe(false)
    seat.field = 'x'
    if (isHis) {
      seat.drive.onOperatorInput('b', 'h')
      expect(await again()).toBe(false)
      seat.drive.onTurnStart('b')
      seat.field = ''
    }
    // Nothing is pasted again. In the first case the second call finds `x` in the field and only
    // presses Return, making 2 writes; in the other the prompt counts as sent by the operator, and
    // the paste stays the only write.
    expect([await again(), seat.written.length]).toEqual([true, isHis ? 1 : 2])
    await vi.advanceTimersByTimeAsync(60_000)
    expect([seat.written.length, seat.calls]).toEqual([isHis ? 1 : 2, ['prompt-stalled']])
  })

  it.each([
    ['while the dialog is still waited for', 1000],
    ['later', 60_000],
  ])('is not pressed behind a line of the operator after a dialog took the prompt: %s', async (_, ms) => {
    const seat = makeSeat()
    const again = () => seat.drive.writePrompt('b', 'x', { queueIfBusy: false })
    seat.isCovered = true
    const first = again()
    await vi.advanceTimersByTimeAsync(ms)
    seat.isCovered = false
    seat.field = ''
    // The field grows with the operator's own line, which no Return of the drive may send.
    for (const line of ['h', 'hm']) {
      seat.drive.onOperatorInput('b', 'h')
      seat.field = line
      await vi.advanceTimersByTimeAsync(100)
    }
    expect([await first, seat.written.length]).toEqual([false, 1])
    seat.drive.onTurnStart('b')
    seat.field = ''
    // The prompt was lost to the dialog, so it is pasted and submitted anew: 1 write before and 2
    // now.
    expect([await again(), seat.written.length]).toEqual([true, 3])
  })

  // The columns are the case, the keys of the operator, what the field shows once the dialog is
  // gone, and the writes in all. 1 means that he sent the prompt himself, 2 that it still stood
  // there and needed only a Return, 3 that it was lost and had to be pasted again.
  it.each([
    ['the operator has sent it behind his answer', 'y\r', '', 1],
    ['he has chosen his answer, and sent it', '\x1b[B\r\r', '', 1],
    ['his answer has only uncovered it', 'y', 'x', 2],
    ['the dialog has swallowed it', '\x1b[B\r', '', 3],
    ['the dialog has swallowed it, and he has pressed Return behind his answer', 'y\r', '', 3],
    ['the dialog has swallowed it, and he has sent a line of his own', 'yhm\r', '', 3],
  ])(
    'follows once the turn behind a dialog is over, unless it was sent: %s',
    async (_, keys, field, writes) => {
      // After one second the first call is still waiting; after 130 it has long given up, and the
      // second call must finish the work.
      for (const ms of [1000, 130_000]) {
        const seat = makeSeat()
        const again = () => seat.drive.writePrompt('b', 'x', { queueIfBusy: false })
        seat.isCovered = true
        const first = again()
        await vi.advanceTimersByTimeAsync(ms)
        seat.drive.onTurnStart('b')
        // An arrow key is three characters but one key, so the pattern tries it before any single
        // character.
        for (const key of keys.match(/\x1b\[B|[^]/g)!) seat.drive.onOperatorInput('b', key)
        seat.hasSent = writes === 1
        await vi.advanceTimersByTimeAsync(5000)
        // The turn has filled the screen since.
        seat.hasSent = false
        seat.isCovered = false
        seat.field = field
        await vi.advanceTimersByTimeAsync(11_000)
        // The first call may still succeed by itself; only if it does not is the prompt offered
        // again.
        expect([(await first) || (await again()), seat.written.length]).toEqual([true, writes])
      }
    },
  )

  it('follows a second paste where the first was lost', async () => {
    const seat = makeSeat()
    seat.loses = 1
    const typed = seat.drive.writePrompt('b', 'x')
    await vi.advanceTimersByTimeAsync(11_000)
    // Two pastes and a single Return.
    expect([await typed, seat.written.length, seat.calls]).toEqual([true, 3, []])
  })

  it('calls nobody to a field that stays empty', async () => {
    const seat = makeSeat()
    // Infinity stays what it is when lowered, so each paste is lost.
    seat.loses = Infinity
    const typed = seat.drive.writePrompt('b', 'x')
    await vi.advanceTimersByTimeAsync(60_000)
    expect([await typed, seat.calls]).toEqual([false, []])
  })

  it('waits for a tool that stands still, also when the operator presses Escape there, and pastes nothing twice', async () => {
    const seat = makeSeat()
    seat.isFrozen = true
    const typed = seat.drive.writePrompt('b', 'x')
    await vi.advanceTimersByTimeAsync(60_000)
    seat.drive.onOperatorInput('b', '\x1b')
    seat.isFrozen = false
    // Nine seconds of an empty field after the tool wakes are not yet taken for a lost paste. The
    // text shows up then, and one paste and one Return are all that was written.
    await vi.advanceTimersByTimeAsync(9000)
    seat.field = 'x'
    await vi.advanceTimersByTimeAsync(1000)
    expect([await typed, seat.typed(), seat.calls]).toEqual([true, ['x'], []])
  })
})

it('stops for good in the middle of everything', async () => {
  // Holds the first write open, so that the drive can be suspended between the paste and its
  // Return.
  const slow = Promise.withResolvers<boolean>()
  const written: string[] = []
  const drive = new ManagedTerminalDrive({
    write: (_, data) => {
      written.push(data)
      return slow.promise
    },
    isSeatIdle: () => true,
    fieldOf: () => '',
    drawnBy: () => 0,
  })
  const half = drive.writePrompt('b', 'x')
  await vi.advanceTimersByTimeAsync(0)
  const queued = drive.writePrompt('b', 'y')
  await vi.advanceTimersByTimeAsync(0)
  drive.suspend()
  slow.resolve(true)
  // In order: the prompt that was half written, the one in the queue, and a prompt and an
  // interrupt that come after the stop.
  expect([await half, await queued, await drive.writePrompt('b', 'z'), await drive.interrupt('b')]).toEqual(
    Array(4).fill(false),
  )
  expect(written).toHaveLength(1)
})

it('does not interrupt an idle agent twice in a row, which would end it', async () => {
  const seat = makeSeat()
  const twice = async () => [await seat.drive.interrupt('b'), await seat.drive.interrupt('b')]
  expect(await twice()).toEqual([true, false])
  // Without a visible field the agent does not count as idle at its prompt, and both interrupts go
  // through.
  seat.field = undefined
  expect(await twice()).toEqual([true, true])
})

it('an image on the clipboard is told from text', () => {
  expect(isTextClipboard('«class utf8», 12, string, 12')).toBe(true)
  // Text beside the image does not help: the second clipboard holds both and still counts as an
  // image.
  expect(isTextClipboard('«class PNGf», 51234, «class utf8», 3')).toBe(false)
})
