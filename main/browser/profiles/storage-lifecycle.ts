/*
 * Wipes the stored data of one browser profile in stages, and runs one stage at a time. The
 * preparation checks the paths and records which session and folders they stand for. The live
 * stage uses that record once: it closes the profile, ends its pages, checks that the record still
 * holds, then flushes and clears the session. The cold stage removes the folder and commits the
 * deletion at the gate. The stages share the state of one closure: the running operations, the
 * last preparation and the block of an emptied profile. Shutdown refuses new stages, and the drain
 * waits for running ones until a deadline.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import type { Partition, Views } from '../../../platform/views/types.ts'
import { allSettledBefore } from '../../base/deadlines.ts'
import { partitionNameForProfile } from '../rules.ts'
import type { BrowserStorageDrainReceipt, BrowserStorageShutdownPrecommit } from '../types.ts'
import type { BrowserProfilePendingWipe } from './profile-tables.ts'
import { removeStorage } from './remove-storage.ts'
import { BrowserProfileStorageError } from './storage-error.ts'
import {
  DEFAULT_FILE_SYSTEM,
  type DirectoryIdentity,
  sameIdentity,
  validateDirectory,
  validateExistingAncestorPrefix,
} from './storage-folders.ts'
import { areWipePathsValid, type ProfileStoragePaths } from './storage-paths.ts'
import type {
  BrowserProfileBlock,
  BrowserProfileGate,
  ProfileCapabilities,
  ProfileSessions,
} from './types.ts'

/**
 * Bounds flush and clear separately, so the two together may take up to 30 seconds.
 */
const LIVE_CLEAR_STEP_TIMEOUT_MS = 15_000
/**
 * Covers all rounds of a drain together, not each round.
 */
const STORAGE_DRAIN_TIMEOUT_MS = 45_000

/** The part of the views that a wipe needs. */
export interface BrowserProfileStoragePlatform extends Pick<Views, 'roots'> {
  readonly fromPartition: (
    name: string,
  ) => Pick<Partition, 'isPersistent' | 'storagePath' | 'flush' | 'clear'>
}

export interface BrowserProfileStorageLifecycle {
  /** Finds out what a wipe would remove, and changes nothing. */
  readonly prepare: (
    wipe: Pick<BrowserProfilePendingWipe, 'wipeId' | 'profileId'>,
  ) => Promise<ProfileStoragePaths>
  /** Ends the profile's pages and empties its storage. The profile stays closed until that is removed. */
  readonly executeLive: (wipe: BrowserProfilePendingWipe) => Promise<void>
  /**
   * Removes the storage, either after `executeLive` or before any page is opened. Goes on from wherever an earlier try
   * has come to.
   */
  readonly recoverCold: (wipe: BrowserProfilePendingWipe) => Promise<void>
  readonly beginShutdown: () => BrowserStorageShutdownPrecommit
  readonly drainOnQuit: () => Promise<BrowserStorageDrainReceipt>
}

interface Options {
  readonly platform: BrowserProfileStoragePlatform
  readonly sessions: ProfileSessions
  readonly capabilities: ProfileCapabilities
  readonly profileGate: BrowserProfileGate
  readonly files?: typeof DEFAULT_FILE_SYSTEM
}

/**
 * What executeLive compares with just before it clears. When storage is undefined here, it must
 * still be undefined then.
 */
interface Prepared {
  readonly wipeId: string
  readonly session: ReturnType<BrowserProfileStoragePlatform['fromPartition']>
  readonly userData: DirectoryIdentity
  readonly sessionData: DirectoryIdentity
  readonly storage: DirectoryIdentity | undefined
}

interface Operation {
  readonly label: string
  readonly outcome: Promise<unknown>
}

