import { findInnermostGroup } from '../../../shared/canvas/region-defaults.ts'
import { isFullyContained, isGroup } from '../../../shared/canvas/regions.ts'
import type { CanvasDoc, CanvasNode } from '../../../shared/canvas/types.ts'
import { wholeNumber } from './values.ts'

export interface Point {
  readonly x: number
  readonly y: number
}

export interface Size {
  readonly width: number
  readonly height: number
}

export type Rectangle = Point & Size

/** Rectangles that only touch do not overlap. */
export function overlaps(a: Rectangle, b: Rectangle): boolean {
  return a.x < b.x + b.width && a.x + a.width > b.x && a.y < b.y + b.height && a.y + a.height > b.y
}

const GAP = 28
const RINGS = 18

/** The top left corner of the free place nearest to the centre, ring by ring; the centre when all is full. */
export function findOpenPosition(nodes: readonly CanvasNode[], center: Point, size: Size): Point {
  const step = Math.max(size.width, size.height) + GAP
  const placeAt = (dx: number, dy: number): Rectangle => ({
    x: wholeNumber(center.x - size.width / 2 + dx * step),
    y: wholeNumber(center.y - size.height / 2 + dy * step),
    width: size.width,
    height: size.height,
  })
  for (let ring = 0; ring < RINGS; ring++) {
    for (let dx = -ring; dx <= ring; dx++) {
      const inner = Math.abs(dx) < ring
      for (let dy = -ring; dy <= ring; dy += inner ? 2 * ring : 1) {
        const place = placeAt(dx, dy)
        if (!nodes.some((node) => overlaps(place, node))) return { x: place.x, y: place.y }
      }
    }
  }
  const { x, y } = placeAt(0, 0)
  return { x, y }
}

const EDGE = 12
const REGION_HEAD = 36
const CARD_GAP = 16

/** The top left corner of the first free place in a region, row by row; nothing when there is none. */
export function findRoomIn(region: Rectangle, nodes: readonly CanvasNode[], size: Size): Point | undefined {
  // What lies in an inner region is in that one.
  const taken = nodes.filter(
    (node) => overlaps(region, node) && !(isGroup(node) && isFullyContained(node, region)),
  )
  const after = (start: number, ends: readonly number[]) =>
    [start, ...ends.map((end) => end + CARD_GAP).filter((end) => end > start)].toSorted((a, b) => a - b)
  const columns = after(
    region.x + EDGE,
    taken.map((node) => node.x + node.width),
  )
  const rows = after(
    region.y + REGION_HEAD,
    taken.map((node) => node.y + node.height),
  )
  for (const y of rows) {
    for (const x of columns) {
      const fits =
        x + size.width + EDGE <= region.x + region.width && y + size.height + EDGE <= region.y + region.height
      const withGap = {
        x: x - CARD_GAP,
        y: y - CARD_GAP,
        width: size.width + 2 * CARD_GAP,
        height: size.height + 2 * CARD_GAP,
      }
      if (fits && !taken.some((node) => overlaps(withGap, node))) return { x, y }
    }
  }
  return undefined
}

/**
 * The top left corner of a card around a point. It lies wholly in the region that is there, if that has room for it: a
 * region counts no other cards.
 */
export function placeAround(doc: CanvasDoc, { x, y }: Point, { width, height }: Size): Point {
  const corner = { x: wholeNumber(x - width / 2), y: wholeNumber(y - height / 2) }
  const region = findInnermostGroup(
    doc,
    x,
    y,
    (group) => width + 2 * EDGE <= group.width && REGION_HEAD + height + EDGE <= group.height,
  )
  if (!region) return corner
  const within = (at: number, least: number, most: number) => Math.max(least, Math.min(most, at))
  return {
    x: within(corner.x, region.x + EDGE, region.x + region.width - EDGE - width),
    y: within(corner.y, region.y + REGION_HEAD, region.y + region.height - EDGE - height),
  }
}

/** The nodes that go along when a region that holds its members is dragged. */
export function dragHoldMemberIds(doc: CanvasDoc, region: CanvasNode): string[] {
  return doc.nodes
    .filter((node) => {
      const x = node.x + node.width / 2 - region.x
      const y = node.y + node.height / 2 - region.y
      return node.id !== region.id && x >= 0 && x <= region.width && y >= 0 && y <= region.height
    })
    .map(({ id }) => id)
}
