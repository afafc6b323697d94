import type {
  LinuxAdministratorAuthorizationRequest,
  DeployRecoveryAction,
  HostsErrorCode,
  RemoteHost,
} from '../../shared/ipc/records/hosts.ts'
import type { SshRoute, SshTransport } from '../ssh/index.ts'
import type { LinuxAdministratorCredential } from './credential.ts'

export type DeployPlatform = 'darwin' | 'linux'

/** A machine that was reached, and has said what it is. */
export interface DeploymentTarget {
  readonly host: RemoteHost
  readonly endpoint: string
  readonly sshTarget: SshRoute
  readonly platform: { readonly platform: DeployPlatform; readonly kernelName: string }
  /** What was done so far, for the operator. */
  readonly progress: readonly string[]
}

export interface DeploymentInput {
  readonly ssh: SshTransport
  readonly target: DeploymentTarget
  /** The administrator's password of the other machine, for one release. */
  readonly credential?: LinuxAdministratorCredential | undefined
}

/** Installs this application on machines with one operating system. */
export interface RemoteDeploymentProvider {
  readonly platform: DeployPlatform
  readonly supportsBrowser: boolean
  /** Never rejects. */
  readonly deploy: (input: DeploymentInput) => Promise<DeployResult>
}

export type DeployErrorCode = HostsErrorCode | 'auth_required'

export interface DeployResult {
  readonly ok: boolean
  /** For the operator. */
  readonly detail: string
  readonly code?: DeployErrorCode
  readonly message?: string
  readonly stages: readonly string[]
  /**
   * Whether the station was proved running, the machine is as it was before, or nobody knows. With a failure,
   * "ready" means that something was left behind.
   */
  readonly disposition: 'ready' | 'not-started' | 'indeterminate'
  readonly version?: string
  readonly recoveryAction?: DeployRecoveryAction
  readonly authorizationRequest?: LinuxAdministratorAuthorizationRequest
  readonly unsupportedTarget?: UnsupportedTarget
}

export interface UnsupportedTarget {
  readonly kind: 'unsupported-target'
  readonly evidence: 'malformed' | 'unsupported'
  readonly reportedKernel?: string
  readonly platform?: DeployPlatform
}

type Facts = Partial<Omit<DeployResult, 'ok' | 'detail' | 'code' | 'message' | 'stages'>>

/** Ends a deploy. The message is for the operator, who knows by the disposition what has become of the machine. */
export class DeployFault extends Error {
  readonly code: DeployErrorCode
  readonly facts: Facts

  constructor(message: string, code: DeployErrorCode, facts: Facts = {}) {
    super(message)
    this.code = code
    this.facts = facts
  }
}

export const deployFailure = (
  { label }: RemoteHost,
  { message, code, facts }: DeployFault,
  stages: readonly string[],
): DeployResult => ({
  ok: false,
  detail: `${label}: ${message}`,
  code,
  message,
  stages,
  disposition: 'not-started',
  ...facts,
})

/** The failure as it is, or one with these words in its place. */
export const orFault =
  (message: string, code: DeployErrorCode, facts?: Facts) =>
  (error: unknown): never => {
    throw error instanceof DeployFault ? error : new DeployFault(message, code, facts)
  }
