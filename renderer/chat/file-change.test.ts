/*
 * Checks which lines of a change are shown, and how much of each. The cases pass two whole texts
 * through `shown`, which puts a sign before each line, so that kind and text are compared at once.
 */
import { expect, test } from 'vitest'
import { fileChange } from './file-change.ts'

const SIGNS = { same: ' ', removed: '-', added: '+', gap: '…' }
const shown = (before: string, after: string) =>
  fileChange('f', before, after).lines.map(({ kind, text }) => SIGNS[kind] + text)
const numbers = (count: number) => Array.from({ length: count }, (_, at) => `${at}`)

test.each<[string, string, string, string[]]>([
  ['a new file', '', 'one\ntwo\n', ['+one', '+two']],
  ['an empty file', 'one\n', '', ['-one']],
  ['nothing', 'one', 'one', [' one']],
  ['a line in between', 'a\nb\nc', 'a\nx\nc', [' a', '-b', '+x', ' c']],
  ['lines that moved', 'a\nb\nc\nd', 'b\nc\na\nd', ['-a', ' b', ' c', '+a', ' d']],
])('shows %s', (_what, before, after, lines) => expect(shown(before, after)).toEqual(lines))

test('of a long file only what lies around its changes is shown, and counted otherwise', () => {
  const before = numbers(40_000)
  const after = before.with(20, 'x').with(39_999, 'y')
  // Of the 20 lines before the first change 3 are shown and 17 counted; of the 39978 between the
  // changes, 3 at each end.
  expect(shown(before.join('\n'), after.join('\n')).join()).toBe(
    '…17 lines, 17, 18, 19,-20,+x, 21, 22, 23,…39972 lines, 39996, 39997, 39998,-39999,+y',
  )
})

test('of a long line all is shown that changes, and of what stays only a little', () => {
  const text = 'word '.repeat(240_000)
  const changed = `${text.slice(0, 600_000)}one${' '.repeat(900)}two${text.slice(600_000)}`
  const [removed, added] = shown(text, changed)
  // Sign, two ellipses and 100 characters on each side make 203; the added line has 906 new ones
  // besides.
  expect([removed!.length, added!.length]).toEqual([203, 1109])
  expect(added).toMatch(/^\+….{100}one {900}two.{100}…$/)
  expect(shown('', text)).toEqual([`+${text}`])
  expect(shown(`${text}\na`, `${text}\nb`)[0]).toHaveLength(402)
})

test('another text altogether is shown whole', () => {
  const lines = shown(numbers(30_000).join('\n'), numbers(30_000).reverse().join('\n'))
  // Past 1000 changes only common ends are matched, and reversed lines have none; a full
  // comparison would keep one line.
  expect(lines.filter((line) => line.startsWith('+'))).toHaveLength(30_000)
  expect(shown('', numbers(200_000).join('\n'))).toHaveLength(200_000)
})
