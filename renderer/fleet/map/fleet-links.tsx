/*
 * Draws what lies behind the cards in two SVG layers that share the map's coordinates: first the
 * rings around the middle of the center box and a route to each remote box, then the dots at the
 * routes' ends. Route and dot both look up edgePhase by the link's status, so they agree in
 * colour. The link's index is handed on to linkBetween for the shape of its path.
 */
import css from './fleet-links.module.css'
import type { FleetLink } from './fleet-nodes.ts'
import { ORBIT_BASE_RADIUS } from './layout.ts'
import type { Box } from './layout.ts'
import { edgePhase, boundaryPoint, linkBetween } from './links.ts'

interface FleetLinksProps {
  center: Box
  links: readonly FleetLink[]
}

/**
 * Multiples of ORBIT_BASE_RADIUS, so the rings lie at 300, 600 and on to 1500. Dividing 1.1 by the
 * same number fades them outwards, from full opacity to 0.22.
 */
const ORBITS = [1, 2, 3, 4, 5]

/** Behind the cards: rings around the Ruvoded Center, and the way to each enrolled machine. */
export function FleetLinks({ center, links }: FleetLinksProps) {
  const [x, y] = [center.x + center.width / 2, center.y + center.height / 2]
  return (
    <>
      <svg className={css.layer} aria-hidden="true">
        {ORBITS.map((orbit) => (
          <g key={orbit} className={css.orbit} opacity={1.1 / orbit}>
            <circle cx={x} cy={y} r={ORBIT_BASE_RADIUS * orbit} />
            <circle cx={x} cy={y} r={ORBIT_BASE_RADIUS * orbit + 7} pathLength={360} className={css.ticks} />
          </g>
        ))}
        {links.map((link, routeIndex) => (
          <Link key={link.id} center={center} routeIndex={routeIndex} {...link} />
        ))}
      </svg>
      <svg className={css.ends} aria-hidden="true">
        {links.map(({ id, remote, status, isEmphasized }) => {
          const { x: cx, y: cy } = boundaryPoint(remote, center)
          return (
            <circle key={id} cx={cx} cy={cy} r={isEmphasized ? 4.2 : 3.2} fill={edgePhase[status].color} />
          )
        })}
      </svg>
    </>
  )
}

function Link({
  center,
  remote,
  routeIndex,
  status,
  isEmphasized,
}: FleetLink & { center: Box; routeIndex: number }) {
  const { color, dash, moves, width } = edgePhase[status]
  const path = linkBetween(center, remote, routeIndex)
  // Emphasis wins over status: even an untested route is fully opaque while it is emphasized.
  const opacity = isEmphasized ? 1 : status === 'unknown' ? 0.48 : 0.82
  return (
    <g className={css.link} data-moves={moves} style={{ stroke: color }}>
      <path d={path} className={css.ground} strokeWidth={width + 4.5 + (isEmphasized ? 6 : 0)} />
      <path
        d={path}
        className={css.line}
        strokeWidth={width + (isEmphasized ? 0.8 : 0)}
        strokeDasharray={dash}
        opacity={opacity}
      />
    </g>
  )
}
