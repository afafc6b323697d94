/*
 * Stores the profile registry in SQL tables and reads it back as one state: the settings, the
 * profiles in their order and a wipe that may be pending. Reading checks every value, and a single
 * unsound one makes the whole registry corrupt. The functions open no transaction themselves;
 * those that write in several steps rely on the caller's to keep the steps together.
 */
import type { StateReader, StateWriter } from '../../state/index.ts'
import { partitionNameForProfile } from '../rules.ts'
import { isUtf8WithinLimit } from '../utf8.ts'
import { BrowserProfileError, corruptError, invalidError } from './profile-error.ts'
import { areWipePathsValid, type ProfileStoragePaths } from './storage-paths.ts'
import type { BrowserProfileRecord, BrowserProfileOperationalState } from './types.ts'

const CONFIG_VERSION = 1
/**
 * Counted over the stored rows, so a profile whose wipe is pending still takes up a place.
 */
const MAX_PROFILES = 64
const MAX_LABEL_BYTES = 128
const FIRST_PROFILES = { personal: 'Personal', work: 'Work' }
/** For columns that must be filled. How many pages there may be stands in the operator's settings. */
const MAX_WARM_SESSIONS = 3
const MAX_VISIBLE_SURFACES = 2

/** A wipe that has been recorded is finished some day, whatever happens to the process that began it. */
export interface BrowserProfilePendingWipe extends ProfileStoragePaths {
  readonly wipeId: string
  readonly profileId: string
  readonly partition: string
  readonly requestedAt: string
}

/** All profiles, one that is being wiped included. */
export interface BrowserProfileRegistryState extends BrowserProfileOperationalState {
  readonly pendingWipe?: BrowserProfilePendingWipe
}

/** The first use makes the first profiles. */
export function readOrCreateRegistry(db: StateWriter, now: string): BrowserProfileRegistryState {
  const stored = readStoredState(db)
  if (stored) return stored
  // The order of the keys becomes the sort order: 'personal' gets 0 and 'work' 1. This is also the
  // order in which a successor to a wiped default is sought.
  for (const profileId of Object.keys(FIRST_PROFILES)) insertProfile(db, profileId, now)
  db.run(
    `INSERT INTO browser_profile_settings
       (singleton, version, default_profile, max_warm_sessions, max_visible_surfaces)
     VALUES (1, ?, 'personal', ?, ?)`,
    [CONFIG_VERSION, MAX_WARM_SESSIONS, MAX_VISIBLE_SURFACES],
  )
  // Read back and not put together by hand, so the first answer passes the same checks as later
  // ones.
  return readStoredState(db)!
}

/**
 * Undefined means a new installation, with neither settings nor profiles. Profiles without
 * settings are corrupt and are not filled up with new defaults.
 */
export function readStoredState(db: StateReader): BrowserProfileRegistryState | undefined {
  const settings = db.get<Omit<BrowserProfileOperationalState, 'profiles'>>(
    'SELECT default_profile AS defaultProfile FROM browser_profile_settings WHERE singleton = 1',
  )
  const rows = db.all<{ id: string; label: string | null; createdAt: string; lastUsedAt: string | null }>(
    `SELECT id, label, created_at AS createdAt, last_used_at AS lastUsedAt
     FROM browser_profiles ORDER BY sort_order`,
  )
  if (!settings && rows.length === 0) return undefined
  // Columns that are null are left out of the record, so the checks below need to know only
  // undefined.
  const profiles = rows.map(({ id, label, createdAt, lastUsedAt }): BrowserProfileRecord => ({
    id,
    createdAt,
    ...(label && { label }),
    ...(lastUsedAt && { lastUsedAt }),
  }))
  const pendingWipe = db.get<BrowserProfilePendingWipe>(
    `SELECT wipe_id AS wipeId, profile_id AS profileId, partition, requested_at AS requestedAt,
       storage_path AS storagePath, user_data_path AS userDataPath, session_data_path AS sessionDataPath
     FROM browser_profile_pending_wipe WHERE singleton = 1`,
  )
  if (!settings || !profiles.every(isSound) || (pendingWipe && !isSoundWipe(pendingWipe))) {
    throw corruptError()
  }
  return { ...settings, profiles, ...(pendingWipe && { pendingWipe }) }
}

/** A label as it is stored. An empty one is none. */
export const isCanonicalLabel = (label: string): boolean =>
  label.trim() === label && isUtf8WithinLimit(label, MAX_LABEL_BYTES) && !/[\u0000-\u001f\u007f]/.test(label)

