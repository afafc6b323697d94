import { Data } from 'effect'
import type { InstallationId } from '../../shared/work/types.ts'
import { messageOf } from '../../shared/message-of.ts'
import { StateEngineError } from '../state/index.ts'
import type { WorkLogicalSequence } from './record-ids.ts'
import type { WorkRejectionReason } from './records.ts'

export type WorkAuthorityReason = Exclude<
  WorkRejectionReason,
  'capability-denied' | 'locality-mismatch' | 'projection-conflict'
>

/** The rules of work refuse a change. */
export class WorkAuthorityError extends Data.TaggedError('WorkAuthorityError')<{
  readonly reason: WorkAuthorityReason
  readonly message: string
}> {}

/** The report of a peer is refused as a whole. */
export class WorkReplicationError extends Data.TaggedError('WorkReplicationError')<{
  readonly reason:
    | 'direction-mismatch'
    | 'integrity'
    | 'identity-conflict'
    | 'causal-conflict'
    | 'cursor-regression'
    | 'sequence-gap'
    | 'response-capacity'
  readonly senderInstallationId: InstallationId
  /** Of the record or acknowledgement at fault. */
  readonly sequence?: WorkLogicalSequence
  readonly message: string
}> {}

/** The database failed, or holds or was given what does not decode. */
export class WorkRepositoryError extends Data.TaggedError('WorkRepositoryError')<{
  readonly operation: string
  readonly message: string
  readonly cause: unknown
}> {}

export const authorityError = (reason: WorkAuthorityReason, message: string): WorkAuthorityError =>
  new WorkAuthorityError({ reason, message })

export const replicationError = (
  senderInstallationId: InstallationId,
  reason: WorkReplicationError['reason'],
  message: string,
  sequence?: WorkLogicalSequence,
): WorkReplicationError =>
  new WorkReplicationError({
    senderInstallationId,
    reason,
    message,
    ...(sequence !== undefined && { sequence }),
  })

export const toRepositoryError = (operation: string, error: unknown): WorkRepositoryError =>
  error instanceof WorkRepositoryError
    ? error
    : new WorkRepositoryError({
        operation,
        message: messageOf(error),
        cause: error,
      })

/** What the body of a state transaction threw. */
export const stateCause = (error: unknown): unknown =>
  error instanceof StateEngineError ? error.cause : undefined

/** In the lowest byte of its codes: the database refuses what it was given. */
const SQLITE_CONSTRAINT = 19

/** Whether the database itself has failed, and not what it was given. */
export function databaseFailed(error: unknown): boolean {
  const cause = error instanceof WorkRepositoryError ? stateCause(error.cause) : undefined
  const { code, errcode = 0 } = (cause ?? {}) as { readonly code?: string; readonly errcode?: number }
  return code === 'ERR_SQLITE_ERROR' && (errcode & 0xff) !== SQLITE_CONSTRAINT
}

/** A refusal leaves its transaction as it was thrown, anything else as a failure of the repository. */
export function unwrapStateFailure<Refusal>(
  operation: string,
  error: unknown,
  DomainError: new (...args: never) => Refusal,
): Refusal | WorkRepositoryError {
  const cause = stateCause(error)
  return cause instanceof DomainError ? cause : toRepositoryError(operation, error)
}
