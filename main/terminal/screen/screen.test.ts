/*
 * Feeds raw terminal output to an observer and checks what can be read back: the visible rows with
 * cursor line and signals, the longer plain text that is retained, and a drawn form with escape
 * sequences that a second terminal can replay. A test awaits a snapshot before it relies on the
 * reads that end in Now. The last groups cover the plane, which tells runs apart by epoch, and the
 * pure functions that cut regions out of lines.
 */
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { describe, expect, it, vi } from 'vitest'
import { TerminalObserverPlane } from './terminal-observer-plane.ts'
import { extractRegion, isHorizontalRule } from './regions.ts'
import type { ScreenRegion } from './regions.ts'
import { SessionObserver, SNAPSHOT_INTERVAL_MS } from './session-observer.ts'
import type { ObserverOptions } from './session-observer.ts'

function observe(options: Partial<ObserverOptions> = {}) {
  const observer = new SessionObserver({ bindingId: 'b', epoch: 'e1', cols: 40, rows: 5, ...options })
  let seq = 0
  const show = (text: string) => {
    observer.feed(text, ++seq)
    return observer.snapshot()
  }
  return { observer, show }
}

const numbered = (count: number) => Array.from({ length: count }, (_, n) => `line ${n}`)

describe('a snapshot', () => {
  it('shows the visible rows and names the last output on them', async () => {
    const { show } = observe()
    expect(await show(`${numbered(9).join('\r\n')}  \x1b[31m!\x1b[0m`)).toMatchObject({
      lines: ['line 4', 'line 5', 'line 6', 'line 7', 'line 8  !'],
      seq: 1,
      cols: 40,
      rows: 5,
    })
  })

  // Nine lines on five rows leave 0 to 3 scrolled off, and the erasing takes 4 to 8. The snapshot
  // then reaches up four rows and ends in the blank one with the cursor.
  it('shows the lines above when a program has cleared the screen below them', async () => {
    const { show } = observe()
    const { lines } = await show(`${numbered(9).join('\r\n')}\x1b[2J\x1b[H`)
    expect(lines).toEqual(['line 0', 'line 1', 'line 2', 'line 3', ''])
  })

  // Faint or italic text after the prompt is a suggestion and is dropped, together with an inverse
  // first letter if what follows is faint. The inverse h before plain text is only a drawn cursor,
  // so it stays. Typed text may go on over further lines, up to the rule.
  it.each([
    ['a hint, faint', '› \x1b[2mAsk anything\x1b[22m\x1b[3G', '›'],
    ['a hint under a drawn cursor', '❯ \x1b[7mO\x1b[27m\x1b[2mnce fixed\x1b[22m\x1b[3G', '❯'],
    ['a hint, in italics', '│ ❯ \x1b[3mA title\x1b[23m │\x1b[5G', '│ ❯         │'],
    ['text, with the cursor at its start', '❯ \x1b[7mh\x1b[27mello\x1b[3G', '❯ hello'],
    ['text in a further line', '❯ \r\n  hello\r\n───\r\nfooter\x1b[2;3H', '❯\n  hello'],
    ['a hint that was wrapped', '❯ \x1b[2mAsk\r\n  anything\x1b[22m\r\n───\x1b[2;3H', '❯'],
  ])('tells what was typed from what the program suggests: %s', async (_, text, cursorLine) => {
    expect(await observe().show(`above\r\n${text}`)).toMatchObject({ cursorRow: 1, cursorLine })
  })

  // Colour codes are cut out of a title, 300 letters end at 256, and an empty title replaces the
  // one before. Mode 2026 stays on when 2004 is switched off, though one sequence had set both.
  it.each([
    ['\x1b]0;[1;32mBuild[0m\x07', { title: 'Build' }],
    [`\x1b]2;${'x'.repeat(300)}\x07`, { title: 'x'.repeat(256) }],
    ['\x1b]0;first\x07\x1b]0;\x07', { title: '' }],
    ['\x1b]9;4;3\x07', { osc9: '4;3' }],
    ['\x1b[?2004;2026h\x1b[?2004l', { modes: { bracketedPaste: false, synchronizedOutput: true } }],
  ])('carries what the program says beside its screen: %j', async (output, signals) => {
    expect((await observe().show(output)).signals).toMatchObject(signals)
  })

  it('says nothing of a program any more that another one has replaced', async () => {
    const { observer, show } = observe()
    await show('\x1b]0;title\x07\x1b]9;4;3\x07\x1b[?2004h')
    observer.clearSignals()
    const modes = { bracketedPaste: false, synchronizedOutput: false }
    expect(observer.snapshotNow().signals).toEqual({ title: '', osc9: '', modes })
  })

  it('follows output at once, then not more often than anybody can look, and never misses the last', async () => {
    const { observer } = observe()
    const complain = vi.spyOn(console, 'error').mockImplementation(() => {})
    const seen: number[] = []
    // It is subscribed first and throws each time, so the second listener hears something only if
    // one failure does not stop the rest. Each failure is logged once, which is why the complaints
    // must equal the numbers seen.
    observer.subscribe(() => {
      throw new Error('a listener of its own mind')
    })
    observer.subscribe(({ seq }) => seen.push(seq))
    const start = performance.now()
    for (let seq = 1; seq <= 100; seq++) {
      observer.feed(`${seq}\r\n`, seq)
      await new Promise((resolve) => setTimeout(resolve, 1))
    }
    await expect.poll(() => seen.at(-1)).toBe(100)
    // One look is allowed at the start and one for the last output, besides one per interval.
    // After 3.5 intervals the bound is 5.5: five looks pass, six fail.
    const looks = 2 + (performance.now() - start) / SNAPSHOT_INTERVAL_MS
    expect(complain).toHaveBeenCalledTimes(seen.length)
    complain.mockRestore()
    expect(seen[0]).toBeLessThan(5)
    expect(seen.length).toBeLessThanOrEqual(looks)
  })
})