/**
 * The label has to pass the same check on reading as on creation, so a value edited in the
 * database is noticed.
 */
const isSound = ({ label, createdAt, lastUsedAt }: BrowserProfileRecord) =>
  (label === undefined || isCanonicalLabel(label)) &&
  isTimestamp(createdAt) &&
  (lastUsedAt === undefined || isTimestamp(lastUsedAt))

/** A folder is deleted for what is written here. */
const isSoundWipe = (wipe: BrowserProfilePendingWipe) =>
  /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i.test(wipe.wipeId) &&
  isTimestamp(wipe.requestedAt) &&
  areWipePathsValid(wipe)

/**
 * The text has to survive a round trip: '2026-01-01' parses, but comes back as
 * '2026-01-01T00:00:00.000Z' and is refused. The test for NaN comes first because toISOString
 * throws on an invalid date.
 */
function isTimestamp(text: string): boolean {
  const time = new Date(text)
  return !Number.isNaN(time.getTime()) && time.toISOString() === text
}

/**
 * Leaving the label out gives 'personal' and 'work' their first labels; null means none. The limit
 * is tested before duplicates, so with 64 rows even an id that exists is answered with the limit.
 */
export function insertProfile(
  db: StateWriter,
  profileId: string,
  now: string,
  label: string | null = firstLabelOf(profileId),
): void {
  const stored = db.all<{ id: string }>('SELECT id FROM browser_profiles')
  if (stored.length >= MAX_PROFILES) {
    throw new BrowserProfileError({ code: 'forbidden', message: 'profile limit reached' })
  }
  if (stored.some(({ id }) => id === profileId)) throw invalidError('profile already exists')
  // In an empty table max is null, so the first row gets 0; after that each new one goes behind
  // the highest.
  db.run(
    `INSERT INTO browser_profiles (id, label, created_at, sort_order)
     SELECT ?, ?, ?, coalesce(max(sort_order) + 1, 0) FROM browser_profiles`,
    [profileId, label, now],
  )
}

/**
 * Searches the own entries, so an id like 'constructor' does not pick up something inherited.
 * 'team' gives null.
 */
const firstLabelOf = (profileId: string) =>
  Object.entries(FIRST_PROFILES).find(([id]) => id === profileId)?.[1] ?? null

/** The profile for new pages of one canvas, where it has one. */
export const selectCanvasDefault = (db: StateReader, canvasName: string): string | undefined =>
  db.get<{ profileId: string }>(
    'SELECT profile_id AS profileId FROM browser_profile_canvas_defaults WHERE canvas_name = ?',
    [canvasName],
  )?.profileId

/**
 * Written as singleton 1, the row that readStoredState looks for. The partition is derived from
 * the profile id again and not taken from the given record.
 */
export function insertPendingWipe(
  db: StateWriter,
  { wipeId, profileId, requestedAt, storagePath, userDataPath, sessionDataPath }: BrowserProfilePendingWipe,
): void {
  db.run(
    `INSERT INTO browser_profile_pending_wipe (singleton, wipe_id, profile_id, partition, requested_at, stage,
       storage_path, user_data_path, session_data_path)
     VALUES (1, ?, ?, ?, ?, 'live_clear_pending', ?, ?, ?)`,
    [
      wipeId,
      profileId,
      partitionNameForProfile(profileId),
      requestedAt,
      storagePath,
      userDataPath,
      sessionDataPath,
    ],
  )
}

/** Its storage is empty; only the folder is still to go. */
export function markCleared(db: StateWriter, wipeId: string): void {
  // Reading the registry does not fetch the stage, and recovery runs the same steps in either one.
  db.run(`UPDATE browser_profile_pending_wipe SET stage = 'restart_delete_pending' WHERE wipe_id = ?`, [
    wipeId,
  ])
}

/**
 * Whatever refers to the profile is redirected or removed before its own row goes. The caller
 * picks the next default, which has to be a profile that remains.
 */
export function deleteWipedProfile(db: StateWriter, profileId: string, nextDefault: string): void {
  db.run('UPDATE browser_profile_settings SET default_profile = ?', [nextDefault])
  db.run('DELETE FROM browser_profile_canvas_defaults WHERE profile_id = ?', [profileId])
  db.run('DELETE FROM browser_profile_pending_wipe')
  db.run('DELETE FROM browser_profiles WHERE id = ?', [profileId])
}
