import type { SeatNow, SeatState, SeatStateEvent } from '../../../shared/ipc/records/terminal.ts'
import { evaluate, visibleFlagsOf } from '../rules/evaluate.ts'
import type { SeatEvaluation, SeatHookState, VisibleFlags } from '../rules/evaluate.ts'
import type { ScreenRulePack } from '../rules/screen-rule.ts'
import type { ScreenSnapshot } from '../../terminal/index.ts'
import { Subscribers } from '../../base/subscribers.ts'

export const SEAT_DEBOUNCE = {
  /** So many looks that say idle, the first included, end the doubt whether a working agent is done. */
  pendingIdleConfirmations: 3,
  /** The doubt ends by itself after this time. */
  pendingIdleCapMs: 700,
  /** An agent that goes on waiting for the operator says so again, but not more often than this. */
  stableVisibleRefreshMs: 800,
} as const

export interface SeatStateMachineOptions {
  readonly now?: () => number
  readonly onEvent?: (event: SeatStateEvent) => void
}

export interface SeatSlotView extends VisibleFlags {
  /** The agent has shown itself in this run, not just some text that could come from a failing start. */
  readonly hasComeUp: boolean
  readonly harness: string
  readonly epoch: string
  readonly state: SeatState
  readonly reason: string
  readonly confidence: 'high' | 'low'
}

interface SeatSlot {
  harness: string
  epoch: string
  state: SeatState
  reason: string
  confidence: 'high' | 'low'
  visible: VisibleFlags
  lastPublishedAt: number
  hasComeUp: boolean
  hookState?: SeatHookState
  pendingIdle?: PendingIdle
}

interface PendingIdle {
  readonly firstAt: number
  readonly timer: NodeJS.Timeout
  confirmations: number
}

type Finding = Pick<SeatSlot, 'state' | 'reason' | 'confidence' | 'visible'>

export interface FeedOptions {
  readonly harness?: string
  readonly hookState?: SeatHookState
  readonly pack?: ScreenRulePack
}

/** Turns what the screens of the seats say into one steady state for each seat. */
export class SeatStateMachine {
  readonly #slots = new Map<string, SeatSlot>()
  readonly #subscribers = new Subscribers<SeatStateEvent>('[seat-state] listener failed:')
  readonly #now: () => number
  readonly #onEvent: ((event: SeatStateEvent) => void) | undefined

  constructor({ now = Date.now, onEvent }: SeatStateMachineOptions = {}) {
    this.#now = now
    this.#onEvent = onEvent
  }

  bind(bindingId: string, { harness, epoch }: { readonly harness: string; readonly epoch?: string }): void {
    const old = this.#slots.get(bindingId)
    const next = epoch ?? old?.epoch ?? ''
    if (old?.harness === harness && old.epoch === next) return
    cancelPendingIdle(old)
    const isSameRun = old?.epoch === next
    const reason = !old ? 'generation_bound' : isSameRun ? 'binding_reconfigured' : 'generation_replaced'
    const slot = newSlot(harness, next, reason)
    if (isSameRun) slot.hookState = old.hookState
    this.#slots.set(bindingId, slot)
    this.#publish(bindingId, slot, finding('unknown', reason, 'low'))
  }

  /** Does nothing for a run that another one has replaced. */
  unbind(
    bindingId: string,
    { epoch, reason = 'generation_unbound' }: { readonly epoch?: string; readonly reason?: string } = {},
  ): SeatStateEvent | undefined {
    const slot = this.#slots.get(bindingId)
    if (!slot || (epoch !== undefined && epoch !== slot.epoch)) return undefined
    cancelPendingIdle(slot)
    const event = this.#publish(bindingId, slot, finding('gone', reason, 'high'))
    // Whoever heard of the end may have bound the next run already.
    if (this.#slots.get(bindingId) === slot) this.#slots.delete(bindingId)
    return event
  }

  feed(snapshot: ScreenSnapshot, options: FeedOptions = {}): SeatStateEvent | undefined {
    const { bindingId, epoch } = snapshot
    let slot = this.#slotOf(bindingId, options.harness)
    if (epoch && slot.epoch && epoch !== slot.epoch) {
      this.bind(bindingId, { harness: options.harness ?? slot.harness, epoch })
      slot = this.#slotOf(bindingId)
    }
    slot.epoch ||= epoch
    slot.harness = options.harness ?? slot.harness
    const hookState = 'hookState' in options ? options.hookState : slot.hookState
    const evaluation = evaluate(snapshot, { harness: slot.harness, hookState, pack: options.pack })
    if (evaluation.skipStateUpdate) return undefined
    if (!shouldHoldWorkingToIdle(slot, evaluation)) {
      cancelPendingIdle(slot)
      return this.#publishChange(bindingId, slot, findingOf(evaluation))
    }
    if (!this.#isIdleConfirmed(bindingId, slot, evaluation)) return undefined
    cancelPendingIdle(slot)
    return this.#publishChange(bindingId, slot, debounced(evaluation))
  }

  /** Stands until the screen says something else. */
  force(
    bindingId: string,
    state: SeatState,
    reason: string,
    confidence: 'high' | 'low' = 'high',
  ): SeatStateEvent {
    const slot = this.#slotOf(bindingId)
    cancelPendingIdle(slot)
    return this.#publish(bindingId, slot, finding(state, reason, confidence))
  }

  setHookState(bindingId: string, hookState: SeatHookState): void {
    this.#slotOf(bindingId).hookState = hookState
  }

  getState(bindingId: string): SeatState | undefined {
    return this.#slots.get(bindingId)?.state
  }

  getSlot(bindingId: string): SeatSlotView | undefined {
    const slot = this.#slots.get(bindingId)
    if (!slot) return undefined
    const { harness, epoch, state, reason, confidence, hasComeUp, visible } = slot
    return { harness, epoch, state, reason, confidence, hasComeUp, ...visible }
  }

  list(): readonly SeatNow[] {
    return Array.from(this.#slots, ([bindingId, { epoch, state, reason, confidence, harness }]) => ({
      bindingId,
      epoch,
      state,
      reason,
      confidence,
      harness,
    }))
  }

