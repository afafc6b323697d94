import { describe, expect, test } from 'vitest'
import { parseBlocks, parseInline } from './markdown.ts'
import type { InlineToken, NoteBlock } from './markdown.ts'

/** Tokens in short: *em*, **strong**, `code`, [label](target). */
function short(tokens: readonly InlineToken[]): string {
  return tokens
    .map((token) => {
      if ('value' in token) return token.kind === 'text' ? token.value : `<code ${token.value}>`
      const inside = short(token.children)
      return token.kind === 'link' ? `<${token.href} ${inside}>` : `<${token.kind} ${inside}>`
    })
    .join('')
}

const shortBlock = (block: NoteBlock): string => {
  if (block.kind === 'hr') return 'hr'
  if (block.kind === 'code') return `code ${block.lang}|${block.value}`
  if (block.kind === 'list') return `${block.ordered ? 'ol' : 'ul'} ${block.items.map(short).join('|')}`
  return `${block.kind === 'heading' ? `h${block.level}` : block.kind} ${short(block.children)}`
}

describe('inline text', () => {
  test.each([
    ['', ''],
    ['a **b `c`** *d* e', 'a <strong b <code c>> <em d> e'],
    ['**a*b**', '*<em a>b**'],
    ['**a\nb** *a\nb* `a\nb`', '<strong a\nb> *a\nb* `a\nb`'],
    ['** ** * * `` **** x', '<strong  > <em  > `` **** x'],
    ['[a *b*](https://x.y/z_(1)?q) c', '<https://x.y/z_(1)?q a <em b>> c'],
    ['[a](HTTPS://x) [b](/c) [d](#e) [f](mailto:g)', '<HTTPS://x a> </c b> <#e d> <mailto:g f>'],
    ['[a](javascript:alert(1)) [b](file:///x) [c](data:d)', '<# a> <# b> <# c>'],
    ['[a](b c) [](d) [e]() [f](g', '[a](b c) [](d) [e]() [f](g'],
    ['[a](#b(c d)e)', '<#b(c d)e a>'],
    ['[a [b](#c)', '<#c a [b>'],
    ['<img src=x onerror=alert(1)>', '<img src=x onerror=alert(1)>'],
  ])('%j', (source, expected) => {
    expect(short(parseInline(source))).toBe(expected)
  })
})

describe('blocks', () => {
  test.each([
    [' \n\n', []],
    ['# a\r\n## b #\n### c\n#### d', ['h1 a', 'h2 b #', 'h3 c', 'paragraph #### d']],
    ['#a\n#  \nb', ['paragraph #a', 'paragraph #   b']],
    ['a\nb\n\nc', ['paragraph a b', 'paragraph c']],
    ['1. a\n7. b\n- c\n  * d\n\n- e', ['ol a|b', 'ul c|d', 'ul e']],
    ['a\n> b\n>c\nd', ['paragraph a', 'quote b c', 'paragraph d']],
    ['---\n  ***  \n- - -\n--', ['hr', 'hr', 'ul - -', 'paragraph --']],
    ['a\n``` ts \n# b\n\n```x\nc\n```\nd', ['paragraph a', 'code ts|# b\n', 'paragraph c', 'code |d']],
    ['   ```\na', ['paragraph    ``` a']],
  ])('%j', (source, expected) => {
    expect(parseBlocks(source).map(shortBlock)).toEqual(expected)
  })
})

test('no text takes more than its length', () => {
  const evil = {
    'unfinished target': (n: number) => `[a](https://${'a'.repeat(n)}`,
    'openers of one label': (n: number) => `${'['.repeat(n / 2)}a](${'b'.repeat(n / 2)}`,
    'openers without an end': (n: number) => '['.repeat(n),
    'targets in targets': (n: number) => '[a]('.repeat(n / 4),
    'groups that all openers share': (n: number) => '[a]('.repeat(n / 8) + '(b)'.repeat(n / 6),
    'open groups': (n: number) => `[a]${'('.repeat(n)}`,
    stars: (n: number) => '**a*'.repeat(n / 4),
    ticks: (n: number) => '`a\n'.repeat(n / 3),
    'blanks in front': (n: number) => `${' '.repeat(n)}a`,
    'blank heading': (n: number) => `# ${' '.repeat(n)}`,
    'short lines': (n: number) => '> a\n- b\n1. c\n'.repeat(n / 14),
    digits: (n: number) => '1'.repeat(n),
  }
  const slow = Object.entries(evil).flatMap(([name, make]) => {
    const source = make(300_000)
    // What other programs do at the same time does not count.
    const start = process.cpuUsage()
    parseBlocks(source)
    const ms = process.cpuUsage(start).user / 1000
    return ms > 5000 ? [`${name}: ${Math.round(ms)} ms`] : []
  })
  expect(slow).toEqual([])
})
