import type { Viewport } from '@xyflow/react'
import { ownValue } from '../../../shared/canvas/own-value.ts'
import type { MemberSeverity } from '../../../shared/ipc/records/factory.ts'
import type { FlowNode } from '../../app/document/flow.ts'
import type { Point, Rectangle, Size } from '../../app/document/placement.ts'
import { minimapFill, signalMark } from '../../ui/marks/signal-marks.ts'
import { GROUND, withAlpha } from '../../ui/palette.ts'
import { nodeBounds } from './magnifier/lens-view.ts'

const MARGIN = 6
const OUTLINE = 1.5

type Severities = { readonly [nodeId: string]: MemberSeverity | undefined }

export interface MinimapView {
  readonly nodes: readonly FlowNode[]
  readonly severities: Severities
  /** The part of the field that the operator sees. */
  readonly seen: Rectangle
}

/** The editor's own viewport as a rectangle of the field. */
export function seenPart({ x, y, zoom }: Viewport, { width, height }: Size): Rectangle {
  return { x: -x / zoom, y: -y / zoom, width: width / zoom, height: height / zoom }
}

/**
 * The whole field in small. Drawn as one picture: a thousand shapes in the page would cost more than moving
 * the field itself.
 */
export class Minimap {
  readonly #canvas: HTMLCanvasElement
  readonly #size: Size
  readonly #ratio = Math.min(window.devicePixelRatio || 1, 2)
  /** The shapes alone. Panning mostly moves the mask over them. */
  readonly #shapes: HTMLCanvasElement
  #drawn: (Pick<MinimapView, 'nodes' | 'severities'> & { readonly area: Rectangle }) | undefined
  #area: Rectangle = { x: 0, y: 0, width: 1, height: 1 }

  constructor(canvas: HTMLCanvasElement, size: Size) {
    this.#canvas = canvas
    this.#size = size
    this.#shapes = document.createElement('canvas')
    for (const one of [canvas, this.#shapes]) {
      one.width = size.width * this.#ratio
      one.height = size.height * this.#ratio
    }
  }

  /** Field units in one pixel of the minimap. */
  get scale(): number {
    return this.#area.width / this.#size.width
  }

  toField({ x, y }: Point): Point {
    return { x: this.#area.x + x * this.scale, y: this.#area.y + y * this.scale }
  }

  draw({ nodes, severities, seen }: MinimapView): void {
    const ctx = this.#canvas.getContext('2d')
    if (!ctx) return
    this.#area = shownArea(nodes, seen, this.#size)
    const { x, y, width } = this.#area
    const drawn = this.#drawn
    const isStale =
      drawn?.nodes !== nodes ||
      drawn.severities !== severities ||
      drawn.area.x !== x ||
      drawn.area.y !== y ||
      drawn.area.width !== width
    if (isStale) {
      drawShapes(this.#context(this.#shapes), nodes, severities)
      this.#drawn = { nodes, severities, area: this.#area }
    }
    ctx.resetTransform()
    ctx.clearRect(0, 0, this.#canvas.width, this.#canvas.height)
    ctx.drawImage(this.#shapes, 0, 0)
    drawMask(this.#context(this.#canvas), this.#area, seen)
  }

  /** In units of the field. */
  #context(canvas: HTMLCanvasElement): CanvasRenderingContext2D {
    const ctx = canvas.getContext('2d')!
    if (canvas === this.#shapes) {
      ctx.resetTransform()
      ctx.clearRect(0, 0, canvas.width, canvas.height)
    }
    const factor = this.#ratio / this.scale
    ctx.setTransform(factor, 0, 0, factor, -this.#area.x * factor, -this.#area.y * factor)
    return ctx
  }
}

/** All nodes and the seen part, in the minimap's proportions. */
function shownArea(nodes: readonly FlowNode[], seen: Rectangle, size: Size): Rectangle {
  let left = seen.x
  let top = seen.y
  let right = seen.x + seen.width
  let bottom = seen.y + seen.height
  for (const node of nodes) {
    const { x, y, width, height } = nodeBounds(node)
    left = Math.min(left, x)
    top = Math.min(top, y)
    right = Math.max(right, x + width)
    bottom = Math.max(bottom, y + height)
  }
  const inner = { width: size.width - 2 * MARGIN, height: size.height - 2 * MARGIN }
  const scale = Math.max((right - left) / inner.width, (bottom - top) / inner.height)
  const width = size.width * scale
  const height = size.height * scale
  return { x: (left + right - width) / 2, y: (top + bottom - height) / 2, width, height }
}

function drawShapes(ctx: CanvasRenderingContext2D, nodes: readonly FlowNode[], severities: Severities): void {
  const pixel = 1 / ctx.getTransform().a
  for (const node of regionsFirst(nodes)) {
    const { x, y, width, height } = nodeBounds(node)
    const severity = ownValue(severities, node.id)
    // In a wide field the shapes are so small that a full outline would leave nothing of them.
    ctx.lineWidth = Math.min(OUTLINE * pixel, Math.min(width, height) / 4)
    ctx.fillStyle = minimapFill(node.data.node, severity)
    ctx.strokeStyle = severity && severity !== 'idle' ? signalMark(severity).hue : GROUND
    // A region is the ground of its cards, not one of them.
    ctx.globalAlpha = node.type === 'group' ? 0.22 : 1
    ctx.fillRect(x, y, width, height)
    ctx.globalAlpha = 1
    ctx.strokeRect(x, y, width, height)
  }
}

function regionsFirst(nodes: readonly FlowNode[]): readonly FlowNode[] {
  return [...nodes.filter(({ type }) => type === 'group'), ...nodes.filter(({ type }) => type !== 'group')]
}

function drawMask(ctx: CanvasRenderingContext2D, area: Rectangle, seen: Rectangle): void {
  ctx.beginPath()
  ctx.rect(area.x, area.y, area.width, area.height)
  ctx.rect(seen.x, seen.y, seen.width, seen.height)
  ctx.fillStyle = withAlpha(GROUND, 0.72)
  ctx.fill('evenodd')
}

/** The shape at this field point: cards lie over regions, later ones over earlier ones. */
export function nodeAt(nodes: readonly FlowNode[], { x, y }: Point): FlowNode | undefined {
  return regionsFirst(nodes).findLast((node) => {
    const box = nodeBounds(node)
    return x >= box.x && x <= box.x + box.width && y >= box.y && y <= box.y + box.height
  })
}
