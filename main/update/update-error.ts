/*
 * Gives update failures a code that the page can tell apart, and turns whatever was thrown into a
 * bounded record for it.
 */
import type { UpdateErrorCode, UpdateErrorInfo } from '../../shared/ipc/records/application.ts'
import { messageOf } from '../../shared/message-of.ts'

const MAX_MESSAGE = 500

export class UpdateError extends Error {
  readonly code: UpdateErrorCode

  constructor(code: UpdateErrorCode, message: string) {
    super(message)
    this.code = code
  }
}

/** For the page. What failed tools print has no bound. */
export function errorInfo(error: unknown): UpdateErrorInfo {
  // Trimmed before it is cut; blanks alone give the fixed sentence.
  const message = messageOf(error)
  return {
    code: error instanceof UpdateError ? error.code : 'unknown',
    message: message.trim().slice(0, MAX_MESSAGE) || 'update coordinator failed',
  }
}
