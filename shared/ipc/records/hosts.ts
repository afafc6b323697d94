import type { StationRole, StationSettings } from '../../settings/types.ts'

/** In the order in which they are listed. */
export const HOST_CAPABILITIES = ['terminal', 'browser', 'herdr', 'hermes'] as const
export type HostCapability = (typeof HOST_CAPABILITIES)[number]

export interface RemoteHost {
  readonly id: string
  readonly label: string
  readonly kind: 'local' | 'remote'
  readonly sshEndpoint?: string
  readonly sshIdentityFile?: string
  readonly sshHostKeyPolicy?: 'system' | 'accept-new'
  readonly capabilities: readonly HostCapability[]
  readonly hermesId?: string
  readonly appearance?: { readonly color?: string; readonly glyph?: string }
}

export type HostsErrorCode = 'validation' | 'conflict' | 'not_found' | 'io' | 'shutdown'

export type HostsResult =
  | { readonly ok: true; readonly hosts: readonly RemoteHost[] }
  | { readonly ok: false; readonly code: HostsErrorCode; readonly message: string }

/** How this machine gets on with another one, known without asking it. */
export interface MachineLink {
  readonly hostId: string
  readonly label: string
  /** Only a rented machine can be known to be stopped. */
  readonly state: 'connected' | 'connecting' | 'away' | 'stopped' | 'not-set-up'
  readonly away?: {
    readonly since: string
    readonly reason: string
    /** It answers, and cannot be used until the operator has done something for it. */
    readonly isUnusable?: true
  }
}

export interface DiscoveredPeers {
  readonly ok: true
  readonly peers: readonly DiscoveredPeer[]
}

export interface DiscoveredPeer {
  readonly name: string
  readonly addresses: readonly string[]
  readonly online: boolean
  readonly os?: string
}

/** "release" while another Ruvoded Center has it, "renew" when it needs a new identity, "make-room" on a full disk. */
export type HostStep = 'install' | 'start' | 'release' | 'configure' | 'renew' | 'make-room'

export interface HostConnectionResult {
  readonly ok: boolean
  readonly detail: string
  readonly latencyMs?: number
  readonly reachability?: 'reachable' | 'unreachable' | 'unknown'
  /** What has to be done there, or with it, before it can be worked with. */
  readonly next?: HostStep
  readonly protocol?: StationProtocolObservation
  readonly code?: HostsErrorCode
  readonly message?: string
}

export interface StationProtocolObservation {
  readonly compatibility: 'compatible' | 'deprecated' | 'update-required'
  readonly negotiatedProtocol?: number
  readonly legacy?: boolean
  readonly local?: StationProtocolDiagnostics
  readonly peer?: StationProtocolDiagnostics
}

export interface StationProtocolDiagnostics {
  readonly appVersion: string
  readonly stateSchemaVersion: number
  readonly support: {
    readonly preferred: number
    readonly compatibleFrom: number
    readonly warnBelow: number
  }
}

export interface HostConfigureResult {
  readonly ok: boolean
  readonly detail: string
  /** Something would be given up. With the operator's consent the same call does it. */
  readonly question?: string
  /** Under which id the machine is known from now on, when it is another one. */
  readonly hostId?: string
  readonly station?: StationSettings
  readonly code?: string
  readonly message?: string
}

export interface HostDeployInput {
  readonly id: string
  readonly authorization?: {
    readonly request: LinuxAdministratorAuthorizationRequest
    readonly password: string
  }
}

/** What exactly an administrator's password is asked for. It is handed back unchanged. */
export interface LinuxAdministratorAuthorizationRequest {
  readonly kind: 'linux-administrator-password'
  readonly hostId: string
  readonly endpoint: string
  readonly version: string
  readonly manifestSha256: string
  readonly debSha256: string
  readonly inventorySha256: string
}

export interface HostDeployResult {
  readonly ok: boolean
  readonly detail: string
  readonly code?: string
  readonly message?: string
  readonly stages?: readonly string[]
  readonly outcome?: 'ready' | 'failed' | 'indeterminate'
  readonly packageState?: 'present' | 'previous' | 'unknown'
  readonly role?: 'remote' | 'previous' | 'unknown'
  readonly version?: string
  readonly lastSeen?: string
  readonly statusRecorded?: boolean
  readonly recoveryAction?: DeployRecoveryAction
  readonly authorizationRequest?: LinuxAdministratorAuthorizationRequest
}

export type DeployRecoveryAction =
  | { readonly kind: 'close-active-orlend-terminals'; readonly activeTerminalSessions: number }
  | { readonly kind: 'restore-terminal-live-work-observation' }
  | { readonly kind: 'bootstrap-linux-release-installer' }
  | { readonly kind: 'repair-linux-release-transaction' }
  | { readonly kind: 'retry-linux-release-install' }

export type DeployCapabilities =
  | {
      readonly ok: true
      readonly stationRole: StationRole | ''
      readonly release: { readonly managedRemoteDeploy: boolean; readonly darwinRemoteDeploy: boolean }
      readonly operator: { readonly remoteManagedInstalls: boolean }
      readonly effective: { readonly deployRemote: boolean }
      readonly detail: { readonly deployRemote?: string }
    }
  | { readonly ok: false; readonly code: 'io'; readonly message: string }

export interface BoxAvailability {
  readonly ok: boolean
  readonly available: boolean
  readonly authenticated: boolean
  readonly healthy: boolean
  readonly detail: string
  readonly executable?: string
  readonly version?: string
  readonly account?: string
  readonly message?: string
}

export interface BoxResourceRow {
  readonly boxId: string
  /** Only when the machine is enrolled as a host. */
  readonly hostId?: string
  /** The host that it is for the fleet, also while it is stopped. */
  readonly fleetId?: string
  readonly name: string
  readonly ip: string | null
  /** In the words of its provider; "unknown" when he does not know it any more. */
  readonly state: string
  readonly createdAt: string | null
  readonly updatedAt: string | null
  readonly enrolledAt: string
  readonly sshPreparedAt?: string
  readonly sshVerifiedAt?: string
}

export interface BoxFailure {
  readonly ok: false
  readonly code: string
  readonly message: string
  /** The machine that exists although its provisioning stopped. */
  readonly recoveryBoxId?: string
  readonly provisioningStage?: string
}

export type BoxListResult = { readonly ok: true; readonly boxes: readonly BoxResourceRow[] } | BoxFailure
export type BoxRemoval =
  | { readonly ok: true }
  | BoxFailure
  /** Nothing was done yet: the operator decides. */
  | { readonly ok: false; readonly question: string }
export type BoxResult = { readonly ok: true; readonly box: BoxResourceRow } | BoxFailure
