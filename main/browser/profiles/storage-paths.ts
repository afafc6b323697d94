import { dirname, isAbsolute, join, relative, resolve } from 'node:path'
import { isUtf8WithinLimit } from '../utf8.ts'

/** Where the browser keeps a profile, and the two folders that it must lie in. */
export interface ProfileStoragePaths {
  readonly storagePath: string
  readonly userDataPath: string
  readonly sessionDataPath: string
}

const MAX_PATH_BYTES = 4096

/** Whether this is the one way to write the path. */
export const isCanonicalAbsolutePath = (path: string): boolean =>
  isAbsolute(path) &&
  resolve(path) === path &&
  isUtf8WithinLimit(path, MAX_PATH_BYTES) &&
  !/[\u0000-\u001f\u007f]/.test(path)

export function isStrictDescendant(parent: string, child: string): boolean {
  const way = relative(parent, child)
  return way !== '' && !way.startsWith('..') && !isAbsolute(way)
}

export function areWipePathsValid({ storagePath, userDataPath, sessionDataPath }: ProfileStoragePaths) {
  return (
    [storagePath, userDataPath, sessionDataPath].every(isCanonicalAbsolutePath) &&
    (sessionDataPath === userDataPath || isStrictDescendant(userDataPath, sessionDataPath)) &&
    isStrictDescendant(sessionDataPath, storagePath)
  )
}

/** Where the storage waits for its removal, out of the browser's way. */
export const browserProfileQuarantinePath = (storagePath: string, wipeId: string): string =>
  join(dirname(storagePath), `.orlend-wipe-${wipeId}`)
