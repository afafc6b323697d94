import { Data } from 'effect'

/** Fields that the page's answer takes from a failure: what went wrong, with which machine, and how far it had come. */
interface BoxFailure {
  readonly detail: string
  readonly boxId?: string
}

export class BoxCliUnavailableError extends Data.TaggedError('BoxCliUnavailableError')<BoxFailure> {}

export class BoxCliCommandError extends Data.TaggedError('BoxCliCommandError')<
  BoxFailure & { readonly operation: string; readonly exitCode?: number }
> {}

/** The tool said something that this application does not understand. */
export class BoxCliProtocolError extends Data.TaggedError('BoxCliProtocolError')<
  BoxFailure & { readonly operation: string }
> {}

export class BoxOwnershipNotFoundError extends Data.TaggedError('BoxOwnershipNotFoundError')<BoxFailure> {}

export class BoxFleetValidationError extends Data.TaggedError('BoxFleetValidationError')<BoxFailure> {}

export class BoxFleetAuthorizationError extends Data.TaggedError('BoxFleetAuthorizationError')<BoxFailure> {}

export type ProvisioningStage =
  | 'record-ownership'
  | 'prepare-ssh'
  | 'record-ssh-preparation'
  | 'verify-openssh'
  | 'enroll-host'
  | 'refresh-routing'

/** The machine exists and costs money, but is not a host yet. */
export class BoxFleetProvisioningError extends Data.TaggedError('BoxFleetProvisioningError')<
  BoxFailure & { readonly stage: ProvisioningStage }
> {}
