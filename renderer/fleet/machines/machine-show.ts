import { HUE, blend } from '../../ui/palette.ts'
import { fleetMachineLabel } from '../catalog.ts'
import type { FleetMachineModel } from '../catalog.ts'
import { Motion } from './motion.ts'
import { dismissPainter, machinePainter } from './painter-door.ts'
import type { PaintAnswer, PaintRequest } from './painter-worker.ts'

/** In units of the map, from its top left corner. */
export interface ShownMachine {
  readonly id: string
  readonly model: FleetMachineModel
  readonly color: string
  readonly opacity: number
  /** The selected machine does not move, and is drawn a little larger. */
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
/** The next picture is asked for while the last one is on its way. */
const MOST_ASKED = 2
/** They sway slowly: when there are many, not each one needs to move in each picture. */
const MOVED_AT_ONCE = 4
/** Without a graphics card more would keep the others waiting. */
const MOST_AT_ONCE = 8
/** After so long without an answer the worker counts as dead. */
const PATIENCE_MS = 15_000
const SELECTED_SCALE = 1.08

let requests = 0

/** A machine as it was last painted. */
interface Picture {
  readonly motion: Motion
  /** One pixel for each cell. */
  readonly canvas: OffscreenCanvas
  isPainted: boolean
  /** How wide the machine was then, and each cell, in device pixels. */
  width: number
  cellSize: number
  /** The model whose file could not be read; it is not loaded again. */
  unreadable: FleetMachineModel | undefined
  /** What it was last painted from, apart from the pose. */
  look: string
  paintedAt: number
}

/** In device pixels of the sheet. */
interface Placed {
  readonly machine: ShownMachine
  readonly picture: Picture
  readonly look: string
  readonly isStill: boolean
  readonly isInSight: boolean
  readonly left: number
  readonly top: number
  readonly width: number
  readonly height: number
  readonly cellSize: number
}

/** Keeps the machines of a map moving while somebody can see it. */
export class MachineShow {
  #scene: Scene = { machines: [], cellSize: 1, isCovered: false }
  #pictures = new Map<string, Picture>()
  #painter: Worker | undefined
  /** What the painter is at, by the number of the request. */
  #asked = new Map<number, readonly Placed[]>()
  #sheet = document.createElement('canvas')
  #isEmpty = true
  #size = { width: 0, height: 0 }
  #stillness = matchMedia('(prefers-reduced-motion: reduce)')
  #frame = 0
  #paintedAt = 0
  #patience: ReturnType<typeof setTimeout> | undefined
  #mustDraw = false

