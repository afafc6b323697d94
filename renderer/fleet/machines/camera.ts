const EYE = [2.8, 1.7, 4.5] as const
const [NEAR, FAR] = [0.1, 100]
const HALF_HEIGHT = Math.tan((18 * Math.PI) / 180)

/** Looks at the origin from the front right, a little from above. A matrix, column by column as WebGL wants it. */
export function cameraFor(aspect: number): readonly number[] {
  const distance = Math.hypot(...EYE)
  const [x, y, z] = EYE.map((value) => value / distance) as [number, number, number]
  const level = Math.hypot(x, z)
  const right = [z / level, 0, -x / level]
  const up = [(-x * y) / level, level, (-y * z) / level]
  const back = [x, y, z]
  const depth = (FAR + NEAR) / (NEAR - FAR)
  const [wide, high] = [1 / (HALF_HEIGHT * aspect), 1 / HALF_HEIGHT]
  const columns = [0, 1, 2].flatMap((i) => [wide * right[i]!, high * up[i]!, depth * back[i]!, -back[i]!])
  return [...columns, 0, 0, (2 * FAR * NEAR) / (NEAR - FAR) - depth * distance, distance]
}
