import { HUE, blend } from '../../ui/palette.ts'
import type { FleetMachineModel } from '../catalog.ts'
import { Motion } from './motion.ts'
import { MOST_AT_ONCE, MachinePainter } from './painter.ts'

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
/** They sway slowly: when there are many, not each one needs to move in each picture. */
const MOVED_AT_ONCE = 4
const SELECTED_SCALE = 1.08

/** A machine as it was last painted. */
interface Picture {
  readonly motion: Motion
  readonly canvas: OffscreenCanvas
  /** What it was painted from, apart from the pose. */
  look: string
  paintedAt: number
}

/** Keeps the machines of a map moving while somebody can see it. */
export class MachineShow {
  #scene: Scene = { machines: [], cellSize: 1, isCovered: false }
  #pictures = new Map<string, Picture>()
  #painter: MachinePainter | undefined
  #sheet = document.createElement('canvas')
  #size = { width: 0, height: 0 }
  #stillness = matchMedia('(prefers-reduced-motion: reduce)')
  #frame = 0
  #drawnAt = 0
  #mustDraw = false

  /** Draws in an element of the map's size, and answers how to stop. */
  open(place: HTMLElement, onDrawn: (isDrawn: boolean) => void): () => void {
    const lost = () => {
      this.#painter = undefined
      this.#sheet.remove()
      onDrawn(false)
    }
    try {
      this.#painter = new MachinePainter(lost)
    } catch {
      return () => undefined
    }
    place.append(this.#sheet)
    onDrawn(true)
    const look = () => this.redraw()
    const sizes = new ResizeObserver(([entry]) => {
      this.#size = entry!.contentRect
      // Before the page is painted: a stretched sheet would flash.
      this.#draw()
      this.redraw()
    })
    sizes.observe(place)
    document.addEventListener('visibilitychange', look)
    this.#stillness.addEventListener('change', look)
    return () => {
      cancelAnimationFrame(this.#frame)
      this.#frame = 0
      sizes.disconnect()
      document.removeEventListener('visibilitychange', look)
      this.#stillness.removeEventListener('change', look)
      this.#painter?.close()
      this.#painter = undefined
      this.#sheet.remove()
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
    // A little early counts: the next frame would be late.
    const isDue = now - this.#drawnAt > FRAME_MS - 4
    const goesOn = !isDue || this.#paint(now)
    if (isDue) this.#drawnAt = now
    if (isDue || this.#mustDraw) this.#draw()
    if (goesOn) this.#frame ||= requestAnimationFrame(this.#onFrame)
  }

  /** Those that look different by now come first, then those that stood still the longest. Whether any is left. */
  #paint(now: number): boolean {
    const machines = this.#scene.machines.map((machine) => this.#placed(machine)).filter(({ isInSight }) => isInSight)
    const changed = machines.filter(({ picture, look }) => picture.look !== look)
    const moving = machines.filter(({ isStill, picture, look }) => !isStill && picture.look === look)
    const oldest = moving.toSorted((a, b) => a.picture.paintedAt - b.picture.paintedAt)
    const batch = [...changed.slice(0, MOST_AT_ONCE), ...oldest.slice(0, MOVED_AT_ONCE)].slice(0, MOST_AT_ONCE)
    if (batch.length === 0) return false
    for (const { picture, isStill } of batch) {
      if (isStill) picture.motion.rest()
      else picture.motion.advance((now - picture.paintedAt) / 1000)
    }
    const { picture: painted, step } = this.#painter!.paint(
      batch.map(({ machine, picture, width, height }) => ({
        model: machine.model,
        pose: picture.motion.pose,
        ink: [...channels(machine.color), machine.opacity],
        width,
        height,
      })),
      this.#cellSize(),
    )
    batch.forEach(({ picture, look, width, height }, i) => {
      const { canvas } = picture
      Object.assign(canvas, { width, height })
      canvas.getContext('2d')!.drawImage(painted, -i * step, height - painted.height)
      Object.assign(picture, { look, paintedAt: now })
    })
    painted.close()
    return moving.length > 0 || changed.length > batch.length
  }

  #draw(): void {
    this.#mustDraw = false
    const [width, height] = [this.#size.width, this.#size.height].map((side) => Math.round(side * pixelRatio()))
    const sheet = this.#sheet
    if (sheet.width !== width || sheet.height !== height) Object.assign(sheet, { width, height })
    const context = sheet.getContext('2d')!
    context.clearRect(0, 0, sheet.width, sheet.height)
    context.imageSmoothingEnabled = false
    for (const machine of this.#scene.machines) {
      const { picture, isInSight, left, top, width, height } = this.#placed(machine)
      if (isInSight && picture.look) context.drawImage(picture.canvas, left, top, width, height)
    }
  }

  /** Where a machine is on the sheet at this moment, and how it looks there. */
  #placed(machine: ShownMachine) {
    const { a: zoom, e: x, f: y } = this.#view()
    const ratio = pixelRatio()
    const scale = zoom * ratio * (machine.isSelected ? SELECTED_SCALE : 1)
    const [width, height] = [Math.round(machine.width * scale), Math.round(machine.height * scale)]
    const left = Math.round((x + (machine.x + machine.width / 2) * zoom) * ratio - width / 2)
    const top = Math.round((y + (machine.y + machine.height) * zoom) * ratio - height)
    const isStill = machine.isSelected || this.#scene.isCovered || this.#stillness.matches
    const { model, color, opacity } = machine
    return {
      machine,
      picture: this.#pictureOf(machine),
      look: [model, color, opacity, width, height, this.#cellSize(), machine.isSelected].join(' '),
      isStill,
      isInSight: left < this.#sheet.width && top < this.#sheet.height && left + width > 0 && top + height > 0,
      left,
      top,
      width,
      height,
    }
  }

  #pictureOf({ id, motionSeed }: ShownMachine): Picture {
    const known = this.#pictures.get(id)
    if (known) return known
    const picture = { motion: new Motion(motionSeed), canvas: new OffscreenCanvas(1, 1), look: '', paintedAt: 0 }
    this.#pictures.set(id, picture)
    return picture
  }

  /** Cells of whole device pixels: others would make stripes. */
  #cellSize(): number {
    return Math.floor(this.#scene.cellSize * pixelRatio()) + 1
  }

  /** Where the cards are at this moment. The map's own record may be a frame ahead of them. */
  #view(): DOMMatrix {
    const viewport = this.#sheet.closest('[data-drawn]')?.querySelector<HTMLElement>('.react-flow__viewport')
    return new DOMMatrix(viewport?.style.transform)
  }
}

const pixelRatio = () => Math.min(devicePixelRatio || 1, 2)

function channels(color: string): [number, number, number] {
  const known = /^#[\da-f]{6}$/i.test(color) ? color : HUE.amber
  return [1, 3, 5].map((at) => Number.parseInt(known.slice(at, at + 2), 16) / 255) as [number, number, number]
}

/** The machines of the fleet stand in one warm light. */
export const inFleetLight = (color: string): string =>
  /^#[\da-f]{6}$/i.test(color) ? blend(color, '#f0a12e', 0.04) : HUE.amber
