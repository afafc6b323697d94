/*
 * Decides whether an authoring operation may start, and tracks those that have, so that a quit can
 * wait for them. While the gate is open, operations are admitted directly; a closure raises the
 * epoch, and from then on only final writes with a matching permit get in. The caller closes,
 * mints and revokes permits, drains, and then commits or recovers, passing the epoch so that a
 * call from an earlier closure fails. Both endings ask for a clean drain, and a later admission or
 * new permit voids it.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { Data } from 'effect'

/**
 * A closure goes from 'open' to 'precommit-closed', and from there back to 'open' or on to
 * 'committed-closed', which nothing leaves.
 */
export type AuthoringPhase = 'open' | 'precommit-closed' | 'committed-closed'

/** The window contents that will send the last writes, and the flush request that they answer. */
export interface FinalWriteBinding {
  readonly senderId: number
  readonly requestId: string
}

export interface PrecommitReceipt {
  readonly epoch: number
  readonly phase: 'precommit-closed'
  readonly closedAt: number
  readonly activeLabels: readonly string[]
}

export interface DrainReceipt {
  readonly epoch: number
  readonly phase: AuthoringPhase
  /** Of the operations that the drain waited for. */
  readonly labels: readonly string[]
  readonly settled: number
  readonly fulfilled: number
  readonly rejected: number
  /**
   * Batches waited for: 0 when nothing was running, and 2 when another operation was admitted
   * while the first batch was still going.
   */
  readonly rounds: number
  readonly activeLabels: readonly string[]
  readonly finalPermitsActive: number
  /**
   * True when nothing runs and no final-write permit is left as the drain ends. Failed operations
   * don't make it false.
   */
  readonly clean: boolean
}

export class MainAuthoringRefused extends Data.TaggedError('MainAuthoringRefused')<{
  readonly code: 'main_authoring_closed'
  readonly phase: AuthoringPhase
  readonly epoch: number
  readonly label: string
  readonly message: string
}> {}

export type TransitionErrorCode =
  | 'stale_epoch'
  | 'already_committed'
  | 'precommit_already_active'
  | 'active_operations'
  | 'final_permit_active'
  | 'final_permit_used'
  | 'drain_required'
  | 'invalid_final_permit'
  | 'unsupported_final_operation'

export class MainAuthoringTransitionError extends Data.TaggedError('MainAuthoringTransitionError')<{
  readonly code: TransitionErrorCode
  readonly message: string
}> {}

interface Admission {
  readonly id: number
  readonly label: string
  readonly outcome: Promise<unknown>
}

interface FinalWritePermit extends FinalWriteBinding {
  readonly epoch: number
  readonly issuedAt: number
}

/**
 * Kinds that may still be written after the closure, each with the one label it must come under. A
 * kind not listed here, such as canvas.delete, is refused whatever permit exists.
 */
const FINAL_WRITE_LABELS = new Map([
  ['canvas.write', 'ipc.canvas.write'],
  ['canvas.create', 'ipc.canvas.create'],
])

/**
 * Every authoring operation of the main process runs through this gate. At quit it closes for an epoch,
 * waits for what still runs, admits the page's last writes under permits, and then commits or reopens.
 */
export class MainAuthoringGate {
  #phase: AuthoringPhase = 'open'
  #epoch = 0
  #lastOperationId = 0
  /**
   * Grows with each admission and is stored with a clean drain, so a drain that finished at
   * version 3 proves nothing once the version is 4.
   */
  #admissionVersion = 0
  #lastCleanDrain: { readonly epoch: number; readonly admissionVersion: number } | undefined
  readonly #active = new Map<number, Admission>()
  /** What the drain of the current closure has to wait for. */
  readonly #closedAdmissions = new Map<number, Admission>()
  readonly #finalPermits = new Map<string, FinalWritePermit>()
  #finalPermitUsed = false
  #drainFlight: { readonly epoch: number; readonly receipt: Promise<DrainReceipt> } | undefined

