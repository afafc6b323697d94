import { HUE, blend } from '../../ui/palette.ts'
import type { FleetMachineModel } from '../catalog.ts'
import { Motion } from './motion.ts'
import { MachinePainter } from './painter.ts'
import type { PaintedMachine } from './painter.ts'

/** In units of the map, from its top left corner. */
export interface ShownMachine {
  readonly id: string
  readonly model: FleetMachineModel
  readonly color: string
  readonly opacity: number
  /** It stands still and a little larger. */
  readonly isSelected: boolean
  readonly motionSeed: string
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

interface Scene {
  readonly machines: readonly ShownMachine[]
  readonly cellSize: number
  readonly isCovered: boolean
}

/** 30 pictures a second, however often the screen asks. */
const FRAME_MS = 1000 / 30
const SELECTED_SCALE = 1.08

/** Keeps the machines of a map moving while somebody can see it. */
export class MachineShow {
  #scene: Scene = { machines: [], cellSize: 1, isCovered: false }
  #motions = new Map<string, Motion>()
  #place: HTMLElement | undefined
  #painter: MachinePainter | undefined
  #canvas: HTMLCanvasElement | undefined
  #size = { width: 0, height: 0 }
  #stillness = matchMedia('(prefers-reduced-motion: reduce)')
  #frame = 0
  #movedAt = 0
  #mustDraw = false

  /** Draws in an element of the map's size, and answers how to stop. */
  open(place: HTMLElement, onDrawn: (isDrawn: boolean) => void): () => void {
    this.#place = place
    const start = () => {
      const canvas = document.createElement('canvas')
      canvas.addEventListener('webglcontextlost', lost, { once: true })
      try {
        this.#painter = new MachinePainter(canvas)
      } catch {
        return onDrawn(false)
      }
      this.#canvas = canvas
      place.replaceChildren(canvas)
      this.redraw()
      onDrawn(true)
    }
    const lost = () => {
      this.#painter = undefined
      place.replaceChildren()
      onDrawn(false)
    }
    const look = () => this.redraw()
    const sizes = new ResizeObserver(([entry]) => {
      this.#size = entry!.contentRect
      // Before the page is painted: a stretched picture would flash.
      this.#draw()
    })
    start()
    sizes.observe(place)
    document.addEventListener('visibilitychange', look)
    this.#stillness.addEventListener('change', look)
    return () => {
      cancelAnimationFrame(this.#frame)
      this.#frame = 0
      sizes.disconnect()
      document.removeEventListener('visibilitychange', look)
      this.#stillness.removeEventListener('change', look)
      this.#canvas?.removeEventListener('webglcontextlost', lost)
      this.#painter?.close()
      this.#painter = undefined
      place.replaceChildren()
    }
  }

  change(scene: Scene): void {
    this.#scene = scene
    this.redraw()
  }

  /** With the next frame of the page. */
  redraw(): void {
    this.#mustDraw = true
    this.#frame ||= requestAnimationFrame(this.#onFrame)
  }

  #onFrame = (now: number) => {
    this.#frame = 0
    if (document.hidden || !this.#painter) return
    const { machines, isCovered } = this.#scene
    const rests = isCovered || this.#stillness.matches
    // A little early counts: the next frame would be late.
    const isDue = now - this.#movedAt > FRAME_MS - 4
    if (!rests && isDue) this.#advance((now - this.#movedAt) / 1000)
    if (!rests && isDue) this.#movedAt = now
    if (this.#stillness.matches) this.#motions.forEach((motion) => motion.rest())
    if (this.#mustDraw || (!rests && isDue)) this.#draw()
    if (!rests && machines.some(({ isSelected }) => !isSelected)) {
      this.#frame = requestAnimationFrame(this.#onFrame)
    }
  }

  #advance(seconds: number): void {
    for (const machine of this.#scene.machines) {
      const motion = this.#motionOf(machine)
      if (machine.isSelected) motion.rest()
      else motion.advance(seconds)
    }
  }

  #motionOf({ id, motionSeed }: ShownMachine): Motion {
    const motion = this.#motions.get(id) ?? new Motion(motionSeed)
    this.#motions.set(id, motion)
    return motion
  }

  #draw(): void {
    const { width, height } = this.#size
    const canvas = this.#canvas
    if (!this.#painter || !canvas || width === 0) return
    this.#mustDraw = false
    const ratio = Math.min(devicePixelRatio || 1, 2)
    const [columns, rows] = [Math.round(width * ratio), Math.round(height * ratio)]
    if (canvas.width !== columns) canvas.width = columns
    if (canvas.height !== rows) canvas.height = rows
    const view = this.#view()
    // Cells of whole device pixels: others would make stripes.
    const cellSize = Math.floor(this.#scene.cellSize * ratio) + 1
    const painted = this.#scene.machines.map((machine) => this.#onCanvas(machine, view, ratio))
    this.#painter.paint(painted, cellSize)
  }

  /** Where the cards are at this moment. The map's own record may be a frame ahead of them. */
  #view(): DOMMatrix {
    const viewport = this.#place!.parentElement!.querySelector<HTMLElement>('.react-flow__viewport')
    return new DOMMatrix(viewport?.style.transform)
  }

  #onCanvas(machine: ShownMachine, { a: zoom, e: left, f: top }: DOMMatrix, ratio: number): PaintedMachine {
    const scale = zoom * ratio * (machine.isSelected ? SELECTED_SCALE : 1)
    const [width, height] = [Math.round(machine.width * scale), Math.round(machine.height * scale)]
    const middleX = (left + (machine.x + machine.width / 2) * zoom) * ratio
    const middleY = (top + (machine.y + machine.height / 2) * zoom) * ratio
    return {
      model: machine.model,
      pose: this.#motionOf(machine).pose,
      ink: [...channels(machine.color), machine.opacity],
      left: Math.round(middleX - width / 2),
      top: Math.round(middleY - height / 2),
      width,
      height,
    }
  }
}

function channels(color: string): [number, number, number] {
  const known = /^#[\da-f]{6}$/i.test(color) ? color : HUE.amber
  return [1, 3, 5].map((at) => Number.parseInt(known.slice(at, at + 2), 16) / 255) as [number, number, number]
}

/** The machines of the fleet stand in one warm light. */
export const inFleetLight = (color: string): string =>
  /^#[\da-f]{6}$/i.test(color) ? blend(color, '#f0a12e', 0.04) : HUE.amber
