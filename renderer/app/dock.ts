import { createStore } from 'zustand/vanilla'
import type { BrowserSessionInfo } from '../../shared/ipc/records/browser.ts'
import { getOrlendApi } from './bridge.ts'
import {
  browser$,
  browserSessionIdForRef,
  cacheBrowserSessionIfUnchanged,
  clearBrowserSessionIfUnchanged,
  isCanonicalBrowserRef,
  isUsableBrowserSession,
} from './browser-sessions.ts'
import { closeTerminalSurface, terminal$, withoutKey } from './terminals.ts'
import {
  closeSurface,
  focusSurface,
  initialWorkbenchState,
  openSurface,
  pinSurface,
  setFocusSize,
  setLayout,
  setPinnedWidthFrac,
  surfaceById,
  unpinSurface,
} from './workbench.ts'
import type { Size, Surface, SurfaceKind, Transition, WorkbenchState, Zone, ZoneLayout } from './workbench.ts'

type ById<Value> = { readonly [id: string]: Value }

export interface BrowserSurfacePayload {
  readonly nodeId: string
  readonly browser: { readonly profile: string }
  readonly url: string
  readonly title?: string
}

export interface ChatSurfacePayload {
  readonly agentKey: string
  readonly title: string
  readonly nodeId: string
}

/** The open work surfaces and what they show. Held in page memory only. */
export interface DockState {
  readonly registry: WorkbenchState
  readonly browserByRef: ById<BrowserSurfacePayload>
  /** Why a page could not be stopped, or cannot be shown here at all. */
  readonly stopErrorByRef: ById<string>
  readonly chatById: ById<ChatSurfacePayload>
}

export const dock$ = createStore<DockState>()(() => ({
  registry: initialWorkbenchState(),
  browserByRef: {},
  stopErrorByRef: {},
  chatById: {},
}))

/** Stores the new state and lets go of what it evicted. */
export function applyTransition({ state, evicted }: Transition): void {
  if (state !== dock$.getState().registry) dock$.setState({ registry: state })
  for (const surface of evicted) release(surface)
}

/** What ran in a surface goes on running: only the view of it ends. */
function release({ id, kind }: Surface): void {
  if (kind === 'browser') {
    dock$.setState(({ browserByRef }) => ({ browserByRef: withoutKey(browserByRef, id) }))
    const sessionId = browserSessionIdForRef(id)
    if (sessionId)
      getOrlendApi()
        ?.browserClose?.(sessionId)
        .catch(() => undefined)
  } else if (kind === 'chat') {
    dock$.setState(({ chatById }) => ({ chatById: withoutKey(chatById, id) }))
  } else {
    const nodeId = parseSurfaceId(kind, id)
    if (nodeId && kind === 'terminal') closeTerminalSurface(nodeId)
    if (nodeId && kind === 'herdr') herdrTerminals?.close(nodeId)
  }
}

const surfaceId = (kind: SurfaceKind, nodeId: string): string => `${kind}:${nodeId}`
const parseSurfaceId = (kind: SurfaceKind, id: string): string | undefined =>
  id.startsWith(`${kind}:`) ? id.slice(kind.length + 1) || undefined : undefined

export const herdrSurfaceId = (nodeId: string): string => surfaceId('herdr', nodeId)
export const terminalSurfaceId = (nodeId: string): string => surfaceId('terminal', nodeId)
export const chatSurfaceId = (nodeId: string): string => surfaceId('chat', nodeId)
export const parseHerdrSurfaceId = (id: string): string | undefined => parseSurfaceId('herdr', id)
export const parseTerminalSurfaceId = (id: string): string | undefined => parseSurfaceId('terminal', id)

const applying =
  <Args extends readonly unknown[]>(transition: (state: WorkbenchState, ...args: Args) => Transition) =>
  (...args: Args): void =>
    applyTransition(transition(dock$.getState().registry, ...args))

/** Brings the surface to the front of its zone. */
export const activateWorkbenchSurface: (id: string) => void = applying(focusSurface)
export const closeWorkbenchSurface: (id: string) => void = applying(closeSurface)
export const pinWorkbenchSurface: (id: string) => void = applying(pinSurface)
export const unpinWorkbenchSurface: (id: string) => void = applying(unpinSurface)
export const setWorkbenchLayout: (zone: Zone, layout: ZoneLayout) => void = applying(setLayout)
export const setWorkbenchFocusSize: (size: Size | null) => void = applying(setFocusSize)
export const setWorkbenchPinnedWidthFrac: (frac: number) => void = applying(setPinnedWidthFrac)
const openWorkbenchSurface = applying(openSurface)

export function openDockChat(payload: ChatSurfacePayload, zone: Zone = 'focus'): void {
  const id = chatSurfaceId(payload.nodeId)
  dock$.setState(({ chatById }) => ({ chatById: { ...chatById, [id]: payload } }))
  openWorkbenchSurface({ id, kind: 'chat' }, zone)
}

// Pages

let reconciled = false

