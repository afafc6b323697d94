import { BrowserCapabilityDenied, BrowserCapabilityStateDenied, denialFor } from '../authority/errors.ts'
import type { BrowserLease, LeaseOutcome } from '../authority/types.ts'
import type { BrowserPageTarget } from '../types.ts'
import { ControlRefusal } from './envelope.ts'

/** What an agent may do at this moment, and the sign to stop: its tool has gone, its edge has, or the application ends. */
export interface Lent {
  readonly lease: BrowserLease
  readonly signal: AbortSignal
}

export interface Use extends Lent {
  /** Pages of the agent with an address that is none on the web. */
  readonly unusable: readonly BrowserPageTarget[]
}

/** Does one thing for an agent. Throws a `ControlRefusal`, at once when it is called off. */
export async function protectedRun<Data>(
  authorize: () => BrowserLease,
  request: AbortSignal,
  run: (lent: Lent) => Promise<Data>,
): Promise<Data> {
  let lease: BrowserLease | undefined
  let signal = request
  let outcome: LeaseOutcome = 'failed'
  try {
    lease = authorize()
    signal = AbortSignal.any([request, lease.signal])
    const data = await unlessAborted(signal, () => run({ lease: lease!, signal }))
    outcome = 'success'
    return data
  } catch (error) {
    const refusal = signal.aborted ? cancelled() : capabilityError(error)
    if (refusal.tag === 'cancelled') outcome = 'cancelled'
    throw refusal
  } finally {
    lease?.release(outcome)
  }
}

/** What was begun runs on, and hears of the end by the same signal. */
async function unlessAborted<Data>(signal: AbortSignal, run: () => Promise<Data>): Promise<Data> {
  const { promise: aborted, reject } = Promise.withResolvers<never>()
  const abort = () => reject(cancelled())
  if (signal.aborted) throw cancelled()
  signal.addEventListener('abort', abort, { once: true })
  try {
    return await Promise.race([run(), aborted])
  } finally {
    signal.removeEventListener('abort', abort)
  }
}

export const capabilityDenied = (denial: 'unauthorized' | 'forbidden' = 'forbidden') =>
  new ControlRefusal(denial, 'browser capability denied')

const cancelled = () => new ControlRefusal('cancelled', 'browser control request was cancelled')

/** Whatever else went wrong is no business of the agent's. */
export function capabilityError(error: unknown): ControlRefusal {
  if (error instanceof ControlRefusal) return error
  if (error instanceof BrowserCapabilityStateDenied) return capabilityDenied()
  if (error instanceof BrowserCapabilityDenied) return capabilityDenied(denialFor(error))
  console.error('[browser-control] request failed:', error)
  return new ControlRefusal('failed', 'browser control operation failed')
}
