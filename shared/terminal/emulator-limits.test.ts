/*
 * Runs limitEmulator on both builds of xterm, with the same options and the same tests. The first
 * three tests check the limits themselves: numbers in sequences, marks on a character and marked
 * lines of links. The last one writes pseudo-random sequences and measures how long the event loop
 * is held up. The emulator parses what it is given later, so each write is awaited before its
 * effect is read.
 */
import headless from '@xterm/headless'
import { Terminal } from '@xterm/xterm'
import { describe, expect, it } from 'vitest'
import { limitEmulator } from './emulator-limits.ts'

const SIZE = { cols: 100, rows: 30 }
const options = { ...SIZE, scrollback: 10_000, allowProposedApi: true, logLevel: 'off' } as const

const emulators = [
  ['without a display', () => new headless.Terminal(options)],
  ['of the page', () => new Terminal(options)],
] as const

describe.each(emulators)('the emulator %s', (_, open) => {
  const write = (terminal: ReturnType<typeof open>, text: string) =>
    new Promise<void>((done) => terminal.write(text, done))

  it.each([
    ['S', SIZE.rows],
    ['T', SIZE.rows],
    ['L', SIZE.rows],
    ['M', SIZE.rows],
    ['I', SIZE.cols],
    ['Z', SIZE.cols],
    ['b', SIZE.rows * SIZE.cols],
  ])('is told to do "%s" no oftener than the screen can show', async (final, most) => {
    const terminal = open()
    const told: number[] = []
    // It takes the place of the emulator's own one, which would loop for an hour.
    const { _core: core } = terminal as unknown as { _core: any }
    // Handlers of a sequence run from the last registered to the first, so this must come before
    // limitEmulator: the limit then lowers the number and hands it on to here. The new length that
    // push returns is above zero, and the true that results keeps the emulator's own handler from
    // running.
    core.registerCsiHandler({ final }, ({ params }: { params: Int32Array }) => told.push(params[0]!) > 0)
    limitEmulator(terminal)
    // Three numbers in turn: the largest signed 32-bit one, which must be cut, 7, which fits and
    // must stay, and none, which arrives as 0. For "S" on 30 rows that makes 30, 7 and 0.
    await write(terminal, `x\x1b[2147483647${final}x\x1b[7${final}x\x1b[${final}`)
    expect(told).toEqual([most, 7, 0])
  })

  it('keeps no more than a few marks on a character', async () => {
    const terminal = open()
    limitEmulator(terminal)
    await write(terminal, `e${'\u0301'.repeat(4000)}`)
    // Goes on with marks where the first write stopped, so the count has to last from one write to
    // the next. The six tag characters after the flag are fewer than the limit and must all stay.
    await write(
      terminal,
      `${'\u0301'.repeat(4000)}, 🏴\u{e0067}\u{e0062}\u{e0073}\u{e0063}\u{e0074}\u{e007f}`,
    )
    const line = terminal.buffer.active.getLine(0)!
    expect(line.getCell(0)!.getChars()).toBe(`e${'\u0301'.repeat(10)}`)
    expect(line.translateToString(true)).toMatch(
      /^e\u0301+, 🏴\u{e0067}\u{e0062}\u{e0073}\u{e0063}\u{e0074}\u{e007f}$/u,
    )
  })

  it('forgets the oldest links, and a link that never ends', async () => {
    const terminal = open()
    limitEmulator(terminal)
    // The scrollback of 10,000 lines holds all 3000, so marks go because of the limit and not
    // because their lines have scrolled out.
    await write(terminal, '\x1b]8;;http://a.test\x07link\r\n'.repeat(3000))
    expect(terminal.markers).toHaveLength(1000)
    // A single link now runs over 3000 lines without an end, on top of the 1000 marks already
    // there.
    await write(terminal, `\x1b]8;id=1;http://b.test\x07${'text\r\n'.repeat(3000)}`)
    expect(terminal.markers.length).toBeLessThan(1001)
  })

  it('leaves time for everything else, whatever a program prints', async () => {
    // The seeds are fixed, so a failure can be repeated. The ten pieces of a seed go to one
    // terminal, and each meets the modes and the screen that the earlier ones left.
    for (let seed = 1; seed <= 12; seed++) {
      const terminal = open()
      limitEmulator(terminal)
      const sequences = randomSequences(seed)
      for (let piece = 0; piece < 10; piece++) {
        const text = sequences()
        const longest = await longestPause(write(terminal, text))
        expect(longest, `seed ${seed}: ${JSON.stringify(text.slice(0, 200))}`).toBeLessThan(2000)
      }
      terminal.dispose()
    }
  })
})

/** In milliseconds. */
async function longestPause(work: Promise<void>): Promise<number> {
  let isDone = false
  void work.then(() => (isDone = true))
  let [longest, last] = [0, performance.now()]
  while (!isDone) {
    // Waits for a full turn of the event loop, so the time between two rounds shows how long other
    // work held it. Awaiting a settled promise instead would never let the timers run that the
    // write depends on.
    await new Promise((resolve) => setImmediate(resolve))
    const now = performance.now()
    longest = Math.max(longest, now - last)
    last = now
  }
  return longest
}

/** Pieces of 8 KB: each a mix, or one sequence again and again. */
function randomSequences(seed: number): () => string {
  let state = seed
  const below = (limit: number) => {
    // A linear generator whose lower bits are left out.
    state = (Math.imul(state, 1_103_515_245) + 12_345) >>> 0
    // Scales the state to a fraction below 1, so the result runs from 0 to limit - 1 and its upper
    // bits decide. A state of 2 ** 31 with a limit of 4 gives 2.
    return Math.floor((state / 2 ** 32) * limit)
  }
  const one = <Value>(values: readonly Value[]): Value => values[below(values.length)]!
  // Enough to show a count that nobody cuts, in minutes instead of hours.
  const number = () => one(['', String(below(10)), String(below(400)), '9999'])
  const numbers = () => Array.from({ length: below(4) }, number).join(one([';', ';', ':']))
  const character = (from: number, to: number) => String.fromCharCode(from + below(to - from))
  const makers = [
    () =>
      `\x1b[${one(['', '', '?', '>'])}${numbers()}${one(['', '', ' ', '!', '$', "'"])}${character(64, 127)}`,
    () => `x\x1b[${numbers()}${one(['S', 'T', 'L', 'M', 'I', 'Z', 'b', '@', 'P', 'X'])}`,
    () => `\x1b${one(['', '(', '#', '%'])}${character(48, 127)}`,
    () =>
      `\x1b]${one(['0', '4', '8', '10', '52', '104'])};${one(['?', ';http://a.test', 'id=1;http://a.test', ';'])}\x07`,
    () => `\x1bP${numbers()}${one(['$q', '+q'])}${one(['m', 'r', 'x'.repeat(below(500))])}\x1b\\`,
    () =>
      one([
        'word ',
        '漢',
        '\u0301'.repeat(below(50)),
        '\r\n',
        '\t',
        '\b',
        '\n'.repeat(below(100)),
        character(0, 160),
      ]),
  ]
  return () => {
    const repeated = one(makers)()
    const make = below(2) === 0 ? () => repeated : () => one(makers)()
    let text = ''
    // A maker can return an empty text, such as a line feed repeated zero times. If that is the
    // repeated one, the loop would never end without the space.
    while (text.length < 8192) text += make() || ' '
    return text
  }
}
