/*
 * Gives the errors of work operations one shape, a code with a message, so that a caller can tell
 * a refusal from a store that failed.
 */
import type { WorkErrorCode } from '../../shared/ipc/records/canvas.ts'
import { messageOf } from '../../shared/message-of.ts'
import { databaseFailed, WorkAuthorityError } from '../records/index.ts'
import type { WorkAuthorityReason } from '../records/index.ts'
import { WorkError } from './policies.ts'
import { WorkServiceError } from './work-service.ts'

/**
 * Returns never, so it can stand after ?? where a value is required.
 */
export function refuse(code: WorkErrorCode, message: string): never {
  throw new WorkServiceError({ code, message })
}

/** Anything else that is thrown is a fault. */
export const isRefusal = (thrown: unknown): boolean =>
  thrown instanceof WorkServiceError || thrown instanceof WorkError

export function toWorkServiceError(error: unknown): WorkServiceError {
  if (error instanceof WorkServiceError) return error
  const message = messageOf(error)
  return new WorkServiceError({ code: codeOf(error), message })
}

function codeOf(error: unknown): WorkErrorCode {
  if (error instanceof WorkError) return error.code
  // A locked database ends here, but the abort of a trigger does not and becomes 'invalid'.
  if (databaseFailed(error)) return 'not_stored'
  return (error instanceof WorkAuthorityError && CODES[error.reason]) || 'invalid'
}

/**
 * Reasons without an entry fall back to 'invalid'.
 */
const CODES: { readonly [reason in WorkAuthorityReason]?: WorkErrorCode } = {
  'missing-entity': 'task_not_found',
  'invalid-transition': 'illegal_transition',
  'claim-contention': 'claim_contention',
}
