/*
 * Stores a token in an owner-only file and compares tokens. Rotation fills a temporary sibling and
 * renames it over the target; after a failure it deletes the temporary only if device, inode and
 * owner show it is still the file it created.
 */
import { createHash, randomBytes, timingSafeEqual } from 'node:crypto'
import {
  closeSync,
  constants,
  fchmodSync,
  fstatSync,
  fsyncSync,
  lstatSync,
  openSync,
  renameSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs'
import type { BigIntStats } from 'node:fs'
import { CONTROL_FILE_MODE } from './modes.ts'

/** Replaces the token file in one step: a reader sees the old token or the new one, never a part. */
export function rotateControlFileToken(tokenPath: string, token = randomBytes(32).toString('hex')): string {
  const temporary = `${tokenPath}.${randomBytes(16).toString('hex')}.tmp`
  // `O_EXCL` makes the open fail if the name exists, so no existing file is written to.
  const flags = constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL | constants.O_NOFOLLOW
  const descriptor = openSync(temporary, flags, CONTROL_FILE_MODE)
  let open = true
  const created = fstatSync(descriptor, { bigint: true })
  try {
    // The umask can take bits away from the mode given to open; this sets it exactly.
    fchmodSync(descriptor, CONTROL_FILE_MODE)
    writeFileSync(descriptor, `${token}\n`)
    // The content must reach the disk before the rename, or a crash could leave the new name with
    // incomplete content.
    fsyncSync(descriptor)
    closeSync(descriptor)
    open = false
    if (!isSameFile(temporary, created)) throw new Error('control token temporary path changed')
    renameSync(temporary, tokenPath)
    const published = lstatSync(tokenPath)
    if (!published.isFile() || (published.mode & 0o777) !== CONTROL_FILE_MODE) {
      throw new Error('control token permissions could not be hardened')
    }
    return token
  } catch (error) {
    // A descriptor number may be reused after closing, so it must not be closed twice.
    if (open) quietly(() => closeSync(descriptor))
    quietly(() => {
      if (isSameFile(temporary, created)) unlinkSync(temporary)
    })
    throw error
  }
}

function isSameFile(path: string, expected: BigIntStats): boolean {
  const stat = lstatSync(path, { bigint: true, throwIfNoEntry: false })
  return (
    !!stat?.isFile() && stat.dev === expected.dev && stat.ino === expected.ino && stat.uid === expected.uid
  )
}

function quietly(cleanUp: () => void): void {
  try {
    cleanUp()
  } catch {
    // The failure that led here is the one to report.
  }
}

export function tokenHash(token: string): Buffer {
  return createHash('sha256').update(token, 'utf8').digest()
}

/** In constant time. Anything but two equal texts is false. */
export function safeEqualToken(a: unknown, b: unknown): boolean {
  // `timingSafeEqual` throws on unequal lengths; the digests are 32 bytes each.
  return typeof a === 'string' && typeof b === 'string' && timingSafeEqual(tokenHash(a), tokenHash(b))
}
