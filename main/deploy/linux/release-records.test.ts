/*
 * Checks the text records that the two ends of a Linux release exchange, and the reader that takes
 * them off a stream. Fixtures built once at the top are good records; a case spoils one detail of
 * them and expects a refusal. Encoders throw on a bad record, while `readRecord` answers
 * undefined, so the two are asserted differently. The last tests feed raw bytes through `linesOf`
 * and `ReleaseTranscript` and match the message of the failure.
 */
import { Readable } from 'node:stream'
import { expect, it } from 'vitest'
import type { Decoder } from '../../../shared/work/strict-decoder.ts'
import {
  decodeLinuxReleaseBridgeAuthArmed,
  decodeLinuxReleaseBridgeStageCleared,
  decodeLinuxReleaseBridgeStageRequest,
  encodeLinuxReleaseBridgeAuthArmed,
  encodeLinuxReleaseBridgeStageCleared,
  encodeLinuxReleaseBridgeStageRequest,
} from './bridge-records.ts'
import type { StageRequest } from './bridge-records.ts'
import {
  decodeLinuxReleaseInstallerReceipt,
  decodeLinuxReleaseInstallerRequest,
  encodeLinuxReleaseInstallerReceipt,
  encodeLinuxReleaseInstallerRequest,
} from './installer-records.ts'
import { readRecord } from './release-records.ts'
import type { ReleaseFile } from './release-records.ts'
import { linesOf, ReleaseTranscript } from './release-transcript.ts'

const GIB = 1024 ** 3
const hex = (character: string, length = 64) => character.repeat(length)
/**
 * One byte is the least a file may have, so the default passes the decoder.
 */
const file = (name: string, bytes = 1): ReleaseFile => ({ name, bytes, sha256: hex('a') })
const candidate = {
  version: '1.2.9',
  manifestSha256: hex('b'),
  debSha256: hex('c'),
  inventorySha256: hex('d'),
}
/**
 * The total is summed from the files given, so a case about names or order does not fail for its
 * total instead. Whoever wants a wrong total overrides it afterwards.
 */
const stage = (...files: ReleaseFile[]): StageRequest => ({
  schema: 'orlend/linux-release-bridge-stage/v1',
  kind: 'stage',
  transactionId: hex('1', 32),
  providerNonce: hex('2', 32),
  target: { uid: 1000, gid: 1000, host: 'studio', stationId: 'studio' },
  candidate,
  totalBytes: files.reduce((sum, { bytes }) => sum + bytes, 0),
  files,
})

it('announces files that fit, each once and in order', () => {
  const good = stage(file('a.deb', 2 * GIB), file('b.json'))
  expect(JSON.parse(encodeLinuxReleaseBridgeStageRequest(good))).toEqual(good)
  // One file of 2 GiB is just allowed, one byte more is not, and two of 2 GiB pass singly but make
  // 4 GiB against a total limit of 3. Equal names fail because the order is strict. The 65 names
  // run from file-100 to file-164, all of three digits, so they sort properly and only their count
  // is wrong. In the last case the sum is 2 GiB + 1, not 5.
  for (const wrong of [
    stage(),
    stage(file('a.deb', 2 * GIB + 1)),
    stage(file('a.deb', 2 * GIB), file('b.deb', 2 * GIB)),
    stage(file('b.json'), file('a.json')),
    stage(file('a.json'), file('a.json')),
    stage(file('stage.json')),
    stage(file('../a')),
    stage(...Array.from({ length: 65 }, (_, index) => file(`file-${index + 100}`))),
    { ...good, totalBytes: 5 },
  ]) {
    expect(() => encodeLinuxReleaseBridgeStageRequest(wrong)).toThrow()
  }
})

/**
 * A stage without files would be refused by the encoder; here it only lends its identifying
 * fields.
 */
const { transactionId, providerNonce, target } = stage()
const bound = { transactionId, providerNonce, bridgeNonce: hex('3', 32) }
const cleared = {
  schema: 'orlend/linux-release-bridge-clean/v1',
  kind: 'STAGE_CLEARED',
  ...bound,
  target,
  candidate,
  totalBytes: 5,
  reason: 'interrupted',
  cleanup: { files: 'cleared', directory: 'removed' },
} as const
const refused = {
  schema: 'orlend/linux-release-installer-receipt/v3',
  ok: false,
  state: 'refused',
  code: 'busy',
  transactionId: null,
  action: 'retry-after-current-installer',
} as const

