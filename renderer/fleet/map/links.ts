import type { FleetProbe } from '../../app/state.ts'
import { GREEN, HUE } from '../../ui/palette.ts'
import type { Box, Point } from './layout.ts'

export type RouteStatus = FleetProbe['status'] | 'unknown'

/** How the link to a machine is drawn, by what its last test said. */
export const edgePhase = {
  probing: { color: HUE.cyan, dash: '2 7', moves: true, width: 1.35 },
  reachable: { color: GREEN, dash: undefined, moves: false, width: 1.6 },
  unreachable: { color: HUE.crimson, dash: '7 5', moves: false, width: 1.4 },
  unknown: { color: '#6b6f76', dash: '3 7', moves: false, width: 1.1 },
} as const satisfies Record<RouteStatus, object>

const centerOf = ({ x, y, width, height }: Box): Point => ({ x: x + width / 2, y: y + height / 2 })

/** Where the line between the middles of two cards leaves the first one, a little inside its outline. */
export function boundaryPoint(from: Box, toward: Box): Point {
  const [start, end] = [centerOf(from), centerOf(toward)]
  const [dx, dy] = [end.x - start.x, end.y - start.y]
  const halfWidth = Math.max(from.width / 2 - 12, 1)
  const halfHeight = Math.max(from.height / 2 - 18, 1)
  const scale = 1 / Math.max(Math.abs(dx) / halfWidth, Math.abs(dy) / halfHeight, 0.001)
  return { x: start.x + dx * scale, y: start.y + dy * scale }
}

/** A slightly bent line. Neighbours bow to opposite sides. */
export function linkBetween(center: Box, remote: Box, routeIndex: number): string {
  const [start, end] = [boundaryPoint(center, remote), boundaryPoint(remote, center)]
  const length = Math.max(Math.hypot(end.x - start.x, end.y - start.y), 1)
  const [ux, uy] = [(end.x - start.x) / length, (end.y - start.y) / length]
  const bend = Math.min(18, 0.055 * length) * (routeIndex % 2 === 0 ? 1 : -1)
  const control = (point: Point, along: number) =>
    `${round(point.x + ux * along - uy * bend)},${round(point.y + uy * along + ux * bend)}`
  const path = [
    `M${round(start.x)},${round(start.y)}`,
    `C${control(start, 0.34 * length)}`,
    control(end, -0.34 * length),
    `${round(end.x)},${round(end.y)}`,
  ]
  return path.join(' ')
}

const round = (value: number) => Math.round(value * 10) / 10
