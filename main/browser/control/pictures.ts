import { randomBytes } from 'node:crypto'
import { chmod, lstat, mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { CONTROL_DIRECTORY_MODE, CONTROL_FILE_MODE } from '../../socket/index.ts'

/** The folder where agents find the pictures of their pages. */
export async function preparePictureFolder(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true, mode: CONTROL_DIRECTORY_MODE })
  if (!(await lstat(folder)).isDirectory()) throw new Error('screenshot directory must be a real directory')
  await chmod(folder, CONTROL_DIRECTORY_MODE)
}

/** Leaves the picture for its agent, unless `mayKeep` throws once it is written. Answers where it is. */
export async function leavePicture(folder: string, png: Uint8Array, mayKeep: () => void): Promise<string> {
  await preparePictureFolder(folder)
  mayKeep()
  const path = join(folder, `${randomBytes(24).toString('hex')}.png`)
  try {
    await writeFile(path, png, { flag: 'wx', mode: CONTROL_FILE_MODE })
    mayKeep()
    return path
  } catch (error) {
    await rm(path, { force: true })
    throw error
  }
}
