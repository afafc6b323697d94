import type { FleetMachineModel } from '../catalog.ts'
import { cameraFor } from './camera.ts'
import { CORNER_NUMBERS, poolUnder } from './mesh.ts'
import { machineMesh } from './models.ts'
import type { Pose } from './motion.ts'
import { DITHER, MACHINE_CORNERS, MACHINE_LIGHT, SCREEN_CORNERS } from './shaders.ts'

export interface PaintedMachine {
  readonly model: FleetMachineModel
  readonly pose: Pose
  /** Red, green, blue and opacity, from 0 to 1. */
  readonly ink: readonly [number, number, number, number]
  /** In device pixels. */
  readonly width: number
  readonly height: number
}

/** The machines side by side, each as far from the next as the widest is wide. */
export interface PaintedRow {
  readonly pixels: ImageData
  readonly step: number
}

/**
 * Draws all machines with one WebGL context, of which a page may have 16. First each is lit, one texel for a cell;
 * then the cells are inked.
 */
export class MachinePainter {
  #gl: WebGL2RenderingContext
  #lit: Program
  #inked: Program
  #cells: Target
  #row: Target
  #meshes = new Map<FleetMachineModel, { readonly corners: WebGLVertexArrayObject; readonly count: number }>()

  constructor(onLost: () => void) {
    const canvas = new OffscreenCanvas(1, 1)
    const gl = canvas.getContext('webgl2', { antialias: false, depth: false })
    if (!gl) throw new Error('WebGL is not there.')
    canvas.addEventListener('webglcontextlost', onLost)
    this.#gl = gl
    this.#lit = new Program(gl, MACHINE_CORNERS, MACHINE_LIGHT)
    this.#inked = new Program(gl, SCREEN_CORNERS, DITHER)
    this.#cells = new Target(gl)
    this.#row = new Target(gl)
    gl.enable(gl.CULL_FACE)
  }

  paint(machines: readonly PaintedMachine[], cellSize: number): PaintedRow {
    const gl = this.#gl
    const columns = Math.ceil(Math.max(...machines.map(({ width }) => width)) / cellSize)
    const rows = Math.ceil(Math.max(...machines.map(({ height }) => height)) / cellSize)
    this.#cells.begin(columns * machines.length, rows)
    this.#light(machines, columns, cellSize)
    const [step, height] = [columns * cellSize, rows * cellSize]
    const width = step * machines.length
    this.#row.begin(width, height)
    this.#ink(machines, step, height, cellSize)
    const pixels = new ImageData(width, height)
    gl.readPixels(0, 0, width, height, gl.RGBA, gl.UNSIGNED_BYTE, pixels.data)
    return { pixels, step }
  }