/** Once per page life: pages that still show from before a reload get their surfaces back. */
export async function reconcileDockFromLiveSessions(): Promise<void> {
  if (reconciled) return
  reconciled = true
  const list = getOrlendApi()?.browserSessionList
  if (!list) return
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

export async function openDockBrowser(
  ref: string,
  payload: BrowserSurfacePayload,
  zone: Zone = 'focus',
): Promise<void> {
  if (!isCanonicalBrowserRef(ref)) return
  setStopError(ref)
  showPage(ref, payload, zone)
  const open = getOrlendApi()?.browserOpen
  if (!open) return
  const observed = browserSessionIdForRef(ref)
  const answer = await open({ ref }).catch(() => undefined)
  if (answer?.ok && answer.data.ref === ref) cacheBrowserSessionIfUnchanged(answer.data, observed)
  // There will never be anything to see: the card says why.
  if (answer?.ok === false && answer.code === 'unsupported_capability') {
    closeDockBrowser(ref)
    setStopError(ref, answer.message)
  }
}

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
  setStopError(ref, failure)
  return failure === undefined
}

async function stopPage(ref: string): Promise<string | undefined> {
  const stop = getOrlendApi()?.browserStop
  if (!stop) return 'Stop Page is unavailable.'

  let sessionId = browserSessionIdForRef(ref)
  if (!sessionId) {
    const found = await findLiveSession(ref).catch(() => ({ failure: UNVERIFIED }))
    if ('failure' in found) return found.failure
    if (!found.session) return clearStoppedPage(ref, undefined)
    cacheBrowserSessionIfUnchanged(found.session, undefined)
    sessionId = found.session.sessionId
  }

  try {
    const answer = await stop(sessionId)
    if (answer.ok) return clearStoppedPage(ref, sessionId)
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
  const answer = await getOrlendApi()?.browserSessionList?.()
  if (!answer?.ok) return { failure: answer?.message || UNVERIFIED }
  return { session: answer.data.find((session) => session.ref === ref && isUsableBrowserSession(session)) }
}

/** A session that was started meanwhile is not the one that stopped. */
function clearStoppedPage(ref: string, sessionId: string | undefined): string | undefined {
  if (!clearBrowserSessionIfUnchanged(ref, sessionId)) return RUNTIME_CHANGED
  closeWorkbenchSurface(ref)
  return undefined
}

function setStopError(ref: string, message?: string): void {
  dock$.setState(({ stopErrorByRef }) => ({
    stopErrorByRef: message ? { ...stopErrorByRef, [ref]: message } : withoutKey(stopErrorByRef, ref),
  }))
}

// Terminals

export interface HerdrTerminals {
  readonly openNodeIds: () => readonly string[]
  /** The node whose terminal takes the keyboard. */
  readonly focusedNodeId: () => string | null
  readonly close: (nodeId: string) => void
  /** Calls back after every change of the other two. */
  readonly subscribe: (listener: () => void) => () => void
}

let herdrTerminals: HerdrTerminals | undefined

/** The dock follows these terminals from now on; answers how to stop. */
export function provideHerdrTerminals(terminals: HerdrTerminals): () => void {
  herdrTerminals = terminals
  syncHerdrWorkbenchSlot()
  return terminals.subscribe(syncHerdrWorkbenchSlot)
}

export function syncHerdrWorkbenchSlot(): void {
  const open = herdrTerminals?.openNodeIds() ?? []
  const focused = herdrTerminals?.focusedNodeId()
  forgetClosed('herdr', open)
  for (const nodeId of open) {
    const id = herdrSurfaceId(nodeId)
    if (nodeId === focused || !surfaceById(dock$.getState().registry, id)) {
      openWorkbenchSurface({ id, kind: 'herdr' })
    }
  }
}

/** The dock follows `terminal$`; answers how to stop. */
export function followTerminals(): () => void {
  syncTerminals()
  return terminal$.subscribe((now, before) => {
    if (now.openByNodeId !== before.openByNodeId || now.openSeq !== before.openSeq) syncTerminals()
  })
}

function syncTerminals(): void {
  const { openByNodeId, preferredZoneByNodeId } = terminal$.getState()
  const open = Object.keys(openByNodeId)
  forgetClosed('terminal', open)
  let { registry } = dock$.getState()
  for (const nodeId of open) {
    const id = terminalSurfaceId(nodeId)
    // Only a node that was just opened has a zone: the others keep their place.
    const zone = preferredZoneByNodeId[nodeId]
    if (!zone && surfaceById(registry, id)) continue
    registry = openSurface(registry, { id, kind: 'terminal' }, zone).state
    if (zone === 'pinned') registry = pinSurface(registry, id).state
  }
  dock$.setState({ registry })
  if (open.some((nodeId) => nodeId in preferredZoneByNodeId)) {
    terminal$.setState({
      preferredZoneByNodeId: Object.fromEntries(
        Object.entries(preferredZoneByNodeId).filter(([nodeId]) => !(nodeId in openByNodeId)),
      ),
    })
  }
}

/** Their terminals are closed already: there is nothing left to release. */
function forgetClosed(kind: 'herdr' | 'terminal', open: readonly string[]): void {
  const { registry } = dock$.getState()
  const closed = registry.surfaces.filter(
    (surface) => surface.kind === kind && !open.includes(parseSurfaceId(kind, surface.id) ?? ''),
  )
  if (closed.length === 0) return
  dock$.setState({ registry: closed.reduce((state, { id }) => closeSurface(state, id).state, registry) })
}