it('reads on either side what the other one writes', () => {
  const armed = {
    schema: 'orlend/linux-release-bridge-auth/v1',
    kind: 'AUTH_ARMED',
    ...bound,
    target,
    candidate,
    totalBytes: 5,
  } as const
  const commit = {
    schema: 'orlend/linux-release-installer/v3',
    kind: 'commit',
    ...bound,
    helperChallenge: hex('4', 32),
    fenceId: hex('5', 32),
    inventorySha256: hex('d'),
  } as const
  // Reversing the outer members shows that the encoder restores the order of the record instead of
  // keeping the caller's. The fixtures must therefore list their members in that order themselves,
  // or the comparison of texts fails.
  const isHeard = <T extends object>(encode: (record: T) => string, decoder: Decoder<T>, record: T) => {
    const turned = Object.fromEntries(Object.entries(record).toReversed()) as unknown as T
    const line = encode(turned)
    expect(line).toBe(`${JSON.stringify(record)}\n`)
    // The newline ends the line and is no part of the record: left on, the text would differ from
    // the one `readRecord` writes again.
    expect(readRecord(decoder, line.trimEnd())).toEqual(record)
  }
  isHeard(encodeLinuxReleaseBridgeStageRequest, decodeLinuxReleaseBridgeStageRequest, stage(file('a.deb')))
  isHeard(encodeLinuxReleaseBridgeAuthArmed, decodeLinuxReleaseBridgeAuthArmed, armed)
  isHeard(encodeLinuxReleaseBridgeStageCleared, decodeLinuxReleaseBridgeStageCleared, cleared)
  isHeard(encodeLinuxReleaseInstallerRequest, decodeLinuxReleaseInstallerRequest, commit)
  isHeard(encodeLinuxReleaseInstallerReceipt, decodeLinuxReleaseInstallerReceipt, refused)
  // The cast gets a value past the type checker that the encoder must still refuse when it runs.
  const unknown = { ...cleared, reason: 'tired' } as unknown as typeof cleared
  expect(() => encodeLinuxReleaseBridgeStageCleared(unknown)).toThrow()
})

it('believes only the one text of a record', () => {
  const { version, debSha256, ...digests } = candidate
  expect(readRecord(decodeLinuxReleaseBridgeStageCleared, JSON.stringify(cleared))).toEqual(cleared)
  // The first two lines carry the right values, but one is indented and the other has `debSha256`
  // before `manifestSha256`, so writing them again gives another text. The broken JSON makes the
  // parser throw, which also ends as undefined.
  for (const line of [
    JSON.stringify(cleared, null, 1),
    JSON.stringify({ ...cleared, candidate: { version, debSha256, ...digests } }),
    JSON.stringify({ ...cleared, cleanup: { files: 'cleared', directory: 'kept' } }),
    JSON.stringify({ ...cleared, more: 1 }),
    '{',
  ]) {
    expect(readRecord(decodeLinuxReleaseBridgeStageCleared, line)).toBeUndefined()
  }
  const refusal = (code: string) => JSON.stringify({ ...refused, code })
  expect(readRecord(decodeLinuxReleaseInstallerReceipt, refusal('busy'))).toMatchObject({ code: 'busy' })
  expect(readRecord(decodeLinuxReleaseInstallerReceipt, refusal('tired'))).toBeUndefined()
})

// Each text arrives as one chunk. The sixty-six lines of 1001 bytes make 66066, above the 65536
// allowed, and are refused before a line is handed out. The oversized line has no newline, so it
// fails while still open. In the last case `a` is a good line and the failure comes only at the
// end of the stream.
it.each([
  ['a\n\n', 'contains a malformed line'],
  ['a\r\n', 'contains a malformed line'],
  ['a\0\n', 'contains a malformed line'],
  [`${'a'.repeat(16 * 1024 + 1)}`, 'line is oversized'],
  [`${'a'.repeat(1000)}\n`.repeat(66), 'exceeded its output boundary'],
  [Buffer.from([0xff, 10]), 'is not canonical UTF-8'],
  ['a\nb', 'ended with a partial line'],
])('gives up on another side that says %#', async (said, message) => {
  const lines = Readable.from(linesOf(Readable.from([Buffer.from(said)])))
  await expect(lines.toArray()).rejects.toThrow(message)
})

it('wants no word too many', async () => {
  const transcript = (stdout: string, stderr = '') =>
    new ReleaseTranscript({
      stdout: Readable.from([Buffer.from(stdout)]),
      stderr: Readable.from([Buffer.from(stderr)]),
    })
  const good = transcript('a\n')
  expect(await good.next()).toBe('a')
  await good.end()
  // Nothing was read before `end`, so the one good line counts as left over.
  await expect(transcript('a\n').end()).rejects.toThrow('contains an extra record')
  await expect(transcript('', 'disk is slow').end()).rejects.toThrow('included diagnostics')
  await expect(transcript('').next()).rejects.toThrow('ended before its receipt')
})
