import { isDeepStrictEqual } from 'node:util'
import type { HeldUp } from '../../../shared/ipc/records/factory.ts'
import { agentsCutOff, agentsInTrouble, agentsNotRunning } from './agents.ts'
import { missingBackups } from './backups.ts'
import { unreadCanvases } from './canvases.ts'
import type { Known } from './known.ts'
import { machinesUnpaused, silentMachines, undecidedMachines } from './machines.ts'
import { questions } from './questions.ts'
import { tasksLeftAlone, tasksInOutages } from './tasks-in-work.ts'
import { pagesRefused } from './web-pages.ts'
import { restingTasks, tasksNobodyTakes, tasksWithoutAgents } from './queues.ts'

interface Reason {
  readonly find: (known: Known) => readonly HeldUp[]
  /** So long it may still go on by itself. */
  readonly patienceMs: number
}

/** Why work may stand still, the most urgent first. To name one more: write it, and add it here. */
const REASONS: readonly Reason[] = [
  { find: questions, patienceMs: 0 },
  { find: undecidedMachines, patienceMs: 0 },
  { find: agentsInTrouble, patienceMs: 0 },
  { find: unreadCanvases, patienceMs: 0 },
  { find: missingBackups, patienceMs: 0 },
  { find: pagesRefused, patienceMs: 0 },
  { find: tasksInOutages, patienceMs: 0 },
  // It may be about to get its next task.
  { find: agentsCutOff, patienceMs: 10_000 },
  // While the end of a task is being reported, its agent is idle as well.
  { find: tasksLeftAlone, patienceMs: 60_000 },
  // A line that was cut comes back by itself, most of the time.
  { find: silentMachines, patienceMs: 20_000 },
  // It takes a moment to be told.
  { find: machinesUnpaused, patienceMs: 10_000 },
  // An agent needs that long to start again and to be reported.
  { find: agentsNotRunning, patienceMs: 60_000 },
  { find: tasksWithoutAgents, patienceMs: 0 },
  // An agent that has ended takes that long to come up again.
  { find: tasksNobodyTakes, patienceMs: 60_000 },
  { find: restingTasks, patienceMs: 0 },
]

/** Changes that belong together are looked at once. */
const GATHER_MS = 100

/** All work that does not go on by itself, over all canvases. */
export class HeldUpWork {
  readonly #known: Known
  readonly #onNews: () => void
  /** When each was first found. */
  #since: ReadonlyMap<string, number> = new Map()
  #list: readonly HeldUp[] | undefined
  #next: { readonly at: number; readonly timer: NodeJS.Timeout } | undefined

  /** `onNews` is called when a look that nobody asked for has found a change. */
  constructor(known: Known, onNews: () => void) {
    this.#known = known
    this.#onNews = onNews
  }

  /** Nothing before the first look; then the same object as long as nothing changes. */
  get list(): readonly HeldUp[] | undefined {
    return this.#list
  }

  /** Something may have changed, and more will in a moment. */
  lookSoon(delayMs = GATHER_MS): void {
    const at = performance.now() + delayMs
    if (this.#next && this.#next.at <= at) return
    clearTimeout(this.#next?.timer)
    const look = () => {
      this.#next = undefined
      const before = this.#list
      this.look()
      if (this.#list !== before) this.#onNews()
    }
    this.#next = { at, timer: setTimeout(look, delayMs).unref() }
  }

  look(): void {
    const now = performance.now()
    const since = new Map<string, number>()
    const list: HeldUp[] = []
    for (const { find, patienceMs } of REASONS) {
      for (const heldUp of find(this.#known)) {
        // An agent that stands on two canvases is one agent.
        if (since.has(heldUp.id)) continue
        const first = this.#since.get(heldUp.id) ?? now
        since.set(heldUp.id, first)
        const waitMs = first + patienceMs - now
        if (waitMs <= 0) list.push(heldUp)
        else this.lookSoon(waitMs)
      }
    }
    this.#since = since
    if (!isDeepStrictEqual(list, this.#list)) this.#list = list
  }
}
