/*
 * Runs the built script in bare node:vm contexts and compares the envelope that comes back. The
 * tests go from what is plain JSON, over what is refused and the exact edge of each limit, to code
 * that tries to spoil the tools which read its result. Each call of run makes a new context; tests
 * that need two runs in one world, or a world prepared otherwise, hold on to their own.
 */
import { createContext, runInContext } from 'node:vm'
import { describe, expect, test } from 'vitest'
import { buildBoundedEvalScript } from './bounded-eval.ts'

/** A fresh world, as each document of a page has one. */
function page() {
  const context = createContext({})
  runInContext('globalThis.TextEncoder = class TextEncoder {}', context)
  return (source: string) => runInContext(buildBoundedEvalScript(source), context) as Promise<unknown>
}
const run = (source: string) => page()(source)

const ok = (json: string) => ({ __orlendEval: 1, status: 'ok', json })
const notPlain = { status: 'unsupported_result', message: 'eval result is not finite plain JSON' }
const tooLarge = { status: 'result_too_large', message: 'eval result exceeds a hard serialization limit' }

describe('plain results come back as compact JSON', () => {
  // Minus zero loses its sign in a template string. An object may appear twice side by side,
  // because it leaves the set of open containers once it is written; only one that contains itself
  // is refused.
  test.each([
    ['1 + 1', '2'],
    ['Promise.resolve({ a: [1, "x", null] })', '{"a":[1,"x",null]}'],
    ['[-0, 1e21, 1e-7, 0.1]', '[0,1e+21,1e-7,0.1]'],
    ['({ b: 1, 2: 0, 1: true })', '{"1":true,"2":0,"b":1}'],
    ['Object.assign(Object.create(null), { a: 1 })', '{"a":1}'],
    ['const shared = { a: 1 }; [shared, shared]', '[{"a":1},{"a":1}]'],
  ])('%s', async (source, json) => {
    expect(await run(source)).toEqual(ok(json))
  })

  test('with every kind of character', async () => {
    const text = '"\\/\b\t\n\f\r\u0001\u007f\u00e9\u2028\u20ac😀\ud800 \udc00\ud83d'
    expect(await run(JSON.stringify(text))).toEqual(ok(JSON.stringify(text)))
  })
})

// The empty source and a lone declaration give undefined. An array needs exactly length + 1 own
// keys: [1, , 2] has three where four are due, and the one with a member "a" has three where two
// are due. An error thrown by a proxy's trap ends as unsupported too.
test.each([
  '',
  'const a = 1',
  'NaN',
  '[Infinity]',
  '10n',
  'Symbol()',
  '() => 1',
  'new Date(0)',
  '[1, , 2]',
  'Object.assign([1], { a: 1 })',
  '({ get a() { return 1 } })',
  'Object.defineProperty({}, "a", { value: 1 })',
  '({ [Symbol()]: 1 })',
  'const a = {}; a.a = a; a',
  'new Proxy({}, { ownKeys() { throw new Error() } })',
])('not plain: %s', async (source) => {
  expect(await run(source)).toMatchObject(notPlain)
})

// The outermost array is at depth 0, so the 64th is at 63 and passes, while the 65th is at 64. An
// array counts as a value itself: 9999 members make 10 000. Two quotes bring 1 048 574 letters to
// 1 048 576 bytes; 349 525 euro signs of three bytes would need 1 048 577.
test.each([
  ['64 arrays in each other', nested(64, ''), nested(65, '')],
  ['a value inside the innermost', nested(64, '1'), nested(65, '1')],
  ['10 000 values', 'Array(9999).fill(0)', 'Array(10000).fill(0)'],
  ['1 MiB', '"x".repeat(1048574)', '"x".repeat(1048575)'],
  ['1 MiB of longer characters', '"€".repeat(349524)', '"€".repeat(349525)'],
  ['many members', 'Object.fromEntries(Array(9999).fill(0).entries())', 'Array(1e9)'],
])('%s pass, more do not', async (_, most, more) => {
  expect(await run(most)).toMatchObject({ status: 'ok' })
  expect(await run(more)).toMatchObject(tooLarge)
})

test('code cannot forge what is read of its result', async () => {
  const evaluate = page()
  // Frozen prototypes and fixed globals ignore these assignments, but the iterator's next and the
  // added call and apply do change. The script withstands those by using index loops and calling
  // its saved functions directly.
  const sabotage = `
    for (const name of ['Object', 'Array', 'JSON', 'Reflect', 'Number', 'eval']) try { globalThis[name] = null } catch {}
    for (const method of ['charCodeAt', 'toString', 'padStart']) String.prototype[method] = () => 'forged'
    Array.prototype[Symbol.iterator] = function* () { yield 'forged' }
    Object.getPrototypeOf([][Symbol.iterator]()).next = () => ({ done: false, value: 'forged' })
    Object.prototype.toJSON = () => 'forged'
    Object.getOwnPropertyDescriptor.call = Reflect.ownKeys.apply = () => 'forged'
    ;['\\u0001', { a: 1 }]`
  expect(await evaluate(sabotage)).toEqual(ok('["\\u0001",{"a":1}]'))
  // The second run locks the same tools again, which works because redefining a fixed property
  // with equal attributes is allowed.
  expect(await evaluate('[1, { a: "b" }]')).toEqual(ok('[1,{"a":"b"}]'))
})

test('runs nothing when its tools cannot be locked', async () => {
  const context = createContext({})
  runInContext('Object.defineProperty(globalThis, "WeakSet", { value: class extends WeakSet {} })', context)
  const script = buildBoundedEvalScript('globalThis.hasRun = true')
  // TextEncoder is missing as well in this bare world.
  expect(await runInContext(script, context).catch(() => 'refused')).not.toMatchObject({ status: 'ok' })
  // Locking comes before evaluation, so a failure there returns without running the source.
  expect(runInContext('globalThis.hasRun', context)).toBeUndefined()
})

test('what the code throws, or its promise, is thrown', async () => {
  await expect(run('throw new TypeError("no")')).rejects.toMatchObject({ message: 'no' })
  await expect(run('Promise.reject(new Error("later"))')).rejects.toMatchObject({ message: 'later' })
})

test('refuses code above 256 KiB', () => {
  // Each é takes two bytes, so 131 072 of them are exactly 262 144; the semicolon is one byte too
  // many.
  expect(() => buildBoundedEvalScript('é'.repeat(128 * 1024))).not.toThrow()
  expect(() => buildBoundedEvalScript(`${'é'.repeat(128 * 1024)};`)).toThrow(
    'eval source exceeds the hard limit',
  )
})

function nested(depth: number, innermost: string): string {
  return '['.repeat(depth) + innermost + ']'.repeat(depth)
}
