import type { HerdrRow } from './types.ts'

/** Nothing unless the value is an object with fields. */
export function rowOf(value: unknown): HerdrRow | undefined {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
    ? (value as HerdrRow)
    : undefined
}

/** Nothing for an empty text too. */
export function textOf(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined
}

/** Tells somebody who answers for itself. */
export function quietly(tell: () => void): void {
  try {
    tell()
  } catch {
    // The others still have to hear of it.
  }
}
