import { createStore } from 'zustand/vanilla'
import { surfacePart } from './subsystem-parts.ts'
import {
  closeSurface,
  focusSurface,
  initialWorkbenchState,
  openSurface,
  pinSurface,
  setFocusSize,
  setLayout,
  setPinnedWidthFrac,
  unpinSurface,
} from './workbench.ts'
import type { Size, SurfaceKind, Transition, WorkbenchState, Zone, ZoneLayout } from './workbench.ts'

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

/** Stores the new state and lets go of what it evicted. What ran in a surface goes on running: only its view ends. */
export function applyTransition({ state, evicted }: Transition): void {
  if (state !== dock$.getState().registry) dock$.setState({ registry: state })
  for (const { id, kind } of evicted) surfacePart(kind)?.close(id)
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
export const openWorkbenchSurface = applying(openSurface)

/** For kinds whose views have a store of their own: their surfaces go when the views are gone. */
export function forgetClosed(kind: 'herdr' | 'terminal', openNodeIds: readonly string[]): void {
  const { registry } = dock$.getState()
  const closed = registry.surfaces.filter(
    (surface) => surface.kind === kind && !openNodeIds.includes(parseSurfaceId(kind, surface.id) ?? ''),
  )
  if (closed.length === 0) return
  dock$.setState({ registry: closed.reduce((state, { id }) => closeSurface(state, id).state, registry) })
}
