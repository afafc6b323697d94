/*
 * Feeds `FrameLines` one good line and then a bad ending, and expects the good value, one failure
 * with the right reason, and then the end.
 */
import { PassThrough } from 'node:stream'
import { expect, it } from 'vitest'
import { FrameLines } from './frame-lines.ts'

const LIMIT = 2000

// The nested case has 1801 bytes, under the limit of 2000, so it must fail in parsing and not by
// its size.
it.each<[string, string | Buffer, string]>([
  ['a line over the limit', `"${'x'.repeat(LIMIT)}"\n`, 'frame-too-large'],
  ['a line that never ends', 'x'.repeat(LIMIT + 1), 'frame-too-large'],
  ['a line that breaks off', '{"a":', 'malformed-frame'],
  ['something nested without sense', `${'['.repeat(900)}${']'.repeat(900)}\n`, 'malformed-frame'],
  ['something that is no text', Buffer.from([0x22, 0xff, 0x22, 0x0a]), 'malformed-frame'],
])('what came before %s counts, and nothing after it', async (_, bytes, reason) => {
  const stdout = new PassThrough()
  const lease = { stdout, stderr: new PassThrough(), write: async () => {}, close: async () => {} }
  const lines = new FrameLines(lease, LIMIT)
  stdout.write('{"a":1}\n')
  expect(await lines.next()).toEqual({ a: 1 })
  stdout.end(bytes)
  await expect(lines.next()).rejects.toMatchObject({ reason })
  expect(await lines.next()).toBeUndefined()
})
