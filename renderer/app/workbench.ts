/** The surfaces that stand beside the canvas: which are open, where, and in which order. All pure. */

export type Zone = 'focus' | 'pinned'
export type SurfaceKind = 'browser' | 'herdr' | 'terminal' | 'chat'
/** The splits show two panes, side by side ("split-v") or stacked ("split-h"). */
export type ZoneLayout = 'solo' | 'split-v' | 'split-h'

export interface Surface {
  readonly id: string
  readonly kind: SurfaceKind
  readonly zone: Zone
}

export interface Size {
  readonly width: number
  readonly height: number
}

/**
 * A surface's id stands in exactly one of the two order lists, the one of its zone. The
 * transitions change the surfaces and the lists together to keep that so; an id without its
 * surface would still take up a pane or a tab.
 */
export interface WorkbenchState {
  /** In the order of first opening. */
  readonly surfaces: readonly Surface[]
  /** Ids of a zone's surfaces, most recently used first. */
  readonly focusMru: readonly string[]
  readonly pinnedMru: readonly string[]
  readonly focusLayout: ZoneLayout
  readonly pinnedLayout: ZoneLayout
  /**
   * Null while no size is set, as at the start.
   */
  readonly focusSize: Size | null
  readonly pinnedWidthFrac: number
}

export interface Transition {
  /** The same object when nothing changed. */
  readonly state: WorkbenchState
  /**
   * The surfaces that this step took out of the state, by closing one or by opening another kind
   * under its id.
   */
  readonly evicted: readonly Surface[]
}

/**
 * The width after a value that is not finite, and at the start. Any finite value is held between
 * the two bounds below.
 */
export const DEFAULT_PINNED_WIDTH_FRAC = 0.45
export const MIN_PINNED_WIDTH_FRAC = 0.25
export const MAX_PINNED_WIDTH_FRAC = 0.7

export const initialWorkbenchState = (): WorkbenchState => ({
  surfaces: [],
  focusMru: [],
  pinnedMru: [],
  focusLayout: 'solo',
  pinnedLayout: 'solo',
  focusSize: null,
  pinnedWidthFrac: DEFAULT_PINNED_WIDTH_FRAC,
})

/**
 * Leads from a zone to its field of the state, so one path through the code serves both zones.
 */
const MRU = { focus: 'focusMru', pinned: 'pinnedMru' } as const
const LAYOUT = { focus: 'focusLayout', pinned: 'pinnedLayout' } as const

/**
 * For steps that take no surface out, hence the empty list. The copy is shallow: fields outside
 * the change keep their identity.
 */
const changed = (state: WorkbenchState, change: Partial<WorkbenchState>): Transition => ({
  state: { ...state, ...change },
  evicted: [],
})
const unchanged = (state: WorkbenchState): Transition => ({ state, evicted: [] })

export const surfaceById = (state: WorkbenchState, id: string): Surface | undefined =>
  state.surfaces.find((surface) => surface.id === id)

export const zoneHasSurfaces = (state: WorkbenchState, zone: Zone): boolean => state[MRU[zone]].length > 0

/** A surface that is open already only comes to the front of the zone that it is in. */
export function openSurface(
  state: WorkbenchState,
  { id, kind }: Pick<Surface, 'id' | 'kind'>,
  zone: Zone = 'focus',
): Transition {
  if (surfaceById(state, id)?.kind === kind) return focusSurface(state, id)
  // Here the id is free or held by another kind. Closing frees it in the lists first, so it cannot
  // stand twice; for a free id this changes and evicts nothing.
  const { state: rest, evicted } = closeSurface(state, id)
  return {
    state: {
      ...rest,
      surfaces: [...rest.surfaces, { id, kind, zone }],
      [MRU[zone]]: [id, ...rest[MRU[zone]]],
    },
    evicted,
  }
}

export function closeSurface(state: WorkbenchState, id: string): Transition {
  const surface = surfaceById(state, id)
  if (!surface) return unchanged(state)
  const others = (ids: readonly string[]) => ids.filter((other) => other !== id)
  return {
    state: {
      ...state,
      surfaces: state.surfaces.filter((other) => other !== surface),
      focusMru: others(state.focusMru),
      pinnedMru: others(state.pinnedMru),
    },
    evicted: [surface],
  }
}

export function focusSurface(state: WorkbenchState, id: string): Transition {
  const surface = surfaceById(state, id)
  if (!surface) return unchanged(state)
  const mru = MRU[surface.zone]
  if (state[mru][0] === id) return unchanged(state)
  // The id is taken out before it goes to the front, so it stays unique: with 'a' focused, ['b',
  // 'a'] becomes ['a', 'b'].
  return changed(state, { [mru]: [id, ...state[mru].filter((other) => other !== id)] })
}

export const pinSurface = (state: WorkbenchState, id: string): Transition => moveSurface(state, id, 'pinned')
export const unpinSurface = (state: WorkbenchState, id: string): Transition => moveSurface(state, id, 'focus')

/**
 * The surface keeps its place among the surfaces, while its id leaves one order list and goes to
 * the front of the other.
 */
function moveSurface(state: WorkbenchState, id: string, zone: Zone): Transition {
  const surface = surfaceById(state, id)
  if (!surface || surface.zone === zone) return unchanged(state)
  const from = MRU[surface.zone]
  // The two computed keys differ, because a move within one zone was ruled out above. With equal
  // keys the second would overwrite the first.
  return changed(state, {
    surfaces: state.surfaces.map((other) => (other === surface ? { ...surface, zone } : other)),
    [from]: state[from].filter((other) => other !== id),
    [MRU[zone]]: [id, ...state[MRU[zone]]],
  })
}

export function setLayout(state: WorkbenchState, zone: Zone, layout: ZoneLayout): Transition {
  return state[LAYOUT[zone]] === layout ? unchanged(state) : changed(state, { [LAYOUT[zone]]: layout })
}

export function setPinnedWidthFrac(state: WorkbenchState, frac: number): Transition {
  // Math.min and Math.max would pass NaN on, so it is sorted out first. Of finite values, 0.9
  // becomes 0.7 and 0.1 becomes 0.25.
  const pinnedWidthFrac = Number.isFinite(frac)
    ? Math.min(MAX_PINNED_WIDTH_FRAC, Math.max(MIN_PINNED_WIDTH_FRAC, frac))
    : DEFAULT_PINNED_WIDTH_FRAC
  return pinnedWidthFrac === state.pinnedWidthFrac ? unchanged(state) : changed(state, { pinnedWidthFrac })
}

export function setFocusSize(state: WorkbenchState, size: Size | null): Transition {
  const { focusSize } = state
  // Compared by value, so an equal size in a new object is no change. Two nulls compare as
  // undefined with undefined and count as the same.
  const same = focusSize?.width === size?.width && focusSize?.height === size?.height
  return same ? unchanged(state) : changed(state, { focusSize: size })
}

export interface VisiblePanes {
  readonly pane0?: string
  readonly pane1?: string
  readonly tabs: readonly string[]
}

/**
 * Reads the order list from the front: one pane in 'solo', two in either split, and the rest are
 * tabs. From ['a', 'b', 'c'], 'solo' shows 'a' with the tabs 'b' and 'c', while a split shows 'a'
 * and 'b' with the tab 'c'. For an empty zone the panes are undefined and the tabs empty.
 */
export function visiblePanes(state: WorkbenchState, zone: Zone): VisiblePanes {
  const [pane0, ...rest] = state[MRU[zone]]
  if (state[LAYOUT[zone]] === 'solo') return { pane0, tabs: rest }
  const [pane1, ...tabs] = rest
  return { pane0, pane1, tabs }
}
