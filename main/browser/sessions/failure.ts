/*
 * Carries failures of page operations as exceptions inside and as plain results outside. `answer`
 * and `answerNow` do the turning, and the code survives only on a `BrowserOperationFailure`;
 * anything else becomes `failed`.
 */
import { messageOf } from '../../../shared/message-of.ts'
import { BROWSER_MAX_ERROR_BYTES } from '../limits.ts'
import type { BrowserErrorCode, BrowserFailure, BrowserResult } from '../types.ts'
import { clampUtf8Bytes } from '../utf8.ts'

/** Why an operation on a page did not come to its end. Callers outside get it as a result. */
export class BrowserOperationFailure extends Error {
  override readonly name = 'BrowserOperationFailure'
  readonly code: BrowserErrorCode

  constructor(code: BrowserErrorCode, message: string) {
    // Messages can contain whole addresses or text from the page, so they are cut to a byte limit.
    super(clampUtf8Bytes(message, BROWSER_MAX_ERROR_BYTES))
    this.code = code
  }
}

export const noSession = (sessionId: string) =>
  new BrowserOperationFailure('not_found', `no session for ${sessionId}`)

export const refuse = (code: BrowserErrorCode, message: string): BrowserFailure => ({
  ok: false,
  code,
  message,
})

function refusalOf(error: unknown): BrowserFailure {
  if (error instanceof BrowserOperationFailure) return refuse(error.code, error.message)
  // Goes round once more through the class, so that foreign messages are cut to length as well.
  return refusalOf(new BrowserOperationFailure('failed', messageOf(error)))
}

/** For operations that are done when they return. */
export function answerNow<Data>(operation: () => Data): BrowserResult<Data> {
  try {
    return { ok: true, data: operation() }
  } catch (error) {
    return refusalOf(error)
  }
}

export async function answer<Data>(operation: () => Promise<Data>): Promise<BrowserResult<Data>> {
  try {
    // The `await` must stay inside the `try`, or a rejection would get past the `catch`.
    return { ok: true, data: await operation() }
  } catch (error) {
    return refusalOf(error)
  }
}
