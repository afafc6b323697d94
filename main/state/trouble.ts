import { chmodSync, statfsSync } from 'node:fs'
import { dirname } from 'node:path'
import { look, STATE_FILE_MODE } from './backup-files.ts'
import { isDamage } from './connection.ts'

/** What the system and the library call the same: the lowest byte of its number says what happened. */
const FULL = ['ENOSPC', 13]
const READ_ONLY = ['EROFS', 8]
const FORBIDDEN = ['EACCES', 'EPERM']
const FAILING = ['EIO', 10]

/** What keeps it from being written. It is whole all the same. */
const NO_WRITE = {
  full: 'no space left for the state database; make room on its disk',
  readOnly:
    'nothing can be saved, since the disk can only be read; systems do that after a fault: check it, and make it writable',
  forbidden: 'nothing can be saved, since this user may not write there; let him',
} as const

/** What keeps the state from being read or written, and what the operator can do. Anything else stays as it is. */
export function inOperatorsWords(error: unknown, path: string): unknown {
  if (!(error instanceof Error)) return error
  const { errcode, code } = error as NodeJS.ErrnoException & { readonly errcode?: number }
  const kind = errcode === undefined ? code : errcode & 0xff
  const is = (kinds: readonly unknown[]) => kinds.includes(kind)
  const trouble = (what: string) => new Error(`${what}: ${path}`, { cause: error })

  if (isDamage(error)) return damageOf(path, error)
  // The files beside the database cannot be made on a full disk either, which the library calls an I/O error.
  if (is(FULL) || (is(FAILING) && isDiskFull(path))) return trouble(NO_WRITE.full)
  if (is(READ_ONLY) || (is(FAILING) && isReadOnly(path))) return trouble(NO_WRITE.readOnly)
  if (is(FORBIDDEN)) return trouble(NO_WRITE.forbidden)
  if (is(FAILING)) return trouble('the disk of the state database fails; check it')
  return error
}

const IS_DAMAGED = 'state database is damaged'

export const tellsDamage = (message: string): boolean => message.includes(IS_DAMAGED)

export const damageOf = (path: string, cause?: Error): Error => new Error(`${IS_DAMAGED}: ${path}`, { cause })

const IS_GONE = 'state database is gone'
const IS_EMPTY = 'state database is empty'

export const lossOf = (path: string): Error => new Error(`${look(path) ? IS_EMPTY : IS_GONE}: ${path}`)

export const tellsLoss = (message: string): boolean => message.includes(IS_GONE) || message.includes(IS_EMPTY)

export const hindersWriting = (message: string): boolean =>
  Object.values(NO_WRITE).some((hindrance) => message.includes(hindrance))

function isDiskFull(path: string): boolean {
  // The folder may have been moved away meanwhile.
  if (!look(dirname(path))) return false
  const { bavail, bsize } = statfsSync(dirname(path))
  return bavail * bsize < 65_536
}

/** A disk that becomes so under an open file is an I/O error to the library, and may still be listed as writable. */
function isReadOnly(path: string): boolean {
  try {
    chmodSync(path, STATE_FILE_MODE)
    return false
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EROFS'
  }
}
