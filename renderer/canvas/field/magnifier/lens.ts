/*
 * Turns pointer and Alt events into a lens that glides after the pointer. The handlers only record
 * where the pointer is and whether Alt is held; #setActive turns the lens on and off, and
 * requestRender keeps at most one frame pending. Each frame moves the lens part of the way,
 * repaints it and asks for another until it has caught up. After that it stays still until a
 * pointer move or an outside request.
 */
import { nodeTypeLabel } from '../../../app/document/node-text.ts'
import type { Point } from '../../../app/document/placement.ts'
import { signalMark } from '../../../ui/marks/signal-marks.ts'
import { nodeTitle } from '../../../app/document/node-text.ts'
import type { FieldFeed } from '../field-feed.ts'
import type { FieldInstance } from '../interactions.ts'
import { drawEdges, drawField, drawHud, drawNode } from './lens-drawing.ts'
import { CONTENT_RADIUS, LENS_RADIUS, LENS_SIZE, subjectOf, visibleNodes } from './lens-view.ts'

/**
 * Limits the canvas to 312 × 1.5 = 468 pixels a side on denser screens.
 */
const MAX_PIXEL_RATIO = 1.5
/**
 * The share of the remaining way covered in one frame.
 */
const FOLLOW = 0.34
const SETTLED = 0.2
const READOUT_ROOM = 280

/** The elements that the lens writes to directly, frame by frame. */
export interface LensElements {
  readonly lens: HTMLElement
  readonly canvas: HTMLCanvasElement
  readonly subject: HTMLElement
  readonly status: HTMLElement
}

type Field = Pick<FieldInstance, 'getNodes' | 'screenToFlowPosition'>

/** Follows the pointer over the field while Alt is held, and redraws what lies around it at a readable scale. */
export class Lens {
  readonly #root: HTMLElement
  readonly #rf: Field
  readonly #feed: FieldFeed
  readonly #elements: LensElements
  readonly #listeners = new AbortController()
  readonly #lessMotion = matchMedia('(prefers-reduced-motion: reduce)')
  /**
   * Both points are relative to the root's top left corner. They are replaced and never changed in
   * place, so one object can serve as both.
   */
  #target: Point = { x: 0, y: 0 }
  #current: Point = { x: 0, y: 0 }
  #inside = false
  #altHeld = false
  #active = false
  /**
   * 0 means that no frame is pending.
   */
  #frame = 0

