/*
 * Names what can go wrong between a Ruvoded Center and its Remotes, puts it into words for the
 * operator, and decides whether trying again can help. `invariant` builds errors from a fixed
 * table of reasons, `describeFleetFailure` words the failure of a peer together with its cause,
 * and `isRetryable` sorts errors by their tag. A new reason belongs in the table first, because
 * the types of the others are derived from its keys.
 */
import { Data } from 'effect'
import type { InstallationId } from '../../shared/work/types.ts'
import { describeSshError, isRefusedKey } from '../ssh/index.ts'
import { StationPeerRejectedError } from './session/failures.ts'

export const HOW_TO_RENEW =
  'it needs an identity of its own. Quit Orlend there, move the folder ~/.orlend/state away, start Orlend again, and configure the machine then.'

/** A Remote is not what the Ruvoded Center believes, or not ready yet. */
export class StationPropagationInvariantError extends Data.TaggedError('StationPropagationInvariantError')<{
  readonly reason: keyof typeof INVARIANTS
  readonly message: string
}> {}

/**
 * Must stay below `HOW_TO_RENEW`, which is put into one of the texts as soon as the module loads.
 */
const INVARIANTS = {
  'command-center-role-required': 'only a configured Ruvoded Center may propagate fleet state',
  'station-identity-mismatch': 'Remote status does not match the enrolled Station identity',
  'remote-configuration-required': 'fleet propagation requires a configured Remote',
  'station-host-mismatch': 'Remote configuration host does not match the enrolled fleet route',
  'command-center-mismatch': 'Remote is paired to a different Ruvoded Center',
  'database-unavailable': 'Remote database is not ready for propagation',
  'work-control-unavailable': 'Remote work control is not ready for propagation',
  'simulation-unavailable': 'Remote simulation is not ready for propagation',
  'session-unavailable': 'Remote persistent Station session is not ready',
  'remote-outdated':
    'this Ruvoded Center was restored from a backup, and the version of Orlend there cannot send again what is missing here: update Orlend on that machine',
  'remote-restored': `its records do not go on where they were, as after a backup was restored there or its disk was copied: ${HOW_TO_RENEW}`,
  'projection-stale': 'Remote projection is ahead of Ruvoded Center authority',
  'projection-conflict': 'Remote holds different content for the Ruvoded Center generation',
  'projection-result-mismatch': 'Remote did not activate the projection it acknowledged',
  'report-round-limit': 'Station report did not converge within 32 rounds',
} as const

/**
 * Takes the message from the table, so that reason and text cannot drift apart.
 */
export const invariant = (reason: keyof typeof INVARIANTS) =>
  new StationPropagationInvariantError({ reason, message: INVARIANTS[reason] })

/** There is no way to the machine. */
export class StationPeerRouteResolutionError extends Data.TaggedError('StationPeerRouteResolutionError')<{
  readonly hostId: string
  readonly reason: 'missing-route' | 'invalid-route' | 'platform-unavailable'
  readonly message: string
  readonly cause?: unknown
}> {}

export class StationFleetPeerUnavailable extends Data.TaggedError('StationFleetPeerUnavailable')<{
  readonly hostId: string
  readonly stationInstallationId?: InstallationId
  readonly reason:
    | 'not-enrolled'
    | 'route-unavailable'
    | 'connection-failed'
    | 'update-required'
    | 'set-up-anew'
    | 'synchronization-failed'
    | 'deadline'
    | 'stopped'
  readonly message: string
  readonly cause?: unknown
}> {}

/** "Station synchronization failed: Remote is paired to a different Ruvoded Center" */
export function describeFleetFailure(error: StationFleetPeerUnavailable): string {
  if (error.reason === 'not-enrolled') return 'Station is not enrolled in the persistent fleet'
  // Comes before the general wording, which would name the peer's rejection instead of what the
  // operator can do about it.
  if (cannotWrite(error)) {
    return 'it cannot write to its database, as when its disk is full. It goes on by itself once there is room'
  }
  const cause = describeSshError(error)
  // With the message `Station synchronization failed` and another cause, both are joined by a
  // colon. If the description is the message itself, joining would say it twice; for a refused key
  // the description stands alone.
  return cause === error.message || isRefusedKey(error) ? cause : `${error.message}: ${cause}`
}

/** The machine answers, but cannot store what it is sent. */
export const cannotWrite = ({ cause }: StationFleetPeerUnavailable): boolean =>
  cause instanceof StationPeerRejectedError && cause.code === 'unavailable'

/**
 * `satisfies` makes a misspelt reason a compile error, while the set stays one of plain strings,
 * so that `isRetryable` can ask it about a value of unknown type.
 */
const BEFORE_LONG: ReadonlySet<string> = new Set([
  'database-unavailable',
  'work-control-unavailable',
  'simulation-unavailable',
  'session-unavailable',
  'report-round-limit',
] satisfies (keyof typeof INVARIANTS)[])

/** What may pass by itself. Everything else waits until somebody changes something. */
export function isRetryable(error: unknown): boolean {
  // Accepts whatever was thrown: null and undefined become an empty object, have no tag and end in
  // the default case. Fields are read without checks, so each case compares with an exact value.
  const { _tag, reason, retryable, peerProtocol } = (error ?? {}) as Readonly<Record<string, unknown>>
  switch (_tag) {
    // The machine was a Remote when it was enrolled. Whatever else it answers may be the words of a start file, and pass.
    case 'StationPeerRouteResolutionError':
      // A missing or invalid route stays as it is until somebody changes the settings.
      return reason === 'platform-unavailable'
    case 'StationPeerExchangeError':
      // Once the peer has stated its protocol, asking again would bring the same answer.
      return peerProtocol === undefined
    case 'StationPeerRejectedError':
      // The peer decides; anything but an explicit `true` counts as final.
      return retryable === true
    case 'StationPropagationInvariantError':
      return BEFORE_LONG.has(String(reason))
    case 'StationPeerSessionProtocolError':
    case 'StationApiInvariantError':
      return false
    default:
      // Unknown errors, such as a plain `Error`, are tried again. So is a
      // `StationFleetPeerUnavailable`, whose tag has no case here: pass the cause if the cause is
      // to decide.
      return true
  }
}
