/*
 * Keeps the browser surfaces of the dock in step with the sessions of their pages: opening,
 * stopping, restoring after a reload, and closing when a card is gone. `dock$` holds surfaces,
 * payloads and messages by ref, while `browser$` holds the sessions by the same ref. Calls to the
 * main process take time, and pushed events may change a session meanwhile. So the session id
 * known beforehand is handed to the cache functions, which change an entry only if it is still
 * that one.
 */
import { parseNodeRef } from '../../shared/canvas/node-ref.ts'
import type { CanvasDoc } from '../../shared/canvas/types.ts'
import type { BrowserSessionInfo } from '../../shared/ipc/records/browser.ts'
import { getOrlendApi } from '../app/bridge.ts'
import { flushPendingCanvasSave } from '../app/document/saving.ts'
import { closeWorkbenchSurface, dock$, openWorkbenchSurface } from '../app/dock.ts'
import type { BrowserSurfacePayload } from '../app/dock.ts'
import { state$ } from '../app/state.ts'
import { withoutKey } from '../app/without-key.ts'
import type { Zone } from '../app/workbench.ts'
import {
  browser$,
  browserSessionIdForRef,
  cacheBrowserSessionIfUnchanged,
  clearBrowserSessionIfUnchanged,
  isCanonicalBrowserRef,
  isUsableBrowserSession,
} from './browser-sessions.ts'

let reconciled = false

/** Once per page life: pages that still show from before a reload get their surfaces back. */
export async function reconcileDockFromLiveSessions(): Promise<void> {
  if (reconciled) return
  // Set before the first await, so a second call made while the list is still on its way returns
  // as well. A missing or failed list does not reset it.
  reconciled = true
  const list = getOrlendApi()?.browserSessionList
  if (!list) return
  // Taken before asking. A ref whose session changed while the list was on its way is skipped
  // below, as the list may be older than the change.
  const observed = browser$.getState().sessionByRef
  const answer = await list().catch(() => undefined)
  if (!answer?.ok) return
  for (const session of answer.data) {
    if (!session.attached || !isUsableBrowserSession(session)) continue
    if (!cacheBrowserSessionIfUnchanged(session, observed[session.ref]?.sessionId)) continue
    const { ref, nodeId, profile, url, title } = session
    showPage(ref, { nodeId, browser: { profile }, url, title: title || url }, 'focus')
  }
}

/** A page that ended with its card leaves no surface behind. Answers how to stop. */
export function closeWithCards(): () => void {
  // Both stores are watched because either may come last: the session ends and then the card goes,
  // or the other way round.
  const stops = [browser$.subscribe(closeOrphans), state$.subscribe(closeOrphans)]
  return () => stops.forEach((stop) => stop())
}

/**
 * A surface closes only when its session is destroyed and its card is gone. An ended page whose
 * card remains keeps its surface.
 */
function closeOrphans(): void {
  const { sessionByRef } = browser$.getState()
  const ended = dock$
    .getState()
    .registry.surfaces.filter(({ kind, id }) => kind === 'browser' && sessionByRef[id]?.state === 'destroyed')
  for (const { id } of ended) if (!hasCard(id)) closeWorkbenchSurface(id)
}

/** What kept a page from opening is no longer true once its card has another address. Answers how to stop. */
export const forgetWithAddresses = (): (() => void) =>
  state$.subscribe(({ canvasName, doc }, before) => {
    // Switching canvases also brings another doc, but no card got a new address by that, so the
    // messages stay.
    if (doc === before.doc || canvasName !== before.canvasName) return
    for (const ref of Object.keys(dock$.getState().stopErrorByRef)) {
      // A card that was removed, or is no longer a link, has no address. That counts as a change
      // too, and its message goes.
      if (addressOf(ref, doc) !== addressOf(ref, before.doc)) setStopError(ref)
    }
  })

function addressOf(ref: string, doc: CanvasDoc): string | undefined {
  const card = parseNodeRef(ref)
  const node = card.ok && doc.nodes.find(({ id }) => id === card.value.nodeId)
  return node && node.type === 'link' ? node.url : undefined
}

/**
 * Only the open canvas has its nodes at hand. For another one the canvas name must do: the card
 * counts as present as long as its canvas is listed. A ref that cannot be parsed has no card.
 */
function hasCard(ref: string): boolean {
  const { canvasName, canvases, doc } = state$.getState()
  const node = parseNodeRef(ref)
  if (!node.ok) return false
  return node.value.canvasName === canvasName
    ? doc.nodes.some(({ id }) => id === node.value.nodeId)
    : canvases.some(({ name }) => name === node.value.canvasName)
}

