import { expect, it } from 'vitest'
import { parseForeignJson } from './foreign-json.ts'

it('reads everything but what is nested too deeply', () => {
  const value = { 'a "key" \\': [`${'[{'.repeat(1000)}\\"`, '\\'], next: Array(1000).fill([{}]) }
  expect(parseForeignJson(JSON.stringify(value, null, 1))).toEqual(value)
  const nested = (levels: number) => '{"a":['.repeat(levels / 2) + ']}'.repeat(levels / 2)
  expect(parseForeignJson(nested(512))).toBeTypeOf('object')
  expect(() => parseForeignJson(nested(514))).toThrow('nested')
})
