import { type BigIntStats, constants } from 'node:fs'
import { lstat, open, opendir, realpath, rename, rmdir, unlink } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import { BrowserProfileStorageError } from './storage-error.ts'
import { isCanonicalAbsolutePath, isStrictDescendant } from './storage-paths.ts'

/** Other programs may move and replace folders at any time: this says whether one is still the same. */
export interface DirectoryIdentity {
  readonly path: string
  readonly dev: bigint
  readonly ino: bigint
  readonly uid: bigint
}

/** All that a wipe does to the disk. */
export const DEFAULT_FILE_SYSTEM = {
  lstat: (path: string) => lstat(path, { bigint: true }),
  opendir: (path: string) => opendir(path),
  realpath: (path: string) => realpath(path),
  rename: (from: string, to: string) => rename(from, to),
  rmdir: (path: string) => rmdir(path),
  unlink: (path: string) => unlink(path),
  syncDirectory: async (expected: DirectoryIdentity) => {
    const flags = constants.O_RDONLY | constants.O_DIRECTORY | constants.O_NOFOLLOW
    const folder = await open(expected.path, flags)
    try {
      const found = identityFromStats(expected.path, await folder.stat({ bigint: true }))
      if (!sameIdentity(found, expected)) throw new BrowserProfileStorageError('path_changed', expected.path)
      await folder.sync()
    } finally {
      await folder.close()
    }
  },
}
export type ProfileFileSystem = typeof DEFAULT_FILE_SYSTEM

/** The folder, if it is a real one of this user with no link on the way to it. */
export async function validateDirectory(files: ProfileFileSystem, path: string): Promise<DirectoryIdentity> {
  if (!isCanonicalAbsolutePath(path)) throw new BrowserProfileStorageError('unsafe_path', path)
  const [first, resolved] = await Promise.all([files.lstat(path), files.realpath(path)]).catch((cause) => {
    throw new BrowserProfileStorageError('unsafe_path', path, cause)
  })
  if (!isOwnDirectory(first) || resolved !== path) throw new BrowserProfileStorageError('unsafe_path', path)
  // It may have been replaced while its links were followed.
  const again = await files.lstat(path).catch((cause) => {
    throw new BrowserProfileStorageError('path_changed', path, cause)
  })
  const identity = identityFromStats(path, again)
  if (!again.isDirectory() || !sameIdentity(identity, identityFromStats(path, first))) {
    throw new BrowserProfileStorageError('path_changed', path)
  }
  return identity
}

/** Nothing when the folder is absent, or one above it. */
export async function validateExistingAncestorPrefix(
  files: ProfileFileSystem,
  root: string,
  target: string,
): Promise<DirectoryIdentity | undefined> {
  let folder: DirectoryIdentity | undefined = await validateDirectory(files, root)
  if (target === root) return folder
  if (!isStrictDescendant(root, target)) throw new BrowserProfileStorageError('unsafe_path', target)
  for (const part of relative(root, target).split(sep)) {
    folder = await optionalDirectory(files, join(folder.path, part))
    if (!folder) return undefined
  }
  return folder
}

export async function optionalDirectory(files: ProfileFileSystem, path: string) {
  return (await optionalLstat(files, path)) && validateDirectory(files, path)
}

export async function optionalLstat(
  files: ProfileFileSystem,
  path: string,
): Promise<BigIntStats | undefined> {
  try {
    return await files.lstat(path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw new BrowserProfileStorageError('filesystem_failed', path, error)
  }
}

/** What was moved or removed in the folder stays so, whatever happens to the machine. */
export async function syncDirectory(files: ProfileFileSystem, folder: DirectoryIdentity): Promise<void> {
  try {
    await files.syncDirectory(folder)
  } catch (cause) {
    if (cause instanceof BrowserProfileStorageError) throw cause
    throw new BrowserProfileStorageError('filesystem_failed', folder.path, cause)
  }
}

export const identityFromStats = (path: string, { dev, ino, uid }: BigIntStats): DirectoryIdentity => ({
  path,
  dev,
  ino,
  uid,
})

export const sameIdentity = (one: DirectoryIdentity, other: DirectoryIdentity): boolean =>
  one.path === other.path && sameInode(one, other)

/** The same folder, perhaps moved. */
export const sameInode = (one: DirectoryIdentity, other: DirectoryIdentity): boolean =>
  one.dev === other.dev && one.ino === other.ino && one.uid === other.uid

const isOwnDirectory = (stat: BigIntStats) => stat.isDirectory() && isOwn(stat)

export const isOwn = ({ uid }: { readonly uid: bigint }): boolean => uid === BigInt(process.getuid!())