export async function openDockBrowser(
  ref: string,
  payload: BrowserSurfacePayload,
  zone: Zone = 'focus',
): Promise<void> {
  if (!isCanonicalBrowserRef(ref)) return
  // Whatever an earlier try left behind is cleared first, so a message seen later belongs to this
  // one.
  setStopError(ref)
  showPage(ref, payload, zone)
  const open = getOrlendApi()?.browserOpen
  if (!open) return
  // The main process opens what is stored, and the address may have been typed just now.
  await flushPendingCanvasSave().catch(() => undefined)
  // Read after the save and right before the call, so that changes during the save are taken as
  // known and only those during the opening count as newer.
  const observed = browserSessionIdForRef(ref)
  // Turns a rejection into the shape of a refusal. Its code is `failed`, which leaves the surface
  // open for another try.
  const answer = await open({ ref }).catch(
    ({ message }: Error) => ({ ok: false, code: 'failed', message }) as const,
  )
  if (answer.ok) {
    if (answer.data.ref === ref) cacheBrowserSessionIfUnchanged(answer.data, observed)
    return
  }
  // This machine cannot show the page. The card says why, so the empty surface closes.
  const isRefusedHere = answer.code === 'unsupported_capability'
  if (isRefusedHere) closeDockBrowser(ref)
  setStopError(ref, answer.message)
}

/**
 * The payload goes in before the surface, so it is already there when the surface is first drawn.
 */
function showPage(ref: string, payload: BrowserSurfacePayload, zone: Zone): void {
  dock$.setState(({ browserByRef }) => ({ browserByRef: { ...browserByRef, [ref]: payload } }))
  openWorkbenchSurface({ id: ref, kind: 'browser' }, zone)
}

/** The page's session keeps running. */
export const closeDockBrowser = (ref: string): void => closeWorkbenchSurface(ref)

const RUNTIME_CHANGED = 'Page runtime changed while stopping; retry Stop Page.'
const UNVERIFIED = 'Could not verify whether this page is still running.'

/** Ends the page's session and closes its surface. On failure the surface stays and shows why. */
export async function stopDockBrowser(ref: string): Promise<boolean> {
  setStopError(ref)
  const failure = await stopPage(ref)
  // With `failure` undefined this removes the entry, so success leaves no message.
  setStopError(ref, failure)
  return failure === undefined
}

/**
 * Answers the message to show, or undefined once the page has ended and its surface is closed.
 */
async function stopPage(ref: string): Promise<string | undefined> {
  const stop = getOrlendApi()?.browserStop
  if (!stop) return 'Stop Page is unavailable.'

  let sessionId = browserSessionIdForRef(ref)
  if (!sessionId) {
    const found = await findLiveSession(ref).catch(() => ({ failure: UNVERIFIED }))
    if ('failure' in found) return found.failure
    // Neither the cache nor the list knows a session, so there is nothing to stop and the surface
    // can go.
    if (!found.session) return clearStoppedPage(ref, undefined)
    // Undefined is the expected id here: the found session is stored only if none arrived during
    // the lookup.
    cacheBrowserSessionIfUnchanged(found.session, undefined)
    sessionId = found.session.sessionId
  }

  try {
    const answer = await stop(sessionId)
    if (answer.ok) return clearStoppedPage(ref, sessionId)
    // `not_found` can mean that the page has ended or that it runs on under a new id, and the list
    // tells which. If s1 is unknown and the list has s2 for this ref, s2 is cached and the
    // operator is asked to retry. If the list still has s1, the message of the answer is shown.
    if (answer.code === 'not_found' && getOrlendApi()?.browserSessionList) {
      const found = await findLiveSession(ref)
      if ('session' in found && !found.session) return clearStoppedPage(ref, sessionId)
      if ('session' in found && found.session && found.session.sessionId !== sessionId) {
        cacheBrowserSessionIfUnchanged(found.session, sessionId)
        return RUNTIME_CHANGED
      }
    }
    return answer.message || 'Stop Page failed.'
  } catch {
    return 'Stop Page failed.'
  }
}

async function findLiveSession(
  ref: string,
): Promise<{ readonly failure: string } | { readonly session: BrowserSessionInfo | undefined }> {
  // Without a bridge or a list call the answer is undefined, which becomes a failure and not "no
  // session". Otherwise a running page could pass for an ended one.
  const answer = await getOrlendApi()?.browserSessionList?.()
  if (!answer?.ok) return { failure: answer?.message || UNVERIFIED }
  return { session: answer.data.find((session) => session.ref === ref && isUsableBrowserSession(session)) }
}

/** A session that was started meanwhile is not the one that stopped. */
function clearStoppedPage(ref: string, sessionId: string | undefined): string | undefined {
  // If s1 was stopped but s3 has been cached since, the entry and the surface stay, because they
  // now belong to s3.
  if (!clearBrowserSessionIfUnchanged(ref, sessionId)) return RUNTIME_CHANGED
  closeWorkbenchSurface(ref)
  return undefined
}

/**
 * Serves opening and stopping alike. An absent or empty message removes the entry.
 */
function setStopError(ref: string, message?: string): void {
  dock$.setState(({ stopErrorByRef }) => ({
    stopErrorByRef: message ? { ...stopErrorByRef, [ref]: message } : withoutKey(stopErrorByRef, ref),
  }))
}
