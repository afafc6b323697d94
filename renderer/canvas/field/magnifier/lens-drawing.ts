/*
 * Paints the lens in layers on a 2D context: ground, edges, cards, and the fixed marks on top.
 * Field positions go through toLens, which puts the given centre in the middle of the lens, while
 * the ground and the marks use lens pixels directly. The painters share one context and set the
 * styles they need before painting; drawHud alone puts the earlier ones back. Cards have to come
 * after edges, because edges run from centre to centre and the cards cover their ends.
 */
import type { FlowEdge } from '../../../app/document/flow.ts'
import { nodeTypeLabel } from '../../../app/document/node-text.ts'
import type { Point, Rectangle } from '../../../app/document/placement.ts'
import { identityHue, signalMark } from '../../../ui/marks/signal-marks.ts'
import { DIM, GROUND, HUE, INK, RAISE, STROKE_HI, withAlpha } from '../../../ui/palette.ts'
import { nodeTitle } from '../../../app/document/node-text.ts'
import { CONTENT_RADIUS, INSPECTION_SCALE, LENS_RADIUS, LENS_SIZE } from './lens-view.ts'
import type { VisibleNode } from './lens-view.ts'

// The lens is drawn, not built from live cards: it costs the same whatever the field holds.

type Context = CanvasRenderingContext2D

const MONO = '"JetBrains Mono Variable", ui-monospace, monospace'
const DOT_GAP = 26

export function drawField(ctx: Context): void {
  ctx.fillStyle = GROUND
  ctx.fillRect(0, 0, LENS_SIZE, LENS_SIZE)
  ctx.fillStyle = withAlpha(INK, 0.07)
  // The dots sit at 10, 36, 62 and so on up to 296, twelve each way. They ignore the field
  // position, so they stay put in the lens while cards move across it.
  for (let x = 10; x < LENS_SIZE; x += DOT_GAP) {
    for (let y = 10; y < LENS_SIZE; y += DOT_GAP) dot(ctx, { x, y }, 0.7)
  }
  const center = [LENS_RADIUS, LENS_RADIUS] as const
  // Clear out to 0.45 × 138, about 62 pixels, then darker up to 0.64 at the content's edge.
  // Painted before the cards, it dims the dots and not the cards.
  const vignette = ctx.createRadialGradient(...center, 0.45 * CONTENT_RADIUS, ...center, CONTENT_RADIUS)
  vignette.addColorStop(0, withAlpha(GROUND, 0))
  vignette.addColorStop(1, withAlpha(GROUND, 0.64))
  ctx.fillStyle = vignette
  ctx.fillRect(0, 0, LENS_SIZE, LENS_SIZE)
}

/**
 * With the centre at x 50, a field point at x 150 lands at 156 + 100 × 0.78 = 234.
 */
const toLens = (point: Point, center: Point): Point => ({
  x: LENS_RADIUS + (point.x - center.x) * INSPECTION_SCALE,
  y: LENS_RADIUS + (point.y - center.y) * INSPECTION_SCALE,
})

export function drawEdges(
  ctx: Context,
  edges: readonly FlowEdge[],
  visible: readonly VisibleNode[],
  center: Point,
): void {
  // Keyed by node id and filled from the visible nodes alone, so an edge is skipped below unless
  // both of its ends are shown.
  const centers = new Map(visible.map((one) => [one.node.id, toLens(one.center, center)]))
  ctx.lineCap = 'round'
  for (const { source, target, data } of edges) {
    const from = centers.get(source)
    const to = centers.get(target)
    if (!from || !to) continue
    const blocks = data?.phase === 'blocks'
    ctx.strokeStyle = blocks ? withAlpha(HUE.crimson, 0.72) : withAlpha(HUE.steel, 0.34)
    ctx.lineWidth = blocks ? 1.8 : 1
    line(ctx, from, to)
  }
}

export function drawNode(ctx: Context, { node: flow, rect, severity }: VisibleNode, center: Point): void {
  const { node } = flow.data
  const isRegion = node.type === 'group'
  const { x, y } = toLens(rect, center)
  const width = rect.width * INSPECTION_SCALE
  const height = rect.height * INSPECTION_SCALE
  const mark = signalMark(severity)
  const elevated = severity !== 'idle'
  // A severity other than idle takes over the colour; an idle node keeps the hue of its own
  // identity.
  const accent = elevated ? mark.hue : identityHue(node)

  roundedRect(ctx, { x, y, width, height }, isRegion ? 4 : 7)
  ctx.fillStyle = isRegion ? withAlpha(HUE.steel, 0.025) : RAISE
  ctx.fill()
  ctx.strokeStyle = elevated ? faded(accent, 0.92) : STROKE_HI
  ctx.lineWidth = elevated ? 1.6 : 1
  ctx.stroke()

  if (isRegion) {
    ctx.font = `600 9px ${MONO}`
    ctx.fillStyle = faded(identityHue(node), 0.75)
    // The room for text never drops below 8 pixels, however narrow the region is.
    ctx.fillText(fitText(ctx, nodeTitle(node), Math.max(width - 14, 8)), x + 7, y + 14)
    // A region ends with its outline and title, without the bar, dot and detail line of a card.
    return
  }

  ctx.fillStyle = accent
  ctx.fillRect(x, y, Math.min(width, 3), height)
  dot(ctx, { x: x + width - 11, y: y + 13 }, elevated ? 3.2 : 2.4)
  ctx.font = `650 11px ${MONO}`
  ctx.fillStyle = INK
  ctx.fillText(
    fitText(ctx, nodeTitle(node), Math.max(width - 34, 8)),
    x + 11,
    y + Math.min(21, 0.45 * height),
  )
  // A second line needs 38 by 62 lens pixels, which is a card of about 49 by 80 field units.
  // Smaller cards show their title alone.
  if (height < 38 || width < 62) return
  const detail = (elevated ? mark.label : nodeTypeLabel(node)).toUpperCase()
  ctx.font = `600 8px ${MONO}`
  ctx.fillStyle = elevated ? faded(accent, 0.9) : DIM
  ctx.fillText(fitText(ctx, detail, Math.max(width - 28, 8)), x + 11, y + height - 10)
}

