import type { ILink, ILinkProvider, Terminal } from '@xterm/xterm'
import { openOutside } from '../../app/open-address.ts'

const ADDRESS = /https?:\/\/[^\s"'`<>{}|\\^]+/g
/** Punctuation that belongs to the sentence round the address. */
const TRAILING = '.,;:!?)]'

export interface FoundLink {
  readonly url: string
  readonly start: number
}

export function findLinks(text: string): FoundLink[] {
  return Array.from(text.matchAll(ADDRESS), ({ 0: match, index }) => ({
    url: withoutTrailing(match),
    start: index,
  }))
}

function withoutTrailing(address: string): string {
  let end = address.length
  while (TRAILING.includes(address[end - 1]!)) end--
  // A closing bracket stays when the address has the opening one too.
  if (address[end] === ')' && address.slice(0, end).includes('(')) end++
  return address.slice(0, end)
}

export function openLink(url: string): void {
  if (/^https?:/i.test(url)) openOutside(url)
}

/** Addresses in the text of a terminal, also where they run on over several rows. */
export function linkProvider(widget: Terminal): ILinkProvider {
  return {
    provideLinks(row, callback) {
      const cells = wrappedCells(widget, row - 1)
      const text = cells.map(({ chars }) => chars).join('')
      const cellAt = cellsByOffset(cells)
      const links = findLinks(text).map(({ url, start }): ILink => {
        const [first, last] = [cellAt[start]!, cellAt[start + url.length - 1]!]
        return {
          text: url,
          range: { start: { x: first.x + 1, y: first.y + 1 }, end: { x: last.x + 1, y: last.y + 1 } },
          activate: (_, link) => {
            if (!widget.hasSelection()) openLink(link)
          },
        }
      })
      callback(links.length > 0 ? links : undefined)
    },
  }
}

interface Cell {
  readonly chars: string
  readonly x: number
  readonly y: number
}

/** A line can be a whole file without a line feed. To look at all of it, whenever the mouse moves, takes seconds. */
const ROWS_AROUND = 40

/** The line that holds this row, with the rows it is wrapped over. */
function wrappedCells({ buffer: { active } }: Terminal, row: number): Cell[] {
  let first = row
  while (first > Math.max(0, row - ROWS_AROUND) && active.getLine(first)?.isWrapped) first--
  const cells: Cell[] = []
  for (let y = first; y <= row + ROWS_AROUND; y++) {
    const line = active.getLine(y)
    if (!line || (y > first && !line.isWrapped)) break
    for (let x = 0; x < line.length; x++) {
      const cell = line.getCell(x)
      if (cell && cell.getWidth() > 0) cells.push({ chars: cell.getChars() || ' ', x, y })
    }
  }
  return cells
}

const cellsByOffset = (cells: readonly Cell[]): Cell[] =>
  cells.flatMap((cell) => (cell.chars.length === 1 ? cell : Array<Cell>(cell.chars.length).fill(cell)))
