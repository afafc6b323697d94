import type { PageContents } from '../../platform/index.ts'
import type {
  HerdrStreamEvent,
  HerdrStreamInput,
  HerdrStreamOpenResult,
} from '../../shared/ipc/records/herdr.ts'
import { pushTo } from '../ipc/calls.ts'
import type { HerdrStreamManager } from './stream-manager.ts'

const LEAVING = {
  destroyed: 'renderer_destroyed',
  'render-process-gone': 'renderer_process_gone',
  'did-start-loading': 'renderer_reloaded',
} as const

const UNAUTHORIZED = { ok: false, error: 'unauthorized stream owner' } as const

/** Which page has taken over which terminal. A page that goes away gives its terminals back. */
export class StreamOwners {
  readonly #owners = new Map<string, PageContents>()
  readonly #watched = new WeakSet<PageContents>()
  readonly #streams: () => HerdrStreamManager

  constructor(streams: () => HerdrStreamManager) {
    this.#streams = streams
  }

  open(page: PageContents, input: HerdrStreamInput): HerdrStreamOpenResult {
    if (page.isDestroyed()) return { ok: false, message: 'renderer gone' }
    const result = this.#streams().open(input)
    if (!result.ok) return result
    this.#owners.set(result.streamId, page)
    this.#watch(page)
    return result
  }

  /** Lets only the page that opened a stream use it. */
  use<Answer>(
    page: PageContents,
    streamId: string,
    operate: (streams: HerdrStreamManager) => Answer,
  ): Answer | typeof UNAUTHORIZED {
    const isOwner = this.#owners.get(streamId) === page && !page.isDestroyed()
    return isOwner ? operate(this.#streams()) : UNAUTHORIZED
  }

  readonly tell = (event: HerdrStreamEvent): void => {
    const page = this.#owners.get(event.streamId)
    if (event.type === 'closed') this.#owners.delete(event.streamId)
    if (page && !page.isDestroyed()) pushTo(page, 'herdrStreamEvent', event)
  }

  #watch(page: PageContents): void {
    if (this.#watched.has(page)) return
    this.#watched.add(page)
    for (const [event, reason] of Object.entries(LEAVING)) {
      page.on(event as keyof typeof LEAVING, () => {
        for (const [streamId, owner] of this.#owners) {
          if (owner === page) this.#streams().close(streamId, reason)
        }
      })
    }
  }
}