it('answers a program that asks where its cursor is', async () => {
  const replies: string[] = []
  // The position is counted from 1: after two letters the cursor is in row 1, column 3.
  await observe({ onReply: (text) => replies.push(text) }).show('ab\x1b[6n')
  expect(replies).toEqual(['\x1b[1;3R'])
})

describe('the retained screen', () => {
  const all = (observer: SessionObserver) => observer.attachScreen().then(({ lines }) => lines)

  it('holds the last 50000 scrolled lines, and not more', async () => {
    const { observer, show } = observe({ rows: 500, cols: 10 })
    await show(`${numbered(60_000).join('\r\n')}\r\n`)
    const lines = await all(observer)
    // The wanted 10 by 500 is brought to 20 columns and 120 rows, so the upper bound below is
    // 50000 scrolled lines plus one screen.
    expect([observer.snapshotNow().cols, observer.snapshotNow().rows]).toEqual([20, 120])
    expect(lines.length).toBeGreaterThanOrEqual(50_000)
    expect(lines.length).toBeLessThanOrEqual(50_120)
    expect(lines).toEqual(numbered(60_000).slice(-lines.length))
    const drawn = observer.drawnScreenNow().lines
    expect(drawn.length).toBeGreaterThan(10_000)
    expect(drawn.length).toBeLessThan(12_000)
    // The drawn form keeps fewer lines and ends in a blank one for the cursor. With 11000 drawn
    // lines, slice(-10999) gives the numbered ones and the blank makes up the count.
    expect(drawn).toEqual(
      numbered(60_000)
        .slice(1 - drawn.length)
        .concat(''),
    )
  })

  it('takes little memory, however long the lines are', async () => {
    setFlagsFromString('--expose-gc')
    // The flag reaches only contexts made after it was set, so gc is fetched from a new one.
    const collectGarbage = runInNewContext('gc') as () => void
    const used = () => {
      collectGarbage()
      return process.memoryUsage().arrayBuffers
    }
    const { show } = observe()
    await show('ready')
    const before = used()
    const line = 'a record of a log '.repeat(200)
    // Each line has 3600 characters, which is 90 rows at 40 columns. The 2000 lines would fill
    // 180000 rows, yet the buffers may grow by less than 10 MB.
    for (let count = 0; count < 20; count++) await show(`${line}\r\n`.repeat(100))
    // What was let go is still counted until it has been swept up, which happens beside the program.
    await expect.poll(() => used() - before).toBeLessThan(10_000_000)
  })

  it.each(['ab 漢字 é ', 'ab plain, ', 'ab 😀 cdef '])(
    'breaks long lines of %j anew for every width',
    async (text) => {
      const { observer, show } = observe({ cols: 50 })
      const long = `${text.repeat(20)}end`
      await show(`${long}\r\n${numbered(3000).join('\r\n')}\r\n`)
      for (const cols of [30, 70]) {
        observer.resize(cols, 5)
        const lines = await all(observer)
        const rows = lines.slice(0, lines.indexOf('line 0'))
        // Twenty repeats of ten columns and the three of the end make 203: seven rows at 30, three
        // at 70. A Chinese character takes two columns, the emoji one. Both widths are multiples
        // of ten, so no wide character falls across an edge.
        expect(rows.length).toBe(Math.ceil(203 / cols))
        expect(rows.join('').replaceAll(' ', '')).toBe(long.replaceAll(' ', ''))
        expect(lines.slice(rows.length)).toEqual(numbered(3000))
      }
    },
  )

  it('forgets what the program erases, and shows a full-screen program alone', async () => {
    const { observer, show } = observe()
    await show(`${numbered(3000).join('\r\n')}\x1b[?1049h\x1b[Heditor`)
    expect(await all(observer)).toEqual(['editor', '', '', '', ''])
    await show('\x1b[?1049l')
    expect(await all(observer)).toEqual(numbered(3000))
    // 2J clears the visible rows alone; 3J is what takes the scrolled lines.
    await show('\x1b[2J\x1b[3J\x1b[Hnew')
    expect(await all(observer)).toEqual(['new', '', '', '', ''])
  })

  it.each([
    ['a prompt', '$ \x1b[?2004h'],
    ['a cleared screen', '\x1b[2J\x1b[H🚀 $ '],
    ['a program that draws around its cursor', '\x1b[?25l--\r\n> \r\n--\x1b[A\x1b[3G'],
    ['a full-screen program', '$ edit\r\n\x1b[?1049h\x1b[?1;1000;1006h\x1b[2;3Hhere\x1b[1;2H'],
    ['coloured text that goes on', 'done\r\n\x1b[1;4;38;5;200;48;2;1;2;3mworking'],
    ['a long line whose end is erased', `${'x'.repeat(50)}\x1b[1K\r\nbelow`],
    ['a long line whose end is erased with a colour', `${'x'.repeat(50)}\x1b[44m\x1b[1K\x1b[K\r\nbelow`],
    ['a cursor within a wide character', '漢字\x1b[D'],
  ])('can be drawn anew, and the program goes on as before: %s', async (_, output) => {
    const { observer, show } = observe()
    await show(`${numbered(3000).join('\r\n')}\r\n${output}`)
    const copy = observe()
    await copy.show(observer.drawnScreenNow().lines.join('\r\n'))
    expect(copy.observer.drawnScreenNow().lines).toEqual(observer.drawnScreenNow().lines)
    // Equal drawings could hide a wrong cursor or a lost lower screen. The x lands where the
    // cursor stands, 1049l brings back what lay under a full-screen program, and 3;2H places z by
    // row and column.
    for (const further of ['x', '\x1b[?1049l', 'y\r\n', '\x1b[3;2Hz']) {
      await Promise.all([show(further), copy.show(further)])
      expect(await all(copy.observer)).toEqual(await all(observer))
    }
  })

  // Each styled stretch is drawn with a full list that begins with 0, so it does not depend on the
  // one before: bold red, then no longer bold, becomes 0;1;31 and 0;31. The erase after filled
  // stays, as it paints the rest of the row.
  it.each([
    ['a\x1b[1;31mb\x1b[22mc \x1b[0m d', 'a\x1b[0;1;31mb\x1b[0;31mc \x1b[m d'],
    ['\x1b[2;3;4;5;7;8;9;53mx\x1b[0m', '\x1b[0;2;3;4;5;7;8;9;53mx\x1b[m'],
    ['\x1b[97;102;7mx\x1b[39;38;5;99;49mx\x1b[0m', '\x1b[0;7;97;102mx\x1b[0;7;38;5;99mx\x1b[m'],
    ['\x1b[38;2;1;2;3;48:2::4:5:6mx\x1b[0m', '\x1b[0;38;2;1;2;3;48;2;4;5;6mx\x1b[m'],
    ['\x1b[44mfilled\x1b[K\x1b[0m', '\x1b[0;44mfilled\x1b[K\x1b[m'],
  ])('is drawn with its colours, and plain for who reads it: %j', async (output, drawn) => {
    const { observer, show } = observe()
    const { lines } = await show(`${output}\r\n`)
    expect(observer.drawnScreenNow().lines).toEqual([drawn, ''])
    expect(lines[0]).toMatch(/^[\w ]+$/)
    expect(observer.attachScreenNow().lines).toEqual(lines)
  })

  it('keeps the colours of what scrolled away, and lines whole, however wide they are drawn', async () => {
    const text = `\x1b[32m${'green 漢字 \x1b[1mbold \x1b[22m'.repeat(9)}\x1b[0m\r\n${'plain '.repeat(20)}\r\n`
    const [wide, narrow, copy] = [observe({ cols: 89 }), observe({ cols: 33 }), observe({ cols: 33 })]
    await Promise.all([wide.show(text.repeat(1000)), narrow.show(text.repeat(1000))])
    const { lines } = wide.observer.drawnScreenNow()
    // A thousand pairs and the blank cursor line make 2001. At 89 columns each text line takes two
    // rows, being 144 or 120 columns wide, and is still drawn as one.
    expect(lines).toHaveLength(2001)
    expect(lines[0]).toMatch(/^\x1b\[0;32mgreen 漢字 \x1b\[0;1;32mbold .*\x1b\[m$/)
    await copy.show(lines.join('\r\n'))
    const [drawn, expected] = [copy, narrow].map(({ observer }) => observer.drawnScreenNow().lines)
    expect(drawn!.findIndex((line, index) => line !== expected![index])).toBe(-1)
  })

  it('is drawn without what a reset has taken back', async () => {
    const { observer, show } = observe()
    await show('\x1b[?25l\x1b[?1000h\x1b[?2004h\x1b[1;3r\x1b[!p')
    // The soft reset, !p, takes back the hidden cursor, the pasting mode and the scroll area.
    // Mouse reporting is not part of it and must still be drawn.
    expect(observer.drawnScreenNow().lines).toEqual(['\x1b[?1000h'])
    await show(numbered(20_000).join('\r\n'))
    expect(await all(observer)).toEqual(numbered(20_000))
  })

  it('can be drawn where symbols have other widths', async () => {
    const { observer, show } = observe()
    await show('done\r\n🚀 $ ')
    // No column is named after the rocket: a terminal that gives it another width would put the
    // cursor in the wrong place.
    expect(observer.drawnScreenNow().lines).toEqual(['done', '🚀 $ '])
  })

  it('leaves a program alone that scrolls a part of its screen', async () => {
    const { observer, show } = observe()
    await show(`\x1b[5;1Hstatus\x1b[1;4r\x1b[4;1H${numbered(2000).join('\r\n')}`)
    expect((await show('\r\nlast')).lines).toEqual(['line 1997', 'line 1998', 'line 1999', 'last', 'status'])
    // Sixth from the end is the line right above the five visible rows: what leaves the scrolling
    // area at its top is retained.
    expect((await all(observer)).slice(-6, -1).at(0)).toBe('line 1996')
  })
})

describe('the observer plane', () => {
  it('keeps the observer of the current run only', async () => {
    const plane = new TerminalObserverPlane()
    const size = { cols: 40, rows: 5 }
    const old = plane.attach({ bindingId: 'b', epoch: 'e1', ...size })
    const current = plane.attach({ bindingId: 'b', epoch: 'e2', ...size })
    const epochs: string[] = []
    plane.subscribeAll(({ epoch }) => epochs.push(epoch))
    // The replaced observer can still be fed, but the plane passes nothing of it on, and a detach
    // with the old epoch leaves the new observer in place.
    old.feed('late', 1)
    plane.detach('b', 'e1')
    plane.feed('b', 'hello', 1)
    await current.snapshot()
    expect(epochs).toEqual(['e2'])
    expect(plane.snapshot('b')?.lines[0]).toBe('hello')
    plane.detach('b', 'e2')
    expect(plane.attachScreen('b')).toBeUndefined()
  })
})

describe('screen regions', () => {
  const box = ['x', '───', '❯ hi', '─── notes ───', 'status  ']

  // Where n is undefined, the default of 5 applies. Two lines with text, counted from the end,
  // reach b at index 2, and the blanks between and below come along. Two rules side by side
  // enclose nothing, as slice(1, 1) is empty. A single rule counts as the lower one, with the body
  // below it.
  it.each<[ScreenRegion, string[], number | undefined, string[]]>([
    ['bottom_non_empty_lines', ['a', '', 'b', '', 'c', ''], 2, ['b', '', 'c', '']],
    ['bottom_non_empty_lines', ['a', '', 'b'], 0, []],
    ['bottom_non_empty_lines', ['', 'b', ''], 5, ['b', '']],
    ['footer_line', [...box, ' '], undefined, ['status']],
    ['after_last_horizontal_rule', box, undefined, ['status  ']],
    ['prompt_box_body', box, undefined, ['❯ hi']],
    ['prompt_box_body', ['───', '───', 'x'], undefined, []],
    ['prompt_box_body', ['a', '───', 'x'], undefined, ['x']],
    ['above_prompt_box', box, undefined, ['x']],
    ['above_prompt_box', ['a', '───', 'x'], undefined, ['a']],
    ['above_prompt_box', ['a', 'x'], undefined, ['a', 'x']],
  ])('%s of %j', (region, lines, n, expected) => {
    expect(extractRegion(lines, region, n)).toEqual(expected)
  })

  it('are divided by rules that start at the left', () => {
    // Two strokes are too few, and heavy or ASCII dashes are other characters.
    expect(['───', '─── a', '  ───', '──', '━━━', '---'].map(isHorizontalRule)).toEqual([
      true,
      true,
      false,
      false,
      false,
      false,
    ])
  })
})
