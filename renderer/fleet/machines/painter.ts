import type { FleetMachineModel } from '../catalog.ts'
import { cameraFor } from './camera.ts'
import { CORNER_NUMBERS } from './mesh.ts'
import { machineMesh, machinePool } from './models.ts'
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

/** More at once would only make the picture larger that must come back from WebGL. */
export const MOST_AT_ONCE = 8

/**
 * Draws all machines with one WebGL context, of which a page may have 16. First each is lit, one texel for a cell;
 * then the cells are inked.
 */
export class MachinePainter {
  #canvas = new OffscreenCanvas(1, 1)
  #gl: WebGL2RenderingContext
  #lit: Program
  #inked: Program
  #cells: WebGLTexture
  #depth: WebGLRenderbuffer
  #frame: WebGLFramebuffer
  #meshes = new Map<FleetMachineModel, { readonly corners: WebGLVertexArrayObject; readonly count: number }>()

  constructor(onLost: () => void) {
    const gl = this.#canvas.getContext('webgl2', { antialias: false, depth: false })
    if (!gl) throw new Error('This page cannot draw with WebGL.')
    this.#canvas.addEventListener('webglcontextlost', onLost)
    this.#gl = gl
    this.#lit = new Program(gl, MACHINE_CORNERS, MACHINE_LIGHT)
    this.#inked = new Program(gl, SCREEN_CORNERS, DITHER)
    this.#cells = gl.createTexture()
    this.#depth = gl.createRenderbuffer()
    this.#frame = gl.createFramebuffer()
    gl.enable(gl.CULL_FACE)
  }

  /** One picture with the machines side by side, each as far from the next as the widest is wide. */
  paint(machines: readonly PaintedMachine[], cellSize: number): { picture: ImageBitmap; step: number } {
    const step = Math.ceil(Math.max(...machines.map(({ width }) => width)) / cellSize) * cellSize
    const height = Math.ceil(Math.max(...machines.map((one) => one.height)) / cellSize) * cellSize
    this.#resize(step * MOST_AT_ONCE, height, cellSize)
    this.#light(machines, step / cellSize, cellSize)
    this.#ink(machines, step, cellSize)
    return { picture: this.#canvas.transferToImageBitmap(), step }
  }

  #light(machines: readonly PaintedMachine[], step: number, cellSize: number): void {
    const gl = this.#gl
    gl.bindFramebuffer(gl.FRAMEBUFFER, this.#frame)
    gl.clear(gl.COLOR_BUFFER_BIT | gl.DEPTH_BUFFER_BIT)
    gl.enable(gl.DEPTH_TEST)
    gl.useProgram(this.#lit.program)
    machines.forEach(({ model, pose, width, height }, i) => {
      const { corners, count } = this.#mesh(model)
      gl.viewport(i * step, 0, Math.ceil(width / cellSize), Math.ceil(height / cellSize))
      gl.uniformMatrix4fv(this.#lit.at('camera'), false, cameraFor(width / height))
      gl.uniform3fv(this.#lit.at('pose'), pose)
      gl.bindVertexArray(corners)
      gl.drawArrays(gl.TRIANGLES, 0, count)
    })
    gl.bindVertexArray(null)
    gl.disable(gl.DEPTH_TEST)
  }

  #ink(machines: readonly PaintedMachine[], step: number, cellSize: number): void {
    const gl = this.#gl
    gl.bindFramebuffer(gl.FRAMEBUFFER, null)
    gl.clear(gl.COLOR_BUFFER_BIT)
    gl.useProgram(this.#inked.program)
    gl.uniform1i(this.#inked.at('cellSize'), cellSize)
    machines.forEach(({ ink, width, height }, i) => {
      gl.viewport(i * step, 0, width, height)
      gl.uniform4fv(this.#inked.at('ink'), ink)
      gl.drawArrays(gl.TRIANGLES, 0, 3)
    })
  }

  #resize(width: number, height: number, cellSize: number): void {
    const gl = this.#gl
    const [columns, rows] = [width / cellSize, height / cellSize]
    if (this.#canvas.width === width && this.#canvas.height === height && this.#columns === columns) return
    this.#columns = columns
    this.#canvas.width = width
    this.#canvas.height = height
    gl.bindFramebuffer(gl.FRAMEBUFFER, this.#frame)
    gl.bindTexture(gl.TEXTURE_2D, this.#cells)
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA8, columns, rows, 0, gl.RGBA, gl.UNSIGNED_BYTE, null)
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, gl.NEAREST)
    gl.framebufferTexture2D(gl.FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.TEXTURE_2D, this.#cells, 0)
    gl.bindRenderbuffer(gl.RENDERBUFFER, this.#depth)
    gl.renderbufferStorage(gl.RENDERBUFFER, gl.DEPTH_COMPONENT16, columns, rows)
    gl.framebufferRenderbuffer(gl.FRAMEBUFFER, gl.DEPTH_ATTACHMENT, gl.RENDERBUFFER, this.#depth)
  }
  #columns = 0

  #mesh(model: FleetMachineModel) {
    const known = this.#meshes.get(model)
    if (known) return known
    const gl = this.#gl
    const numbers = new Float32Array([...machinePool(model), ...machineMesh(model)])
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

  /** Gives everything back at once, and not when the browser gets round to it. */
  close(): void {
    this.#gl.getExtension('WEBGL_lose_context')?.loseContext()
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
