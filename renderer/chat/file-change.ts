/** What an agent did to a file, or wants to do. */
export interface FileChange {
  readonly path: string
  readonly lines: readonly ChangedLine[]
}

interface ChangedLine {
  /** `gap` stands for lines that are left out. */
  readonly kind: 'same' | 'removed' | 'added' | 'gap'
  readonly text: string
}

/** Lines that stay, or lines in place of others. */
interface Block {
  readonly same: string[]
  readonly removed: string[]
  readonly added: string[]
}

const CONTEXT_LINES = 3
const MOST_LINES = 500
const LONGEST_LINE = 400
/** With more of them it is another text. */
const MOST_CHANGES = 1000
const MIDDLE = MOST_CHANGES + 1

/** Agents send whole files for a word: of what stays, only the lines around each change are shown. */
export function fileChange(path: string, before: string, after: string): FileChange {
  const blocks = compare(linesOf(before), linesOf(after))
  const lines = blocks.flatMap((block, index) => [
    ...nearLines(block.same, index > 0, index < blocks.length - 1 || changes(block)),
    ...block.removed.map((text, at) => line('removed', excerpt(text, block.added[at]))),
    ...block.added.map((text, at) => line('added', excerpt(text, block.removed[at]))),
  ])
  const left = lines.length - MOST_LINES
  return { path, lines: left > 0 ? [...lines.slice(0, MOST_LINES), gap(left)] : lines }
}

const linesOf = (text: string) => (text === '' ? [] : text.replace(/\n$/, '').split('\n'))
const line = (kind: ChangedLine['kind'], text: string): ChangedLine => ({ kind, text })
const gap = (count: number) => line('gap', count === 1 ? '1 line' : `${count} lines`)
const changes = ({ removed, added }: Block) => removed.length + added.length > 0

/** Each block tells what stays, and then what changes after it. */
function compare(before: readonly string[], after: readonly string[]): readonly Block[] {
  const blocks: Block[] = [{ same: [], removed: [], added: [] }]
  const last = () => blocks.at(-1)!
  let [i, j] = [0, 0]
  for (const [nextI, nextJ, length] of commonRuns(before, after)) {
    last().removed.push(...before.slice(i, nextI))
    last().added.push(...after.slice(j, nextJ))
    if (changes(last())) blocks.push({ same: [], removed: [], added: [] })
    for (const text of before.slice(nextI, nextI + length)) last().same.push(text)
    ;[i, j] = [nextI + length, nextJ + length]
  }
  return blocks
}

type Run = readonly [i: number, j: number, length: number]

/**
 * The lines that both have, by the fewest changes between them (Myers 1986). `reach[k]` tells how far the first text is
 * read on the diagonal k, after so many changes; where each step came from is found backwards.
 */
function commonRuns(before: readonly string[], after: readonly string[]): readonly Run[] {
  const end: Run = [before.length, after.length, 0]
  const reach = new Int32Array(2 * MOST_CHANGES + 3)
  const steps: Int32Array[] = []
  for (let count = 0; count <= MOST_CHANGES; count++) {
    steps.push(reach.slice())
    for (let k = -count; k <= count; k += 2) {
      let i = startOf(reach, k, count)
      while (i < before.length && before[i] === after[i - k]) i++
      reach[MIDDLE + k] = i
      if (i >= before.length && i - k >= after.length) return [...runsBack(steps, end), end]
    }
  }
  return [...commonEnds(before, after), end]
}

/** For texts that have hardly anything else in common. */
function commonEnds(before: readonly string[], after: readonly string[]): readonly Run[] {
  const shorter = Math.min(before.length, after.length)
  let [head, tail] = [0, 0]
  while (head < shorter && before[head] === after[head]) head++
  while (tail < shorter - head && before.at(-1 - tail) === after.at(-1 - tail)) tail++
  return [
    [0, 0, head],
    [before.length - tail, after.length - tail, tail],
  ]
}

/** A line more of the second text, or one less of the first: whichever got further. */
function startOf(reach: Int32Array, k: number, count: number): number {
  const [less, more] = [reach[MIDDLE + k - 1]! + 1, reach[MIDDLE + k + 1]!]
  return k === -count || (k !== count && less <= more) ? more : less
}

function runsBack(steps: readonly Int32Array[], [endI, endJ]: Run): readonly Run[] {
  const runs: Run[] = []
  let [i, k] = [endI, endI - endJ]
  for (let count = steps.length - 1; count >= 0; count--) {
    const reach = steps[count]!
    const start = startOf(reach, k, count)
    if (i > start) runs.push([start, start - k, i - start])
    const isAdded = start === reach[MIDDLE + k + 1]
    k += isAdded ? 1 : -1
    i = isAdded ? start : start - 1
  }
  return runs.toReversed()
}

function nearLines(same: readonly string[], follows: boolean, precedes: boolean): readonly ChangedLine[] {
  const head = follows ? CONTEXT_LINES : 0
  const tail = precedes ? CONTEXT_LINES : 0
  const left = same.length - head - tail
  if (left <= 1) return same.map((text) => line('same', excerpt(text)))
  const end = same.slice(same.length - tail)
  const shown = (texts: readonly string[]) => texts.map((text) => line('same', excerpt(text)))
  return [...shown(same.slice(0, head)), gap(left), ...shown(end)]
}

/** Of a very long line what differs from its other version. */
function excerpt(text: string, other = ''): string {
  if (text.length <= LONGEST_LINE) return text
  let at = 0
  while (at < text.length && text[at] === other[at]) at++
  const start = Math.max(0, Math.min(at, text.length) - LONGEST_LINE / 4)
  const end = start + LONGEST_LINE
  return `${start > 0 ? '…' : ''}${text.slice(start, end)}${end < text.length ? '…' : ''}`
}
