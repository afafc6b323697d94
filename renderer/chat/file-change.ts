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
  readonly same: readonly string[]
  readonly removed: readonly string[]
  readonly added: readonly string[]
}

const CONTEXT_LINES = 3
/** Of a very long line, on each side of what changes in it. */
const CONTEXT_CHARACTERS = 100
const LONGEST_LINE = 400
/** With more of them it is another text. */
const MOST_CHANGES = 1000
const MIDDLE = MOST_CHANGES + 1

/**
 * Agents send whole files for a word: of what stays, only what lies around each change is shown. All that changes is
 * there, since the operator may have to answer for it.
 */
export function fileChange(path: string, before: string, after: string): FileChange {
  const blocks = compare(linesOf(before), linesOf(after))
  const lines = blocks.flatMap((block, index) => [
    ...nearLines(block.same, index > 0, index < blocks.length - 1 || changes(block)),
    ...block.removed.map((text, at) => line('removed', changedPart(text, block.added[at]))),
    ...block.added.map((text, at) => line('added', changedPart(text, block.removed[at]))),
  ])
  return { path, lines }
}

const linesOf = (text: string) => (text === '' ? [] : text.replace(/\n$/, '').split('\n'))
const line = (kind: ChangedLine['kind'], text: string): ChangedLine => ({ kind, text })
const gap = (count: number) => line('gap', count === 1 ? '1 line' : `${count} lines`)
const changes = ({ removed, added }: Block) => removed.length + added.length > 0

/** Each block tells what stays, and then what changes after it. */
function compare(before: readonly string[], after: readonly string[]): readonly Block[] {
  const blocks: Block[] = []
  let same: readonly string[] = []
  let [i, j] = [0, 0]
  for (const [nextI, nextJ, length] of commonRuns(before, after)) {
    const block = { same, removed: before.slice(i, nextI), added: after.slice(j, nextJ) }
    const run = before.slice(nextI, nextI + length)
    if (changes(block)) {
      blocks.push(block)
      same = run
    } else same = [...same, ...run]
    ;[i, j] = [nextI + length, nextJ + length]
  }
  return [...blocks, { same, removed: [], added: [] }]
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
  const shown = (texts: readonly string[]) =>
    texts.map((text) => line('same', excerpt(text, 0, LONGEST_LINE)))
  if (left <= 1) return shown(same)
  return [...shown(same.slice(0, head)), gap(left), ...shown(same.slice(same.length - tail))]
}

/** Of a very long line all that differs from its other version. */
function changedPart(text: string, other = ''): string {
  if (text.length <= LONGEST_LINE) return text
  const shorter = Math.min(text.length, other.length)
  let [head, tail] = [0, 0]
  while (head < shorter && text[head] === other[head]) head++
  while (tail < shorter - head && text.at(-1 - tail) === other.at(-1 - tail)) tail++
  return excerpt(text, head - CONTEXT_CHARACTERS, text.length - tail + CONTEXT_CHARACTERS)
}

const excerpt = (text: string, from: number, to: number): string =>
  `${from > 0 ? '…' : ''}${text.slice(Math.max(0, from), to)}${to < text.length ? '…' : ''}`