  #light(machines: readonly PaintedMachine[], columns: number, cellSize: number): void {
    const gl = this.#gl
    gl.enable(gl.DEPTH_TEST)
    gl.useProgram(this.#lit.program)
    machines.forEach(({ model, pose, width, height }, i) => {
      const { corners, count } = this.#mesh(model)
      gl.viewport(i * columns, 0, Math.ceil(width / cellSize), Math.ceil(height / cellSize))
      gl.uniformMatrix4fv(this.#lit.at('camera'), false, cameraFor(width / height))
      gl.uniform3fv(this.#lit.at('pose'), pose)
      gl.bindVertexArray(corners)
      gl.drawArrays(gl.TRIANGLES, 0, count)
    })
    gl.bindVertexArray(null)
    gl.disable(gl.DEPTH_TEST)
  }

  #ink(machines: readonly PaintedMachine[], step: number, height: number, cellSize: number): void {
    const gl = this.#gl
    gl.bindTexture(gl.TEXTURE_2D, this.#cells.texture)
    gl.useProgram(this.#inked.program)
    gl.uniform1i(this.#inked.at('cellSize'), cellSize)
    gl.uniform1i(this.#inked.at('height'), height)
    machines.forEach(({ ink }, i) => {
      gl.viewport(i * step, 0, step, height)
      gl.uniform4fv(this.#inked.at('ink'), ink)
      gl.drawArrays(gl.TRIANGLES, 0, 3)
    })
  }

  #mesh(model: FleetMachineModel) {
    const known = this.#meshes.get(model)
    if (known) return known
    const gl = this.#gl
    const machine = machineMesh(model)
    const numbers = new Float32Array(machine.concat(poolUnder(machine, 1.6)))
    const corners = gl.createVertexArray()
    gl.bindVertexArray(corners)
    gl.bindBuffer(gl.ARRAY_BUFFER, gl.createBuffer())
    gl.bufferData(gl.ARRAY_BUFFER, numbers, gl.STATIC_DRAW)
    let offset = 0
    for (const [index, size] of [3, 3, 2].entries()) {
      gl.enableVertexAttribArray(index)
      gl.vertexAttribPointer(index, size, gl.FLOAT, false, CORNER_NUMBERS * 4, offset * 4)
      offset += size
    }
    const mesh = { corners, count: numbers.length / CORNER_NUMBERS }
    this.#meshes.set(model, mesh)
    return mesh
  }
}

/** A picture that WebGL draws for itself. It only ever grows: another size would be made anew each time. */
class Target {
  readonly texture: WebGLTexture
  #gl: WebGL2RenderingContext
  #frame: WebGLFramebuffer
  #depth: WebGLRenderbuffer
  #width = 0
  #height = 0

  constructor(gl: WebGL2RenderingContext) {
    this.#gl = gl
    this.texture = gl.createTexture()
    this.#frame = gl.createFramebuffer()
    this.#depth = gl.createRenderbuffer()
  }

  begin(width: number, height: number): void {
    const gl = this.#gl
    gl.bindFramebuffer(gl.FRAMEBUFFER, this.#frame)
    if (width > this.#width || height > this.#height) this.#grow(width, height)
    gl.enable(gl.SCISSOR_TEST)
    gl.scissor(0, 0, width, height)
    gl.clear(gl.COLOR_BUFFER_BIT | gl.DEPTH_BUFFER_BIT)
    gl.disable(gl.SCISSOR_TEST)
  }

  #grow(width: number, height: number): void {
    const gl = this.#gl
    this.#width = Math.max(width, this.#width)
    this.#height = Math.max(height, this.#height)
    gl.bindTexture(gl.TEXTURE_2D, this.texture)
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA8, this.#width, this.#height, 0, gl.RGBA, gl.UNSIGNED_BYTE, null)
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, gl.NEAREST)
    gl.framebufferTexture2D(gl.FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.TEXTURE_2D, this.texture, 0)
    gl.bindRenderbuffer(gl.RENDERBUFFER, this.#depth)
    gl.renderbufferStorage(gl.RENDERBUFFER, gl.DEPTH_COMPONENT16, this.#width, this.#height)
    gl.framebufferRenderbuffer(gl.FRAMEBUFFER, gl.DEPTH_ATTACHMENT, gl.RENDERBUFFER, this.#depth)
  }
}

class Program {
  readonly program: WebGLProgram
  #places = new Map<string, WebGLUniformLocation | null>()
  #gl: WebGL2RenderingContext

  constructor(gl: WebGL2RenderingContext, corners: string, pixels: string) {
    this.#gl = gl
    this.program = gl.createProgram()
    for (const [kind, source] of [
      [gl.VERTEX_SHADER, corners],
      [gl.FRAGMENT_SHADER, pixels],
    ] as const) {
      const shader = gl.createShader(kind)!
      gl.shaderSource(shader, source)
      gl.compileShader(shader)
      gl.attachShader(this.program, shader)
    }
    gl.linkProgram(this.program)
    if (!gl.getProgramParameter(this.program, gl.LINK_STATUS)) {
      const shaders = gl.getAttachedShaders(this.program) ?? []
      throw new Error(shaders.map((shader) => gl.getShaderInfoLog(shader)).join('\n') || 'WebGL was lost.')
    }
  }

  at(name: string): WebGLUniformLocation | null {
    if (!this.#places.has(name)) this.#places.set(name, this.#gl.getUniformLocation(this.program, name))
    return this.#places.get(name)!
  }
}
