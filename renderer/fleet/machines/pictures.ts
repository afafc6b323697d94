import type { FleetMachineModel } from '../catalog.ts'
import { cameraFor } from './camera.ts'
import { CORNER_NUMBERS, tilted } from './mesh.ts'
import type { Mesh } from './mesh.ts'
import { machineMesh } from './models.ts'

const [COLUMNS, ROWS] = [84, 70]
const CAMERA = cameraFor(COLUMNS / ROWS)
const LAMP = [-0.42, 0.71, 0.57] as const
const PATTERN = [16, 8, 14, 6, 5, 12, 2, 10, 13, 4, 15, 7, 1, 9, 3, 11]

const cells = new Map<FleetMachineModel, string>()

/**
 * A small still picture of a machine in one colour, as the address of an image. It is twelve wide for ten high, and
 * made without WebGL, which it stands in for.
 */
export function machinePicture(model: FleetMachineModel, color: string): string {
  const path = cells.get(model) ?? inkedCells(lightOf(tilted(tilted(machineMesh(model), 'y', 22), 'x', -3)))
  cells.set(model, path)
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${COLUMNS} ${ROWS}" fill="${color}"><path d="${path}"/></svg>`
  return `data:image/svg+xml,${encodeURIComponent(svg)}`
}

/** How light each cell is, row by row from the top. Nothing is where the light is 0. */
function lightOf(mesh: Mesh): Float32Array {
  const light = new Float32Array(COLUMNS * ROWS)
  const nearest = new Float32Array(COLUMNS * ROWS).fill(Infinity)
  for (let i = 0; i < mesh.length; i += 3 * CORNER_NUMBERS) {
    const [a, b, c] = [0, 1, 2].map((corner) => onPicture(mesh, i + corner * CORNER_NUMBERS)) as [
      Spot,
      Spot,
      Spot,
    ]
    const area = (b.x - a.x) * (c.y - a.y) - (c.x - a.x) * (b.y - a.y)
    // Those that look away are hidden by others.
    if (area >= 0) continue
    const [left, right] = [Math.min(a.x, b.x, c.x), Math.max(a.x, b.x, c.x)]
    const [top, bottom] = [Math.min(a.y, b.y, c.y), Math.max(a.y, b.y, c.y)]
    for (let y = Math.max(0, Math.floor(top)); y < Math.min(ROWS, bottom); y++) {
      for (let x = Math.max(0, Math.floor(left)); x < Math.min(COLUMNS, right); x++) {
        const [px, py] = [x + 0.5, y + 0.5]
        const ofB = ((px - a.x) * (c.y - a.y) - (c.x - a.x) * (py - a.y)) / area
        const ofC = ((b.x - a.x) * (py - a.y) - (px - a.x) * (b.y - a.y)) / area
        const ofA = 1 - ofB - ofC
        if (ofA < 0 || ofB < 0 || ofC < 0) continue
        const distance = ofA * a.distance + ofB * b.distance + ofC * c.distance
        const cell = y * COLUMNS + x
        if (distance >= nearest[cell]!) continue
        nearest[cell] = distance
        light[cell] = ofA * a.light + ofB * b.light + ofC * c.light
      }
    }
  }
  return light
}

interface Spot {
  readonly x: number
  readonly y: number
  readonly distance: number
  readonly light: number
}

function onPicture(mesh: Mesh, at: number): Spot {
  const [x, y, z] = [mesh[at]!, mesh[at + 1]!, mesh[at + 2]!]
  const [nx, ny, nz] = [mesh[at + 3]!, mesh[at + 4]!, mesh[at + 5]!]
  const row = (i: number) => CAMERA[i]! * x + CAMERA[4 + i]! * y + CAMERA[8 + i]! * z + CAMERA[12 + i]!
  const distance = row(3)
  const facing = Math.max(0, nx * LAMP[0] + ny * LAMP[1] + nz * LAMP[2]) / Math.hypot(nx, ny, nz)
  return {
    x: ((row(0) / distance + 1) / 2) * COLUMNS,
    y: ((1 - row(1) / distance) / 2) * ROWS,
    distance,
    light: Math.min(1, mesh[at + 6]! * (0.18 + 0.75 * facing) + mesh[at + 7]!),
  }
}

/** The cells that get ink, as the path of a drawing: one flat box for each run of them. */
function inkedCells(light: Float32Array): string {
  const isInked = (x: number, y: number) =>
    x < COLUMNS && 1.16 * light[y * COLUMNS + x]! >= PATTERN[(3 - (y & 3)) * 4 + (x & 3)]! / 17
  let path = ''
  for (let y = 0; y < ROWS; y++) {
    for (let x = 0; x < COLUMNS; x++) {
      const start = x
      while (isInked(x, y)) x++
      if (x > start) path += `M${start} ${y}h${x - start}v1h${start - x}z`
    }
  }
  return path
}
