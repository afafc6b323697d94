import type { DiscoveredPeer } from '../../../shared/ipc/records/hosts.ts'

export interface Point {
  readonly x: number
  readonly y: number
}

export const COMMAND_CENTER_ID = 'command-center'
export const DISCOVERY_BAND_ID = 'mesh-discovery-band'

/** A host may be called "command-center" too. */
export const stationNodeId = (hostId: string): string => `station:${hostId}`

export const ghostNodeId = (peerName: string): string => `ghost:${peerName}`

export const CENTER_WIDTH = 244
export const CARD_WIDTH = 190
export const CARD_HEIGHT = 226
export const MODEL_WIDTH = 168
export const MODEL_HEIGHT = 142

export const ORBIT_BASE_RADIUS = 300

/** So many stand on the inner ring, twice as many on the next, and so on. */
const ORBIT_BASE_CAPACITY = 6

/** The ring of a machine, counted from the inner one, and its place there. */
export function orbitOf(sortedIndex: number): { readonly orbit: number; readonly slot: number } {
  let [orbit, slot] = [0, sortedIndex]
  while (slot >= ORBIT_BASE_CAPACITY * (orbit + 1)) {
    orbit++
    slot -= ORBIT_BASE_CAPACITY * orbit
  }
  return { orbit, slot }
}

/** Few machines stand in balance around the Ruvoded Center: their angles on its ring, clockwise from the top. */
const FEW: readonly (readonly number[])[] = [
  [],
  [90],
  [270, 90],
  [270, 0, 90],
  [300, 60, 120, 240],
  [270, 330, 30, 90, 180],
]

/** Where the cards of enrolled machines stand, by host id. */
export function orbitPositions(hostIds: readonly string[]): ReadonlyMap<string, Point> {
  const sorted = [...new Set(hostIds)].toSorted()
  const few = FEW[sorted.length]?.map(onInnerRing)
  const rings: (readonly Point[])[] = []
  const placeOf = (index: number) => {
    const { orbit, slot } = orbitOf(index)
    rings[orbit] ??= placesOn(orbit)
    return rings[orbit][slot]!
  }
  // The rings go around the middle of the Ruvoded Center's card, which is the widest.
  const toCorner = (CENTER_WIDTH - CARD_WIDTH) / 2
  return new Map(
    sorted.map((id, i) => {
      const { x, y } = few?.[i] ?? placeOf(i)
      return [id, { x: x + toCorner, y }]
    }),
  )
}

function onInnerRing(degrees: number): Point {
  const angle = (degrees * Math.PI) / 180
  return { x: ORBIT_BASE_RADIUS * Math.sin(angle), y: -ORBIT_BASE_RADIUS * Math.cos(angle) }
}

/** A window is wider than high. */
const FLATNESS = 1.6

/**
 * Each ring has six sides, so that neighbours are everywhere as far from each other as those on the inner ring. It
 * fills from the left and the right, opposite places one after the other.
 */
function placesOn(orbit: number): readonly Point[] {
  const onSide = orbit + 1
  const places = Array.from({ length: ORBIT_BASE_CAPACITY * onSide }, (_, i): Point => {
    const side = Math.floor(i / onSide)
    const [from, to] = [onInnerRing(90 - 60 * side), onInnerRing(30 - 60 * side)]
    const step = i % onSide
    return { x: from.x * (onSide - step) + to.x * step, y: from.y * (onSide - step) + to.y * step }
  })
  const distance = ({ x, y }: Point) => Math.round(Math.hypot(x / FLATNESS, y))
  const pair = ({ x, y }: Point) => Math.abs(Math.round(Math.atan2(y, x) * 1000)) % 3141
  return places.toSorted((a, b) => distance(a) - distance(b) || pair(a) - pair(b))
}

export const DISCOVERY_ROWS = 4
export const DISCOVERY_COLUMN_GAP = 230
export const DISCOVERY_ROW_GAP = 230

export const discoveryStart = (remotes: Iterable<Point>): number =>
  390 + Math.max(0, ...Array.from(remotes, ({ x }) => x))

/** Columns of four, the last one with the rest, all centred on the Ruvoded Center's height. */
export function discoveryLayout(ids: readonly string[], startX: number): ReadonlyMap<string, Point> {
  const sorted = [...new Set(ids)].toSorted()
  return new Map(
    sorted.map((id, i) => {
      const column = Math.floor(i / DISCOVERY_ROWS)
      const rows = Math.min(DISCOVERY_ROWS, sorted.length - column * DISCOVERY_ROWS)
      const y = ((i % DISCOVERY_ROWS) - (rows - 1) / 2) * DISCOVERY_ROW_GAP
      return [id, { x: startX + column * DISCOVERY_COLUMN_GAP, y }]
    }),
  )
}

export interface Box extends Point {
  readonly width: number
  readonly height: number
}

export function discoveryBand(ghosts: readonly Point[], startX: number): Box {
  const heights = ghosts.map(({ y }) => y)
  const [top, bottom] = [Math.min(...heights), Math.max(...heights)]
  const columns = Math.max(1, Math.ceil(ghosts.length / DISCOVERY_ROWS))
  return {
    x: startX - 36,
    y: top - 72,
    width: (columns - 1) * DISCOVERY_COLUMN_GAP + 262,
    height: bottom - top + 286,
  }
}

/** As wide as it is high, a map shows this much more. */
const ASPECT = 1.6
/** All of so much can be read on the smallest map. */
const ROOM = 1200
const WORTH = 0.7

/** Whether the others can be shown beside the operator's own machines without making these much smaller. */
export function haveRoomFor(own: readonly Box[], others: readonly Box[]): boolean {
  const all = extentOf([...own, ...others])
  return all <= ROOM || extentOf(own) / all >= WORTH
}

function extentOf(boxes: readonly Box[]): number {
  const across = (start: (box: Box) => number, size: (box: Box) => number) =>
    Math.max(...boxes.map((box) => start(box) + size(box))) - Math.min(...boxes.map(start))
  const [width, height] = [
    across(
      ({ x }) => x,
      (box) => box.width,
    ),
    across(
      ({ y }) => y,
      (box) => box.height,
    ),
  ]
  return Math.max(width, height * ASPECT)
}

/** Phones often share a name: the first one stands for all. */
export const firstOfEachName = (peers: readonly DiscoveredPeer[]): readonly DiscoveredPeer[] =>
  [...new Map(peers.toReversed().map((peer) => [peer.name, peer])).values()].toReversed()
