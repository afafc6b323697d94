/*
 * Creates and checks the folder tree of the profiles, from the root over 'profiles' to one folder
 * for each id, and removes a single folder once it is empty. When creating or removing fails, the
 * error is sorted into 'corrupt', where something foreign is in the way, and 'io' for the rest.
 */
import { constants } from 'node:fs'
import { mkdir, open, realpath, rmdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import { isAbsolute, join, resolve } from 'node:path'
import { BrowserProfileError, corruptError, publicIoError } from './profile-error.ts'

const OWNER_DIRECTORY_MODE = 0o700

/**
 * An empty variable counts as unset.
 */
export const browserRootDir = (): string =>
  process.env['ORLEND_BROWSER_DIR'] || join(homedir(), '.orlend', 'browser')

/** Each profile has a folder that only its operator can open. */
export async function prepareProfileDirectories(root: string, profileIds: readonly string[]): Promise<void> {
  // The path has to be in its resolved form already: '/a/../b' resolves to '/b' and is refused.
  if (!isAbsolute(root) || resolve(root) !== root) throw corruptError()
  await ensureOwnedDirectory(root)
  // The root has to exist before its real path can be asked for, and each level is checked before
  // the next is made in it.
  const profiles = join(await realpath(root), 'profiles')
  await ensureOwnedDirectory(profiles)
  await Promise.all(profileIds.map((id) => ensureOwnedDirectory(join(profiles, id))))
}

async function ensureOwnedDirectory(path: string): Promise<void> {
  // A link or a file in the last place of the path makes the open fail. Owner and mode are then
  // read and set through the handle, so they concern the very folder that was opened.
  const flags = constants.O_RDONLY | constants.O_DIRECTORY | constants.O_NOFOLLOW
  try {
    // An existing folder is no error here, but the mode applies only to a new one; that is why it
    // is compared again below.
    await mkdir(path, { recursive: true, mode: OWNER_DIRECTORY_MODE })
    const folder = await open(path, flags)
    try {
      const { uid, mode } = await folder.stat()
      if (uid !== process.getuid!()) throw corruptError()
      if ((mode & 0o777) !== OWNER_DIRECTORY_MODE) await folder.chmod(OWNER_DIRECTORY_MODE)
    } finally {
      await folder.close()
    }
  } catch (error) {
    throw folderFailure(error)
  }
}

/** Only an empty one: nobody knows what else somebody has put there. */
export async function removeEmptyProfileDirectory(root: string, profileId: string): Promise<void> {
  try {
    await rmdir(join(await realpath(root), 'profiles', profileId))
  } catch (error) {
    // A folder that is already gone counts as removed, so an interrupted wipe can repeat this
    // step.
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw folderFailure(error)
  }
}

function folderFailure(error: unknown): BrowserProfileError {
  if (error instanceof BrowserProfileError) return error
  // A link or a file is in its place, or something is in it.
  const isForeign = ['ENOTDIR', 'ELOOP', 'EEXIST', 'ENOTEMPTY'].includes(
    (error as NodeJS.ErrnoException).code ?? '',
  )
  return isForeign ? corruptError(error) : publicIoError(error)
}