  /**
   * Draws in an element of the map's size, and answers how to stop. It tells which machines have to be shown in
   * another way: all, until those in sight are painted, and then those whose model cannot be read.
   */
  open(place: HTMLElement, onDrawn: (missing: ReadonlySet<string> | undefined) => void): () => void {
    const ended = new AbortController()
    const until = { signal: ended.signal }
    let told: string | undefined
    let failures = 0

    const close = () => {
      ended.abort()
      sizes.disconnect()
      cancelAnimationFrame(this.#frame)
      clearTimeout(this.#patience)
      this.#frame = 0
      this.#painter = undefined
      this.#sheet.remove()
    }
    const begin = () => {
      this.#painter = machinePainter()
      this.#painter.addEventListener('error', fail, until)
      this.#painter.addEventListener('message', take, until)
      this.#asked.clear()
      for (const picture of this.#pictures.values()) picture.look = ''
      this.redraw()
    }
    /** A graphics card may be lost at any time, and another painter takes over. When that fails too, there is no use. */
    const fail = () => {
      dismissPainter()
      if (++failures < 2) return begin()
      close()
      onDrawn(undefined)
    }
    const take = ({ data: { number, pictures } }: MessageEvent<PaintAnswer>) => {
      if (!pictures) return fail()
      failures = 0
      const batch = this.#asked.get(number!)
      this.#asked.delete(number!)
      if (this.#asked.size === 0) clearTimeout(this.#patience)
      // The answer may be for a map that was open before.
      if (!batch) return
      this.#take(batch, pictures)
      const missing = this.#placed().filter(({ picture }) => !picture.isPainted)
      if (missing.some(({ picture, isInSight }) => isInSight && !picture.unreadable)) return
      const ids = missing.filter(({ picture }) => picture.unreadable).map(({ machine }) => machine.id)
      if (told === ids.join('\n')) return
      told = ids.join('\n')
      onDrawn(new Set(ids))
    }

    const look = () => this.redraw()
    const sizes = new ResizeObserver(([entry]) => {
      this.#size = entry!.contentRect
      // Before the page is painted: a stretched sheet would flash.
      this.#draw()
      this.redraw()
    })
    document.addEventListener('visibilitychange', look, until)
    this.#stillness.addEventListener('change', look, until)
    this.#pictures.clear()
    place.append(this.#sheet)
    sizes.observe(place)
    begin()
    return close
  }

  change(scene: Scene): void {
    this.#scene = scene
    for (const id of this.#pictures.keys()) {
      if (!scene.machines.some((machine) => machine.id === id)) this.#pictures.delete(id)
    }
    this.redraw()
  }

  /** With the next frame of the page. */
  redraw(): void {
    this.#mustDraw = true
    this.#next()
  }

  #next(): void {
    if (this.#painter) this.#frame ||= requestAnimationFrame(this.#onFrame)
  }

  #onFrame = (now: number) => {
    this.#frame = 0
    if (document.hidden) return
    if (this.#mustDraw) this.#draw()
    if (this.#asked.size === MOST_ASKED) return
    // A little early counts: the next frame would be late.
    if (now - this.#paintedAt < FRAME_MS - 4) return this.#next()
    this.#paint(now)
  }

  /** Those that look different by now come first, then those that stood still the longest. */
  #paint(now: number): void {
    this.#paintedAt = now
    const machines = this.#placed().filter(
      ({ machine, picture, isInSight }) => isInSight && picture.unreadable !== machine.model,
    )
    const changed = machines.filter(({ picture, look }) => picture.look !== look)
    const moving = machines.filter(({ isStill, picture, look }) => !isStill && picture.look === look)
    const oldest = moving.toSorted((a, b) => a.picture.paintedAt - b.picture.paintedAt)
    const batch = [...changed, ...oldest.slice(0, MOVED_AT_ONCE)].slice(0, MOST_AT_ONCE)
    if (batch.length === 0) return
    for (const { picture, look, isStill } of batch) {
      if (isStill) picture.motion.rest()
      else picture.motion.advance((now - picture.paintedAt) / 1000)
      Object.assign(picture, { look, paintedAt: now })
    }
    const number = ++requests
    this.#asked.set(number, batch)
    const request: PaintRequest = {
      number,
      machines: batch.map(({ machine, picture, width, height, cellSize }) => ({
        model: machine.model,
        pose: picture.motion.pose,
        ink: [...channels(machine.color), machine.opacity],
        columns: Math.ceil(width / cellSize),
        rows: Math.ceil(height / cellSize),
      })),
    }
    const painter = this.#painter!
    painter.postMessage(request)
    clearTimeout(this.#patience)
    this.#patience = setTimeout(() => painter.dispatchEvent(new Event('error')), PATIENCE_MS)
    this.#next()
  }

  #take(batch: readonly Placed[], pictures: NonNullable<PaintAnswer['pictures']>): void {
    batch.forEach(({ machine: { model }, picture, width, cellSize }, i) => {
      const painted = pictures[i]!
      if (painted instanceof ImageData) {
        Object.assign(picture.canvas, { width: painted.width, height: painted.height })
        picture.canvas.getContext('2d')!.putImageData(painted, 0, 0)
        Object.assign(picture, { isPainted: true, unreadable: undefined, width, cellSize })
      } else if (picture.unreadable !== model) {
        console.error(`[fleet-3d] ${fleetMachineLabel(model)} failed to load`, painted)
        Object.assign(picture, { isPainted: false, unreadable: model })
      }
    })
    this.redraw()
  }

  #draw(): void {
    this.#mustDraw = false
    const [width, height] = [this.#size.width, this.#size.height].map((side) =>
      Math.round(side * pixelRatio()),
    )
    const sheet = this.#sheet
    if (sheet.width !== width || sheet.height !== height) {
      Object.assign(sheet, { width, height })
      this.#isEmpty = true
    }
    const painted = this.#placed().filter(({ picture, isInSight }) => isInSight && picture.isPainted)
    // The first stroke takes long without a graphics card, and the map is just opening.
    if (this.#isEmpty && painted.length === 0) return
    this.#isEmpty = false
    const context = sheet.getContext('2d')!
    context.clearRect(0, 0, sheet.width, sheet.height)
    context.imageSmoothingEnabled = false
    for (const { picture, left, top, width, height } of painted) {
      const { canvas } = picture
      // Another width than it was painted for: the map is just changing its scale.
      const cell = (picture.cellSize * width) / picture.width
      context.drawImage(
        canvas,
        left,
        top + height - canvas.height * cell,
        canvas.width * cell,
        canvas.height * cell,
      )
    }
  }

  /** Where the machines are on the sheet at this moment, and how they look there. */
  #placed(): readonly Placed[] {
    // The map's own record of its view may be a frame ahead of the cards.
    const viewport = this.#sheet
      .closest('[data-distance]')
      ?.querySelector<HTMLElement>('.react-flow__viewport')
    const { a: zoom, e: x, f: y } = new DOMMatrix(viewport?.style.transform)
    const ratio = pixelRatio()
    // Whole device pixels: others would make stripes.
    const cellSize = Math.floor(this.#scene.cellSize * ratio) + 1
    const rests = this.#scene.isCovered || this.#stillness.matches
    return this.#scene.machines.map((machine) => {
      const scale = zoom * ratio * (machine.isSelected ? SELECTED_SCALE : 1)
      const [width, height] = [Math.round(machine.width * scale), Math.round(machine.height * scale)]
      const left = Math.round((x + (machine.x + machine.width / 2) * zoom) * ratio - width / 2)
      const top = Math.round((y + (machine.y + machine.height) * zoom) * ratio - height)
      const { model, color, opacity, isSelected } = machine
      return {
        machine,
        picture: this.#pictureOf(machine),
        look: [model, color, opacity, width, height, cellSize, isSelected, this.#stillness.matches].join(),
        isStill: isSelected || rests,
        isInSight:
          left < this.#sheet.width && top < this.#sheet.height && left + width > 0 && top + height > 0,
        left,
        top,
        width,
        height,
        cellSize,
      }
    })
  }

  #pictureOf({ id, motionSeed }: ShownMachine): Picture {
    const known = this.#pictures.get(id)
    if (known) return known
    const picture = {
      motion: new Motion(motionSeed),
      canvas: new OffscreenCanvas(1, 1),
      isPainted: false,
      width: 0,
      cellSize: 1,
      unreadable: undefined,
      look: '',
      paintedAt: 0,
    }
    this.#pictures.set(id, picture)
    return picture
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
