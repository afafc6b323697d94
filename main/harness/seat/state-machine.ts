import { AWAITS_COMMAND, SERVICE_FAILED, UNSENT_TEXT } from '../../../shared/harness/seat-reasons.ts'
import type { SeatNow, SeatState, SeatStateEvent } from '../../../shared/ipc/records/terminal.ts'
import { evaluate } from '../rules/evaluate.ts'
import type { SeatEvaluation } from '../rules/evaluate.ts'
import type { ScreenSnapshot } from '../../terminal/index.ts'
import { Subscribers } from '../../base/subscribers.ts'
import { questionOn } from './question.ts'

/** An agent that goes on waiting for the operator says so again, but not more often than this. */
const REPEAT_MS = 800
/** A screen that nobody can read and that does not change for so long needs the operator. Some tools start slowly. */
export const STANDS_STILL_MS = 30_000
/** So does text that somebody has left in the field for prompts. */
export const LEFT_TEXT_MS = 60_000
const HALF_DRAWN_MS = 250
/** An idle agent that comes to one of these, or is rid of it, has something to tell. */
const NOT_DONE: readonly string[] = [SERVICE_FAILED, AWAITS_COMMAND]

export interface SeatStateMachineOptions {
  readonly now?: () => number
  readonly onEvent?: (event: SeatStateEvent) => void
}

type Finding = Pick<SeatStateEvent, 'state' | 'reason' | 'confidence'> & Pick<SeatEvaluation, 'field'>

export interface SeatSlotView extends Finding {
  readonly harness: string
  readonly epoch: string
  /** The agent has shown itself in this run, not just some text that could come from a failing start. */
  readonly hasComeUp: boolean
  /** What the agent asks its operator. */
  readonly question?: string
}

interface SeatSlot {
  harness: string
  epoch: string
  found: Finding
  question?: string
  hasComeUp: boolean
  lastPublishedAt: number
  /** Since then its screen says nothing. */
  unreadSince?: number
  /** Its tool has stood still at an empty field although no rule says that it waits there. It does. */
  waitsUnread?: boolean
  /** What stands there although it should not for long. */
  standing?: { readonly text: string; readonly timer?: NodeJS.Timeout }
}

/** Turns what the screens of the seats say into one steady state for each seat. */
export class SeatStateMachine {
  readonly #slots = new Map<string, SeatSlot>()
  readonly #subscribers = new Subscribers<SeatStateEvent>('[seat-state] listener failed:')
  readonly #now: () => number
  readonly #onEvent: ((event: SeatStateEvent) => void) | undefined
  #latestAt = 0

  constructor({ now = Date.now, onEvent }: SeatStateMachineOptions = {}) {
    this.#now = now
    this.#onEvent = onEvent
  }

  bind(bindingId: string, { harness, epoch }: { readonly harness: string; readonly epoch?: string }): void {
    const old = this.#slots.get(bindingId)
    const next = epoch ?? old?.epoch ?? ''
    if (old?.harness === harness && old.epoch === next) return
    clearTimeout(old?.standing?.timer)
    const isSameRun = old?.epoch === next
    const reason = !old ? 'generation_bound' : isSameRun ? 'binding_reconfigured' : 'generation_replaced'
    const slot = newSlot(harness, next, reason)
    this.#slots.set(bindingId, slot)
    this.#publish(bindingId, slot, slot.found)
    // The program may never draw anything.
    this.#watch(slot, '', STANDS_STILL_MS, this.#callFor(bindingId, slot, 'stands_still'))
  }

