/** The outcome of the work, or the failure when it takes too long. The work itself goes on: whoever asks ends it. */
export async function inTime<T>(work: Promise<T>, timeoutMs: number, late: () => Error): Promise<T> {
  const { promise, reject } = Promise.withResolvers<never>()
  const timer = setTimeout(() => reject(late()), timeoutMs)
  work.catch(() => {})
  try {
    return await Promise.race([work, promise])
  } finally {
    clearTimeout(timer)
  }
}

/** Whether the promise settles within the time. */
export async function within(promise: Promise<unknown>, timeoutMs: number): Promise<boolean> {
  const late = Promise.withResolvers<false>()
  const timer = setTimeout(() => late.resolve(false), timeoutMs)
  const settled = promise.then(
    () => true,
    () => true,
  )
  try {
    return await Promise.race([settled, late.promise])
  } finally {
    clearTimeout(timer)
  }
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
