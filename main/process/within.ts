/** Whether the promise settles within the time. */
export async function within(promise: Promise<unknown>, timeoutMs: number): Promise<boolean> {
  const late = Promise.withResolvers<false>()
  const timer = setTimeout(() => late.resolve(false), timeoutMs)
  // A failure counts as settled too, so the race never rejects.
  const settled = promise.then(
    () => true,
    () => true,
  )
  try {
    return await Promise.race([settled, late.promise])
  } finally {
    // Left running, it would keep the process alive until timeoutMs.
    clearTimeout(timer)
  }
}