  /** Does nothing for a run that another one has replaced. */
  unbind(
    bindingId: string,
    { epoch, reason = 'generation_unbound' }: { readonly epoch?: string; readonly reason?: string } = {},
  ): SeatStateEvent | undefined {
    const slot = this.#slots.get(bindingId)
    if (!slot || (epoch !== undefined && epoch !== slot.epoch)) return undefined
    clearTimeout(slot.standing?.timer)
    const event = this.#publish(bindingId, slot, { state: 'gone', reason, confidence: 'high' })
    // A listener may have bound the next run already.
    if (this.#slots.get(bindingId) === slot) this.#slots.delete(bindingId)
    return event
  }

  /** What cannot be read changes nothing, unless it stands there for long. */
  feed(snapshot: ScreenSnapshot, { harness }: { readonly harness?: string } = {}): void {
    const { bindingId, epoch, text } = snapshot
    let slot = this.#slotOf(bindingId, harness)
    if (epoch && slot.epoch && epoch !== slot.epoch) {
      this.bind(bindingId, { harness: harness ?? slot.harness, epoch })
      slot = this.#slotOf(bindingId)
    }
    slot.epoch ||= epoch
    slot.harness = harness ?? slot.harness
    const { state: read, reason, field } = evaluate(snapshot, slot.harness)
    const state = read === 'unknown' && field !== undefined && slot.waitsUnread ? 'idle' : read
    if (state === 'attention' || state === 'unknown') slot.question = questionOn(snapshot.lines)
    if (state === 'unknown') {
      slot.unreadSince ??= this.#now()
      const waits = () => {
        slot.waitsUnread = true
        this.feed(snapshot)
      }
      const end = field === '' ? waits : this.#callFor(bindingId, slot, 'stands_still')
      return this.#watch(slot, `${field === ''} ${text}`, STANDS_STILL_MS, end)
    }
    // While a screen is half drawn, its field may be missing beside what an agent wrote.
    if (state === 'attention' && slot.found.state !== 'attention') {
      slot.unreadSince ??= this.#now()
      return this.#watch(slot, reason, HALF_DRAWN_MS, this.#callFor(bindingId, slot, reason))
    }
    // A screen that was only half drawn is nothing to tell of.
    const unreadMs = slot.unreadSince === undefined ? 0 : this.#now() - slot.unreadSince
    const wasCovered = state !== 'attention' && unreadMs > HALF_DRAWN_MS
    slot.unreadSince = undefined
    if (field && slot.standing?.text === field) return
    this.#publishChange(bindingId, slot, { state, reason, confidence: 'high', field }, wasCovered)
    if (field) return this.#watch(slot, field, LEFT_TEXT_MS, this.#callFor(bindingId, slot, UNSENT_TEXT))
    clearTimeout(slot.standing?.timer)
    slot.standing = undefined
  }

  #watch(slot: SeatSlot, text: string, ms: number, end: () => void): void {
    if (slot.standing?.text === text) return
    clearTimeout(slot.standing?.timer)
    slot.standing = { text, timer: setTimeout(end, ms).unref() }
  }

  #callFor(bindingId: string, slot: SeatSlot, reason: string) {
    return () => void this.#publish(bindingId, slot, { state: 'attention', reason, confidence: 'high' })
  }

  /** Stands until the screen says something else. */
  force(
    bindingId: string,
    state: SeatState,
    reason: string,
    confidence: 'high' | 'low' = 'high',
  ): SeatStateEvent {
    return this.#publish(bindingId, this.#slotOf(bindingId), { state, reason, confidence })
  }

  getState(bindingId: string): SeatState | undefined {
    return this.#slots.get(bindingId)?.found.state
  }

  getSlot(bindingId: string): SeatSlotView | undefined {
    const slot = this.#slots.get(bindingId)
    if (!slot) return undefined
    const { harness, epoch, hasComeUp, found, question } = slot
    const isUnread = slot.unreadSince !== undefined
    return {
      harness,
      epoch,
      hasComeUp,
      ...found,
      ...(isUnread && { field: undefined }),
      ...(found.state === 'attention' && question && { question }),
    }
  }

  list(): readonly SeatNow[] {
    return Array.from(this.#slots, ([bindingId, { epoch, harness, found }]) => {
      const { state, reason, confidence } = found
      return { bindingId, epoch, state, reason, confidence, harness }
    })
  }

  subscribe(listener: (event: SeatStateEvent) => void): () => void {
    return this.#subscribers.add(listener)
  }

  dispose(): void {
    for (const { standing } of this.#slots.values()) clearTimeout(standing?.timer)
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

  #publishChange(bindingId: string, slot: SeatSlot, found: Finding, wasCovered: boolean): void {
    const { state, reason, field } = slot.found
    const isRepeatDue = state === 'attention' && this.#now() - slot.lastPublishedAt >= REPEAT_MS
    const isOtherReason =
      found.reason !== reason && [found.reason, reason].some((one) => NOT_DONE.includes(one))
    const isNews =
      found.state !== state ||
      Boolean(found.field) !== Boolean(field) ||
      isOtherReason ||
      isRepeatDue ||
      wasCovered
    if (isNews) this.#publish(bindingId, slot, found)
    else slot.found = found
  }

  #publish(bindingId: string, slot: SeatSlot, found: Finding): SeatStateEvent {
    // Of two events the later one counts for the page, also when the clock was set back in between.
    const at = (this.#latestAt = Math.max(this.#latestAt, this.#now()))
    const { state, reason, confidence } = found
    slot.found = found
    slot.lastPublishedAt = at
    if (state === 'idle' || state === 'working') slot.hasComeUp = true
    const { epoch, harness } = slot
    const event: SeatStateEvent = { bindingId, epoch, state, reason, confidence, at, harness }
    this.#subscribers.tell(event)
    this.#onEvent?.(event)
    return event
  }
}

const newSlot = (harness: string, epoch: string, reason: string): SeatSlot => ({
  harness,
  epoch,
  found: { state: 'unknown', reason, confidence: 'low' },
  hasComeUp: false,
  lastPublishedAt: 0,
})
