import { createStore } from 'zustand/vanilla'
import type { DevevHerdr, DevevRegionDefaults } from '../../shared/canvas/types.ts'
import type { HerdrPaneMeta } from '../../shared/ipc/records/herdr.ts'
import type { Point } from '../app/document/placement.ts'
import { initialHerdrConnection, reduceHerdrConnection, shouldAutoReconnect } from './connection.ts'
import type { HerdrConnection, HerdrConnectionEvent } from './connection.ts'

type ById<Value> = { readonly [id: string]: Value }

/** The open view of one node's pane. */
export interface HerdrPaneView {
  readonly nodeId: string
  /** As it was when the view opened, or was last bound to another pane. */
  readonly herdr: DevevHerdr
  readonly title: string
  /** The control stream that feeds the view. */
  readonly streamId?: string
}

/** What is known of the pane behind a node. */
export interface HerdrMetaCacheEntry {
  readonly status: 'idle' | 'loading' | 'ok' | 'error'
  readonly meta?: HerdrPaneMeta
  readonly error?: string
  /** Counts the looks that the operator took at the pane, and the host's answers to them. */
  readonly seenGen?: number
  /** The operator has looked, and the host still says "done". */
  readonly pendingSeen?: boolean
}

export interface HerdrMirrorFreshness {
  readonly fresh: boolean
  readonly lastSyncAt?: number
}

export interface HerdrState {
  readonly wizardOpen: boolean
  /** The top left corner of the node that the wizard makes. */
  readonly wizardAnchor: Point
  /** What the region at that place offers. */
  readonly wizardSeed: DevevRegionDefaults['herdr'] | null
  /** The node that gets the pane, instead of a new one. */
  readonly wizardNodeId: string | null
  /** Rises with every open and close of the wizard. */
  readonly wizardEpoch: number
  /** The open views, in the order in which they were opened first. */
  readonly terminals: ById<HerdrPaneView>
  /** The view that takes the keyboard. */
  readonly focusedNodeId: string | null
  readonly metaByNodeId: ById<HerdrMetaCacheEntry | undefined>
  readonly connectionByNodeId: ById<HerdrConnection | undefined>
  readonly mirrorByHost: ById<HerdrMirrorFreshness | undefined>
  /** What just happened to a pane; empty most of the time. */
  readonly toast: string
}

/** All that the page knows of herdr panes. Held in page memory only. */
export const herdr$ = createStore<HerdrState>()(() => ({
  wizardOpen: false,
  wizardAnchor: { x: 0, y: 0 },
  wizardSeed: null,
  wizardNodeId: null,
  wizardEpoch: 0,
  terminals: {},
  focusedNodeId: null,
  metaByNodeId: {},
  connectionByNodeId: {},
  mirrorByHost: {},
  toast: '',
}))

export const metaEntryOf = (nodeId: string): HerdrMetaCacheEntry | undefined =>
  herdr$.getState().metaByNodeId[nodeId]

export function setMetaEntry(nodeId: string, entry: HerdrMetaCacheEntry): void {
  herdr$.setState(({ metaByNodeId }) => ({ metaByNodeId: { ...metaByNodeId, [nodeId]: entry } }))
}

export function ensureConnection(nodeId: string): void {
  if (!herdr$.getState().connectionByNodeId[nodeId]) setConnection(nodeId, initialHerdrConnection())
}

export function setConnectionEvent(nodeId: string, event: HerdrConnectionEvent): HerdrConnection['state'] {
  ensureConnection(nodeId)
  const connection = herdr$.getState().connectionByNodeId[nodeId]!
  const next = reduceHerdrConnection(connection, event)
  if (next !== connection) setConnection(nodeId, next)
  return next.state
}

function setConnection(nodeId: string, connection: HerdrConnection): void {
  herdr$.setState(({ connectionByNodeId }) => ({
    connectionByNodeId: { ...connectionByNodeId, [nodeId]: connection },
  }))
}

export const connectionStateOf = (nodeId: string): HerdrConnection['state'] =>
  herdr$.getState().connectionByNodeId[nodeId]?.state ?? 'connected'

export function canAutoReconnect(nodeId: string): boolean {
  const connection = herdr$.getState().connectionByNodeId[nodeId]
  return connection !== undefined && shouldAutoReconnect(connection)
}

const TOAST_MS = 4000
let toastEnd: ReturnType<typeof setTimeout> | undefined

/** Empty takes the message away. */
export function setHerdrToast(message: string): void {
  clearTimeout(toastEnd)
  herdr$.setState({ toast: message })
  if (message) toastEnd = setTimeout(() => herdr$.setState({ toast: '' }), TOAST_MS)
}
