import type { FleetMachineModel } from '../catalog.ts'
import { cameraFor } from './camera.ts'
import { CORNER_NUMBERS } from './mesh.ts'
import { machineMesh, machinePool } from './models.ts'
import type { Pose } from './motion.ts'
import { DITHER, MACHINE_CORNERS, MACHINE_LIGHT, SCREEN_CORNERS } from './shaders.ts'

/** One machine in the picture, in device pixels from the top left corner. */
export interface PaintedMachine {
  readonly model: FleetMachineModel
  readonly pose: Pose
  /** Red, green, blue and opacity, from 0 to 1. */
  readonly ink: readonly [number, number, number, number]
  readonly left: number
  readonly top: number
  readonly width: number
  readonly height: number
}

/**
 * Draws all machines with one WebGL context, of which a page may have 16. First each is lit, one texel for a cell;
 * then the cells are inked.
 */
export class MachinePainter {
  #gl: WebGL2RenderingContext
  #lit: Program
  #inked: Program
  #picture: WebGLTexture
  #depth: WebGLRenderbuffer
  #frame: WebGLFramebuffer
  #pictureSize = ''
  #meshes = new Map<FleetMachineModel, { readonly corners: WebGLVertexArrayObject; readonly count: number }>()

  constructor(canvas: HTMLCanvasElement) {
    const gl = canvas.getContext('webgl2', { antialias: false, depth: false })
    if (!gl) throw new Error('This page cannot draw with WebGL.')
    this.#gl = gl
    this.#lit = new Program(gl, MACHINE_CORNERS, MACHINE_LIGHT)
    this.#inked = new Program(gl, SCREEN_CORNERS, DITHER)
    this.#picture = gl.createTexture()
    this.#depth = gl.createRenderbuffer()
    this.#frame = gl.createFramebuffer()
  }

  paint(machines: readonly PaintedMachine[], cellSize: number): void {
    const gl = this.#gl
    const { width, height } = gl.canvas
    const seen = machines.filter(
      (one) => one.left < width && one.top < height && one.left + one.width > 0 && one.top + one.height > 0,
    )
    this.#light(seen, cellSize)
    this.#ink(seen, cellSize)
  }

  #light(machines: readonly PaintedMachine[], cellSize: number): void {
    const gl = this.#gl
    gl.bindFramebuffer(gl.FRAMEBUFFER, this.#frame)
    this.#sizePicture(Math.ceil(gl.canvas.width / cellSize), Math.ceil(gl.canvas.height / cellSize))
    gl.clearColor(0, 0, 0, 0)
    gl.clear(gl.COLOR_BUFFER_BIT | gl.DEPTH_BUFFER_BIT)
    gl.enable(gl.DEPTH_TEST)
    gl.useProgram(this.#lit.program)
    for (const machine of machines) {
      const [x, y] = this.#firstCell(machine, cellSize)
      const [columns, rows] = [Math.ceil(machine.width / cellSize), Math.ceil(machine.height / cellSize)]
      const mesh = this.#mesh(machine.model)
      gl.viewport(x, y, columns, rows)
      gl.uniformMatrix4fv(this.#lit.at('camera'), false, cameraFor(columns / rows))
      gl.uniform3fv(this.#lit.at('pose'), machine.pose)
      gl.bindVertexArray(mesh.corners)
      gl.drawArrays(gl.TRIANGLES, 0, mesh.count)
    }
    gl.bindVertexArray(null)
    gl.disable(gl.DEPTH_TEST)
  }

  #ink(machines: readonly PaintedMachine[], cellSize: number): void {
    const gl = this.#gl
    const { width, height } = gl.canvas
    gl.bindFramebuffer(gl.FRAMEBUFFER, null)
    gl.viewport(0, 0, width, height)
    gl.clear(gl.COLOR_BUFFER_BIT)
    gl.useProgram(this.#inked.program)
    gl.uniform1f(this.#inked.at('cellSize'), cellSize)
    for (const machine of machines) {
      const bottom = height - machine.top - machine.height
      gl.uniform4f(
        this.#inked.at('rectangle'),
        (machine.left / width) * 2 - 1,
        (bottom / height) * 2 - 1,
        (machine.width / width) * 2,
        (machine.height / height) * 2,
      )
      gl.uniform2f(this.#inked.at('origin'), machine.left, bottom)
      gl.uniform2iv(this.#inked.at('firstCell'), this.#firstCell(machine, cellSize))
      gl.uniform4fv(this.#inked.at('ink'), machine.ink)
      gl.drawArrays(gl.TRIANGLE_STRIP, 0, 4)
    }
  }

  #firstCell({ left, top, height }: PaintedMachine, cellSize: number): [number, number] {
    const bottom = this.#gl.canvas.height - top - height
    return [Math.floor(left / cellSize), Math.floor(bottom / cellSize)]
  }

  #sizePicture(width: number, height: number): void {
    if (this.#pictureSize === `${width} ${height}`) return
    this.#pictureSize = `${width} ${height}`
    const gl = this.#gl
    gl.bindTexture(gl.TEXTURE_2D, this.#picture)
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA8, width, height, 0, gl.RGBA, gl.UNSIGNED_BYTE, null)
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, gl.NEAREST)
    gl.framebufferTexture2D(gl.FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.TEXTURE_2D, this.#picture, 0)
    gl.bindRenderbuffer(gl.RENDERBUFFER, this.#depth)
    gl.renderbufferStorage(gl.RENDERBUFFER, gl.DEPTH_COMPONENT16, width, height)
    gl.framebufferRenderbuffer(gl.FRAMEBUFFER, gl.DEPTH_ATTACHMENT, gl.RENDERBUFFER, this.#depth)
  }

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
