import type { BrowserErrorCode, BrowserWipeReceipt } from '../../../shared/ipc/records/browser.ts'
import type { RemoteHost } from '../../../shared/ipc/records/hosts.ts'

/** The browsing identities of this installation. What fails does so with a `BrowserProfileError`. */
export interface BrowserProfileService {
  readonly readState: () => Promise<BrowserProfileOperationalState>
  /** The storage of a profile. One that is named for the first time, or again after its wipe, is made here. */
  readonly partitionName: (profileId: string) => Promise<string>
  /** Remembers that a page was opened with it. */
  readonly touchProfile: (profileId: string) => Promise<void>
  /** Ends the profile's pages and removes its storage. What cannot be removed goes when the application starts again. */
  readonly wipeProfile: (profileId: string) => Promise<Pick<BrowserWipeReceipt, 'status'>>
}

/** A profile that is being wiped is not in here. */
export interface BrowserProfileOperationalState {
  readonly defaultProfile: string
  readonly profiles: readonly BrowserProfileRecord[]
}

export interface BrowserProfileRecord {
  readonly id: string
  readonly label?: string
  readonly createdAt: string
  readonly lastUsedAt?: string
}

/** Says whether a profile may be used right now. Lives as long as the application. */
export interface BrowserProfileGate {
  /** Nothing while the profile is closed. */
  readonly snapshot: (profile: string) => BrowserProfileSnapshot | undefined
  /** False as soon as a wipe has begun since. */
  readonly isCurrent: (snapshot: BrowserProfileSnapshot) => boolean
  readonly disposition: (profile: string) => BrowserProfileDisposition | undefined
  /** Closes the profile for whoever holds the block. */
  readonly begin: (profile: string) => BrowserProfileBlockResult
  readonly commitDeleted: (block: BrowserProfileBlock) => boolean
  /** No caller yet: for a wipe that is given up before it has begun. */
  readonly cancelBeforeMutation: (block: BrowserProfileBlock) => boolean
  readonly markCreated: (profile: string) => BrowserProfileCreatedResult
}

export type BrowserProfileDisposition = 'open' | 'quiescing' | 'deleted'

export interface BrowserProfileSnapshot {
  readonly profile: string
  readonly epoch: bigint
}

/** Holds a profile closed. Only the very object that the gate gave counts, not a copy. */
export type BrowserProfileBlock = BrowserProfileSnapshot

type BrowserProfileBlockResult =
  | { readonly ok: true; readonly data: BrowserProfileBlock }
  | { readonly ok: false; readonly code: 'invalid' | 'busy' | 'deleted' }

type BrowserProfileCreatedResult =
  | { readonly ok: true; readonly data: BrowserProfileSnapshot }
  | { readonly ok: false; readonly code: 'invalid' | 'busy' }

/** What a wipe needs of the pages that are open. */
export interface ProfileSessions {
  /** Closes the profile at the gate and begins to end its pages, all in one turn. */
  readonly beginProfileQuiescence: (
    profileId: string,
    reason: string,
  ) =>
    | { readonly ok: true; readonly data: ProfileQuiescence }
    | { readonly ok: false; readonly code: BrowserErrorCode }
}

interface ProfileQuiescence {
  readonly block: BrowserProfileBlock
  /** Settles when the pages are really gone. */
  readonly completion: Promise<
    { readonly ok: true } | { readonly ok: false; readonly code: BrowserErrorCode }
  >
}

/** What a wipe needs of the agents' permissions. */
export interface ProfileCapabilities {
  /** Answers how many ended. */
  readonly revokeByProfile: (profileId: string, reason: 'profile_wipe') => number
}

/** As what this machine works among others: nothing until the operator has chosen a role. */
export interface StationIdentity {
  readonly hostId: string
  readonly role: 'command-center' | 'remote'
}

export interface BrowserHostCapabilityAuthority {
  readonly findHost: (hostId: string) => RemoteHost | undefined
  readonly station: () => StationIdentity | undefined
}

export type BrowserHostAdmission =
  | { readonly ok: true; readonly host: RemoteHost }
  | {
      readonly ok: false
      readonly code: 'invalid' | 'unsupported_capability'
      readonly reason:
        | 'invalid-host'
        | 'host-not-registered'
        | 'browser-not-declared'
        | 'station-identity-unavailable'
        | 'physical-host-mismatch'
      readonly message: string
    }

/** Whether agents may get permissions for pages at all. */
export type BrowserStationAdmission =
  | { readonly ok: true }
  | {
      readonly ok: false
      readonly message: string
      /** It may be different in a moment: nothing is given, and nothing is taken. */
      readonly isUnclear?: true
    }

export interface BrowserStationAdmissionAuthority {
  readonly admit: () => Promise<BrowserStationAdmission>
  readonly subscribe: (listener: () => void) => () => void
  readonly close: () => void
}
