/*
 * Deletes a folder tree depth first, checking each entry with `lstat` so that links are unlinked
 * and not followed. Folders are compared with their recorded identity after opening and again
 * before `rmdir`. Depth and number of entries are bounded, and a failure leaves the rest of the
 * tree in place.
 */
import { dirname, join } from 'node:path'
import { BrowserProfileStorageError } from './storage-error.ts'
import {
  type DirectoryIdentity,
  identityFromStats,
  isOwn,
  optionalLstat,
  type ProfileFileSystem,
  sameIdentity,
} from './storage-folders.ts'

const MAX_DELETE_DEPTH = 128
const MAX_DELETE_ENTRIES = 1_000_000

/**
 * Removes the folder and all in it, links as what they are. Others may change the tree meanwhile: a folder that is no
 * longer the one that was looked at ends the removal.
 */
export async function removeTreeNoFollow(files: ProfileFileSystem, top: DirectoryIdentity): Promise<void> {
  let entries = 0

  const remove = async (path: string, depth: number, expected?: DirectoryIdentity): Promise<void> => {
    // The top is depth 0, so entries down to depth 128 are removed and one at 129 is refused.
    if (depth > MAX_DELETE_DEPTH) throw new BrowserProfileStorageError('delete_limit', path)
    const stat = await optionalLstat(files, path)
    if (!stat) return
    if (!isOwn(stat)) throw new BrowserProfileStorageError('unsafe_path', path)
    // Links land here too, since `lstat` describes the link and not its target.
    if (!stat.isDirectory()) return orFail(path, files.unlink(path))

    const folder = identityFromStats(path, stat)
    if (expected && !sameIdentity(folder, expected)) {
      throw new BrowserProfileStorageError('path_changed', path)
    }
    const listing = await orFail(path, files.opendir(path))
    // Opening goes by path and would follow a link put there after the `lstat`, so the path is
    // checked again before any name from the listing is used.
    await requireSame(folder)
    try {
      for await (const { name } of listing) {
        if (++entries > MAX_DELETE_ENTRIES) throw new BrowserProfileStorageError('delete_limit', path)
        const child = join(path, name)
        if (dirname(child) !== path) throw new BrowserProfileStorageError('unsafe_path', child)
        await remove(child, depth + 1)
      }
    } catch (error) {
      // An error from deeper down keeps its own code and path instead of being wrapped once per
      // level.
      if (error instanceof BrowserProfileStorageError) throw error
      throw new BrowserProfileStorageError('filesystem_failed', path, error)
    }
    await requireSame(folder)
    await orFail(path, files.rmdir(path))
  }

  const requireSame = async (folder: DirectoryIdentity) => {
    const stat = await optionalLstat(files, folder.path)
    if (!stat?.isDirectory() || !sameIdentity(identityFromStats(folder.path, stat), folder)) {
      throw new BrowserProfileStorageError('path_changed', folder.path)
    }
  }

  await remove(top.path, 0, top)
}

async function orFail<A>(path: string, operation: Promise<A>): Promise<A> {
  try {
    return await operation
  } catch (cause) {
    throw new BrowserProfileStorageError('filesystem_failed', path, cause)
  }
}
