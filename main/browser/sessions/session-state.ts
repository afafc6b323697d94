/*
 * Works out what a browser session's record becomes after an event. The reducer is pure: it builds
 * a fresh record for a change and leaves the one passed in as it was, so the caller has to store
 * the answer.
 */
import type { BrowserSessionRecord } from '../types.ts'

export type BrowserSessionEvent =
  | { readonly type: 'open' | 'load_start' | 'reload' | 'detach' | 'reattach' | 'destroy' }
  | { readonly type: 'load_ok'; readonly title?: string }
  | { readonly type: 'load_fail'; readonly message: string }

export const initialBrowserSession: BrowserSessionRecord = { state: 'idle' }

/** Answers the very record that it was given when nothing changes. */
export function reduceBrowserSession(
  record: BrowserSessionRecord,
  event: BrowserSessionEvent,
): BrowserSessionRecord {
  // Branches that spread `withoutError` clear an earlier failure; those that spread `record` keep
  // its message, so a failed page that is detached still carries it.
  const { lastError: _, ...withoutError } = record
  // Destruction is final: a `load_ok` that arrives late cannot bring the session back.
  if (record.state === 'destroyed') return record
  switch (event.type) {
    case 'open':
    case 'load_start':
    case 'reload':
      return { ...withoutError, state: 'loading' }
    case 'load_ok':
      // An undefined title keeps the earlier one, while an empty string replaces it.
      return { ...withoutError, state: 'ready', ...(event.title !== undefined && { title: event.title }) }
    case 'load_fail':
      return { ...record, state: 'failed', lastError: event.message }
    case 'detach':
      return record.state === 'idle' ? record : { ...record, state: 'detached' }
    case 'reattach':
      return record.state === 'detached' ? { ...withoutError, state: 'ready' } : record
    case 'destroy':
      return { ...record, state: 'destroyed' }
    default:
      return record
  }
}
