/*
 * Pins down which envelopes `decodeEvalEnvelope` accepts, the message for each refusal, and that
 * the page's own refusal keeps its code. The cases sit right at the limits, so a shift by one
 * fails here.
 */
import { expect, test } from 'vitest'
import { decodeEvalEnvelope } from './eval-envelope.ts'

/**
 * `more` is spread last, so it can replace a field as well as add one.
 */
const ok = (json: unknown, more = {}) => ({ __orlendEval: 1, status: 'ok', json, ...more })
const nested = (depth: number) => '['.repeat(depth) + ']'.repeat(depth)
const TOO_LARGE = 'eval result exceeds a hard structural limit'
class Foreign {
  readonly __orlendEval = 1
}

test('an evaluation brings back plain JSON', () => {
  expect(decodeEvalEnvelope(ok('{"a":[1,null,"b",false]}'))).toEqual({ result: { a: [1, null, 'b', false] } })
  // The outermost list has depth 0, so the 64th has depth 63 and still passes.
  expect(() => decodeEvalEnvelope(ok(nested(64)))).not.toThrow()
  // The list itself counts too: 9999 zeros make 10000 values.
  expect(() => decodeEvalEnvelope(ok(JSON.stringify(Array(9999).fill(0))))).not.toThrow()
})

// The long text has 1048575 letters and two quotes, 1048577 bytes in all, one above 1024 * 1024.
test.each<[string, unknown, string]>([
  ['a text', 'x', 'eval returned a malformed result envelope'],
  ['a list', [1], 'eval returned a malformed result envelope'],
  ['an instance', new Foreign(), 'eval returned a foreign result envelope'],
  ['another version', ok('1', { __orlendEval: 2 }), 'eval returned a foreign result envelope'],
  [
    'a field that is computed',
    Object.defineProperty({ __orlendEval: 1, status: 'ok' }, 'json', { get: () => '1', enumerable: true }),
    'eval returned a malformed result envelope',
  ],
  ['a field too many', ok('1', { more: 1 }), 'eval returned a malformed success envelope'],
  ['no text', ok(1), 'eval returned a malformed JSON payload'],
  ['no JSON', ok('{'), 'eval returned invalid JSON'],
  ['a number without bounds', ok('[1e999]'), 'eval result is not finite plain JSON'],
  ['65 lists in each other', ok(nested(65)), TOO_LARGE],
  ['10001 values', ok(JSON.stringify(Array(10_000).fill(0))), TOO_LARGE],
  ['a long text', ok(`"${'x'.repeat(1024 * 1024 - 1)}"`), 'eval result exceeds the hard byte limit'],
  ['another outcome', { __orlendEval: 1, status: 'fine' }, 'eval returned an unknown result status'],
])('refuses %s', (_what, envelope, message) => {
  expect(() => decodeEvalEnvelope(envelope)).toThrow(message)
})

test("the page's own refusal keeps its reason", () => {
  const refusal = { __orlendEval: 1, status: 'result_too_large', message: 'too much' }
  expect(() => decodeEvalEnvelope(refusal)).toThrow(
    expect.objectContaining({ code: 'result_too_large', message: 'too much' }),
  )
})
