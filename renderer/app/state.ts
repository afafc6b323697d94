import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import type { ActorRef, CanvasDoc, DevevFlag, EdgePhase } from '../../shared/canvas/types.ts'
import { defaultSettings } from '../../shared/settings/defaults.ts'
import type { Settings } from '../../shared/settings/types.ts'
import type { CanvasSummary } from '../../shared/ipc/records/canvas.ts'
import type { MemberSeverity, SnapshotState } from '../../shared/ipc/records/factory.ts'
import type {
  DiscoveredPeer,
  HostStep,
  MachineLink,
  RemoteHost,
  StationProtocolObservation,
} from '../../shared/ipc/records/hosts.ts'
import type { UsageState } from '../../shared/ipc/records/usage.ts'

/**
 * Everything the page's surfaces share. Set several fields in one `setState`, so that observers see one
 * change. Only `renderer/app/document` writes `doc`, its two counters and the save and history flags.
 */
export interface PageState {
  readonly canvases: readonly CanvasSummary[]
  /** Empty when no canvas is open. */
  readonly canvasName: string
  readonly canvasLoading: boolean
  readonly doc: CanvasDoc
  /** The execution identities of the open canvas's actors. Never written into the document. */
  readonly actorRefs: readonly ActorRef[]
  /** Rises with every change of the graph, not when nodes only move. */
  readonly docVersion: number
  /** Rises with every commit and load. */
  readonly docEpoch: number

  readonly saveState: SaveState
  /** While the last save has failed: what happened to the edit and what to do about it. */
  readonly saveHelp: string
  readonly canUndo: boolean
  readonly canRedo: boolean

  readonly searchQuery: string
  readonly edgeFilter: EdgePhase | ''
  readonly flagFilter: DevevFlag | ''
  readonly selectedNodeId: string
  readonly selectedNodeIds: readonly string[]
  readonly selectedEdgeId: string
  /** The node whose editor is to open. */
  readonly editNodeId: string
  /** The node the view is asked to bring into sight. */
  readonly focusNodeId: string
  /** The same node when it was just added: the view then moves only as far as it must. */
  readonly addedNodeId: string
  /** Regions on the hotbar's slots, at most nine. Never written into the document. */
  readonly regionSlotOrder: readonly string[]
  readonly regionSeverityByNodeId: { readonly [nodeId: string]: MemberSeverity }

  readonly snapshots: SnapshotState
  readonly usage: UsageState
  /** `EMPTY_SETTINGS` itself until the first answer of the main process. */
  readonly settings: Settings
  readonly settingsOpen: boolean
  readonly settingsLoading: boolean
  readonly settingsError: string

  /** The machines that this one works with; empty while there is none. */
  readonly machineLinks: readonly MachineLink[]
  readonly fleetOpen: boolean
  readonly fleetHosts: readonly RemoteHost[]
  readonly fleetPeers: readonly DiscoveredPeer[]
  readonly fleetLoading: boolean
  readonly fleetProbe: { readonly [hostId: string]: FleetProbe }

  readonly booting: boolean
  /** The page's warning line; empty when there is nothing to say. */
  readonly error: string
}

export type SaveState = 'saved' | 'saving' | 'error'

export type FleetProbe =
  | { readonly status: 'probing' }
  | {
      readonly status: 'reachable' | 'unreachable'
      readonly detail?: string
      readonly latencyMs?: number
      readonly next?: HostStep
      readonly protocol?: StationProtocolObservation
    }

export const EMPTY_DOC: CanvasDoc = { nodes: [], edges: [] }
export const EMPTY_SNAPSHOTS: SnapshotState = { bundles: [] }
export const EMPTY_USAGE: UsageState = { snapshots: [] }
export const EMPTY_SETTINGS: Settings = defaultSettings()

export const state$ = createStore<PageState>()(() => ({
  canvases: [],
  canvasName: '',
  canvasLoading: false,
  doc: EMPTY_DOC,
  actorRefs: [],
  docVersion: 0,
  docEpoch: 0,
  saveState: 'saved',
  saveHelp: '',
  canUndo: false,
  canRedo: false,
  searchQuery: '',
  edgeFilter: '',
  flagFilter: '',
  selectedNodeId: '',
  selectedNodeIds: [],
  selectedEdgeId: '',
  editNodeId: '',
  focusNodeId: '',
  addedNodeId: '',
  regionSlotOrder: [],
  regionSeverityByNodeId: {},
  snapshots: EMPTY_SNAPSHOTS,
  usage: EMPTY_USAGE,
  settings: EMPTY_SETTINGS,
  settingsOpen: false,
  settingsLoading: false,
  settingsError: '',
  machineLinks: [],
  fleetOpen: false,
  fleetHosts: [],
  fleetPeers: [],
  fleetLoading: false,
  fleetProbe: {},
  booting: true,
  error: '',
}))

/** Whether the impact view is on. */
export const impactModeActive$ = createStore<boolean>()(() => false)

/** The component renders again only when the selected value changes; select one field at a time. */
export function usePageState<Selected>(select: (state: PageState) => Selected): Selected {
  return useStore(state$, select)
}

export const NO_SELECTION = { selectedNodeId: '', selectedNodeIds: [], selectedEdgeId: '' } as const

export function toggleFlagFilter(flag: DevevFlag): void {
  state$.setState(({ flagFilter }) => ({ flagFilter: flagFilter === flag ? '' : flag, ...NO_SELECTION }))
}

/** The search text stays. */
export function clearGraphFilters(): void {
  state$.setState({ edgeFilter: '', flagFilter: '', ...NO_SELECTION })
}
