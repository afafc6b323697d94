/**
 * The small part of Markdown that notes show. HTML is never interpreted: what is not one of these forms stays
 * text. Every function here takes time in proportion to its text, whatever the text holds.
 */
export type InlineToken =
  | { readonly kind: 'text' | 'code'; readonly value: string }
  | { readonly kind: 'strong' | 'em'; readonly children: readonly InlineToken[] }
  | { readonly kind: 'link'; readonly href: string; readonly children: readonly InlineToken[] }

export type NoteBlock =
  | { readonly kind: 'hr' }
  | { readonly kind: 'code'; readonly lang: string; readonly value: string }
  | { readonly kind: 'heading'; readonly level: 1 | 2 | 3; readonly children: readonly InlineToken[] }
  | { readonly kind: 'list'; readonly ordered: boolean; readonly items: readonly (readonly InlineToken[])[] }
  | { readonly kind: 'quote' | 'paragraph'; readonly children: readonly InlineToken[] }

const FENCE = '```'
const RULE = /^(?:-{3,}|\*{3,})$/
const HEADING = /^(#{1,3})\s+(\S.*)$/s
const HEADING_MARK = /^#{1,3}\s/
const BULLET = /^\s*[-*+]\s+/
const NUMBER = /^\s*\d+\.\s+/
const QUOTE = /^\s*>\s?/

/** What stands there, without its marks. */
export const plainText = (tokens: readonly InlineToken[]): string =>
  tokens.map((token) => ('value' in token ? token.value : plainText(token.children))).join('')

export function parseBlocks(source: string): NoteBlock[] {
  const lines = source.replaceAll('\r\n', '\n').split('\n')
  const blocks: NoteBlock[] = []
  let at = 0

  /** The lines from here on that pass, the first one in any case. */
  const take = (passes: (line: string) => boolean): string[] => {
    const start = at++
    while (at < lines.length && passes(lines[at]!)) at++
    return lines.slice(start, at)
  }

  while (at < lines.length) {
    const line = lines[at]!
    const heading = HEADING.exec(line)
    const marker = [BULLET, NUMBER].find((pattern) => pattern.test(line))
    if (line.trim() === '') {
      at++
    } else if (RULE.test(line.trim())) {
      blocks.push({ kind: 'hr' })
      at++
    } else if (line.startsWith(FENCE)) {
      const [, ...body] = take((next) => !next.startsWith(FENCE))
      blocks.push({ kind: 'code', lang: line.slice(FENCE.length).trim(), value: body.join('\n') })
      at++
    } else if (heading) {
      const level = heading[1]!.length as 1 | 2 | 3
      blocks.push({ kind: 'heading', level, children: parseInline(heading[2]!.trim()) })
      at++
    } else if (marker) {
      const items = take((next) => marker.test(next)).map((item) => parseInline(item.replace(marker, '')))
      blocks.push({ kind: 'list', ordered: marker === NUMBER, items })
    } else if (QUOTE.test(line)) {
      const quoted = take((next) => QUOTE.test(next)).map((next) => next.replace(QUOTE, ''))
      blocks.push({ kind: 'quote', children: parseInline(quoted.join(' ')) })
    } else {
      blocks.push({ kind: 'paragraph', children: parseInline(take(continuesParagraph).join(' ')) })
    }
  }
  return blocks
}

function continuesParagraph(line: string): boolean {
  return (
    line.trim() !== '' &&
    !line.startsWith(FENCE) &&
    ![HEADING_MARK, BULLET, NUMBER, QUOTE].some((pattern) => pattern.test(line)) &&
    !RULE.test(line.trim())
  )
}

export function parseInline(source = ''): InlineToken[] {
  if (!/[*`[]/.test(source)) return source ? [{ kind: 'text', value: source }] : []
  const scan = new InlineScan(source)
  const tokens: InlineToken[] = []
  let textStart = 0
  for (let at = 0; at < source.length;) {
    const found = scan.tokenAt(at)
    if (!found) {
      at++
      continue
    }
    if (at > textStart) tokens.push({ kind: 'text', value: source.slice(textStart, at) })
    tokens.push(found.token)
    at = textStart = found.end
  }
  if (textStart < source.length) tokens.push({ kind: 'text', value: source.slice(textStart) })
  return tokens
}

const SAFE_TARGET = /^(?:https?:|mailto:|\/|#)/i

export const isSafeHref = (href: string): boolean => SAFE_TARGET.test(href)

interface Found {
  readonly token: InlineToken
  /** Where the text goes on. */
  readonly end: number
}

const TARGET_RUN = /[^()\s]*/y

/** Looks at every place of a text once, from left to right. */
class InlineScan {
  readonly #source: string
  readonly #nextStar: Search
  readonly #nextTick: Search
  readonly #nextBreak: Search
  readonly #nextBracket: Search
  #nextParenthesis: Int32Array | undefined
  /** Where the target that goes on at a place ends, so that no stretch is walked for a second opener. */
  readonly #targetEnds = new Map<number, number>()

  constructor(source: string) {
    this.#source = source
    this.#nextStar = searchAhead(source, '*')
    this.#nextTick = searchAhead(source, '`')
    this.#nextBreak = searchAhead(source, '\n')
    this.#nextBracket = searchAhead(source, ']')
  }

  tokenAt(at: number): Found | undefined {
    switch (this.#source[at]) {
      case '*':
        return this.#emphasis(at)
      case '`':
        return this.#code(at)
      case '[':
        return this.#link(at)
      default:
        return undefined
    }
  }

  #emphasis(at: number): Found | undefined {
    const marks = this.#source[at + 1] === '*' ? 2 : 1
    const start = at + marks
    const close = this.#nextStar(start)
    if (close <= start) return undefined
    if (marks === 1 && this.#breaksBefore(start, close)) return undefined
    if (marks === 2 && this.#source[close + 1] !== '*') return undefined
    const children = parseInline(this.#source.slice(start, close))
    return { token: { kind: marks === 2 ? 'strong' : 'em', children }, end: close + marks }
  }

  #code(at: number): Found | undefined {
    const close = this.#nextTick(at + 1)
    if (close <= at + 1 || this.#breaksBefore(at + 1, close)) return undefined
    return { token: { kind: 'code', value: this.#source.slice(at + 1, close) }, end: close + 1 }
  }

  #breaksBefore(start: number, end: number): boolean {
    const lineBreak = this.#nextBreak(start)
    return lineBreak !== -1 && lineBreak < end
  }

  #link(at: number): Found | undefined {
    const close = this.#nextBracket(at + 1)
    if (close <= at + 1 || this.#source[close + 1] !== '(') return undefined
    const start = close + 2
    const end = this.#targetEnd(start)
    if (end <= start) return undefined
    const target = this.#source.slice(start, end)
    const children = parseInline(this.#source.slice(at + 1, close))
    return { token: { kind: 'link', href: isSafeHref(target) ? target : '#', children }, end: end + 1 }
  }

  /** The closing parenthesis of a link target: it may hold groups in parentheses, and blanks only in those. */
  #targetEnd(start: number): number {
    const walked: number[] = []
    let at = start
    let end = this.#targetEnds.get(at)
    while (end === undefined) {
      walked.push(at)
      TARGET_RUN.lastIndex = at
      at += TARGET_RUN.exec(this.#source)![0].length
      const group = this.#source[at] === '(' ? this.#closingParenthesis(at) : -1
      if (this.#source[at] === ')') end = at
      else if (group === -1) end = -1
      else end = this.#targetEnds.get((at = group + 1))
    }
    for (const place of walked) this.#targetEnds.set(place, end)
    return end
  }

  #closingParenthesis(from: number): number {
    this.#nextParenthesis ??= nextPlaces(this.#source, ')')
    return this.#nextParenthesis[from]!
  }
}

type Search = (from: number) => number

/** The next place of a character at or after one, for places that only go up; -1 when there is none. */
function searchAhead(source: string, char: string): Search {
  let found = -2
  return (from) => {
    if (found !== -1 && found < from) found = source.indexOf(char, from)
    return found
  }
}

function nextPlaces(source: string, char: string): Int32Array {
  const places = new Int32Array(source.length)
  let next = -1
  for (let at = source.length - 1; at >= 0; at--) {
    if (source[at] === char) next = at
    places[at] = next
  }
  return places
}
