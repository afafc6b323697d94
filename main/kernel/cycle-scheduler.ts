import { setTimeout as sleep } from 'node:timers/promises'

/** Between two long cycles others get so many times as long as the last one took, up to the limit. */
const REST_FACTOR = 3
const MAX_REST_MS = 250

/** Runs one cycle at a time. Whoever asks while one runs gets another one after it, and all who ask the same one. */
export function makeCoalescedKernelCycleScheduler(runCycle: () => Promise<void>) {
  let running: Promise<void> | undefined
  let isWanted = false
  let hasEnded = false

  const run = async () => {
    while (isWanted && !hasEnded) {
      isWanted = false
      const start = performance.now()
      await runCycle().catch((error: unknown) => {
        if (!hasEnded) console.error('[kernel] evaluation cycle failed:', error)
      })
      const rest = Math.min((performance.now() - start) * REST_FACTOR, MAX_REST_MS)
      if (isWanted) await sleep(rest)
    }
    running = undefined
  }

  return {
    schedule: (): void => {
      isWanted = true
      running ??= run()
    },
    /** No other cycle begins. The last one may break off, since what it needs ends too. */
    end: (): void => {
      hasEnded = true
    },
    hasEnded: (): boolean => hasEnded,
    settled: async (): Promise<void> => {
      while (running) await running
    },
  }
}
