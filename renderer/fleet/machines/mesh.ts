/** Triangles in a row. Each corner is eight numbers: its place, its normal, how light it is and how much it shines. */
export type Mesh = readonly number[]

export const CORNER_NUMBERS = 8

type Vector = readonly [number, number, number]

interface Surface {
  /** 0 is black, 1 white. */
  readonly tone?: number
  /** Light of its own, whatever falls on it. */
  readonly glow?: number
}

interface BoxShape extends Surface {
  /** Of the upright edges. */
  readonly round?: number
  /** Of the edges around its top and bottom. */
  readonly bevel?: number
}

/** Stands on the ground, as wide, high and deep as asked. */
export function box(width: number, height: number, depth: number, shape: BoxShape = {}): Mesh {
  // Small parts stay plain: their edges cannot be seen.
  const { bevel = Math.min(width, height, depth) < 0.3 ? 0 : 0.03, round = bevel } = shape
  const ring = (inset: number, y: number) =>
    roundedRectangle(width - 2 * inset, depth - 2 * inset, round).map(([x, z]): Vector => [x, y, z])
  const rings =
    bevel === 0
      ? [ring(0, 0), ring(0, height)]
      : [ring(bevel, 0), ring(0, bevel), ring(0, height - bevel), ring(bevel, height)]
  const [bottom, top] = [rings[0]!, rings.at(-1)!]
  const mesh: number[] = []
  for (let level = 0; level < rings.length - 1; level++) {
    const [low, high] = [rings[level]!, rings[level + 1]!]
    low.forEach((corner, i) => {
      const next = (i + 1) % low.length
      addQuad(mesh, corner, high[i]!, high[next]!, low[next]!, shape)
    })
  }
  for (let i = 2; i < top.length; i++) {
    addTriangle(mesh, top[0]!, top[i]!, top[i - 1]!, shape)
    addTriangle(mesh, bottom[0]!, bottom[i - 1]!, bottom[i]!, shape)
  }
  return mesh
}

/** Clockwise seen from above. A small radius cuts the corners. */
function roundedRectangle(width: number, depth: number, radius: number): (readonly [number, number])[] {
  const steps = radius === 0 ? 0 : radius > 0.1 ? 4 : 1
  return [0, 1, 2, 3].flatMap((corner) =>
    Array.from({ length: steps + 1 }, (_, step) => {
      const angle = (corner + step / (steps || 1)) * (Math.PI / 2)
      const [alongX, alongZ] = [corner === 0 || corner === 3 ? 1 : -1, corner < 2 ? 1 : -1]
      return [
        alongX * (width / 2 - radius) + Math.cos(angle) * radius,
        alongZ * (depth / 2 - radius) + Math.sin(angle) * radius,
      ] as const
    }),
  )
}

interface TurnedShape extends Surface {
  /** Few sides have edges, many are round. */
  readonly sides?: number
}

/** Turns an outline around the upright axis. It lists radius and height, upwards on the outside. */
export function turned(outline: readonly (readonly [number, number])[], shape: TurnedShape = {}): Mesh {
  const { sides = 16 } = shape
  const mesh: number[] = []
  const at = ([radius, y]: readonly [number, number], side: number): Vector => {
    const angle = ((side + 0.5) / sides) * 2 * Math.PI
    return [Math.sin(angle) * radius, y, Math.cos(angle) * radius]
  }
  for (let i = 1; i < outline.length; i++) {
    const [low, high] = [outline[i - 1]!, outline[i]!]
    const slope = Math.atan2(low[0] - high[0], high[1] - low[1])
    const normal = (side: number) => at([Math.cos(slope), Math.sin(slope)], side)
    for (let side = 0; side < sides; side++) {
      const isRound = sides > 8
      const [left, right] = isRound
        ? [normal(side), normal(side + 1)]
        : [normal(side + 0.5), normal(side + 0.5)]
      const corners = [at(low, side), at(low, side + 1), at(high, side + 1), at(high, side)] as const
      for (const corner of [0, 1, 2, 0, 2, 3] as const) {
        addCorner(mesh, corners[corner], corner === 0 || corner === 3 ? left : right, shape)
      }
    }
  }
  return mesh
}

/** A ring that lies flat: its radius, and that of the rod it is bent from. */
export function ring(radius: number, rod: number, shape: TurnedShape = {}): Mesh {
  const steps = 4
  const outline = Array.from({ length: steps + 1 }, (_, step) => {
    const angle = (step / steps) * 2 * Math.PI
    return [radius + Math.cos(angle) * rod, Math.sin(angle) * rod] as const
  })
  return turned(outline, { sides: 18, ...shape })
}

export const rod = (radius: number, height: number, shape: TurnedShape = {}): Mesh =>
  turned(
    [
      [0, 0],
      [radius, 0],
      [radius, height],
      [0, height],
    ],
    { sides: 9, ...shape },
  )

