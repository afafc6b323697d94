import { ownValue } from '../../shared/canvas/own-value.ts'

/** The colours of theme.css for code that draws or computes with them. */
export const HUE = {
  amber: '#E8A33D',
  cyan: '#39C6D6',
  violet: '#8B7BEB',
  crimson: '#E5484D',
  steel: '#8FA3B0',
  indigo: '#6E7BF2',
  gold: '#D4A94F',
  orange: '#F07438',
} as const

export const GREEN = '#5FB98E'
export const GROUND = '#0c0b0a'
export const RAISE = '#16130f'
export const INK = '#EDE6DA'
export const DIM = '#8a8378'
export const STROKE_HI = 'rgba(237,230,218,0.28)'

export const EDGE_COLOR = { blocks: HUE.crimson, relates: HUE.steel } as const
export const SOURCE_HUE = { hermes: HUE.orange } as const

const PRESETS: Record<string, string> = {
  1: HUE.crimson,
  2: HUE.orange,
  3: HUE.gold,
  4: GREEN,
  5: HUE.cyan,
  6: HUE.violet,
}

/** The colour of a node's `color` field: a hex colour, or one of the six presets. */
export function accentColor(color?: string): string {
  if (color?.startsWith('#')) return color
  return ownValue(PRESETS, color ?? '') ?? HUE.amber
}

/** `hex` must be a "#" and six hexadecimal digits. */
export function withAlpha(hex: string, alpha: number): string {
  const [red, green, blue] = channels(hex)
  return `rgba(${red}, ${green}, ${blue}, ${alpha})`
}

export function borderColor(color?: string, emphasised = false): string {
  if (color?.startsWith('#')) return color
  return withAlpha(accentColor(color), emphasised ? 0.5 : 0.32)
}

/** A straight blend of two hex colours; `weight` is the share of the second. */
export function blend(first: string, second: string, weight: number): string {
  const to = channels(second)
  const mixed = channels(first).map((from, i) => Math.round(from + (to[i]! - from) * weight))
  return '#' + mixed.map((channel) => channel.toString(16).padStart(2, '0')).join('')
}

function channels(hex: string): number[] {
  return [1, 3, 5].map((start) => Number.parseInt(hex.slice(start, start + 2), 16))
}
