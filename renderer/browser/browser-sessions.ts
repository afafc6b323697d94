/*
 * Holds the page sessions known to the renderer, one for each node reference, along with the
 * overview that the bridge tells. Sessions come in by pushed events and by asking for the list;
 * both ways end in cacheBrowserSession, which turns away malformed ones and ids that were replaced
 * before. An answer that took a while is compared with the session id seen before the question, so
 * it gives way to a push that came in between.
 */
import { createStore } from 'zustand/vanilla'
import { parseNodeRef } from '../../shared/canvas/node-ref.ts'
import type { BrowserOverview, BrowserSessionInfo } from '../../shared/ipc/records/browser.ts'
import { getOrlendApi } from '../app/bridge.ts'
import { withoutKey } from '../app/without-key.ts'

export interface BrowserState {
  /** The last known live page session of each page node, by its node reference. */
  readonly sessionByRef: { readonly [ref: string]: BrowserSessionInfo }
  readonly overview: BrowserOverview
}

export const browser$ = createStore<BrowserState>()(() => ({
  sessionByRef: {},
  overview: { usedByAgents: [], endNext: [] },
}))

/** Sessions that were replaced, newest last: a late event of one of them must not bring it back. */
const retired = new Map<string, readonly string[]>()
/**
 * Counted for each reference; beyond it the oldest ids are forgotten.
 */
const RETIRED_LIMIT = 32

export const isCanonicalBrowserRef = (ref: unknown): ref is string =>
  typeof ref === 'string' && parseNodeRef(ref).ok

export function isUsableBrowserSession(session: unknown): session is BrowserSessionInfo {
  // The empty object lets null and undefined fail the checks below instead of throwing here.
  const { ref, sessionId } = (session ?? {}) as Partial<BrowserSessionInfo>
  return isCanonicalBrowserRef(ref) && typeof sessionId === 'string' && sessionId.trim() !== ''
}

export const browserSessionIdForRef = (ref: string): string | undefined =>
  browser$.getState().sessionByRef[ref]?.sessionId

export function cacheBrowserSession(session: unknown): boolean {
  if (!isUsableBrowserSession(session)) return false
  const { ref, sessionId } = session
  const held = browserSessionIdForRef(ref)
  if (held !== sessionId) {
    const past = retired.get(ref) ?? []
    // Once 's1' was replaced by 's2', a late event of 's1' ends here. Otherwise it would take the
    // place of 's2' again.
    if (past.includes(sessionId)) return false
    if (held) retired.set(ref, [...past.filter((id) => id !== held), held].slice(-RETIRED_LIMIT))
  }
  // Also written when the id is the held one, since its other fields may be new.
  browser$.setState(({ sessionByRef }) => ({ sessionByRef: { ...sessionByRef, [ref]: session } }))
  return true
}

/** For answers that took a while: a session that a push put there meanwhile stays. */
export function cacheBrowserSessionIfUnchanged(session: unknown, observed: string | undefined): boolean {
  if (!isUsableBrowserSession(session)) return false
  const held = browserSessionIdForRef(session.ref)
  return (held === observed || held === session.sessionId) && cacheBrowserSession(session)
}

export function clearBrowserSessionIfUnchanged(ref: string, observed: string | undefined): boolean {
  if (browserSessionIdForRef(ref) !== observed) return false
  browser$.setState(({ sessionByRef }) => ({ sessionByRef: withoutKey(sessionByRef, ref) }))
  retired.delete(ref)
  return true
}

export async function refreshBrowserSession(ref: string): Promise<void> {
  const list = getOrlendApi()?.browserSessionList
  if (!list || !isCanonicalBrowserRef(ref)) return
  // Read before the wait, as the mark by which a change in the meantime is noticed.
  const observed = browserSessionIdForRef(ref)
  const answer = await list().catch(() => undefined)
  // A failed call tells nothing about the page, so the held session stays.
  if (!answer?.ok) return
  const live = answer.data.find((session) => session.ref === ref && isUsableBrowserSession(session))
  if (live) cacheBrowserSessionIfUnchanged(live, observed)
  else clearBrowserSessionIfUnchanged(ref, observed)
}

/** Answers how to stop. */
export function subscribeBrowserSessionEvents(): () => void {
  const api = getOrlendApi()
  const take = (overview: BrowserOverview) => browser$.setState({ overview })
  const stops = [api?.onBrowserSessionChanged?.(cacheBrowserSession), api?.onBrowserOverviewChanged?.(take)]
  // What is told meanwhile is newer.
  const { overview } = browser$.getState()
  // Compared by identity: the first answer counts only while the very object from before the call
  // is still held.
  void api?.browserOverview?.().then(
    (first) => browser$.getState().overview === overview && take(first),
    () => undefined,
  )
  return () => stops.forEach((stop) => stop?.())
}
