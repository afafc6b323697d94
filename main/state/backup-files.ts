import {
  chmodSync,
  closeSync,
  constants,
  fchmodSync,
  fstatSync,
  fsyncSync,
  lstatSync,
  openSync,
  unlinkSync,
} from 'node:fs'
import type { BigIntStats } from 'node:fs'

export const STATE_FILE_MODE = 0o600
export const STATE_DIRECTORY_MODE = 0o700

/** The very file that was seen at a path, whatever may stand there later. */
export interface FileIdentity {
  readonly device: bigint
  readonly inode: bigint
}

export const identityOf = (file: BigIntStats): FileIdentity => ({ device: file.dev, inode: file.ino })

export const isSameFile = (file: BigIntStats, { device, inode }: FileIdentity): boolean =>
  file.dev === device && file.ino === inode

/** What stands at the path itself, without following a link; nothing when nothing is there. */
export function look(path: string): BigIntStats | undefined {
  return lstatSync(path, { bigint: true, throwIfNoEntry: false })
}

export function assertRegularOrMissing(path: string): boolean {
  const file = look(path)
  if (file && !file.isFile()) throw new Error(`state backup is not a regular file: ${path}`)
  return file !== undefined
}

export function assertOwnDirectory(path: string, message: string): void {
  if (!look(path)?.isDirectory()) throw new Error(`${message}: ${path}`)
  chmodSync(path, STATE_DIRECTORY_MODE)
}

/** Opens without following a link, hands the descriptor over and closes it in every case. A new file is private. */
export function withOpenFile<A>(path: string, flags: number, use: (descriptor: number) => A): A {
  const descriptor = openSync(path, flags | constants.O_NOFOLLOW, STATE_FILE_MODE)
  try {
    return use(descriptor)
  } finally {
    closeSync(descriptor)
  }
}

export function makeOwnerOnlyWithoutFollowing(path: string): FileIdentity {
  return withOpenFile(path, constants.O_RDONLY, (descriptor) => {
    const opened = fstatSync(descriptor, { bigint: true })
    if (!opened.isFile()) throw new Error(`state backup is not a regular file: ${path}`)
    fchmodSync(descriptor, STATE_FILE_MODE)
    const identity = identityOf(opened)
    if (!names(path, identity)) throw new Error(`state backup path changed during creation: ${path}`)
    return identity
  })
}

export function fsyncKnownBackup(path: string, identity: FileIdentity): void {
  withOpenFile(path, constants.O_RDONLY, (descriptor) => {
    const opened = fstatSync(descriptor, { bigint: true })
    if (!opened.isFile() || !isSameFile(opened, identity) || !names(path, identity)) {
      throw new Error(`state backup path changed before sync: ${path}`)
    }
    fsyncSync(descriptor)
  })
}

export function fsyncDirectory(path: string): void {
  if (!look(path)?.isDirectory()) throw new Error(`state backup path is not a real directory: ${path}`)
  withOpenFile(path, constants.O_RDONLY | constants.O_DIRECTORY, fsyncSync)
}

export function unlinkKnownBackup(path: string, identity: FileIdentity): void {
  if (!names(path, identity)) throw new Error(`state backup path changed before removal: ${path}`)
  unlinkSync(path)
}

/** For clean-up after a failure, which must not hide that failure behind its own. */
export function unlinkExactBackup(path: string, identity: FileIdentity): void {
  try {
    if (names(path, identity)) unlinkSync(path)
  } catch {
    // The next backup removes what stays behind.
  }
}

/** Whether the path names this very file, itself and not through a link. */
export function names(path: string, identity: FileIdentity): boolean {
  const file = look(path)
  return file !== undefined && file.isFile() && isSameFile(file, identity)
}
