/*
 * Decides which nodes the lens shows, the order in which they are painted and which one the
 * readout names. Bounds and distances are in field units, so the lens radius is divided by the
 * scale before it is compared with them. visibleNodes gives each node it keeps its bounds, middle,
 * distance and severity, so the painters need not consult the store. subjectOf takes that list and
 * depends on its order.
 */
import type { FlowNode } from '../../../app/document/flow.ts'
import type { Point, Rectangle } from '../../../app/document/placement.ts'
import { state$ } from '../../../app/state.ts'
import type { MemberSeverity } from '../../../../shared/ipc/records/factory.ts'

// All in pixels of the lens, whatever the field's own zoom.
export const LENS_SIZE = 312
export const LENS_RADIUS = LENS_SIZE / 2
/**
 * 156 − 18 = 138; the rim outside it holds the ring and the ticks.
 */
export const CONTENT_RADIUS = LENS_RADIUS - 18
/** Lens pixels for each unit of the field. */
export const INSPECTION_SCALE = 0.78
/**
 * An upper limit on the cards painted in one frame, however crowded the field is.
 */
const MAX_VISIBLE_NODES = 64

export interface VisibleNode {
  readonly node: FlowNode
  readonly rect: Rectangle
  readonly center: Point
  /** From the lens's centre to the node's. */
  readonly distance: number
  readonly severity: MemberSeverity
}

/** What the lens shows around this field point, in the order in which it is painted: the nearest last. */
export function visibleNodes(nodes: readonly FlowNode[], center: Point): readonly VisibleNode[] {
  // The reach is 138 / 0.78, about 177 field units. Sorting comes before the cut, so the farthest
  // nodes are the ones lost, and regions count towards the limit like cards.
  const nearest = nodes
    .map((node) => ({ node, rect: nodeBounds(node) }))
    .filter(({ rect }) => intersectsLens(rect, center, CONTENT_RADIUS / INSPECTION_SCALE))
    .map(({ node, rect }): VisibleNode => {
      const middle = { x: rect.x + rect.width / 2, y: rect.y + rect.height / 2 }
      const distance = Math.hypot(middle.x - center.x, middle.y - center.y)
      return { node, rect, center: middle, distance, severity: severityOf(node) }
    })
    .toSorted((a, b) => a.distance - b.distance)
    .slice(0, MAX_VISIBLE_NODES)
  const layer = ({ node }: VisibleNode) => (node.type === 'group' ? 0 : 1)
  // Regions go beneath all cards whatever their distance; within a layer the farther node comes
  // first, so nearer ones cover it.
  return nearest.toSorted((a, b) => layer(a) - layer(b) || b.distance - a.distance)
}

/** The nearest card, else the nearest region. */
export function subjectOf(visible: readonly VisibleNode[]): VisibleNode | undefined {
  // Without a card the list holds regions alone, far to near, so the last is the nearest. An empty
  // list gives undefined.
  const last = visible.at(-1)
  return visible.findLast(({ node }) => node.type !== 'group') ?? last
}

/**
 * The size on screen comes first, then the one set on the flow node, then the document's. A
 * measured size of 0 is kept, since only null and undefined fall through.
 */
export function nodeBounds({ position, measured, width, height, data }: FlowNode): Rectangle {
  return {
    ...position,
    width: measured?.width ?? width ?? data.node.width,
    height: measured?.height ?? height ?? data.node.height,
  }
}

/**
 * Clamping the centre to the rectangle gives its nearest point. A centre inside has distance 0, so
 * a region around the whole lens counts, and so does one that just touches.
 */
export function intersectsLens(rect: Rectangle, center: Point, radius: number): boolean {
  const x = Math.max(rect.x, Math.min(center.x, rect.x + rect.width))
  const y = Math.max(rect.y, Math.min(center.y, rect.y + rect.height))
  return Math.hypot(x - center.x, y - center.y) <= radius
}

/**
 * Typed as unknown so that includes accepts whatever the store holds, while satisfies still checks
 * the spelling of the entries.
 */
const SEVERITIES: readonly unknown[] = [
  'blocked',
  'attention',
  'working',
  'parked',
  'idle',
] satisfies MemberSeverity[]

const validSeverity = (value: unknown): value is MemberSeverity => SEVERITIES.includes(value)

/**
 * A valid live value is final even when it is idle: the attention and parked flags are read only
 * without one.
 */
export function severityOf({ id, data: { node, blocked } }: FlowNode): MemberSeverity {
  const flags = node.devev?.flags ?? []
  if (blocked || flags.includes('blocker')) return 'blocked'
  const live = state$.getState().regionSeverityByNodeId[id]
  if (validSeverity(live)) return live
  if (flags.includes('attention')) return 'attention'
  return flags.includes('parked') ? 'parked' : 'idle'
}
