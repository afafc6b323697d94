import headless from '@xterm/headless'
import type { IBuffer, IDisposable, IFunctionIdentifier, Terminal } from '@xterm/headless'
import { messageOf } from '../../../shared/message-of.ts'
import { limitEmulator } from '../../../shared/terminal/emulator-limits.ts'
import { Subscribers } from '../../base/subscribers.ts'
import { ScrolledLines } from './scrolled-lines.ts'
import type { AttachScreen, ScreenSignals, ScreenSnapshot } from './snapshot.ts'
import { plainText, styledLines, styledText, styleInForce, typedText } from './styled-text.ts'

export interface ObserverOptions {
  readonly bindingId: string
  /** The run of the session that is observed. */
  readonly epoch: string
  readonly cols: number
  readonly rows: number
  /** In lines. */
  readonly scrollback?: number
  /** The version of the character width tables. */
  readonly unicodeVersion?: string
  /**
   * Answers to what the program asks its terminal, such as where the cursor is. Some tools wait for them at their
   * start: type them in while no page shows the session, because a page answers by itself.
   */
  readonly onReply?: (text: string) => void
}

export type SnapshotListener = (snapshot: ScreenSnapshot) => void

const DEFAULT_SCROLLBACK = 50_000
/** The page's terminals keep that many scrolled lines. */
const DRAWN_SCROLLBACK = 10_000
export const DEFAULT_UNICODE = '6'
export const TITLE_MAX = 256
const OSC9_MAX = 512

/**
 * A busy program redraws its screen far more often than anybody needs to look at it. The first change is looked
 * at immediately, the following ones together.
 */
export const SNAPSHOT_INTERVAL_MS = 50

/** The emulator gives away its scrolled lines when it holds this many, and keeps some for when it grows. */
const SCROLLED_LINES_HIGH = 600
/** A piece cannot scroll by more lines than it has characters, so that none are lost before they are packed. */
const PIECE_CHARS = 8 * 1024
const EMULATOR_SCROLLBACK = SCROLLED_LINES_HIGH + PIECE_CHARS
/** Parsed in one go, which takes a few milliseconds. */
const BATCH_CHARS = 4 * PIECE_CHARS
/** Enough to see whether a field is empty. */
const FIELD_ROWS = 10
/** While a program pours out text, bringing it to its readers is more urgent than to know its screen. */
const POURING_PAUSE_MS = 10

/** The program sets them once: for its keys, the cursor's looks, the mouse, the focus and pasted text. */
const LASTING_MODES = [1, 9, 25, 1000, 1002, 1003, 1004, 1006, 2004]
/** Those of them that a soft reset takes back; the mouse keeps its own. */
const RESETTABLE_MODES = [1, 25, 1004, 2004]
const FULL_SCREEN = '\x1b[?1049h\x1b[H'

interface Chunk {
  text: string
  readonly seq: number
}

/** A terminal without a display: it shows what a session printed to whoever needs to know what is on its screen. */
export class SessionObserver {
  readonly bindingId: string
  readonly epoch: string
  readonly #terminal: Terminal
  readonly #scrollback: number
  readonly #scrolled: ScrolledLines
  readonly #hooks: IDisposable[] = []
  readonly #listeners: Subscribers<ScreenSnapshot>
  readonly #queue: Chunk[] = []
  #caughtUp: (() => void)[] = []
  #writing = false
  /** Output arrived since the last batch went out. */
  #hasMore = false
  #disposed = false
  #seq = 0
  #signals = noSignals()
  /** In the order in which the program set them. */
  readonly #modes = new Map<number, boolean>()
  /** Set while the program scrolls only a part of its screen. */
  #scrollsPart = false
  #lastSnapshotAt = -Infinity
  #snapshotTimer: NodeJS.Timeout | undefined