  constructor(root: HTMLElement, rf: Field, feed: FieldFeed, elements: LensElements) {
    this.#root = root
    this.#rf = rf
    this.#feed = feed
    this.#elements = elements
    const { signal } = this.#listeners
    window.addEventListener('pointermove', (event) => this.#onPointerMove(event), { passive: true, signal })
    window.addEventListener('keydown', (event) => this.#onKeyDown(event), { signal })
    window.addEventListener('keyup', ({ key }) => key === 'Alt' && this.#release(), { signal })
    // A window that loses focus may never get the keyup for Alt, so the lens would stay on. The
    // pointer counts as outside until it moves again.
    const leave = () => {
      this.#inside = false
      this.#release()
    }
    window.addEventListener('blur', leave, { signal })
    document.addEventListener('visibilitychange', leave, { signal })
  }

  dispose(): void {
    this.#listeners.abort()
    cancelAnimationFrame(this.#frame)
  }

  #onPointerMove({ target, clientX, clientY }: PointerEvent): void {
    // Tracked without Alt as well, so that pressing the key over a resting pointer can open the
    // lens.
    this.#inside = target instanceof Element && fieldTarget(this.#root, target)
    if (!this.#inside || editableTarget(target)) return this.#setActive(false)
    const { left, top } = this.#root.getBoundingClientRect()
    // Set before #setActive, which starts the lens from this point.
    this.#target = { x: clientX - left, y: clientY - top }
    this.#setActive(this.#altHeld)
    this.requestRender()
  }

  #onKeyDown(event: KeyboardEvent): void {
    // Repeats of a held key add nothing, and while a text field has focus Alt is left to typing.
    if (event.key !== 'Alt' || event.repeat || editableTarget(document.activeElement)) return
    // Recorded even outside the field, so moving onto it with Alt already down opens the lens.
    this.#altHeld = true
    if (!this.#inside) return
    event.preventDefault()
    this.#setActive(true)
  }

  #release(): void {
    this.#altHeld = false
    this.#setActive(false)
  }

  #setActive(active: boolean): void {
    if (active === this.#active) return
    this.#active = active
    this.#elements.lens.dataset.active = String(active)
    if (active) {
      // The lens appears at the pointer instead of gliding in from where it was last shown.
      this.#current = this.#target
      this.requestRender()
    } else {
      cancelAnimationFrame(this.#frame)
      // Without this reset requestRender would take the cancelled frame for a pending one and
      // never schedule again.
      this.#frame = 0
    }
  }

  requestRender(): void {
    if (this.#active && !this.#frame) this.#frame = requestAnimationFrame(() => this.#onFrame())
  }

  #onFrame(): void {
    // Cleared first, so that the request at the end of this method can go through.
    this.#frame = 0
    if (!this.#active) return
    // With reduced motion the lens jumps the whole way in one frame.
    const share = this.#lessMotion.matches ? 1 : FOLLOW
    const dx = this.#target.x - this.#current.x
    const dy = this.#target.y - this.#current.y
    this.#current = { x: this.#current.x + dx * share, y: this.#current.y + dy * share }
    const { x, y } = this.#current
    const { lens } = this.#elements
    lens.style.translate = `${x - LENS_RADIUS}px ${y - LENS_RADIUS}px`
    // In a root 1200 wide the readout moves to the left once the lens centre passes 920.
    lens.dataset.readout = x > this.#root.clientWidth - READOUT_ROOM ? 'left' : 'right'
    this.#render()
    // The product is the way still left after this step: from 100 pixels away 66 remain, so
    // another frame follows. With a share of 1 it is 0 and the motion ends at once.
    if (Math.max(Math.abs(dx), Math.abs(dy)) * (1 - share) > SETTLED) this.requestRender()
  }

  #render(): void {
    const { canvas, subject, status } = this.#elements
    const ctx = canvas.getContext('2d')
    if (!ctx) return
    const ratio = Math.min(window.devicePixelRatio || 1, MAX_PIXEL_RATIO)
    const size = Math.round(LENS_SIZE * ratio)
    // Setting the width wipes a canvas and resets its context even when the value is the same, so
    // it is done only on a change.
    if (canvas.width !== size) canvas.width = canvas.height = size
    // Replaces the earlier transform, so the ratio does not build up from frame to frame and
    // painting stays in units of 312.
    ctx.setTransform(ratio, 0, 0, ratio, 0, 0)
    ctx.clearRect(0, 0, LENS_SIZE, LENS_SIZE)

    const { left, top } = this.#root.getBoundingClientRect()
    // The root's offset is added back because the conversion takes client coordinates.
    const center = this.#rf.screenToFlowPosition({ x: left + this.#current.x, y: top + this.#current.y })
    const visible = visibleNodes(this.#rf.getNodes(), center)
    ctx.save()
    ctx.beginPath()
    // The clip at 141 keeps cards inside the ring at 142. It has to be lifted before drawHud, or
    // the ring and ticks would be cut away.
    ctx.arc(LENS_RADIUS, LENS_RADIUS, CONTENT_RADIUS + 3, 0, 2 * Math.PI)
    ctx.clip()
    drawField(ctx)
    drawEdges(ctx, this.#feed.records$.getState().edges, visible, center)
    for (const node of visible) drawNode(ctx, node, center)
    ctx.restore()
    drawHud(ctx)

    const named = subjectOf(visible)
    const mark = named && signalMark(named.severity)
    const node = named?.node.data.node
    subject.textContent = node ? nodeTitle(node) : 'open field'
    status.textContent = node ? `${nodeTypeLabel(node)} · ${mark!.label}` : 'no node in range'
    // An empty string removes the inline colour, so the stylesheet's applies again.
    status.style.color = mark && mark.kind !== 'idle' ? mark.hue : ''
  }
}

function editableTarget(element: EventTarget | null): boolean {
  return (
    element instanceof HTMLElement &&
    (element.isContentEditable || element.closest('input, textarea, select') !== null)
  )
}

/**
 * Controls and panels inside the root do not count as field; only the pane, nodes and edges do.
 */
function fieldTarget(root: Element, element: Element): boolean {
  return (
    root.contains(element) &&
    element.closest('.react-flow__pane, .react-flow__node, .react-flow__edge') !== null
  )
}
