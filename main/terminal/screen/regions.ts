import type { ScreenSnapshot } from './snapshot.ts'

/** A part of a screen that says something about the program on it. */
export type ScreenRegion =
  | 'whole_recent'
  | 'bottom_non_empty_lines'
  | 'footer_line'
  | 'after_last_horizontal_rule'
  | 'prompt_box_body'
  | 'above_prompt_box'
  | 'last_words'
  | 'osc_title'
  | 'osc9'

type Lines = readonly string[]

const DEFAULT_BOTTOM_LINES = 5

/** The two signal regions are a line of their own, or nothing. */
export function regionLines(
  { lines, cursorRow, signals }: ScreenSnapshot,
  region: ScreenRegion,
  n = DEFAULT_BOTTOM_LINES,
): Lines {
  if (region === 'last_words') return lastWords(lines, cursorRow)
  if (region === 'osc_title') return signals.title ? [signals.title] : []
  if (region === 'osc9') return signals.osc9 ? [signals.osc9] : []
  return extractRegion(lines, region, n)
}

export function extractRegion(lines: Lines, region: ScreenRegion, n = DEFAULT_BOTTOM_LINES): Lines {
  switch (region) {
    case 'bottom_non_empty_lines':
      return bottomNonEmptyLines(lines, n)
    case 'footer_line': {
      const footer = footerLine(lines)
      return footer ? [footer] : []
    }
    case 'after_last_horizontal_rule':
      return afterLastHorizontalRule(lines)
    case 'prompt_box_body':
      return promptBoxBody(lines)
    case 'above_prompt_box':
      return abovePromptBox(lines)
    default:
      return lines
  }
}

export const regionText = (lines: Lines): string => lines.join('\n')

/** From the n-th last line with text to the end, with the blank lines between and below. */
export function bottomNonEmptyLines(lines: Lines, n: number): Lines {
  if (n <= 0) return []
  let found = 0
  let first = lines.length
  for (let index = lines.length - 1; index >= 0 && found < n; index--) {
    if (lines[index]!.trim() === '') continue
    first = index
    found++
  }
  return lines.slice(first)
}

export function footerLine(lines: Lines): string {
  return lines.findLast((line) => line.trimEnd() !== '')?.trimEnd() ?? ''
}

export function afterLastHorizontalRule(lines: Lines): Lines {
  return lines.slice(lines.findLastIndex(isHorizontalRule) + 1)
}

/** What stands between the last two rules. */
export function promptBoxBody(lines: Lines): Lines {
  const [upper, lower] = lastTwoRules(lines)
  return upper < 0 ? lines.slice(lower + 1) : lines.slice(upper + 1, lower)
}

export function abovePromptBox(lines: Lines): Lines {
  const [upper, lower] = lastTwoRules(lines)
  if (lower < 0) return lines
  return lines.slice(0, upper < 0 ? lower : upper)
}

/** The last paragraph above the field with the cursor as one line, however it was wrapped, then the field's own line. */
function lastWords(lines: Lines, cursorRow: number): Lines {
  const end = lines.findLastIndex((line, row) => row < cursorRow && !FRAME.test(line))
  const start = lines.findLastIndex((line, row) => row < end && FRAME.test(line)) + 1
  const paragraph = lines.slice(start, end + 1).join('\n')
  return [paragraph.replace(/\n[\s┃]*/g, ' '), lines[cursorRow] ?? '']
}

/** Blank lines, beside which a scroll bar may show, and the upper edge of the field. */
const FRAME = /^[\s█]*(?:$|╭?───)/

/** The rule may carry a caption, but it starts at the very left. */
export const isHorizontalRule = (line: string): boolean => line.startsWith('───')

function lastTwoRules(lines: Lines): readonly [upper: number, lower: number] {
  const lower = lines.findLastIndex(isHorizontalRule)
  const upper = lines.findLastIndex((line, index) => index < lower && isHorizontalRule(line))
  return [upper, lower]
}