  constructor({ bindingId, epoch, cols, rows, scrollback, unicodeVersion, onReply }: ObserverOptions) {
    this.bindingId = bindingId
    this.epoch = epoch
    this.#listeners = new Subscribers(`[term-observer] listener failed for ${bindingId}@${epoch}:`)
    const size = clampedSize(cols, rows)
    this.#scrollback = Math.max(scrollback ?? DEFAULT_SCROLLBACK, 4 * size.rows, 200)
    this.#scrolled = new ScrolledLines(this.#scrollback)
    this.#terminal = new headless.Terminal({
      ...size,
      scrollback: EMULATOR_SCROLLBACK,
      allowProposedApi: true,
      logLevel: 'off',
    })
    limitEmulator(this.#terminal)
    selectWidthTables(this.#terminal, unicodeVersion ?? DEFAULT_UNICODE)
    this.#installHooks()
    if (onReply) this.#hooks.push(this.#terminal.onData(onReply))
  }

  /** The last output that the screen shows, by its number in the session's journal. */
  get seq(): number {
    return this.#seq
  }

  /** `seq` is the number of this output in the session's journal. */
  feed(text: string, seq: number): void {
    if (this.#disposed) return
    this.#queue.push({ text, seq })
    this.#hasMore = true
    if (!this.#writing) this.#writeNext()
  }

  /** Takes effect at once, ahead of output that still waits. */
  resize(cols: number, rows: number): void {
    if (this.#disposed) return
    const size = clampedSize(cols, rows)
    this.#terminal.resize(size.cols, size.rows)
    this.#scrollsPart = false
    this.#emit()
  }

  /** No caller yet: for a session in which another program takes over, and that has said nothing of itself. */
  clearSignals(): void {
    this.#signals = noSignals()
  }

  subscribe(listener: SnapshotListener): () => void {
    return this.#listeners.add(listener)
  }

  /** For whoever must know now: does not wait until the next look is due. */
  flushSnapshot(): void {
    if (this.#snapshotTimer) this.#emit()
  }

  /** May lag behind output that still waits; `seq` tells. */
  snapshotNow(): ScreenSnapshot {
    const { cols, rows, buffer } = this.#terminal
    const lines = this.#visibleLines()
    return {
      cols,
      rows,
      lines,
      text: lines.join('\n'),
      cursorRow: buffer.active.cursorY,
      cursorLine: typedAtCursor(buffer.active, lines),
      signals: this.#signals,
      seq: this.#seq,
      epoch: this.epoch,
      bindingId: this.bindingId,
    }
  }

  async snapshot(): Promise<ScreenSnapshot> {
    await this.#whenCaughtUp()
    return this.snapshotNow()
  }

  attachScreenNow(): AttachScreen {
    const { cols, rows, buffer } = this.#terminal
    const { active } = buffer
    const lines = active.type === 'normal' ? this.#scrolled.rows(cols) : []
    for (let row = 0; row < active.length; row++) lines.push(textOf(active, row, cols))
    while (lines.length > rows && lines.at(-1) === '') lines.pop()
    return this.#attachScreen(lines.slice(-(this.#scrollback + rows)))
  }

  /** For a terminal that draws it: with colours, cursor and modes, and the lines behind a full-screen program. */
  drawnScreenNow(): AttachScreen {
    const { normal, active } = this.#terminal.buffer
    const lines = this.#drawn(normal)
    if (active.type === 'alternate') {
      const [first, ...others] = this.#drawn(active)
      lines.push(`${lines.pop()}${FULL_SCREEN}${first}`, ...others)
    }
    const modes = Array.from(this.#modes, ([mode, on]) => `\x1b[?${mode}${on ? 'h' : 'l'}`)
    lines.push(`${lines.pop()}${modes.join('')}${styleInForce(this.#terminal)}`)
    return this.#attachScreen(lines)
  }

  /** The lines, and after the last one the way back to the cursor. */
  #drawn(buffer: IBuffer): string[] {
    const scrolled = buffer.type === 'normal' ? this.#scrolled.last(DRAWN_SCROLLBACK) : []
    const cursorRow = buffer.baseY + buffer.cursorY
    const rowText = (row: number) => styledText(buffer.getLine(row)!, this.#terminal.cols)
    let end = buffer.length
    // Below scrolled lines the empty rows stay, or those would come back into sight.
    if (scrolled.length === 0 && buffer.baseY === 0) while (end - 1 > cursorRow && !rowText(end - 1)) end--
    const lines = styledLines(buffer, end)

    const last = rowText(end - 1)
    const cursorLine = buffer.getLine(cursorRow)!
    const before = styledText(cursorLine, buffer.cursorX, 'with blanks')
    const isInCharacter = cursorLine.getCell(buffer.cursorX)?.getWidth() === 0
    if (cursorRow === end - 1 && before.startsWith(last) && !isInCharacter) {
      lines.push(`${lines.pop()}${before.slice(last.length)}`)
    } else {
      // Where text leads to the cursor no column is named: the other terminal may take its symbols for wider.
      const leadsThere = !isInCharacter && plainText(rowText(cursorRow)).startsWith(plainText(before))
      const up = cursorRow < end - 1 ? `\x1b[${end - 1 - cursorRow}A` : ''
      lines.push(`${lines.pop()}${up}${leadsThere ? `\r${before}` : `\x1b[${buffer.cursorX + 1}G`}`)
    }
    return scrolled.concat(lines)
  }

  #attachScreen(lines: string[]): AttachScreen {
    const { cols, rows } = this.#terminal
    return {
      bindingId: this.bindingId,
      epoch: this.epoch,
      cols,
      rows,
      seq: this.#seq,
      lines,
      signals: this.#signals,
    }
  }

  async attachScreen(): Promise<AttachScreen> {
    await this.#whenCaughtUp()
    return this.attachScreenNow()
  }

  dispose(): void {
    if (this.#disposed) return
    this.#disposed = true
    clearTimeout(this.#snapshotTimer)
    this.#listeners.clear()
    this.#queue.length = 0
    for (const done of this.#caughtUp.splice(0)) done()
    for (const hook of this.#hooks) hook.dispose()
    this.#terminal.dispose()
  }

  #installHooks(): void {
    const { parser } = this.#terminal
    const modes = (on: boolean) => (params: (number | number[])[]) => {
      const { bracketedPaste, synchronizedOutput } = this.#signals.modes
      const given = params.flat()
      for (const mode of LASTING_MODES) {
        if (!given.includes(mode)) continue
        this.#modes.delete(mode)
        this.#modes.set(mode, on)
      }
      this.#setSignals({
        modes: {
          bracketedPaste: given.includes(2004) ? on : bracketedPaste,
          synchronizedOutput: given.includes(2026) ? on : synchronizedOutput,
        },
      })
      return false
    }
    const title = (payload: string) => {
      this.#setSignals({ title: sanitizeTitle(payload) })
      return true
    }
    const observe = (id: IFunctionIdentifier, look: (params: (number | number[])[]) => void) =>
      parser.registerCsiHandler(id, (params) => {
        look(params)
        return false
      })
    this.#hooks.push(
      parser.registerOscHandler(0, title),
      parser.registerOscHandler(2, title),
      parser.registerOscHandler(9, (payload) => {
        this.#setSignals({ osc9: payload.slice(0, OSC9_MAX) })
        return true
      }),
      parser.registerCsiHandler({ prefix: '?', final: 'h' }, modes(true)),
      parser.registerCsiHandler({ prefix: '?', final: 'l' }, modes(false)),
      observe({ final: 'J' }, ([what]) => {
        if (what === 3 && this.#terminal.buffer.active.type === 'normal') this.#scrolled.clear()
      }),
      observe({ final: 'r' }, ([top = 0, bottom = 0]) => {
        this.#scrollsPart = Number(top) > 1 || (Number(bottom) > 0 && Number(bottom) < this.#terminal.rows)
      }),
      observe({ intermediates: '!', final: 'p' }, () => {
        this.#scrollsPart = false
        for (const mode of RESETTABLE_MODES) this.#modes.delete(mode)
      }),
      parser.registerEscHandler({ final: 'c' }, () => {
        this.#scrolled.clear()
        this.#scrollsPart = false
        this.#modes.clear()
        return false
      }),
    )
  }

  #setSignals(changed: Partial<ScreenSignals>): void {
    this.#signals = { ...this.#signals, ...changed }
  }

  #writeNext(): void {
    let batch = ''
    let seq = this.#seq
    while (this.#queue.length > 0 && batch.length < BATCH_CHARS) {
      const next = this.#queue[0]!
      const taken = next.text.slice(0, BATCH_CHARS - batch.length)
      batch += taken
      if (taken.length === next.text.length) {
        seq = next.seq
        this.#queue.shift()
      } else {
        next.text = next.text.slice(taken.length)
      }
    }
    this.#writing = true
    this.#hasMore = false
    let at = 0
    for (; at + PIECE_CHARS < batch.length; at += PIECE_CHARS) {
      this.#terminal.write(batch.slice(at, at + PIECE_CHARS), () => this.#packScrolledLines())
    }
    this.#terminal.write(batch.slice(at), () => this.#applied(seq, batch.length === BATCH_CHARS))
  }

  #applied(seq: number, wasFull: boolean): void {
    if (this.#disposed) return
    this.#seq = seq
    this.#packScrolledLines()
    this.#emitSoon()
    this.#writing = this.#queue.length > 0
    if (!this.#writing) for (const done of this.#caughtUp.splice(0)) done()
    else if (wasFull && this.#hasMore) setTimeout(() => this.#goOn(), POURING_PAUSE_MS)
    else setImmediate(() => this.#goOn())
  }

  #goOn(): void {
    if (!this.#disposed) this.#writeNext()
  }

  #packScrolledLines(): void {
    if (this.#disposed) return
    const { buffer, options, rows } = this.#terminal
    const { active } = buffer
    // Giving lines away resets what part of the screen scrolls.
    if (active.type !== 'normal' || active.baseY <= SCROLLED_LINES_HIGH || this.#scrollsPart) return
    const taken = this.#scrolled.takeFrom(active, active.baseY - Math.max(4 * rows, 200))
    options.scrollback = active.baseY - taken
    options.scrollback = EMULATOR_SCROLLBACK
  }

  #visibleLines(): string[] {
    const { cols, rows, buffer } = this.#terminal
    const { active } = buffer
    const from = (top: number) => Array.from({ length: rows }, (_, row) => textOf(active, top + row, cols))
    const lines = from(Math.min(active.viewportY, active.length))
    if (active.length === 0 || lines.some((line) => line !== '')) return lines
    return from(Math.max(0, active.baseY + active.cursorY - rows + 1))
  }

  #emitSoon(): void {
    if (this.#snapshotTimer || this.#listeners.size === 0) return
    const wait = this.#lastSnapshotAt + SNAPSHOT_INTERVAL_MS - performance.now()
    if (wait <= 0) this.#emit()
    else this.#snapshotTimer = setTimeout(() => this.#emit(), wait).unref()
  }

  #emit(): void {
    clearTimeout(this.#snapshotTimer)
    this.#snapshotTimer = undefined
    if (this.#listeners.size === 0) return
    this.#lastSnapshotAt = performance.now()
    this.#listeners.tell(this.snapshotNow())
  }

  #whenCaughtUp(): Promise<void> {
    if (this.#disposed || !this.#writing) return Promise.resolve()
    return new Promise((resolve) => this.#caughtUp.push(resolve))
  }
}

/** Titles arrive with colour sequences in them: the escape character goes first, then what it leaves behind. */
export function sanitizeTitle(raw: string): string {
  return raw
    .replace(/[\x00-\x1f\x7f-\x9f]/g, '')
    .replace(/\[[\d;?]*[A-Za-z]/g, '')
    .trim()
    .slice(0, TITLE_MAX)
}

function clampedSize(cols: number, rows: number): { readonly cols: number; readonly rows: number } {
  const clamp = (value: number, least: number, most: number) =>
    Math.min(Math.max(Math.trunc(value) || least, least), most)
  return { cols: clamp(cols, 20, 300), rows: clamp(rows, 5, 120) }
}

function selectWidthTables({ unicode }: Terminal, version: string): void {
  const { activeVersion, versions } = unicode
  try {
    unicode.activeVersion = version
  } catch (error) {
    const message = messageOf(error)
    console.warn(
      `[term-observer] character widths ${version} refused, ${activeVersion} stays (available: ${versions.join(', ')}): ${message}`,
    )
  }
}

function textOf(buffer: IBuffer, row: number, cols: number): string {
  return buffer.getLine(row)?.translateToString(true, 0, cols) ?? ''
}

/** A field may go on below its cursor, as far as its lower edge. */
function typedAtCursor(buffer: IBuffer, lines: readonly string[]): string {
  const { baseY, cursorX, cursorY } = buffer
  const edge = lines.findIndex((line, row) => row > cursorY && line.includes('───'))
  const rows = Math.min(Math.max(edge - cursorY, 1), FIELD_ROWS)
  const typed = (_: unknown, row: number) =>
    typedText(buffer.getLine(baseY + cursorY + row), row === 0 ? cursorX : -1)
  return Array.from({ length: rows }, typed).join('\n').trimEnd()
}

function noSignals(): ScreenSignals {
  return { title: '', osc9: '', modes: { bracketedPaste: false, synchronizedOutput: false } }
}
