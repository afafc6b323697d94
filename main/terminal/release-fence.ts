/*
 * Tells from one file whether a package installation is under way, in which case no session may be
 * opened. observeLinuxReleaseFence opens the file, and readFence checks its metadata, reads it,
 * checks the metadata again, and then decodes the text. Only another platform or a missing file
 * counts as inactive. Whatever else goes wrong gives a blocked state with its reason, and
 * linuxReleaseFenceActive treats that like an active fence.
 */
import { closeSync, constants, fstatSync, openSync, readSync } from 'node:fs'
import type { BigIntStats } from 'node:fs'
import { decode, Fault, finite, matching, oneOf, record } from '../../shared/work/strict-decoder.ts'
import type { Decoder } from '../../shared/work/strict-decoder.ts'
import { parseJson } from '../process/index.ts'

/** Written by the installer of this station's package, which runs as root, for as long as it works. */
export const LINUX_RELEASE_FENCE_PATH = '/var/lib/orlend-release-fence/active'
export const LINUX_RELEASE_FENCE_PROTOCOL = 'orlend/linux-release-fence/v1'
export const LINUX_RELEASE_FENCE_MAX_BYTES = 4096

export interface LinuxReleaseFence {
  readonly schema: typeof LINUX_RELEASE_FENCE_PROTOCOL
  readonly fenceId: string
  readonly transactionId: string
  readonly operation: 'install' | 'adopt'
  /** The user and the group whose station gets the package. */
  readonly targetUid: number
  readonly targetGid: number
  readonly stationId: string
  readonly machineIdSha256: string
  readonly bootId: string
  readonly candidateDigest: string
}

/** A fence that cannot be trusted closes the station as well as a good one. */
export type FenceObservation =
  | { readonly state: 'inactive' }
  | { readonly state: 'active'; readonly fence: LinuxReleaseFence }
  | { readonly state: 'blocked'; readonly reason: 'unreadable' | 'unsafe-metadata' | 'changed' | 'malformed' }

/**
 * Zero is refused, so root can be neither the user nor the group, and the highest id is
 * 2147483647.
 */
const posixId: Decoder<number> = (value) => {
  const id = finite(value)
  if (!Number.isInteger(id) || id < 1 || id > 0x7fff_ffff) throw new Fault('must be a user or group id')
  return id
}
const hex = (digits: number) => matching(new RegExp(`^[0-9a-f]{${digits}}$`), `${digits} hex digits`)

/**
 * A station id has 1 to 64 characters and starts with a letter or a digit, so it is neither empty
 * nor does it begin with a dot. The hex fields take lower case only, which leaves one spelling for
 * each value.
 */
const fenceRecord = record<LinuxReleaseFence>({
  schema: oneOf(LINUX_RELEASE_FENCE_PROTOCOL),
  fenceId: hex(32),
  transactionId: hex(32),
  operation: oneOf('install', 'adopt'),
  targetUid: posixId,
  targetGid: posixId,
  stationId: matching(/^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/, 'a station id'),
  machineIdSha256: hex(64),
  bootId: matching(/^[0-9a-f]{8}-(?:[0-9a-f]{4}-){3}[0-9a-f]{12}$/, 'a UUID'),
  candidateDigest: hex(64),
})

export function decodeLinuxReleaseFence(value: unknown): LinuxReleaseFence | undefined {
  const decoded = decode(fenceRecord, value)
  return decoded.ok ? Object.freeze(decoded.value) : undefined
}

/** The one text that stands for this fence. */
export function encodeLinuxReleaseFence(value: LinuxReleaseFence): string {
  // Goes through the decoder first, so that a value which could not be read back is never written
  // out.
  const fence = decodeLinuxReleaseFence(value)
  if (!fence) throw new Error('Linux release fence is invalid')
  return `${JSON.stringify(fence)}\n`
}

export interface FenceFileAccess {
  readonly open: (path: string, flags: number) => number
  readonly stat: (descriptor: number) => BigIntStats
  readonly read: (descriptor: number, into: Buffer, offset: number) => number
  readonly close: (descriptor: number) => void
}

