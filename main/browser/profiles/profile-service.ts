/*
 * Keeps the registry of browser profiles, gives pages the partition of their profile and wipes
 * profiles in steps that survive a crash. Each change runs in one transaction that reads the
 * registry first; load then brings the folders into line with it. A wipe is checked, prepared and
 * recorded before storage is emptied; then the folder goes, and the rows last. A wipe left on
 * record is taken up by recoverPendingWipe, which shares these closing steps. In memory there is
 * only the flag that a wipe is running.
 */
import { randomUUID } from 'node:crypto'
import { Effect } from 'effect'
import { isCanonicalCanvasName } from '../../../shared/canvas/canvas-name.ts'
import type { DoctorResult } from '../../../shared/ipc/records/application.ts'
import type { StateEngineError, StateEngineShape, StateWriter } from '../../state/index.ts'
import { isValidProfileId, partitionNameForProfile } from '../rules.ts'
import {
  BrowserProfileError,
  invalidError,
  profileNotFound,
  publicIoError,
  pendingError,
} from './profile-error.ts'
import { browserRootDir, prepareProfileDirectories, removeEmptyProfileDirectory } from './profile-folders.ts'
import {
  deleteWipedProfile,
  insertPendingWipe,
  insertProfile,
  isCanonicalLabel,
  markCleared,
  type BrowserProfilePendingWipe,
  type BrowserProfileRegistryState,
  readOrCreateRegistry,
  readStoredState,
  selectCanvasDefault,
} from './profile-tables.ts'
import type { BrowserProfileStorageLifecycle } from './storage-lifecycle.ts'
import type {
  BrowserProfileGate,
  BrowserProfileOperationalState,
  BrowserProfileRecord,
  BrowserProfileService,
} from './types.ts'

interface Options {
  readonly state: StateEngineShape
  readonly storage: Pick<BrowserProfileStorageLifecycle, 'prepare' | 'executeLive' | 'recoverCold'>
  readonly profileGate: Pick<BrowserProfileGate, 'markCreated'>
  readonly root?: string
}

export interface BrowserProfileRegistry extends BrowserProfileService {
  /** Makes one before any page names it. */
  readonly createProfile: (profileId: string, label?: string) => Promise<BrowserProfileRecord>
  /** The profile of a canvas's new pages; without a canvas, or where it has none of its own, that of all. */
  readonly resolveDefaultProfile: (canvasName?: string) => Promise<string>
  /**
   * Finishes a wipe that an earlier run has begun. To be called before any page is opened. Never fails: a profile whose
   * wipe cannot be finished stays closed, and the next start tries again.
   */
  readonly recoverPendingWipe: () => Promise<void>
  readonly doctor: () => Promise<DoctorResult>
}

