/** An option may lower a limit but never raise it. */
export function boundedRuntimeValue(value: number | undefined, ceiling: number, minimum = 1): number {
  if (value === undefined || !Number.isFinite(value) || value < minimum) return ceiling
  return Math.min(Math.floor(value), ceiling)
}