export function ball(radius: number, shape: TurnedShape = {}): Mesh {
  const steps = radius < 0.15 ? 4 : 6
  const outline = Array.from({ length: steps + 1 }, (_, step) => {
    const angle = (step / steps - 0.5) * Math.PI
    return [Math.cos(angle) * radius, Math.sin(angle) * radius] as const
  })
  return turned(outline, { sides: steps + 5, ...shape })
}

/** A pool of light on the ground under a machine, which ends nowhere in particular. */
export function poolUnder(machine: Mesh, radius: number): Mesh {
  let y = 0
  for (let i = 1; i < machine.length; i += CORNER_NUMBERS) y = Math.min(y, machine[i]!)
  const [steps, sides] = [3, 12]
  const mesh: number[] = []
  const add = (step: number, side: number) => {
    const [angle, share] = [(side / sides) * 2 * Math.PI, step / steps]
    const place: Vector = [Math.sin(angle) * radius * share, y, Math.cos(angle) * radius * share]
    addCorner(mesh, place, [0, 1, 0], { tone: 0, glow: 0.42 * (1 - share) ** 1.6 })
  }
  for (let step = 0; step < steps; step++) {
    for (let side = 0; side < sides; side++) {
      add(step, side)
      add(step + 1, side)
      add(step + 1, side + 1)
      add(step, side)
      add(step + 1, side + 1)
      add(step, side + 1)
    }
  }
  return mesh
}

export const moved = (mesh: Mesh, x: number, y: number, z = 0): Mesh =>
  changed(mesh, [1, 0, 0, 0, 1, 0, 0, 0, 1], [x, y, z])

/** Degrees around an axis. */
export function tilted(mesh: Mesh, axis: 'x' | 'y' | 'z', degrees: number): Mesh {
  const [sin, cos] = [Math.sin((degrees * Math.PI) / 180), Math.cos((degrees * Math.PI) / 180)]
  if (axis === 'x') return changed(mesh, [1, 0, 0, 0, cos, -sin, 0, sin, cos])
  if (axis === 'y') return changed(mesh, [cos, 0, sin, 0, 1, 0, -sin, 0, cos])
  return changed(mesh, [cos, -sin, 0, sin, cos, 0, 0, 0, 1])
}

/** Around the origin, its largest side as long as asked. */
export function fitted(mesh: Mesh, size: number): Mesh {
  const [low, high] = [
    [Infinity, Infinity, Infinity],
    [-Infinity, -Infinity, -Infinity],
  ]
  for (let i = 0; i < mesh.length; i += CORNER_NUMBERS) {
    for (let axis = 0; axis < 3; axis++) {
      low[axis] = Math.min(low[axis]!, mesh[i + axis]!)
      high[axis] = Math.max(high[axis]!, mesh[i + axis]!)
    }
  }
  const scale = size / Math.max(...high.map((end, axis) => end - low[axis]!))
  const shift = high.map((end, axis) => (-(end + low[axis]!) / 2) * scale)
  return changed(mesh, [scale, 0, 0, 0, scale, 0, 0, 0, scale], shift)
}

/** Row by row: how each corner's place comes from the old one. Normals turn along. */
function changed(mesh: Mesh, rows: readonly number[], shift: readonly number[] = [0, 0, 0]): Mesh {
  const result = mesh.slice()
  for (let at = 0; at < mesh.length; at += CORNER_NUMBERS) {
    for (let axis = 0; axis < 3; axis++) {
      const [x, y, z] = [rows[3 * axis]!, rows[3 * axis + 1]!, rows[3 * axis + 2]!]
      result[at + axis] = x * mesh[at]! + y * mesh[at + 1]! + z * mesh[at + 2]! + shift[axis]!
      result[at + 3 + axis] = x * mesh[at + 3]! + y * mesh[at + 4]! + z * mesh[at + 5]!
    }
  }
  return result
}

function addQuad(mesh: number[], a: Vector, b: Vector, c: Vector, d: Vector, surface: Surface): void {
  addTriangle(mesh, a, b, c, surface)
  addTriangle(mesh, a, c, d, surface)
}

function addTriangle(mesh: number[], a: Vector, b: Vector, c: Vector, surface: Surface): void {
  const [ux, uy, uz] = [b[0] - a[0], b[1] - a[1], b[2] - a[2]]
  const [vx, vy, vz] = [c[0] - a[0], c[1] - a[1], c[2] - a[2]]
  const normal = [uy * vz - uz * vy, uz * vx - ux * vz, ux * vy - uy * vx] as const
  const length = Math.hypot(...normal) || 1
  const unit = normal.map((value) => value / length) as [number, number, number]
  for (const corner of [a, b, c]) addCorner(mesh, corner, unit, surface)
}

function addCorner(mesh: number[], place: Vector, normal: Vector, { tone = 0.75, glow = 0 }: Surface): void {
  mesh.push(...place, ...normal, tone, glow)
}
