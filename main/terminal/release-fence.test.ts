/*
 * Runs observeLinuxReleaseFence on file access that lives in memory, so neither root nor a real
 * fence is needed. One test reads a good fence. Each row of the table departs from it in one
 * respect and names the reason expected for that, or none where the station stays open.
 */
import type { BigIntStats } from 'node:fs'
import { expect, it } from 'vitest'
import { encodeLinuxReleaseFence, observeLinuxReleaseFence } from './release-fence.ts'
import type { FenceFileAccess } from './release-fence.ts'

const fence = {
  schema: 'orlend/linux-release-fence/v1',
  fenceId: 'a'.repeat(32),
  transactionId: 'b'.repeat(32),
  operation: 'install',
  targetUid: 1000,
  targetGid: 1000,
  stationId: 'station-1',
  machineIdSha256: 'c'.repeat(64),
  bootId: '0a1b2c3d-0000-4000-8000-000000000000',
  candidateDigest: 'd'.repeat(64),
} as const
const canonical = encodeLinuxReleaseFence(fence)

/** A fence file as root's installer leaves it, but for what a case changes. */
function fileOf(text: string, stat: object = {}, later: object = {}): FenceFileAccess {
  const bytes = Buffer.from(text)
  // The file is looked at before and after it is read. What stands in "later" applies from the
  // second look on, which is how a file changes in the middle of a reading.
  let looks = 0
  const facts = { uid: 0n, gid: 0n, nlink: 1n, mode: 0o100444n, size: BigInt(bytes.length), dev: 1n, ino: 1n }
  return {
    open: () => 3,
    stat: () =>
      ({ ...facts, isFile: () => true, ...stat, ...(looks++ > 0 && later) }) as unknown as BigIntStats,
    // Hands out at most 100 bytes a call, so the fence arrives in several pieces and the reader
    // has to go on until it gets 0.
    read: (_, into, offset) => bytes.copy(into, offset, offset, offset + 100),
    close: () => {},
  }
}

/**
 * Fails on opening, before any of the other functions is used.
 */
const failingWith = (code: string): FenceFileAccess => ({
  ...fileOf(''),
  open: () => {
    throw Object.assign(new Error(code), { code })
  },
})

it('reads the fence of the installer', () => {
  expect(observeLinuxReleaseFence('linux', fileOf(canonical))).toEqual({ state: 'active', fence })
})

// The metadata cases fail at the first look. The file that grows claims 20 bytes but yields more,
// and the replaced one has another inode at the second look. A text that is altered gets a size to
// match, so it comes as far as the decoder. Replacing "1000" touches its first occurrence only, so
// one of the two ids becomes 0.
it.each([
  ['no file', failingWith('ENOENT'), undefined],
  ['a link', failingWith('ELOOP'), 'unreadable'],
  ['a file of the user', fileOf(canonical, { uid: 1000n }), 'unsafe-metadata'],
  ['a writable file', fileOf(canonical, { mode: 0o100644n }), 'unsafe-metadata'],
  ['a second name', fileOf(canonical, { nlink: 2n }), 'unsafe-metadata'],
  ['an empty file', fileOf(''), 'unsafe-metadata'],
  ['a file that grows', fileOf(canonical, { size: 20n }), 'changed'],
  ['a file that was replaced', fileOf(canonical, {}, { ino: 2n }), 'changed'],
  [
    'another order',
    fileOf(`${JSON.stringify(Object.fromEntries(Object.entries(fence).toReversed()))}\n`),
    'malformed',
  ],
  ['no line feed', fileOf(canonical.trimEnd()), 'malformed'],
  ['one more key', fileOf(`${JSON.stringify({ ...fence, more: 1 })}\n`), 'malformed'],
  ['root as its target', fileOf(canonical.replace('1000', '0')), 'malformed'],
  ['another operation', fileOf(canonical.replace('install', 'remove')), 'malformed'],
  ['no JSON', fileOf('{'), 'malformed'],
])('%s', (_, files, reason) => {
  const expected = reason ? { state: 'blocked', reason } : { state: 'inactive' }
  expect(observeLinuxReleaseFence('linux', files)).toEqual(expected)
  // On another platform the answer comes before the file is opened, so even the cases that fail on
  // opening are inactive.
  expect(observeLinuxReleaseFence('darwin', files)).toEqual({ state: 'inactive' })
})