  run<A>(label: string, operation: () => Promise<A>): Promise<A> {
    if (this.#phase === 'open') return this.#admit(label, operation)
    const [phase, epoch] = [this.#phase, this.#epoch]
    const message = `main authoring is ${phase} for epoch ${epoch}; refused ${label}`
    return Promise.reject(
      new MainAuthoringRefused({ code: 'main_authoring_closed', phase, epoch, label, message }),
    )
  }

  /** A permit is not used up: one window may make several final writes under one flush request. */
  runFinalWrite<A>(
    binding: FinalWriteBinding,
    operationKind: string,
    label: string,
    operation: () => Promise<A>,
  ): Promise<A> {
    try {
      this.#requirePermit(binding, operationKind, label)
    } catch (error) {
      return Promise.reject(error)
    }
    this.#finalPermitUsed = true
    return this.#admit(label, operation)
  }

  #requirePermit(binding: FinalWriteBinding, operationKind: string, label: string): void {
    const expectedLabel = FINAL_WRITE_LABELS.get(operationKind)
    if (!expectedLabel) {
      refuse('unsupported_final_operation', `unsupported final-write operation ${operationKind}`)
    }
    if (label !== expectedLabel) {
      const message = `final-write operation ${operationKind} does not match ${label}`
      refuse('unsupported_final_operation', message)
    }
    if (this.#phase !== 'precommit-closed') {
      const message = `final writes require a precommit-closed epoch; current phase is ${this.#phase}`
      refuse('invalid_final_permit', message)
    }
    assertBinding(binding)
    // A missing permit gives undefined here, which differs from any epoch, so one comparison
    // covers both absence and a permit of another epoch.
    if (this.#finalPermits.get(permitKey(binding))?.epoch !== this.#epoch) {
      refuse('invalid_final_permit', 'final-write binding does not match an active main-minted permit')
    }
  }

  /**
   * Registers the operation before starting it, so one that looks at the gate or closes it during
   * its first synchronous steps already finds itself active. The promise handed back is the same
   * one the drain waits on.
   */
  #admit<A>(label: string, operation: () => Promise<A>): Promise<A> {
    const id = ++this.#lastOperationId
    this.#admissionVersion++
    this.#lastCleanDrain = undefined

    const { promise: outcome, resolve } = Promise.withResolvers<A>()
    const admission: Admission = { id, label, outcome }
    this.#active.set(id, admission)
    // A final write admitted during the closure joins the drain's list at once; operations
    // admitted while open get there through `beginPrecommit`.
    if (this.#phase !== 'open') this.#closedAdmissions.set(id, admission)
    const settled = () => this.#active.delete(id)
    // Attached before the caller gets the promise, so the entry is gone by the time the caller's
    // own handlers run. Handling both outcomes also keeps this side chain from rejecting
    // unhandled.
    outcome.then(settled, settled)

    try {
      resolve(operation())
    } catch (error) {
      // A synchronous throw takes the same route as a rejected promise, so the entry is removed
      // and a drain counts it as rejected.
      resolve(Promise.reject(error))
    }
    return outcome
  }

  beginPrecommit(): PrecommitReceipt {
    if (this.#phase === 'committed-closed') {
      refuse('already_committed', `main authoring is irreversibly closed at epoch ${this.#epoch}`)
    }
    if (this.#phase === 'precommit-closed') {
      refuse('precommit_already_active', `main authoring precommit epoch ${this.#epoch} is already active`)
    }
    this.#epoch++
    this.#phase = 'precommit-closed'
    this.#finalPermitUsed = false
    this.#lastCleanDrain = undefined
    this.#finalPermits.clear()
    this.#closedAdmissions.clear()
    // What runs now was admitted while open; without this copy the drain would not know of it.
    for (const [id, admission] of this.#active) this.#closedAdmissions.set(id, admission)
    return Object.freeze({
      epoch: this.#epoch,
      phase: this.#phase,
      closedAt: Date.now(),
      activeLabels: this.#activeLabels(),
    })
  }

  /** Reopens after an abandoned quit. */
  recover(epoch: number): { readonly epoch: number; readonly phase: 'open'; readonly recoveredAt: number } {
    this.#assertOwned(epoch)
    if (this.#phase === 'committed-closed') {
      refuse('already_committed', `main authoring epoch ${epoch} is irreversibly committed`)
    }
    this.#assertSettled('recover')
    // Only picks the more telling error: without a clean drain the check below would refuse as
    // well.
    if (this.#finalPermitUsed && !this.#drainedCleanly()) {
      const message = `cannot recover main authoring epoch ${epoch} after a final-write permit was used`
      refuse('final_permit_used', message)
    }
    this.#assertDrained('recover')
    this.#leaveClosure('open')
    return Object.freeze({ epoch, phase: 'open', recoveredAt: Date.now() })
  }

  /** From here on nothing is admitted in this process. */
  commit(epoch: number): {
    readonly epoch: number
    readonly phase: 'committed-closed'
    readonly committedAt: number
  } {
    this.#assertOwned(epoch)
    if (this.#phase === 'committed-closed') {
      refuse('already_committed', `main authoring epoch ${epoch} is already committed`)
    }
    this.#assertSettled('commit')
    this.#assertDrained('commit')
    this.#leaveClosure('committed-closed')
    return Object.freeze({ epoch, phase: 'committed-closed', committedAt: Date.now() })
  }

  #leaveClosure(phase: AuthoringPhase): void {
    this.#phase = phase
    this.#closedAdmissions.clear()
    this.#lastCleanDrain = undefined
  }

  /** Waits for everything admitted before and during the closure, for as long as it takes. */
  drain(epoch: number): Promise<DrainReceipt> {
    this.#assertOwned(epoch)
    if (this.#drainFlight?.epoch === epoch) return this.#drainFlight.receipt
    const receipt = this.#drainAll(epoch).finally(() => {
      // The comparison matters because `#drainAll` clears the flight itself when it ends; by the
      // time this runs, another drain may have taken its place.
      if (this.#drainFlight === flight) this.#drainFlight = undefined
    })
    const flight = { epoch, receipt }
    this.#drainFlight = flight
    return receipt
  }

  async #drainAll(epoch: number): Promise<DrainReceipt> {
    const seen = new Set<number>()
    const labels: string[] = []
    let [fulfilled, rejected, rounds] = [0, 0, 0]
    const unseen = () => [...this.#closedAdmissions.values()].filter(({ id }) => !seen.has(id))

    while (true) {
      // Later turns follow a wait, during which the epoch may have been given up; the drain then
      // fails as stale rather than report on an open gate.
      this.#assertOwned(epoch)
      const waiting = unseen()
      if (waiting.length === 0) {
        // An idle moment isn't the end yet: one turn of the event loop lets callbacks already
        // queued admit a further write, and only if none came does the loop stop.
        await nextTurn()
        if (unseen().length === 0) break
        continue
      }
      rounds++
      for (const { id, label } of waiting) {
        seen.add(id)
        labels.push(label)
      }
      for (const { status } of await Promise.allSettled(waiting.map(({ outcome }) => outcome))) {
        if (status === 'fulfilled') fulfilled++
        else rejected++
      }
    }

    this.#assertOwned(epoch)
    // Finished operations are dropped so that the next drain neither waits for them nor counts
    // them again.
    for (const id of seen) this.#closedAdmissions.delete(id)
    const activeLabels = this.#activeLabels()
    const finalPermitsActive = this.#finalPermits.size
    const clean = activeLabels.length === 0 && finalPermitsActive === 0
    if (clean) this.#lastCleanDrain = { epoch, admissionVersion: this.#admissionVersion }
    // A call after this point starts a new drain.
    this.#drainFlight = undefined
    return Object.freeze({
      epoch,
      phase: this.#phase,
      labels: Object.freeze(labels),
      settled: fulfilled + rejected,
      fulfilled,
      rejected,
      rounds,
      activeLabels,
      finalPermitsActive,
      clean,
    })
  }

  mintFinalWritePermit(
    epoch: number,
    binding: FinalWriteBinding,
  ): FinalWriteBinding & { readonly epoch: number; readonly issuedAt: number } {
    this.#assertOwned(epoch)
    // An open gate has already failed the ownership check, so what is caught here is a committed
    // one.
    if (this.#phase !== 'precommit-closed') {
      refuse('already_committed', 'final-write permits cannot be minted after main authoring commit')
    }
    assertBinding(binding)
    const key = permitKey(binding)
    if (this.#finalPermits.has(key)) {
      refuse('invalid_final_permit', 'a final-write permit already exists for this sender and request')
    }
    const { senderId, requestId } = binding
    const permit = Object.freeze({ epoch, senderId, requestId, issuedAt: Date.now() })
    this.#finalPermits.set(key, permit)
    // A clean drain states that no permit is active, which this one makes untrue; a new drain is
    // therefore needed even if the permit is never used.
    this.#lastCleanDrain = undefined
    return permit
  }

  revokeFinalWritePermit(epoch: number, binding: FinalWriteBinding): void {
    this.#assertOwned(epoch)
    assertBinding(binding)
    const key = permitKey(binding)
    if (this.#finalPermits.get(key)?.epoch !== epoch) {
      const message = 'no exact final-write permit exists for this sender, request, and epoch'
      refuse('invalid_final_permit', message)
    }
    this.#finalPermits.delete(key)
  }

  snapshot() {
    return Object.freeze({
      phase: this.#phase,
      epoch: this.#epoch,
      activeLabels: this.#activeLabels(),
      finalPermitsActive: this.#finalPermits.size,
      finalPermitUsed: this.#finalPermitUsed,
    })
  }

  #activeLabels(): readonly string[] {
    return Object.freeze([...this.#active.values()].map(({ label }) => label))
  }

  #assertOwned(epoch: number): void {
    // The phase counts too, since the epoch number stays the same after a recovery: 1 is still the
    // current epoch then, but no longer a closed one.
    if (epoch === this.#epoch && this.#phase !== 'open') return
    refuse('stale_epoch', `main authoring epoch ${epoch} does not own closed epoch ${this.#epoch}`)
  }

  #assertSettled(transition: 'recover' | 'commit'): void {
    const subject = `cannot ${transition} main authoring epoch ${this.#epoch}`
    if (this.#active.size > 0) {
      refuse('active_operations', `${subject} with active operations: ${this.#activeLabels().join(', ')}`)
    }
    if (this.#finalPermits.size > 0) {
      refuse('final_permit_active', `${subject} with active final-write permits`)
    }
  }

  #assertDrained(transition: 'recover' | 'commit'): void {
    if (this.#drainedCleanly()) return
    const subject = `cannot ${transition} main authoring epoch ${this.#epoch}`
    refuse('drain_required', `${subject} before its current admissions are drained`)
  }

  #drainedCleanly(): boolean {
    const drain = this.#lastCleanDrain
    return drain?.epoch === this.#epoch && drain.admissionVersion === this.#admissionVersion
  }
}

