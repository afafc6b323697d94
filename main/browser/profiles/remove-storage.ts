/*
 * Deletes a profile's storage in two stages: a rename to a quarantine path derived from the wipe's
 * id, then removal of the tree under that name. Because the path is the same on each attempt, a
 * later call finds what an earlier one left and goes on.
 */
import { dirname } from 'node:path'
import type { BrowserProfilePendingWipe } from './profile-tables.ts'
import { removeTreeNoFollow } from './remove-tree.ts'
import { BrowserProfileStorageError } from './storage-error.ts'
import {
  type DirectoryIdentity,
  optionalDirectory,
  optionalLstat,
  type ProfileFileSystem,
  sameInode,
  syncDirectory,
  validateDirectory,
  validateExistingAncestorPrefix,
} from './storage-folders.ts'
import { browserProfileQuarantinePath } from './storage-paths.ts'

/** Removes the folder of a profile, or what an interrupted removal has left of it. */
export async function removeStorage(
  files: ProfileFileSystem,
  root: DirectoryIdentity,
  wipe: BrowserProfilePendingWipe,
): Promise<void> {
  const parent = await validateExistingAncestorPrefix(files, root.path, dirname(wipe.storagePath))
  // With no parent folder there is nothing to remove and nothing to sync.
  if (!parent) return
  const quarantined = await quarantine(files, parent, wipe)
  if (quarantined) await removeTreeNoFollow(files, quarantined)
  // Runs even if nothing was found, as an earlier attempt may have stopped between removal and
  // sync.
  await syncDirectory(files, parent)
}

/** Moves the storage aside, so that a half removed one is never taken for a profile. */
async function quarantine(
  files: ProfileFileSystem,
  parent: DirectoryIdentity,
  { storagePath, wipeId }: BrowserProfilePendingWipe,
): Promise<DirectoryIdentity | undefined> {
  const path = browserProfileQuarantinePath(storagePath, wipeId)
  const storage = await optionalDirectory(files, storagePath)
  const leftover = await optionalDirectory(files, path)
  if (storage && leftover) throw new BrowserProfileStorageError('collision', path)
  const found = storage ?? leftover
  // Another disk is mounted there.
  if (found && found.dev !== parent.dev) throw new BrowserProfileStorageError('unsafe_path', found.path)
  if (!storage) return leftover

  await files.rename(storagePath, path).catch((cause) => {
    throw new BrowserProfileStorageError('filesystem_failed', storagePath, cause)
  })
  const moved = await validateDirectory(files, path)
  // The path has changed with the move, so device, inode and owner are compared without it. The
  // old name must be free as well.
  if (!sameInode(moved, storage) || (await optionalLstat(files, storagePath))) {
    throw new BrowserProfileStorageError('path_changed', storagePath)
  }
  // The new name has to reach the disk before anything under it is deleted.
  await syncDirectory(files, parent)
  return moved
}
