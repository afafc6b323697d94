/*
 * Works out which pages agents use and which of the operator's would end next, and pushes this
 * only when it differs from the last push. Calls to look that come before the next turn of the
 * event loop share one reading.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import type { BrowserOverview } from '../../../shared/ipc/records/browser.ts'
import { BROWSER_UI_SESSION_OWNER } from '../types.ts'
import type { Collaborators } from './collaborators.ts'
import type { LiveSessions } from './live-sessions.ts'
import { warmPoolEvictions } from './warm-pool.ts'

interface Options extends Pick<Collaborators, 'poolLimits' | 'pushOverview'> {
  readonly sessions: LiveSessions
}

/** Tells the operator's page what its cards could not know by themselves. */
export class Overview {
  readonly #options: Options
  /**
   * Starts empty, so a first reading that finds nothing is not pushed.
   */
  #told: BrowserOverview = { usedByAgents: [], endNext: [] }
  #isLooking = false

  constructor(options: Options) {
    this.#options = options
  }

  async read(): Promise<BrowserOverview> {
    const { sessions, poolLimits } = this.#options
    const { maxWarmSessions } = await poolLimits()
    const agents = sessions.all().filter(({ owner }) => owner !== BROWSER_UI_SESSION_OWNER)
    // Keyed by ref, not by session id, so that endNext names refs just as usedByAgents does.
    const pool = sessions
      .ofOwner(BROWSER_UI_SESSION_OWNER)
      .map(({ target, attached, lastActiveAt }) => ({ key: target.ref, attached, lastActiveAt }))
    // Two agents on the same page count once, and sorting keeps a mere change of order from
    // looking like news in #tell.
    return {
      usedByAgents: [...new Set(agents.map(({ target }) => target.ref))].toSorted(),
      endNext: warmPoolEvictions(pool, '', maxWarmSessions),
    }
  }

  /** After a change. Many of them come together. */
  look(): void {
    if (this.#isLooking) return
    this.#isLooking = true
    this.#tell().catch((error: unknown) => console.error('[browser] no overview of the pages:', error))
  }

  async #tell(): Promise<void> {
    await nextTurn()
    // Lowered before the reading: a change that comes while the limits are awaited then starts
    // another look instead of being lost.
    this.#isLooking = false
    const overview = await this.read()
    if (isDeepStrictEqual(overview, this.#told)) return
    this.#told = overview
    this.#options.pushOverview(overview)
  }
}
