import { deflateRawSync, inflateRawSync } from 'node:zlib'
import type { IBuffer } from '@xterm/headless'
import { plainText, styledLines } from './styled-text.ts'

interface Block {
  /** A line of a log may fill hundreds of them. */
  readonly rows: number
  /** No character is wider than the others, so that counting them is enough. */
  readonly isPlain: boolean
  readonly packed: Buffer
}

/**
 * The text that scrolled off a screen long ago. A line in the emulator costs over two kilobytes, here some ten
 * bytes: with twenty seats that print all day it is the difference between gigabytes and nothing.
 */
export class ScrolledLines {
  readonly #limit: number
  #blocks: Block[] = []

  constructor(limit: number) {
    this.#limit = limit
  }

  /** Takes whole lines from the top of the buffer and answers how many rows they filled. */
  takeFrom(buffer: IBuffer, rows: number): number {
    const end = lineStartBefore(buffer, rows)
    if (end === 0) return 0
    const lines = styledLines(buffer, end)
    const text = lines.join('\n')
    // A copy, since what comes from there holds 64 KB, however short it is.
    const packed = Buffer.from(deflateRawSync(text, { level: 1 }))
    this.#blocks.push({ rows: end, isPlain: !UNEVEN.test(text), packed })
    let kept = this.#blocks.reduce((sum, block) => sum + block.rows, 0)
    while (kept - this.#blocks[0]!.rows >= this.#limit) kept -= this.#blocks.shift()!.rows
    return end
  }

  clear(): void {
    this.#blocks = []
  }

  /** The last lines, with their colours. They fill at least so many rows, if there are. */
  last(enough: number): string[] {
    let first = this.#blocks.length
    for (let rows = 0; first > 0 && rows < enough;) rows += this.#blocks[--first]!.rows
    return this.#blocks.slice(first).flatMap(linesOf)
  }

  /** All text in rows, as a terminal of this width would show it. */
  rows(cols: number): string[] {
    const all: string[] = []
    for (const block of this.#blocks) {
      // No character is wider than two columns.
      const surelyFits = block.isPlain ? cols : cols / 2
      for (const line of linesOf(block).map(plainText)) {
        if (line.length <= surelyFits) all.push(line)
        else wrap(line, cols, all)
      }
    }
    return all
  }
}

const linesOf = ({ packed }: Block): string[] => inflateRawSync(packed).toString().split('\n')

/** A line that fills several rows is not cut in two, unless it is all there is. */
function lineStartBefore(buffer: IBuffer, row: number): number {
  for (let start = row; start > 0; start--) {
    if (!buffer.getLine(start)?.isWrapped) return start
  }
  return row
}

const TWO_COLUMNS =
  /[\u1100-\u115f\u2e80-\u303e\u3041-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe6f\uff00-\uff60\uffe0-\uffe6\u{20000}-\u{3fffd}]/u
const NO_COLUMN = /[\p{Mn}\p{Me}\p{Cf}]/u
/** Also what is one character to the eye and two to the string. */
const UNEVEN = new RegExp(`${TWO_COLUMNS.source}|${NO_COLUMN.source}|[\\u{10000}-\\u{10ffff}]`, 'u')

function wrap(line: string, cols: number, rows: string[]): void {
  if (!UNEVEN.test(line)) {
    for (let start = 0; start < line.length; start += cols) rows.push(line.slice(start, start + cols))
    return
  }
  let row = ''
  let used = 0
  for (const character of line) {
    const width = columnsOf(character)
    if (used + width > cols) {
      rows.push(row)
      row = ''
      used = 0
    }
    row += character
    used += width
  }
  rows.push(row)
}

function columnsOf(character: string): number {
  if (character < '\u0300' && character !== '\u00ad') return 1
  if (NO_COLUMN.test(character)) return 0
  return TWO_COLUMNS.test(character) ? 2 : 1
}
