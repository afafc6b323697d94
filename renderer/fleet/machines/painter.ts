/*
 * Renders a batch of machines next to each other in one offscreen strip, reads the strip back once
 * and dithers each stretch into a picture of its own. Scene, lights and canvas are shared by all
 * calls; only the machine on the turntable changes. Pictures come back in the order of the
 * machines, which the worker relies on.
 */
import {
  ACESFilmicToneMapping,
  DirectionalLight,
  Group,
  HemisphereLight,
  LinearSRGBColorSpace,
  PerspectiveCamera,
  PointLight,
  Scene,
  WebGLRenderer,
} from 'three'
import type { Object3D } from 'three'
import { dither } from './dither.ts'
import type { Ink } from './dither.ts'
import type { Pose } from './motion.ts'

export interface PaintedMachine {
  readonly machine: Object3D
  readonly pose: Pose
  readonly ink: Ink
  /** In cells, each of which becomes one pixel. */
  readonly columns: number
  readonly rows: number
}

/** Draws all machines with one WebGL context, of which a page may have 16. */
export class MachinePainter {
  #renderer: WebGLRenderer
  #scene = new Scene()
  #turntable = new Group()
  #camera = new PerspectiveCamera(36, 1, 0.1, 100)
  #size = { width: 1, height: 1 }

  constructor(onLost: () => void) {
    const canvas = new OffscreenCanvas(1, 1)
    canvas.addEventListener('webglcontextlost', onLost)
    this.#renderer = new WebGLRenderer({ canvas, alpha: true, antialias: false })
    // Otherwise each render would clear the whole canvas, viewport or not, and wipe the machines
    // already drawn to the left.
    this.#renderer.autoClear = false
    this.#renderer.toneMapping = ACESFilmicToneMapping
    this.#renderer.toneMappingExposure = 1.15
    this.#renderer.outputColorSpace = LinearSRGBColorSpace
    this.#camera.position.set(2.8, 1.7, 4.5)
    this.#camera.lookAt(0, 0, 0)
    const key = new DirectionalLight(0xfff4de, 4.6)
    key.position.set(-3, 5, 4)
    const rim = new PointLight(0xff7a21, 18, 9, 2)
    rim.position.set(3.5, 1.8, -2.5)
    this.#scene.add(new HemisphereLight(0xffe4bd, 0x160d08, 2.4), key, rim, this.#turntable)
  }

  /** All are lit side by side: to read them back takes longer than to draw them. */
  paint(machines: readonly PaintedMachine[]): ImageData[] {
    const width = machines.reduce((sum, { columns }) => sum + columns, 0)
    // The 0 keeps an empty list from giving -Infinity.
    const height = Math.max(0, ...machines.map(({ rows }) => rows))
    this.#makeRoom(width, height)
    this.#renderer.clear()
    let left = 0
    for (const {
      machine,
      pose: [pitch, yaw, lift],
      columns,
      rows,
    } of machines) {
      this.#renderer.setViewport(left, 0, columns, rows)
      // Takes off the machine before, so the same object may occur twice in a batch.
      this.#turntable.clear().add(machine)
      this.#turntable.rotation.set(pitch, yaw, 0)
      this.#turntable.position.y = lift
      this.#camera.aspect = columns / rows
      this.#camera.updateProjectionMatrix()
      this.#renderer.render(this.#scene, this.#camera)
      left += columns
    }
    const light = new Uint32Array(width * height)
    const gl = this.#renderer.getContext()
    gl.readPixels(0, 0, width, height, gl.RGBA, gl.UNSIGNED_BYTE, new Uint8Array(light.buffer))
    left = 0
    return machines.map(({ columns, rows, ink }) => {
      const picture = new ImageData(columns, rows)
      // Rows are as long as the whole strip: after a picture of 12 columns in a strip of 32, the
      // next begins at 12 and steps by 32.
      dither(light.subarray(left), width, picture, ink)
      left += columns
      return picture
    })
  }

  /** The canvas never shrinks: each change of its size allocates it anew. */
  #makeRoom(width: number, height: number): void {
    const { width: wide, height: high } = this.#size
    if (width <= wide && height <= high) return
    // Each side grows by itself: 100 by 40, then 60 by 70, makes 100 by 70.
    this.#size = { width: Math.max(width, wide), height: Math.max(height, high) }
    // An offscreen canvas has no style to update, hence false.
    this.#renderer.setSize(this.#size.width, this.#size.height, false)
  }
}
