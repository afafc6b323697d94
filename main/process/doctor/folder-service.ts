/*
 * Reads a folder for display: up to 400 names are taken, their status is read in parallel, and the
 * entries are sorted. A folder that cannot be opened fails the effect with a FolderError, while a
 * single unreadable entry is just left out.
 */
import { opendir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { Context, Data, Effect, Layer } from 'effect'
import type { DirectoryEntry, DoctorResult } from '../../../shared/ipc/records/application.ts'
import { fromHome } from '../../base/from-home.ts'

const MAX_ENTRIES = 400

export class FolderError extends Data.TaggedError('FolderError')<{ readonly message: string }> {}

/** Lists folders for the page. */
export class FolderService extends Context.Service<
  FolderService,
  {
    readonly doctor: Effect.Effect<DoctorResult>
    readonly readDirectory: (path: string) => Effect.Effect<readonly DirectoryEntry[], FolderError>
  }
>()('@framlet/FolderService') {
  static readonly layer = Layer.succeed(FolderService)({
    doctor: Effect.succeed({
      id: 'folder',
      label: 'Folder Service',
      status: 'ok',
      detail: 'filesystem reader is ready',
    }),
    readDirectory: (path) =>
      Effect.tryPromise({
        // An error thrown by `fromHome` itself would also end up in `catch`, as the call is made
        // inside `try`.
        try: () => readEntries(fromHome(path)),
        catch: (cause) => new FolderError({ message: (cause as Error).message }),
      }),
  })
}

async function readEntries(path: string): Promise<readonly DirectoryEntry[]> {
  const names: string[] = []
  for await (const { name } of await opendir(path)) {
    names.push(name)
    // The cut comes before sorting, so a larger folder shows the first 400 names the system hands
    // out, not the first by name. Leaving the loop closes the folder.
    if (names.length === MAX_ENTRIES) break
  }
  const entries = await Promise.all(names.map((name) => readEntry(path, name)))
  return entries
    .filter((entry) => entry !== undefined)
    .sort((a, b) => a.kind.localeCompare(b.kind) || a.name.localeCompare(b.name))
}

async function readEntry(directory: string, name: string): Promise<DirectoryEntry | undefined> {
  const path = join(directory, name)
  try {
    // Follows links: one to a folder counts as a folder, one without a target throws.
    const status = await stat(path)
    const kind = status.isDirectory() ? 'directory' : 'file'
    return { name, path, kind, size: status.size, modifiedAt: status.mtime.toISOString() }
  } catch {
    return undefined
  }
}
