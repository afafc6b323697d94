import type { IBuffer, IBufferCell, IBufferLine, Terminal } from '@xterm/headless'

/** Back to text without colours. */
const PLAIN = '\x1b[m'
const FILL_ROW = '\x1b[K'
const STYLES = /\x1b\[[\d;]*[mK]/g

/** The text alone. */
export const plainText = (styled: string): string =>
  styled.includes('\x1b') ? styled.replace(STYLES, '') : styled

/**
 * A row without the suggestions in it, which programs draw faint or in italics. A program that draws its cursor itself
 * draws it over their first character.
 */
export function typedText(line: IBufferLine | undefined, cursorColumn: number): string {
  let text = ''
  let isSuggested = false
  for (let column = (line?.length ?? 0) - 1; column >= 0; column--) {
    const cell = line!.getCell(column)!
    isSuggested = cell.isDim() !== 0 || cell.isItalic() !== 0 || (isSuggested && column === cursorColumn)
    text = (isSuggested ? ' ' : cell.getChars() || ' ') + text
  }
  return text.trimEnd()
}

/** The first rows of a buffer as styled lines: one that fills several rows is put together again. */
export function styledLines(buffer: IBuffer, end: number): string[] {
  const lines: string[] = []
  for (let row = 0; row < end; row++) {
    const line = buffer.getLine(row)!
    const next = row + 1 < end ? buffer.getLine(row + 1)! : undefined
    const text = next?.isWrapped
      ? styledText(line, hasGap(line, next) ? line.length - 1 : line.length, 'with blanks')
      : styledText(line, line.length)
    // An erased end would be no row any more, and all that follows would move up.
    if (line.isWrapped && row > 0 && plainText(text)) lines[lines.length - 1] += text
    else lines.push(text)
  }
  return lines
}

/** A wide character that did not fit into the last column has left it empty. */
function hasGap(line: IBufferLine, next: IBufferLine): boolean {
  const last = line.getCell(line.length - 1)
  return last?.getCode() === 0 && last.getWidth() === 1 && next.getCell(0)?.getWidth() === 2
}

interface LineInside {
  /** Three numbers for each cell: its character, and two for its looks. */
  readonly _line?: { readonly _data?: Uint32Array }
}

/**
 * A row up to a column, with a sequence wherever its looks change. It ends without colours: a line break would fill
 * the next row with them. Without `blanks` it ends with its last character. To ask every cell for its looks would
 * take longer than everything else that becomes of a line, so the numbers behind them are compared. They are not
 * public: without them the text has no colours.
 */
export function styledText(line: IBufferLine, end: number, blanks?: 'with blanks'): string {
  const cells = (line as LineInside)._line?._data
  const cutsBlanks = blanks === undefined
  if (!cells) return line.translateToString(cutsBlanks, 0, end)
  let text = ''
  let style = ''
  let start = 0
  let [color, background] = [0, 0]
  for (let column = 0; column < end; column++) {
    const at = 3 * column
    if (cells[at + 1] === color && cells[at + 2] === background) continue
    color = cells[at + 1]!
    background = cells[at + 2]!
    const next = styleOf(line.getCell(column))
    if (next === style) continue
    text += line.translateToString(false, start, column) + (next || PLAIN)
    style = next
    start = column
  }
  text += line.translateToString(cutsBlanks, start, end)
  if (!style) return text
  const last = line.getCell(end - 1)
  const isFilled = cutsBlanks && last?.getChars() === '' && !last.isBgDefault()
  return `${text}${isFilled ? FILL_ROW : ''}${PLAIN}`
}

type Looks = Pick<IBufferCell, Exclude<keyof IBufferCell, 'getChars' | 'getCode' | 'getWidth'>>

/** The sequence that makes text look like this, whatever came before; nothing for plain text. */
function styleOf(looks: Looks | undefined): string {
  if (!looks || looks.isAttributeDefault()) return ''
  const codes = [
    looks.isBold() && 1,
    looks.isDim() && 2,
    looks.isItalic() && 3,
    looks.isUnderline() && 4,
    looks.isBlink() && 5,
    looks.isInverse() && 7,
    looks.isInvisible() && 8,
    looks.isStrikethrough() && 9,
    looks.isOverline() && 53,
    !looks.isFgDefault() && colorCode(30, looks.getFgColor(), looks.isFgRGB()),
    !looks.isBgDefault() && colorCode(40, looks.getBgColor(), looks.isBgRGB()),
  ].filter(Boolean)
  return codes.length > 0 ? `\x1b[0;${codes.join(';')}m` : ''
}

function colorCode(base: 30 | 40, color: number, isRgb: boolean): string {
  if (isRgb) return `${base + 8};2;${color >> 16};${(color >> 8) & 255};${color & 255}`
  if (color < 8) return `${base + color}`
  return color < 16 ? `${base + 52 + color}` : `${base + 8};5;${color}`
}

interface TerminalInside {
  readonly _core?: { readonly _inputHandler?: { readonly _curAttrData?: Looks } }
}

/** How the program's next text will look. The library has no public way to tell. */
export const styleInForce = (terminal: Terminal): string =>
  styleOf((terminal as TerminalInside)._core?._inputHandler?._curAttrData)
