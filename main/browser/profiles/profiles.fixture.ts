import { existsSync, mkdirSync, readdirSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { Effect } from 'effect'
import { expect, vi } from 'vitest'
import { openTemporaryState, temporaryHome } from '../../state/home.fixture.ts'
import type { StateEngineShape } from '../../state/state-engine.ts'
import { makeBrowserProfileGate } from './profile-gate.ts'
import { makeBrowserProfileService } from './profile-service.ts'
import { DEFAULT_FILE_SYSTEM, type ProfileFileSystem } from './storage-folders.ts'
import { makeBrowserProfileStorageLifecycle } from './storage-lifecycle.ts'

/** An installation with a login in its profile "work", which outlives the runs of the application. */
export function openInstallation() {
  // `validateDirectory` rejects a path that differs from its resolved form, and the temporary
  // folder of some systems lies behind a link.
  const home = realpathSync(temporaryHome())
  const { engine } = openTemporaryState(join(home, 'state.db'))
  const userData = join(home, 'data')
  const partitions = join(userData, 'partitions')
  const work = join(partitions, 'persist:orlend-profile-work')
  const root = join(home, 'browser')
  mkdirSync(join(work, 'Network'), { recursive: true })
  writeFileSync(join(work, 'Network', 'Cookies'), 'a login')
  return { home, engine, userData, partitions, work, root, own: join(root, 'profiles', 'work') }
}

type Installation = ReturnType<typeof openInstallation>

/** One run of the application. `step` is waited for before everything that changes something. */
export function startProfiles(
  { engine, userData, partitions, root }: Installation,
  { step = async () => {}, endPages = async () => {}, clear = emptyFolder, files = DEFAULT_FILE_SYSTEM } = {},
) {
  const profileGate = makeBrowserProfileGate()
  // Within a run a name gives the same partition object each time, and its folder is created at
  // the first request alone. A folder that a wipe has removed is therefore not brought back by a
  // later lookup.
  const known = new Map<string, ReturnType<typeof partition>>()
  const partition = (name: string) => {
    const path = join(partitions, name)
    mkdirSync(path, { recursive: true })
    return {
      isPersistent: () => true,
      storagePath: () => path,
      flush: step,
      clear: () => step().then(() => clear(path)),
    }
  }
  const storage = makeBrowserProfileStorageLifecycle({
    platform: {
      roots: () => ({ userDataPath: userData, sessionDataPath: partitions }),
      fromPartition: (name) => known.get(name) ?? known.set(name, partition(name)).get(name)!,
    },
    sessions: {
      beginProfileQuiescence: (profileId) => {
        // The gate closes before `endPages` is called, so no page can be admitted while the others
        // end. The caller gets the block at once and waits for `completion` separately.
        const closed = profileGate.begin(profileId)
        if (!closed.ok) return { ok: false, code: 'forbidden' }
        const completion = endPages().then(() => ({ ok: true }) as const)
        return { ok: true, data: { block: closed.data, completion } }
      },
    },
    capabilities: { revokeByProfile: () => 0 },
    profileGate,
    files: interrupted(files, step),
  })
  const state: StateEngineShape = {
    ...engine,
    // The step comes before the transaction, so a run stopped here has written nothing of it.
    transaction: (operation, body) =>
      Effect.promise(step).pipe(Effect.andThen(engine.transaction(operation, body))),
  }
  return { storage, profileGate, profiles: makeBrowserProfileService({ state, storage, profileGate, root }) }
}

/** A run that ends before it has removed the folder of the profile, which it has emptied. */
export async function wipeIncompletely(installation: Installation, profileId = 'work') {
  // The clearing works and the move fails, which leaves an empty folder under its usual name and
  // the wipe pending.
  const rename = async () => Promise.reject(new Error('something still uses it'))
  const run = startProfiles(installation, { files: { ...DEFAULT_FILE_SYSTEM, rename } })
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  expect(await run.profiles.wipeProfile(profileId)).toEqual({ status: 'restart_required' })
  // Drops the errors of this broken run, so that a test sees those of the recovery. The spy itself
  // stays, and the caller has to restore it.
  log.mockClear()
  return run
}

/**
 * The folder itself stays, since removing it is the part of the wipe under test.
 */
async function emptyFolder(path: string) {
  for (const name of readdirSync(path)) rmSync(join(path, name), { recursive: true })
}

/**
 * Calls that merely read, such as `lstat` and `opendir`, pass through uncounted: a kill between
 * two reads leaves the same disk as one before the next change.
 */
const interrupted = (files: ProfileFileSystem, step: () => Promise<void>): ProfileFileSystem => ({
  ...files,
  rename: (from, to) => step().then(() => files.rename(from, to)),
  rmdir: (path) => step().then(() => files.rmdir(path)),
  unlink: (path) => step().then(() => files.unlink(path)),
  syncDirectory: (folder) => step().then(() => files.syncDirectory(folder)),
})

export const hasLogin = ({ work }: Installation) => existsSync(join(work, 'Network', 'Cookies'))
