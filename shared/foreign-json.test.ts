/*
 * Checks that the depth limit counts only brackets that are open outside strings.
 */
import { expect, it } from 'vitest'
import { parseForeignJson, readableJson } from './foreign-json.ts'

it('reads everything but what is nested too deeply', () => {
  // Neither the 2000 brackets inside a string nor the 1000 siblings may count as depth; the
  // escaped quotes and backslashes would reveal a scanner that loses track of strings.
  const value = { 'a "key" \\': [`${'[{'.repeat(1000)}\\"`, '\\'], next: Array(1000).fill([{}]) }
  expect(parseForeignJson(JSON.stringify(value, null, 1))).toEqual(value)
  const nested = (levels: number) => '{"a":['.repeat(levels / 2) + ']}'.repeat(levels / 2)
  expect(parseForeignJson(nested(512))).toBeTypeOf('object')
  expect(() => parseForeignJson(nested(514))).toThrow('nested')
})

it('shows a value in lines, and one that would be mostly blanks in one line', () => {
  expect(readableJson({ a: [1] })).toBe('{\n  "a": [\n    1\n  ]\n}')
  // 201 levels exceed the 16 that are indented; otherwise each of the 10,000 zeros would follow
  // 402 blanks.
  const nested = Array.from({ length: 200 }).reduce<unknown>((inner) => [inner], Array(10_000).fill(0))
  expect(readableJson(nested)).toBe(JSON.stringify(nested))
})
