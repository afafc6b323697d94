/**
 * What a program prints may cost time and memory by its length, never by the numbers in it. The emulator itself does
 * whatever it is told, as often as it is told. Both of its builds, with a display and without, are alike inside.
 */
export function limitEmulator(terminal: object): void {
  const core = (terminal as EmulatorInside)._core
  limitCounts(core)
  limitMarks(core._inputHandler)
  limitLinks(core)
}

/** The parts of the emulator that it does not show. */
interface EmulatorInside {
  readonly _core: Core
}

interface Core {
  readonly cols: number
  readonly rows: number
  /** The one in use. */
  readonly buffer: { readonly markers: readonly { readonly dispose: () => void }[] }
  readonly _inputHandler: InputHandler
  readonly _oscLinkService: LinkService
  /** Unlike the public one it gives the handler the numbers themselves, and not a copy. */
  readonly registerCsiHandler: (id: Sequence, handler: (given: Given) => Promise<boolean>) => unknown
  readonly registerEscHandler: (id: Sequence, handler: () => Promise<boolean>) => unknown
}

interface Sequence {
  readonly prefix?: string
  readonly intermediates?: string
  readonly final: string
}

interface Given {
  readonly params: Int32Array
}

interface InputHandler {
  print: (codes: Uint32Array, start: number, end: number) => void
  readonly _unicodeService: { readonly wcwidth: (code: number) => number }
}

interface LinkService {
  addLineToLink: (id: number, line: number) => void
  registerLink: (link: object) => number
  readonly _dataByLinkId: ReadonlyMap<number, { readonly lines: readonly unknown[] }>
}

/**
 * Lets the emulator go on at once, or after a pause when it has been busy for a while: between other sequences it makes
 * none before the end of a piece.
 */
const GO_ON = Promise.resolve(false)

/** Scrolls, inserts and deletes lines. */
const COUNTS_ROWS = ['S', 'T', 'L', 'M']
/** Goes from tab to tab. */
const COUNTS_COLS = ['I', 'Z']
/** Prints the last character again. */
const COUNTS_CELLS = 'b'

/** A few bytes that change the whole screen. */
const REDRAWS: readonly Sequence[] = [
  { final: 'J' },
  { prefix: '?', final: 'J' },
  { prefix: '?', final: 'h' },
  { prefix: '?', final: 'l' },
  { intermediates: ' ', final: '@' },
  { intermediates: ' ', final: 'A' },
  { intermediates: "'", final: '}' },
  { intermediates: "'", final: '~' },
]
const RESETS: readonly Sequence[] = [{ final: 'c' }, { intermediates: '#', final: '8' }]

function limitCounts(core: Core): void {
  const limit = (final: string, most: () => number) =>
    core.registerCsiHandler({ final }, ({ params }) => {
      params[0] = Math.min(params[0]!, most())
      return GO_ON
    })
  for (const final of COUNTS_ROWS) limit(final, () => core.rows)
  for (const final of COUNTS_COLS) limit(final, () => core.cols)
  limit(COUNTS_CELLS, () => core.cols * core.rows)
  for (const id of REDRAWS) core.registerCsiHandler(id, () => GO_ON)
  for (const id of RESETS) core.registerEscHandler(id, () => GO_ON)
}

/** Below it nothing is put on top of another character. */
const FIRST_MARK = 0x300
/** No script needs more on one character. Longer texts in a cell would take thirty times the memory. */
const MOST_MARKS = 10

function limitMarks(input: InputHandler): void {
  const print = input.print.bind(input)
  const widths = input._unicodeService
  let marks = 0
  input.print = (codes, start, end) => {
    let kept = start
    for (let at = start; at < end; at++) {
      const code = codes[at]!
      marks = code >= FIRST_MARK && widths.wcwidth(code) === 0 ? marks + 1 : 0
      if (marks <= MOST_MARKS) codes[kept++] = code
    }
    print(codes, start, kept)
  }
}

/** Each costs time with every line that scrolls. The oldest become plain text. */
const MOST_LINKED_LINES = 1000
/** A link that is never ended costs time with every character. */
const MOST_LINES_OF_LINK = 100

function limitLinks(core: Core): void {
  const links = core._oscLinkService
  const [addLine, register] = [links.addLineToLink.bind(links), links.registerLink.bind(links)]
  const forgetOldest = () => {
    const { markers } = core.buffer
    if (markers.length > MOST_LINKED_LINES) markers[0]!.dispose()
  }
  links.addLineToLink = (id, line) => {
    const link = links._dataByLinkId.get(id)
    if (!link || link.lines.length >= MOST_LINES_OF_LINK) return
    addLine(id, line)
    forgetOldest()
  }
  links.registerLink = (link) => {
    const id = register(link)
    forgetOldest()
    return id
  }
}