export function makeBrowserProfileStorageLifecycle({
  platform,
  sessions,
  capabilities,
  profileGate,
  files = DEFAULT_FILE_SYSTEM,
}: Options): BrowserProfileStorageLifecycle {
  // Holds whole stages, while clears holds the flush and clear steps within executeLive. A step
  // that runs in time therefore has an entry in both sets.
  const operations = new Set<Operation>()
  /** The browser may go on with these after a wipe has given up. */
  const clears = new Set<Operation>()
  // Both prepare and executeLive reset this before their first await, so a failed try never leaves
  // an older preparation usable.
  let prepared: Prepared | undefined
  /** Of the wipe that has emptied its storage: no browser works there any more. */
  let emptied: { readonly wipeId: string; readonly block: BrowserProfileBlock } | undefined
  let isShutDown = false
  let draining: Promise<BrowserStorageDrainReceipt> | undefined

  const alone = <A>(label: string, work: () => Promise<A>): Promise<A> => {
    // Both sets count. After a step has timed out, executeLive is over and gone from operations,
    // but the step may still run in clears, and recoverCold must not remove files under it.
    if (isShutDown || operations.size + clears.size > 0) {
      return Promise.reject(new BrowserProfileStorageError('gate_blocked'))
    }
    // No await lies between the check and this registration, so of two calls made in a row the
    // second is refused.
    return tracked(operations, label, work())
  }

  const prepare = async ({ wipeId, profileId }: Pick<BrowserProfilePendingWipe, 'wipeId' | 'profileId'>) => {
    prepared = undefined
    // The wipe has no paths at this point, so the roots are taken as they are. Later stages pass
    // the wipe with its paths and have the roots compared.
    const { userData, sessionData } = await currentRoots()
    const session = platform.fromPartition(partitionNameForProfile(profileId))
    // A session that lives only in memory has no folder to remove.
    if (!session.isPersistent()) throw new BrowserProfileStorageError('session_not_persistent')
    const storagePath = session.storagePath()
    if (storagePath === undefined) throw new BrowserProfileStorageError('session_unavailable')
    const paths = { storagePath, userDataPath: userData.path, sessionDataPath: sessionData.path }
    // With /data for both roots, a storage path of /data/p passes. The path /data itself fails,
    // because its relative path is empty, and a wipe of it would take the whole session folder.
    if (!areWipePathsValid(paths)) throw new BrowserProfileStorageError('unsafe_path', storagePath)
    const storage = await validateExistingAncestorPrefix(files, sessionData.path, storagePath)
    prepared = { wipeId, session, userData, sessionData, storage }
    return paths
  }

  const executeLive = async (wipe: BrowserProfilePendingWipe) => {
    const before = prepared
    prepared = undefined
    // This also refuses a wipe when nothing was prepared, because undefined differs from every
    // wipeId.
    if (before?.wipeId !== wipe.wipeId) throw new BrowserProfileStorageError('path_changed', wipe.storagePath)
    const block = await closeProfile(wipe.profileId)
    await requireUnchanged(before, wipe)
    await clear('flush', () => before.session.flush())
    await clear('browser_data', () => before.session.clear())
    // Set only after both steps have succeeded. A recoverCold with the same wipeId then goes on
    // with this block and does not ask the gate for another.
    emptied = { wipeId: wipe.wipeId, block }
  }

  const closeProfile = async (profileId: string) => {
    const quiescing = sessions.beginProfileQuiescence(profileId, 'browser profile wipe')
    if (!quiescing.ok) throw quiescenceFailure(quiescing.code)
    if (profileGate.disposition(profileId) !== 'quiescing') {
      throw new BrowserProfileStorageError('gate_blocked')
    }
    try {
      // Permissions end before the wait for the pages below, so agents lose them while pages are
      // still closing.
      capabilities.revokeByProfile(profileId, 'profile_wipe')
    } catch (cause) {
      throw new BrowserProfileStorageError('capability_revoke_failed', undefined, cause)
    }
    const ended = await quiescing.data.completion
    if (!ended.ok) throw quiescenceFailure(ended.code)
    return quiescing.data.block
  }

  /** Ending the pages took its time, and what is emptied now must be what the operator's wipe was recorded for. */
  const requireUnchanged = async (before: Prepared, wipe: BrowserProfilePendingWipe) => {
    const session = platform.fromPartition(wipe.partition)
    if (session !== before.session || session.storagePath() !== wipe.storagePath) {
      throw new BrowserProfileStorageError('path_changed', wipe.storagePath)
    }
    const { userData, sessionData } = await currentRoots(wipe)
    if (!sameIdentity(userData, before.userData) || !sameIdentity(sessionData, before.sessionData)) {
      throw new BrowserProfileStorageError('root_changed', wipe.userDataPath)
    }
    const storage = await validateExistingAncestorPrefix(files, sessionData.path, wipe.storagePath)
    // Either side may be undefined, hence the deep comparison. Two absent values count as
    // unchanged, while a folder that has appeared since the preparation does not.
    if (!isDeepStrictEqual(storage, before.storage)) {
      throw new BrowserProfileStorageError('path_changed', wipe.storagePath)
    }
  }

  // The deadline bounds only the waiting. A late step is not cancelled: it stays in clears until
  // it settles, which keeps alone from starting another stage.
  const clear = async (label: string, step: () => Promise<void>) => {
    const deadline = performance.now() + LIVE_CLEAR_STEP_TIMEOUT_MS
    const [outcome] = (await allSettledBefore([tracked(clears, label, step())], deadline)) ?? []
    if (!outcome) throw new BrowserProfileStorageError('storage_clear_timeout')
    if (outcome.status === 'rejected') {
      throw new BrowserProfileStorageError('storage_clear_failed', undefined, outcome.reason)
    }
  }

  const recoverCold = async (wipe: BrowserProfilePendingWipe) => {
    // A wipe emptied in this process already has its block. Otherwise, as after a restart, the
    // gate has to give one first.
    const block = emptied?.wipeId === wipe.wipeId ? emptied.block : close(wipe.profileId)
    const { sessionData } = await currentRoots(wipe)
    await removeStorage(files, sessionData, wipe)
    // Comes last, so a removal that throws leaves the deletion uncommitted and the wipe can be
    // tried again.
    if (!profileGate.commitDeleted(block)) throw new BrowserProfileStorageError('gate_commit_failed')
  }

  const close = (profileId: string) => {
    const closed = profileGate.begin(profileId)
    if (!closed.ok) throw new BrowserProfileStorageError('gate_blocked')
    return closed.data
  }

  const currentRoots = async (expected?: ProfileStoragePaths) => {
    const { userDataPath, sessionDataPath } = platform.roots()
    if (
      expected &&
      (userDataPath !== expected.userDataPath || sessionDataPath !== expected.sessionDataPath)
    ) {
      throw new BrowserProfileStorageError('root_changed', expected.userDataPath)
    }
    return {
      userData: await validateDirectory(files, userDataPath),
      sessionData: await validateDirectory(files, sessionDataPath),
    }
  }

  const active = () => ({
    activeOperations: labels(operations),
    activeRawClearOperations: labels(clears),
  })
  // May be called repeatedly: the flag is never reset, and each call reports what runs at that
  // moment.
  const beginShutdown = () => {
    isShutDown = true
    return { epoch: 1, ...active() }
  }

  const drain = async (): Promise<BrowserStorageDrainReceipt> => {
    const { epoch } = beginShutdown()
    const deadline = performance.now() + STORAGE_DRAIN_TIMEOUT_MS
    const seen = new Set<Operation>()
    const outcomes: PromiseSettledResult<unknown>[] = []
    let rounds = 0
    let timedOut = false
    // A wipe that still runs begins new steps.
    while (!timedOut) {
      // If the drain starts during the flush, its first round awaits execute_live and flush. The
      // browser_data step then gets a round of its own only if it timed out and so outlives
      // execute_live.
      const round = [...operations, ...clears].filter((operation) => !seen.has(operation))
      if (round.length === 0) break
      rounds++
      round.forEach((operation) => seen.add(operation))
      const settled = await allSettledBefore(
        round.map(({ outcome }) => outcome),
        deadline,
      )
      if (settled) outcomes.push(...settled)
      else timedOut = true
      // Gives the callbacks of tracked a turn to take out what has settled before the sets are
      // read again.
      await nextTurn()
    }
    const fulfilled = outcomes.filter(({ status }) => status === 'fulfilled').length
    // Here clean means that nothing is left running, not that all went well: one failed wipe gives
    // rejected 1 and clean true. A round that times out adds its labels to operations but nothing
    // to settled.
    return {
      epoch,
      clean: !timedOut && operations.size + clears.size === 0,
      operations: labels(seen),
      settled: outcomes.length,
      fulfilled,
      rejected: outcomes.length - fulfilled,
      rounds,
      timedOut,
      ...active(),
    }
  }

  // The three stages go through alone. The shutdown methods do not, since they must work while a
  // wipe runs.
  return {
    prepare: (wipe) => alone('prepare', () => prepare(wipe)),
    executeLive: (wipe) => alone('execute_live', () => executeLive(wipe)),
    recoverCold: (wipe) => alone('recover_cold', () => recoverCold(wipe)),
    beginShutdown,
    drainOnQuit: () => (draining ??= drain().finally(() => (draining = undefined))),
  }
}

/**
 * Handling both outcomes with the same callback keeps this side chain from rejecting, so a failure
 * reaches only those who use the returned promise.
 */
function tracked<A>(among: Set<Operation>, label: string, outcome: Promise<A>): Promise<A> {
  const operation = { label, outcome }
  among.add(operation)
  const settled = () => among.delete(operation)
  outcome.then(settled, settled)
  return outcome
}

const labels = (operations: Iterable<Operation>) => Array.from(operations, ({ label }) => label)

const quiescenceFailure = (code: string) =>
  new BrowserProfileStorageError(code === 'timeout' ? 'quiescence_timeout' : 'quiescence_failed')