  subscribe(listener: (event: SeatStateEvent) => void): () => void {
    return this.#subscribers.add(listener)
  }

  dispose(): void {
    for (const slot of this.#slots.values()) cancelPendingIdle(slot)
    this.#slots.clear()
    this.#subscribers.clear()
  }

  #slotOf(bindingId: string, harness = 'unknown'): SeatSlot {
    const known = this.#slots.get(bindingId)
    if (known) return known
    const slot = newSlot(harness, '', 'unbound')
    this.#slots.set(bindingId, slot)
    return slot
  }

  #isIdleConfirmed(bindingId: string, slot: SeatSlot, evaluation: SeatEvaluation): boolean {
    const { pendingIdleConfirmations, pendingIdleCapMs } = SEAT_DEBOUNCE
    const held = slot.pendingIdle
    if (held) {
      held.confirmations++
      const isOver = this.#now() - held.firstAt >= pendingIdleCapMs
      return held.confirmations >= pendingIdleConfirmations || isOver
    }
    const timer = setTimeout(() => {
      slot.pendingIdle = undefined
      this.#publishChange(bindingId, slot, debounced(evaluation))
    }, pendingIdleCapMs).unref()
    slot.pendingIdle = { firstAt: this.#now(), timer, confirmations: 1 }
    return false
  }

  #publishChange(bindingId: string, slot: SeatSlot, found: Finding): SeatStateEvent | undefined {
    const { visible } = found
    const isHeartbeatDue =
      visible.visibleAttention &&
      slot.state === 'attention' &&
      this.#now() - slot.lastPublishedAt >= SEAT_DEBOUNCE.stableVisibleRefreshMs
    if (found.state === slot.state && sameFlags(visible, slot.visible) && !isHeartbeatDue) {
      slot.reason = found.reason
      return undefined
    }
    return this.#publish(bindingId, slot, found)
  }

  #publish(bindingId: string, slot: SeatSlot, found: Finding): SeatStateEvent {
    const at = this.#now()
    Object.assign(slot, found, { lastPublishedAt: at })
    const { state, reason, confidence } = found
    if ((state === 'idle' || state === 'working') && confidence === 'high') slot.hasComeUp = true
    const { epoch, harness } = slot
    const event: SeatStateEvent = { bindingId, epoch, state, reason, confidence, at, harness }
    this.#subscribers.tell(event)
    this.#onEvent?.(event)
    return event
  }
}

/** Between two steps a working agent's screen often shows nothing in particular for a moment. */
function shouldHoldWorkingToIdle(slot: SeatSlot, { state, visibleIdle }: SeatEvaluation): boolean {
  return slot.state === 'working' && state === 'idle' && !visibleIdle
}

function cancelPendingIdle(slot: SeatSlot | undefined): void {
  clearTimeout(slot?.pendingIdle?.timer)
  if (slot) slot.pendingIdle = undefined
}

function newSlot(harness: string, epoch: string, reason: string): SeatSlot {
  return { harness, epoch, ...finding('unknown', reason, 'low'), lastPublishedAt: 0, hasComeUp: false }
}

function finding(state: SeatState, reason: string, confidence: 'high' | 'low'): Finding {
  return { state, reason, confidence, visible: visibleFlagsOf(state) }
}

function findingOf(evaluation: SeatEvaluation): Finding {
  const { state, reason, confidence, visibleIdle, visibleWorking, visibleAttention } = evaluation
  return { state, reason, confidence, visible: { visibleIdle, visibleWorking, visibleAttention } }
}

function debounced(evaluation: SeatEvaluation): Finding {
  return findingOf({ ...evaluation, reason: `${evaluation.reason}+debounced_idle` })
}

function sameFlags(a: VisibleFlags, b: VisibleFlags): boolean {
  return (
    a.visibleIdle === b.visibleIdle &&
    a.visibleWorking === b.visibleWorking &&
    a.visibleAttention === b.visibleAttention
  )
}
