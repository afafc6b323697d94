/** How much light, of 255, a cell needs for ink. From below, and from the left. */
const NEEDED = [16, 8, 14, 6, 5, 12, 2, 10, 13, 4, 15, 7, 1, 9, 3, 11].map((step) => (step / 17 / 1.16) * 255)

/** Red, green, blue and opacity, from 0 to 1. */
export type Ink = readonly [number, number, number, number]

/**
 * Inks each cell of a machine or leaves it open, by its light and its place in a pattern of four by four. The light
 * comes from below, row by row of so many columns, as WebGL has it; the picture begins at the top.
 */
export function dither(light: Uint32Array, columns: number, picture: ImageData, ink: Ink): void {
  const { width, height, data } = picture
  const pixels = new Uint32Array(data.buffer)
  const inks = shadesOf(ink)
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const found = light[y * columns + x]!
      // An empty cell.
      if (found === 0) continue
      const sum = (77 * (found & 255) + 150 * ((found >> 8) & 255) + 29 * ((found >> 16) & 255)) >> 8
      if (sum >= NEEDED[(y & 3) * 4 + (x & 3)]!) pixels[(height - 1 - y) * width + x] = inks[sum]!
    }
  }
}

/** Where there is more light, the ink is brighter: for each light a whole pixel. */
function shadesOf([red, green, blue, opacity]: Ink): Uint32Array {
  const shades = new Uint8Array(256 * 4)
  for (let light = 0; light < 256; light++) {
    const share = Math.min(1, Math.max(0, (light / 255 - 0.12) / 0.8))
    const lift = 0.54 + 0.46 * share * share * (3 - 2 * share)
    const shade = [red * lift, green * lift, blue * lift, opacity]
    shades.set(
      shade.map((channel) => Math.round(255 * channel)),
      light * 4,
    )
  }
  return new Uint32Array(shades.buffer)
}
