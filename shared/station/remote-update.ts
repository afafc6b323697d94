/**
 * Works out from version strings and an install phase how the update of a Remote stands and which
 * label that gets. A phase other than quiet decides the status alone; only in a quiet one are the
 * installed and the available version compared. The functions keep no state, and versions are
 * trimmed before they are compared, so stray blanks around them change nothing.
 */
export type RemoteUpdateStatusKind =
  | 'up-to-date'
  | 'update-available'
  | 'waiting-for-idle'
  | 'downloading'
  | 'installing'
  | 'restarting'
  | 'updated'
  | 'failed-retry'

export interface RemoteUpdateStatus {
  readonly installedVersion?: string
  readonly availableVersion?: string
  readonly updateStatus: RemoteUpdateStatusKind
}

export interface RemoteUpdatePhase {
  readonly kind:
    | 'quiet'
    | 'waiting-for-idle'
    | 'downloading'
    | 'installing'
    | 'restarting'
    | 'updated'
    | 'failed'
}

export const REMOTE_UPDATE_IDLE_PRODUCT_COPY =
  'Orlend never force-closes an active Remote terminal to install an update. Busy Remotes wait until their terminal sessions have ended.'

const LABELS: Record<RemoteUpdateStatusKind, string> = {
  'up-to-date': 'Up to date',
  'update-available': 'Update available',
  'waiting-for-idle': 'Waiting for idle',
  downloading: 'Downloading',
  installing: 'Installing',
  restarting: 'Restarting',
  updated: 'Updated',
  'failed-retry': 'Failed — Retry',
}

export const remoteUpdateStatusLabel = (kind: RemoteUpdateStatusKind): string => LABELS[kind]

/** A Remote is never offered a release that the Ruvoded Center does not run itself. */
export function resolveRemoteAvailableForStatus(feed: string | undefined, center: string) {
  // A blank feed becomes undefined here and is then treated like a missing one.
  const feedVersion = feed?.trim() || undefined
  const centerVersion = center.trim()
  // Tests for a difference, not for an order. With feed 1.4.0 and center 1.3.0 it is true, so the
  // status is measured against 1.3.0 and no release version is given. Without a feed it is false,
  // and the center's version serves as both.
  const feedAhead = feedVersion !== undefined && feedVersion !== centerVersion
  return {
    feedVersion,
    feedAhead,
    availableForStatus: centerVersion,
    availableRemoteReleaseVersion: feedAhead ? undefined : centerVersion,
  }
}

export function deriveRemoteUpdateStatus(
  installed: string | undefined,
  available: string | undefined,
  phase: RemoteUpdatePhase = { kind: 'quiet' },
): RemoteUpdateStatus {
  const installedVersion = installed?.trim()
  const availableVersion = available?.trim()
  // Spreading undefined or an empty text adds nothing, so a version that is missing or blank
  // leaves its key out instead of setting it to undefined.
  return {
    ...(installedVersion && { installedVersion }),
    ...(availableVersion && { availableVersion }),
    updateStatus: statusIn(phase, installedVersion, availableVersion),
  }
}

function statusIn(
  { kind }: RemoteUpdatePhase,
  installed?: string,
  available?: string,
): RemoteUpdateStatusKind {
  // The only phase whose name differs from its status. Once it and quiet are ruled out, the
  // remaining kinds are status kinds too and pass through unchanged.
  if (kind === 'failed') return 'failed-retry'
  if (kind !== 'quiet') return kind
  // With either version unknown there is nothing to compare, and the result is 'up-to-date'.
  return installed && available && isOlder(installed, available) ? 'update-available' : 'up-to-date'
}

/**
 * Compares runs of digits as numbers, so 1.9.0 is older than 1.10.0. Compared character by
 * character, the 9 would come after the 1 and turn the answer round.
 */
const isOlder = (version: string, than: string) => version.localeCompare(than, 'en', { numeric: true }) < 0

/** Whether Remotes may be brought up to date without being asked for one by one. */
export function shouldAutoWalkRemoteUpdate(
  availableRelease: string | undefined,
  center: string,
  remoteManagedInstalls: boolean,
): boolean {
  const release = availableRelease?.trim()
  // The test for an empty release matters: a blank release and a blank center would otherwise be
  // equal and pass.
  return remoteManagedInstalls && !!release && release === center.trim()
}