export function makeBrowserProfileService({
  state,
  storage,
  profileGate,
  root = browserRootDir(),
}: Options): BrowserProfileRegistry {
  // Bridges the time before the wipe is on record, when the database cannot yet turn a second call
  // away.
  let isWiping = false

  // What a transaction body throws arrives as the cause of the engine's error. A
  // BrowserProfileError is passed on as it is, and anything else becomes 'io'.
  const answerOf = <A>(operation: Effect.Effect<A, StateEngineError>) =>
    Effect.runPromise(operation).catch(({ cause }) => {
      throw cause instanceof BrowserProfileError ? cause : publicIoError(cause)
    })
  // The registry is read in the same transaction that changes it, so the body decides on the state
  // it will alter. On a new installation whichever operation comes first creates it.
  const transact = <A>(
    operation: string,
    body: (db: StateWriter, registry: BrowserProfileRegistryState) => A,
  ) =>
    answerOf(
      state.transaction(`browser-profiles.${operation}`, (db) =>
        body(db, readOrCreateRegistry(db, new Date().toISOString())),
      ),
    )

  const load = async (): Promise<BrowserProfileRegistryState> => {
    // Another program may have locked the database, and whoever only reads need not wait for it.
    const stored = await answerOf(state.read('browser-profiles.read', readStoredState))
    // The transaction looks again before it creates, so a registry made since the read above is
    // returned and not made twice.
    const registry = stored ?? (await transact('create', (_db, created) => created))
    // Every load repairs missing folders and wrong modes, also for a profile whose wipe is
    // pending.
    await prepareProfileDirectories(
      root,
      registry.profiles.map(({ id }) => id),
    )
    return registry
  }

  const wipe = async (profileId: string) => {
    const wipeId = randomUUID()
    // Checked here so that nothing is prepared in vain, and again inside the transaction, because
    // the registry may change while the storage is prepared.
    requireWipeable(await load(), profileId)
    // Nothing is on record yet, so a failure here leaves the registry as it was and is
    // 'forbidden', not 'pending_wipe'.
    const paths = await storage.prepare({ wipeId, profileId }).catch((cause) => {
      console.error('[orlend:browser] the wipe of a profile could not begin:', cause)
      const message = 'browser profile wipe preparation failed'
      throw new BrowserProfileError({ code: 'forbidden', message, cause })
    })
    const pending: BrowserProfilePendingWipe = {
      wipeId,
      profileId,
      partition: partitionNameForProfile(profileId),
      requestedAt: new Date().toISOString(),
      ...paths,
    }
    // Has to be committed before anything is emptied. Without the record, a crash halfway would
    // leave a partly emptied profile that the next start takes for a whole one.
    await transact('wipe.begin', (db, registry) => {
      requireWipeable(registry, profileId)
      insertPendingWipe(db, pending)
    })
    // From here on it is finished by the next start, if not by this process.
    await storage.executeLive(pending).catch((cause) => {
      console.error('[orlend:browser] a profile is emptied only by the next start:', cause)
      throw pendingError(cause)
    })
    try {
      await finishWipe(pending)
      return { status: 'complete' } as const
    } catch (cause) {
      console.error('[orlend:browser] the folder of a profile is removed only by the next start:', cause)
      // The contents are gone by now, so this is reported as a status and not as an error. The
      // record stays, and with it the profile stays closed to partitionName.
      await transact('wipe.restart-pending', (db) => markCleared(db, wipeId))
      return { status: 'restart_required' } as const
    }
  }

  // Used by a running wipe and by recovery alike. The rows go last: as long as the record stands,
  // a failure in any earlier step can be made good by running all of them again.
  const finishWipe = async (pending: BrowserProfilePendingWipe) => {
    const { profileId } = pending
    await storage.recoverCold(pending)
    await removeEmptyProfileDirectory(root, profileId)
    // The record is still there inside this transaction, so usable names the successor: 'work' if
    // the default 'personal' is wiped, or the unchanged default if another profile is.
    await transact('wipe.finalize', (db, registry) =>
      deleteWipedProfile(db, profileId, usable(registry).defaultProfile),
    )
    // Pages that still name it get it anew.
    profileGate.markCreated(profileId)
  }

  return {
    readState: async () => usable(await load()),

    // Opening a profile that does not exist creates it. Only a wipe of this same profile stands in
    // the way; one of another profile does not.
    partitionName: async (profileId) => {
      requireId(profileId)
      await transact('open', (db, registry) => {
        if (registry.pendingWipe?.profileId === profileId) throw pendingError()
        if (!has(registry, profileId)) insertProfile(db, profileId, new Date().toISOString())
      })
      // Makes the folder of a new profile before its partition is given out.
      await load()
      return partitionNameForProfile(profileId)
    },

    createProfile: async (profileId, label = '') => {
      requireId(profileId)
      // Trimmed first and checked afterwards, so '  Team ' is accepted as 'Team'.
      const name = label.trim()
      if (!isCanonicalLabel(name)) throw invalidError('invalid profile label')
      const createdAt = new Date().toISOString()
      await transact('create', (db, registry) => {
        if (registry.pendingWipe) throw pendingError()
        // An explicit null, because leaving the label out would let insertProfile fill in a first
        // label: a 'work' made here without a label has none, while one made by opening it is
        // called 'Work'.
        insertProfile(db, profileId, createdAt, name || null)
      })
      await load()
      // An id that the gate holds as deleted would stay shut without this. The gate refuses while
      // a block on the id is held.
      if (!profileGate.markCreated(profileId).ok) {
        const message = 'browser profile admission unavailable'
        throw new BrowserProfileError({ code: 'pending_wipe', message })
      }
      return { id: profileId, createdAt, ...(name && { label: name }) }
    },

    resolveDefaultProfile: async (canvasName) => {
      if (canvasName !== undefined && !isCanonicalCanvasName(canvasName)) {
        throw invalidError('invalid canvas name')
      }
      const registry = usable(await load())
      if (canvasName === undefined) return registry.defaultProfile
      const ofCanvas = await answerOf(
        state.read('browser-profiles.canvas-default', (db) => selectCanvasDefault(db, canvasName)),
      )
      // The canvas's row may name a profile that is being wiped. It is missing from the usable
      // ones, so the general default takes its place.
      return ofCanvas !== undefined && has(registry, ofCanvas) ? ofCanvas : registry.defaultProfile
    },

    // Unlike opening, this creates nothing: an unknown profile is 'not_found'.
    touchProfile: async (profileId) => {
      requireId(profileId)
      await transact('touch', (db, registry) => {
        if (registry.pendingWipe?.profileId === profileId) throw pendingError()
        if (!has(registry, profileId)) throw profileNotFound()
        db.run('UPDATE browser_profiles SET last_used_at = ? WHERE id = ?', [
          new Date().toISOString(),
          profileId,
        ])
      })
    },

    wipeProfile: async (profileId) => {
      requireId(profileId)
      // Nothing is awaited between the test and the setting of the flag, so two calls cannot both
      // get through.
      if (isWiping) throw pendingError()
      isWiping = true
      // The flag falls however the wipe ends. If one is left on record, that record turns the next
      // call away.
      return wipe(profileId).finally(() => (isWiping = false))
    },

    recoverPendingWipe: async () => {
      // Loading is inside the try as well, so a corrupt registry is logged and does not stop the
      // start.
      try {
        const { pendingWipe } = await load()
        if (pendingWipe) await finishWipe(pendingWipe)
      } catch (error) {
        console.error('[orlend:browser] profile recovery failed; the next start tries again:', error)
      }
    },

    // A failure to load becomes a result with status 'error' and not a rejection. A new
    // installation gets its registry here too and reports 2 profiles.
    doctor: async () => {
      const found = (status: DoctorResult['status'], detail: string) =>
        ({ id: 'browser-profiles', label: 'Browser Profiles', status, detail }) as const
      try {
        const { pendingWipe, profiles } = await load()
        if (pendingWipe) return found('error', 'profile wipe recovery required')
        return found('ok', `registry v1 · ${profiles.length} profiles`)
      } catch (error) {
        const isCorrupt = (error as BrowserProfileError).code === 'corrupt'
        return found('error', `profile registry ${isCorrupt ? 'corrupt' : 'unavailable'}`)
      }
    },
  }
}

/** Leaves out profiles whose wipe has begun. */
function usable({ pendingWipe, ...registry }: BrowserProfileRegistryState): BrowserProfileOperationalState {
  const profiles = registry.profiles.filter(({ id }) => id !== pendingWipe?.profileId)
  const isDefaultGone = registry.defaultProfile === pendingWipe?.profileId
  return { ...registry, profiles, ...(isDefaultGone && { defaultProfile: profiles[0]!.id }) }
}

const has = ({ profiles }: BrowserProfileOperationalState, profileId: string) =>
  profiles.some(({ id }) => id === profileId)

function requireId(profileId: string): void {
  if (!isValidProfileId(profileId)) throw invalidError('invalid profile id')
}

/**
 * A pending wipe of any profile blocks the next, since the registry holds one record at a time.
 * Existence comes before the count, so an unknown id is 'not_found' even when one profile is left.
 */
function requireWipeable(registry: BrowserProfileRegistryState, profileId: string): void {
  if (registry.pendingWipe) throw pendingError()
  if (!has(registry, profileId)) throw profileNotFound()
  if (registry.profiles.length > 1) return
  const message = 'cannot wipe the last browser profile'
  throw new BrowserProfileError({ code: 'forbidden', message })
}
