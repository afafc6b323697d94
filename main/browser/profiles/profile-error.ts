/*
 * Gives profile operations one tagged error whose code callers can branch on, with functions for
 * the cases that recur in the same words. 'forbidden' has no such function, since its message
 * differs from place to place.
 */
import { Data } from 'effect'

/** The operator reads the message. */
export class BrowserProfileError extends Data.TaggedError('BrowserProfileError')<{
  readonly code: 'invalid' | 'not_found' | 'forbidden' | 'io' | 'corrupt' | 'pending_wipe'
  readonly message: string
  readonly cause?: unknown
}> {}

export const invalidError = (message: string) => new BrowserProfileError({ code: 'invalid', message })

export const profileNotFound = () =>
  new BrowserProfileError({ code: 'not_found', message: 'profile not found' })

/**
 * The cause is optional because a failed check finds damage without anything having been thrown.
 */
export const corruptError = (cause?: unknown) =>
  new BrowserProfileError({ code: 'corrupt', message: 'browser profile registry corrupt', cause })

export const publicIoError = (cause: unknown) =>
  new BrowserProfileError({ code: 'io', message: 'browser profile registry unavailable', cause })

export const pendingError = (cause?: unknown) =>
  new BrowserProfileError({
    code: 'pending_wipe',
    message: 'browser profile wipe incomplete; recovery required',
    cause,
  })
