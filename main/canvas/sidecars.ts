/*
 * Writes and removes files derived from a canvas, one per suffix, in a single root directory. A
 * write goes to a temporary file that is flushed and then renamed over the target, so the steps
 * must keep this order. Both operations make sure that the root is a real directory before they
 * touch a file in it.
 */
import { randomUUID } from 'node:crypto'
import { lstat, mkdir, open, rename, rm } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import { canvasNameFrom } from '../../shared/canvas/canvas-name.ts'

/** Derived views of a canvas for readers outside the application. */
export const CANVAS_PROJECTION_SUFFIXES = ['digest.txt', 'svg'] as const

/**
 * `||` makes an empty variable count as unset. The result is absolute, which
 * `confinedProjectionPath` relies on when it compares directories.
 */
export const canvasProjectionRoot = (): string =>
  resolve(process.env['ORLEND_CANVASES_DIR'] || join(homedir(), '.orlend', 'canvases'))

/** Answers the path of the file. A reader finds the old contents or the new ones, never a part. */
export async function writeCanvasProjectionSidecar(
  canvasName: string,
  suffix: string,
  contents: string,
): Promise<string> {
  if (!(CANVAS_PROJECTION_SUFFIXES as readonly string[]).includes(suffix)) {
    throw new Error(`unsupported canvas projection suffix "${suffix}"`)
  }
  const name = canvasNameFrom(canvasName)
  const root = canvasProjectionRoot()
  await mkdir(root, { recursive: true })
  // Comes after `mkdir`, which is content with a link to a directory. `lstat` does not follow the
  // link and so tells them apart.
  await assertProjectionRoot(root)
  const path = confinedProjectionPath(root, `${name}.${suffix}`)

  const present = await lstat(path).catch(unlessMissing)
  if (present && !present.isFile()) {
    throw new Error(`refusing non-regular canvas projection: ${basename(path)}`)
  }
  // Beside the target, because a rename replaces a file in one step only within one file system.
  const temporary = `${path}.${randomUUID()}.tmp`
  try {
    await writeExclusiveTemp(temporary, contents)
    await rename(temporary, path)
  } catch (error) {
    // A failed cleanup is swallowed so that the caller sees the first error.
    await rm(temporary, { force: true }).catch(() => {})
    throw error
  }
  await syncDirectoryBestEffort(root)
  return path
}

export async function removeCanvasProjectionSidecars(canvasName: string): Promise<void> {
  const name = canvasNameFrom(canvasName)
  const root = canvasProjectionRoot()
  // Without a root there is nothing to remove.
  if (!(await lstat(root).catch(unlessMissing))) return
  await assertProjectionRoot(root)
  for (const suffix of CANVAS_PROJECTION_SUFFIXES) {
    await rm(confinedProjectionPath(root, `${name}.${suffix}`), { force: true })
  }
  await syncDirectoryBestEffort(root)
}

async function assertProjectionRoot(root: string): Promise<void> {
  if ((await lstat(root)).isDirectory()) return
  throw new Error(`canvas projection root is not a real directory: ${root}`)
}

function confinedProjectionPath(root: string, fileName: string): string {
  const path = resolve(root, fileName)
  if (dirname(path) !== root) throw new Error('canvas projection path escaped its output directory')
  return path
}

async function writeExclusiveTemp(path: string, contents: string): Promise<void> {
  // `wx` fails if the path exists, and the mode leaves the file to its owner alone.
  const file = await open(path, 'wx', 0o600)
  try {
    await file.writeFile(contents, 'utf8')
    // Flushed before the rename, so that the final name does not point to contents that are not on
    // disk yet.
    await file.sync()
  } finally {
    await file.close()
  }
}

async function syncDirectoryBestEffort(root: string): Promise<void> {
  try {
    const directory = await open(root, 'r')
    try {
      await directory.sync()
    } finally {
      await directory.close()
    }
  } catch (error) {
    // Only logged: the files have already changed by now, and an error would tell the caller
    // otherwise.
    console.error('[canvas-projection] directory sync failed after committed write:', error)
  }
}

function unlessMissing(error: NodeJS.ErrnoException): undefined {
  if (error.code !== 'ENOENT') throw error
}
