/** An option may lower a limit but never raise it. */
export function boundedRuntimeValue(value: number | undefined, ceiling: number, minimum = 1): number {
  if (value === undefined || !Number.isFinite(value) || value < minimum) return ceiling
  return Math.min(Math.floor(value), ceiling)
}

/** The outcomes, or nothing when the deadline (as `performance.now` counts) came first. */
export async function allSettledBefore<A>(
  promises: readonly Promise<A>[],
  deadline: number,
): Promise<PromiseSettledResult<A>[] | undefined> {
  const remaining = deadline - performance.now()
  if (remaining <= 0) return undefined
  const { promise: timeout, resolve } = Promise.withResolvers<undefined>()
  const timer = setTimeout(resolve, remaining, undefined)
  try {
    return await Promise.race([Promise.allSettled(promises), timeout])
  } finally {
    clearTimeout(timer)
  }
}
