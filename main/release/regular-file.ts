/*
 * Opens files of a bundle as bounded regular files and reads or hashes them through the open
 * handle. The size taken by stat at the opening is the reference for later reads: a file that
 * yields fewer bytes is refused. Whoever receives an opened file has to close it.
 */
import { createHash } from 'node:crypto'
import { constants } from 'node:fs'
import { open } from 'node:fs/promises'
import type { FileHandle } from 'node:fs/promises'
import { join } from 'node:path'
import { must, requireSafeFileName } from './field-rules.ts'

/** All reads go through the handle: what happens to the path after the opening changes nothing. */
export interface OpenedFile {
  readonly handle: FileHandle
  readonly size: number
}

export function openRegularFile(directory: string, name: string, maximumBytes: number): Promise<OpenedFile> {
  // The name is checked before it is joined, so that the path is built only from a name that
  // passed.
  const path = join(directory, requireSafeFileName(name, 'release file'))
  return openRegularPath(path, `invalid release file: ${name}`, maximumBytes)
}

async function openRegularPath(path: string, label: string, maximumBytes: number): Promise<OpenedFile> {
  // A missing file, a link and a denied permission all end in the same message.
  const handle = await openUnfollowed(path).catch(() => {
    throw new Error(`${label} is not a regular file`)
  })
  // The minimum of 1 refuses empty files.
  return withSize(handle, 1, maximumBytes, `${label} is not a bounded regular file`)
}

/** Follows no link at the end of the path, and does not wait for somebody to write into a named pipe. */
export const openUnfollowed = (path: string): Promise<FileHandle> =>
  open(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK)

export async function withSize(
  handle: FileHandle,
  min: number,
  max: number,
  refusal: string,
): Promise<OpenedFile> {
  try {
    const stats = await handle.stat()
    must(stats.isFile() && stats.size >= min && stats.size <= max, refusal)
    return { handle, size: stats.size }
  } catch (error) {
    // On failure the caller never gets the handle, so it must be closed here or it would leak.
    await handle.close()
    throw error
  }
}

export async function readRegularFileBytes(
  directory: string,
  name: string,
  maximumBytes: number,
): Promise<Buffer> {
  const { handle, size } = await openRegularFile(directory, name, maximumBytes)
  try {
    const bytes = await handle.readFile()
    must(bytes.length === size, `release file changed while reading: ${name}`)
    return bytes
  } finally {
    await handle.close()
  }
}

const CHUNK_BYTES = 1024 * 1024

/** Leaves the handle open, at the beginning. */
export async function hashOpenedRegularFile({ handle, size }: OpenedFile, label: string): Promise<string> {
  const hash = createHash('sha256')
  // The memory is not cleared, which is why only the part just filled may go into the hash.
  const chunk = Buffer.allocUnsafe(Math.min(size, CHUNK_BYTES))
  for (let position = 0; position < size;) {
    // The explicit position leaves the handle's own position alone. A file of 2.5 MiB takes at
    // least three reads, the last of at most 0.5 MiB.
    const { bytesRead } = await handle.read(chunk, 0, Math.min(chunk.length, size - position), position)
    // A read of 0 bytes means that the file became shorter. Without this check the loop would
    // never end.
    must(bytesRead > 0, `${label} changed while hashing`)
    hash.update(chunk.subarray(0, bytesRead))
    position += bytesRead
  }
  return hash.digest('hex')
}