const realFiles: FenceFileAccess = {
  open: openSync,
  // The comparisons with 0n need big integers, and the times in nanoseconds exist only in this
  // form.
  stat: (descriptor) => fstatSync(descriptor, { bigint: true }),
  // With null as its position each read goes on where the last one ended. The offset is only the
  // place in the buffer.
  read: (descriptor, into, offset) => readSync(descriptor, into, offset, into.length - offset, null),
  close: closeSync,
}

const blocked = (reason: Extract<FenceObservation, { state: 'blocked' }>['reason']) =>
  ({ state: 'blocked', reason }) as const

export function observeLinuxReleaseFence(platform = process.platform, files = realFiles): FenceObservation {
  if (platform !== 'linux') return { state: 'inactive' }
  let descriptor: number
  try {
    // A link in place of the file fails to open instead of being followed. Without O_NONBLOCK,
    // opening a named pipe would wait for a writer; this way it opens, and is then refused as no
    // regular file.
    const flags = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK
    descriptor = files.open(LINUX_RELEASE_FENCE_PATH, flags)
  } catch (error) {
    // Only a file that does not exist means that nobody is installing. A refused permission or a
    // link says nothing of the kind, so it blocks.
    const isMissing = (error as NodeJS.ErrnoException).code === 'ENOENT'
    return isMissing ? { state: 'inactive' } : blocked('unreadable')
  }
  try {
    return readFence(descriptor, files)
  } catch {
    return blocked('unreadable')
  } finally {
    try {
      files.close(descriptor)
    } catch {
      // What was read stays true.
    }
  }
}

function readFence(descriptor: number, files: FenceFileAccess): FenceObservation {
  // Asks about the open descriptor and not the path, so the facts belong to the very file that is
  // read.
  const before = files.stat(descriptor)
  if (!isWrittenByRoot(before)) return blocked('unsafe-metadata')
  // One byte more than is allowed, so that a file which grows past the limit while it is read
  // gives a length that differs from its size.
  const buffer = Buffer.alloc(LINUX_RELEASE_FENCE_MAX_BYTES + 1)
  let length = 0
  // A read may return less than was asked for. With pieces of 100, 100 and 0 bytes the length goes
  // to 100, then 200, and the 0 ends the loop. The -1 only lets it begin.
  for (let read = -1; read !== 0 && length < buffer.length; length += read) {
    read = files.read(descriptor, buffer, length)
  }
  const after = files.stat(descriptor)
  const isSame = (['dev', 'ino', 'size', 'mtimeNs', 'ctimeNs'] as const).every(
    (member) => before[member] === after[member],
  )
  // Three signs of a change: the bytes read do not match the first size, the two looks differ, or
  // the file no longer passes the check of its owner and mode.
  if (BigInt(length) !== before.size || !isSame || !isWrittenByRoot(after)) return blocked('changed')

  const text = buffer.toString('utf8', 0, length)
  const fence = decodeLinuxReleaseFence(parseJson(text))
  // Decoding alone is not enough. A text with its keys in another order or without its last line
  // feed may hold valid values, yet it differs from the encoded fence and is malformed.
  return fence && encodeLinuxReleaseFence(fence) === text ? { state: 'active', fence } : blocked('malformed')
}

function isWrittenByRoot(stat: BigIntStats): boolean {
  // The mask drops the file type and keeps the permissions with the special bits: 0o100444 becomes
  // 0o444 and passes, 0o100644 becomes 0o644 and does not. One link means that the file has no
  // second name elsewhere.
  const { uid, gid, nlink, mode, size } = stat
  return (
    stat.isFile() &&
    uid === 0n &&
    gid === 0n &&
    nlink === 1n &&
    (mode & 0o7777n) === 0o444n &&
    size >= 1n &&
    size <= BigInt(LINUX_RELEASE_FENCE_MAX_BYTES)
  )
}

/** While it is true, no session may be opened. */
export const linuxReleaseFenceActive = (): boolean => observeLinuxReleaseFence().state !== 'inactive'
