/*
 * Destroys browser views and gives each a witness, a promise that settles with the view's own
 * report of its end. The witness is retained with the UI admission, so a quit waits for it too.
 * `end` may be called repeatedly for one view: the first witness is kept and only the commands are
 * repeated. Callers that need proof pass their witnesses to `whenViewsAreGone`, which throws
 * unless all of them fulfil in time.
 */
import { allSettledBefore } from '../../base/deadlines.ts'
import { BROWSER_PROFILE_VIEW_DESTROY_TIMEOUT_MS } from '../limits.ts'
import type { BrowserViewHandle } from '../types.ts'
import { BrowserOperationFailure } from './failure.ts'
import type { UiAdmission } from './ui-admission.ts'

/** Settles when the page is really gone. Nothing, when the view cannot tell. */
export type ViewWitness = Promise<void> | undefined

/** Ends views, and knows which of them are still there. */
export class ViewTeardowns {
  /** Views of which nobody will know whether they ended. */
  failures = 0
  readonly #admission: Pick<UiAdmission, 'retain'>
  /**
   * The witness is wrapped in an object so that a view that could not tell, whose witness is
   * undefined, still counts as known. Without it every further `end` would watch that view again
   * and count another failure.
   */
  readonly #witnesses = new WeakMap<BrowserViewHandle, { readonly witness: ViewWitness }>()
  readonly #ending = new Set<BrowserViewHandle>()

  constructor(admission: Pick<UiAdmission, 'retain'>) {
    this.#admission = admission
  }

  end(view: BrowserViewHandle): ViewWitness {
    // Watching comes before the commands, so that the end is observed from its start.
    const witness = this.#witnessOf(view)
    // Each command is guarded by itself: when `stopLoading` throws, `destroy` still runs.
    quietly(() => view.stopLoading())
    quietly(() => view.destroy())
    return witness
  }

  /** For a quit that was tried before. */
  endAgain(): void {
    for (const view of this.#ending) this.end(view)
  }

  #witnessOf(view: BrowserViewHandle): ViewWitness {
    const known = this.#witnesses.get(view)
    if (known) return known.witness
    const witness = this.#watch(view)
    this.#witnesses.set(view, { witness })
    return witness
  }

  #watch(view: BrowserViewHandle): ViewWitness {
    try {
      const destroyed = view.whenDestroyed()
      this.#ending.add(view)
      // `retain` rather than `run`, because views also have to end after the admission has closed.
      return this.#admission.retain('view-destroy', async () => {
        try {
          await destroyed
        } catch (error) {
          this.failures += 1
          // Thrown on, so that whoever waits for the witness learns of the failure that was just
          // counted.
          throw error
        } finally {
          this.#ending.delete(view)
        }
      })
    } catch {
      this.failures += 1
      return undefined
    }
  }
}

export async function whenViewsAreGone(witnesses: readonly ViewWitness[]): Promise<void> {
  const ends = await allSettledBefore(
    witnesses.filter((witness) => witness !== undefined),
    performance.now() + BROWSER_PROFILE_VIEW_DESTROY_TIMEOUT_MS,
  )
  if (ends === undefined) {
    throw new BrowserOperationFailure(
      'timeout',
      `browser views did not terminate within ${BROWSER_PROFILE_VIEW_DESTROY_TIMEOUT_MS}ms`,
    )
  }
  // Undefined witnesses were filtered out above, so fewer ends than witnesses means that some view
  // could not tell. With three witnesses, one of them undefined, two ends come back, and 2 < 3
  // fails the call even if both fulfilled.
  if (ends.length < witnesses.length || ends.some(({ status }) => status === 'rejected')) {
    throw new BrowserOperationFailure('failed', 'browser view teardown did not complete cleanly')
  }
}

export function quietly(action: () => void): void {
  try {
    action()
  } catch {
    // The session ends all the same.
  }
}
