import { setTimeout as sleep } from 'node:timers/promises'
import { messageOf } from '../../shared/message-of.ts'
import type { HerdrCloseReceipt, HerdrComponentReceipt, HerdrShutdownCause } from './types.ts'

const REMOTE_SCOPE_CLOSE_TIMEOUT_MS = 1500
const MAX_SHUTDOWN_TIMEOUT_MS = 30_000

export function herdrComponentReceipt(
  retained: number,
  causes: readonly HerdrShutdownCause[],
): HerdrComponentReceipt {
  const clean = retained === 0 && causes.length === 0
  return Object.freeze({ clean, retained, causes: Object.freeze([...causes]) })
}

/** No caller yet: for a part that has nothing to end. */
export function cleanHerdrComponentReceipt(): HerdrComponentReceipt {
  return herdrComponentReceipt(0, [])
}

export function herdrShutdownMessage(error: unknown): string {
  return messageOf(error)
}

export function validateHerdrShutdownTimeout(value: number | undefined, fallback: number): number {
  const timeoutMs = value ?? fallback
  if (!Number.isSafeInteger(timeoutMs) || timeoutMs < 1 || timeoutMs > MAX_SHUTDOWN_TIMEOUT_MS) {
    throw new RangeError('Herdr shutdown timeout must be a bounded positive integer')
  }
  return timeoutMs
}

/**
 * Waits until nothing is pending any more, also of what began meanwhile. False when the time ran out first.
 */
export async function awaitHerdrPromiseFixedPoint(
  pending: () => readonly Promise<unknown>[],
  timeoutMs: number,
): Promise<boolean> {
  const deadline = performance.now() + timeoutMs
  for (let batch = pending(); batch.length > 0; batch = pending()) {
    const left = deadline - performance.now()
    if (left <= 0 || !(await settledWithin(Promise.allSettled(batch), left))) return false
    // The owner of the list removes settled entries one turn later.
    await Promise.resolve()
  }
  return true
}

/**
 * A close that is begun once, and that every call waits for a while. What comes of it is answered from then on.
 */
export function makeBoundedRemoteClose(
  closeScope: () => Promise<unknown>,
  timeoutMs = REMOTE_SCOPE_CLOSE_TIMEOUT_MS,
): () => Promise<HerdrCloseReceipt> {
  let closing: Promise<HerdrCloseReceipt> | undefined
  let waiting: Promise<HerdrCloseReceipt> | undefined
  return () => {
    closing ??= closeReceipt(closeScope)
    waiting ??= Promise.race([closing, timedOut(timeoutMs)]).finally(() => {
      waiting = undefined
    })
    return waiting
  }
}

async function closeReceipt(closeScope: () => Promise<unknown>): Promise<HerdrCloseReceipt> {
  try {
    await closeScope()
    return { status: 'closed' }
  } catch (error) {
    return { status: 'failed', message: herdrShutdownMessage(error) }
  }
}

function timedOut(timeoutMs: number): Promise<HerdrCloseReceipt> {
  return sleep(timeoutMs, { status: 'timed-out', timeoutMs }, { ref: false })
}

async function settledWithin(settled: Promise<unknown>, timeoutMs: number): Promise<boolean> {
  const clock = new AbortController()
  const late = sleep(timeoutMs, false, { ref: false, signal: clock.signal }).catch(() => false)
  try {
    return await Promise.race([settled.then(() => true), late])
  } finally {
    clock.abort()
  }
}