/** Hues are hex colours, but for the translucent grey of a region without one. */
function faded(hue: string, alpha: number): string {
  // For a colour that is not six-digit hex, the number before the closing bracket is swapped, so
  // it has to be the alpha: rgba(1, 2, 3, 0.5) with 0.9 becomes rgba(1, 2, 3, 0.9).
  return /^#[\da-f]{6}$/i.test(hue) ? withAlpha(hue, alpha) : hue.replace(/[\d.]+\)$/, `${alpha})`)
}

export function drawHud(ctx: Context): void {
  const middle = { x: LENS_RADIUS, y: LENS_RADIUS }
  const at = (angle: number, radius: number): Point => ({
    x: middle.x + radius * Math.cos(angle),
    y: middle.y + radius * Math.sin(angle),
  })
  ctx.save()
  // Stroke and fill share the colour, because the ring and ticks are stroked and the centre dot is
  // filled.
  ctx.strokeStyle = ctx.fillStyle = HUE.amber
  ctx.globalAlpha = 0.82
  ctx.lineWidth = 1
  ctx.beginPath()
  ctx.arc(middle.x, middle.y, CONTENT_RADIUS + 4, 0, 2 * Math.PI)
  ctx.stroke()
  // Eight ticks, 45 degrees apart. The even ones are 9 pixels long and the odd ones 5, and all end
  // inside the lens radius of 156.
  for (let tick = 0; tick < 8; tick++) {
    const angle = (tick * Math.PI) / 4
    line(ctx, at(angle, 146), at(angle, tick % 2 === 0 ? 155 : 151))
  }
  for (const dx of [-1, 1]) {
    for (const dy of [-1, 1]) {
      // The corners lie 91 pixels out on both axes, about 129 from the middle and so within the
      // content circle. Both arms point inwards because the sign of the offset is subtracted.
      const corner = { x: middle.x + 91 * dx, y: middle.y + 91 * dy }
      line(ctx, corner, { x: corner.x - 19 * dx, y: corner.y })
      line(ctx, corner, { x: corner.x, y: corner.y - 19 * dy })
    }
  }
  // The crosshair is fainter than the ring, and its arms start 6 pixels out to leave room for the
  // dot.
  ctx.globalAlpha = 0.82 * 0.52
  for (let quarter = 0; quarter < 4; quarter++) {
    const angle = (quarter * Math.PI) / 2
    line(ctx, at(angle, 6), at(angle, 15))
  }
  ctx.globalAlpha = 1
  dot(ctx, middle, 2.2)
  ctx.restore()
}

export function roundedRect(ctx: Context, { x, y, width, height }: Rectangle, radius: number): void {
  ctx.beginPath()
  // The radius is held to half the shorter side, so a card 6 pixels wide gets 3 instead of 7.
  ctx.roundRect(x, y, width, height, Math.min(radius, width / 2, height / 2))
}

/** The text, or as much of its beginning as fits with an ellipsis; at least one character. */
export function fitText(ctx: Pick<Context, 'measureText'>, text: string, maxWidth: number): string {
  if (ctx.measureText(text).width <= maxWidth) return text
  // Split by code point, so the cut cannot fall inside a surrogate pair.
  const characters = Array.from(text)
  const cut = (length: number) => `${characters.slice(0, length).join('')}…`
  // Binary search between a length that is accepted and one that is too long. One character is
  // accepted unmeasured, and the full length has already failed. For "much longer" in 5 with every
  // character 1 wide, the pair goes 1–11, 1–6, 3–6, 4–6, 4–5 and gives "much…".
  let [fits, tooLong] = [1, characters.length]
  while (tooLong - fits > 1) {
    const half = (fits + tooLong) >> 1
    if (ctx.measureText(cut(half)).width <= maxWidth) fits = half
    else tooLong = half
  }
  return cut(fits)
}

function line(ctx: Context, from: Point, to: Point): void {
  ctx.beginPath()
  ctx.moveTo(from.x, from.y)
  ctx.lineTo(to.x, to.y)
  ctx.stroke()
}

function dot(ctx: Context, { x, y }: Point, radius: number): void {
  ctx.beginPath()
  ctx.arc(x, y, radius, 0, 2 * Math.PI)
  ctx.fill()
}