function refuse(code: TransitionErrorCode, message: string): never {
  throw new MainAuthoringTransitionError({ code, message })
}

function assertBinding({ senderId, requestId }: FinalWriteBinding): void {
  if (!Number.isSafeInteger(senderId) || senderId < 1) {
    refuse('invalid_final_permit', 'final-write permit senderId must be a positive safe integer')
  }
  // The limit counts UTF-16 units, so a character outside the basic plane uses two of the 256.
  // Barring control characters also keeps out the NUL that `permitKey` joins with.
  if (typeof requestId !== 'string' || !/^[^\u0000-\u001f\u007f]{1,256}$/.test(requestId)) {
    const message = 'final-write permit requestId must be non-empty, bounded, and control-free'
    refuse('invalid_final_permit', message)
  }
}

function permitKey({ senderId, requestId }: FinalWriteBinding): string {
  // Sender 7 with request 'flush-1' gives 7, a NUL and flush-1. As neither part of a checked
  // binding can contain a NUL, two different bindings never share a key.
  return `${senderId}\0${requestId}`
}

export const createMainAuthoringGate = (): MainAuthoringGate => new MainAuthoringGate()

/**
 * The operations and the quit have to meet at the same instance, since a closure is known only to
 * the gate it was made on.
 */
export const mainAuthoringGate = createMainAuthoringGate()

export function runMainAuthoring<A>(label: string, operation: () => Promise<A>): Promise<A> {
  return mainAuthoringGate.run(label, operation)
}
