/*
 * Finds the timer nodes that may run on this station, claims the interval of each and fires a
 * pulse for those that are due. Timers that are gone are forgotten first, and if that fails, the
 * pass ends before any claim. Trouble with a single timer stays with it, and the others go on.
 * Along the way `nextFire` is brought up to date for whoever wants to show what comes next.
 */
import { Effect } from 'effect'
import { isNodeEligibleOnStation, resolveNodeHostId } from '../../shared/canvas/station-hosts.ts'
import { type Factory, namespacedKey } from './factory.ts'
import { intervalMillisecondsOf } from './interval-timer.ts'
import type { Pulses } from './pulses.ts'
import type { SchedulerRepository } from './timer-storage.ts'

interface Options {
  readonly factory: Factory
  readonly scheduler: SchedulerRepository['Service']
  readonly fire: Pulses['fire']
}

/** Fire in their interval, also over restarts and while the machine slept: then once for all that was missed. */
export class Timers {
  readonly #options: Options
  /**
   * Holds only times that were still ahead at the last claim. A timer that is disabled or overdue
   * in a pause has no entry.
   */
  readonly #nextFire = new Map<string, number>()
  /** What was said about a timer: once is enough. */
  readonly #complaints = new Map<string, string>()

  constructor(options: Options) {
    this.#options = options
  }

  /** By canvas and node, in epoch milliseconds. */
  get nextFire(): ReadonlyMap<string, number> {
    // The map itself and not a copy, so a holder sees it change with each check.
    return this.#nextFire
  }

  /** `isWhole` says whether every canvas could be read: only then can a timer count as gone. */
  async check(isWhole: boolean, nowEpochMs = Date.now()): Promise<void> {
    const { factory, scheduler, fire } = this.#options
    const { hostId } = factory.station
    const timers = [...factory.docs].flatMap(([canvasName, doc]) =>
      doc.nodes.flatMap((node) => {
        const timer = node.type === 'text' ? node.devev?.timer : undefined
        if (!timer || !isNodeEligibleOnStation(node, hostId)) return []
        const { everyMinutes } = timer
        return { canvasName, doc, node, everyMinutes, key: namespacedKey(canvasName, node.id) }
      }),
    )
    const keys = new Set(timers.map(({ key }) => key))
    // Done even when a canvas could not be read: the entry comes back with the node, while a
    // stored cursor that was removed would begin a new schedule.
    for (const key of this.#nextFire.keys()) if (!keys.has(key)) this.#nextFire.delete(key)
    if (isWhole) {
      const gone = scheduler.reconcileHome(hostId, [...keys])
      // The failure is turned into a value, so it can be reported here without a throw that would
      // end the caller's cycle.
      const problem = await Effect.runPromise(
        Effect.match(gone, { onFailure: (e) => e, onSuccess: () => undefined }),
      )
      if (problem) {
        console.error('[kernel] timer reconciliation failed — timers are disabled for this pass:', problem)
        return
      }
    }
    for (const { canvasName, doc, node, everyMinutes, key } of timers) {
      // Checked before the claim, so that the complaint can show the value that is wrong.
      if (intervalMillisecondsOf(everyMinutes) === undefined) {
        this.#disable(key, `invalid timer everyMinutes (${everyMinutes}) on ${key} — disabled until fixed`)
        continue
      }
      try {
        // A node resolves to one home. The storage takes a list and refuses one that is empty or
        // has several.
        const homeStationIds = [resolveNodeHostId(node)]
        const isPaused = factory.isPaused(canvasName, node.id)
        const station = { localStationId: hostId, homeStationIds }
        const input = { timerKey: key, ...station, nowEpochMs, everyMinutes, isPaused }
        const decision = await Effect.runPromise(scheduler.claimInterval(input))
        if (decision._tag === 'Ineligible') {
          this.#disable(key, `timer ${key} is ineligible (${decision.reason})`)
          continue
        }
        // After a claim that worked, the same trouble is worth telling again if it returns.
        this.#complaints.delete(key)
        // After a firing, what counts is the slot that follows and not the one just used.
        const state = decision._tag === 'Firing' ? decision.nextState : decision.state
        // One that missed its time in a pause fires when that is over.
        if (state.nextDueAtEpochMs > nowEpochMs) this.#nextFire.set(key, state.nextDueAtEpochMs)
        else this.#nextFire.delete(key)
        if (decision._tag !== 'Firing') continue
        // A count in text form: 2 for a timer of 10 minutes that was claimed 25 minutes after its
        // slot was due.
        const missed = decision.coalescedMissedSlots
        const suffix = missed === '0' ? '' : ` · ${missed} missed interval(s) coalesced`
        // The claim is stored by now, so this slot is not given out again, whatever comes of the
        // pulse.
        fire(canvasName, doc, node.id, 'timer', `timer fired · every ${everyMinutes}m${suffix}`)
      } catch (error) {
        this.#disable(key, `timer claim failed for ${key} — disabled for this pass:`, error)
      }
    }
  }

  #disable(key: string, complaint: string, error?: unknown): void {
    this.#nextFire.delete(key)
    // The message of the error is part of the comparison: the same timer is heard again when it
    // fails for another reason.
    const said = `${complaint}${error instanceof Error ? error.message : ''}`
    if (this.#complaints.get(key) === said) return
    this.#complaints.set(key, said)
    // Without an error its place is dropped, or the log would end in the word undefined.
    console.error(...[`[kernel] ${complaint}`, error].filter((part) => part !== undefined))
  }
}
