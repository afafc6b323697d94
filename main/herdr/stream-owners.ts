import type { Channels, PageContents } from '../../platform/index.ts'
import { IPC_CHANNELS } from '../../shared/ipc/channels.ts'
import type {
  HerdrStreamEvent,
  HerdrStreamInput,
  HerdrStreamOpenResult,
} from '../../shared/ipc/records/herdr.ts'
import { pushTo } from '../ipc/calls.ts'
import type { TerminalSessions } from './terminal-sessions.ts'

const LEAVING = {
  destroyed: 'renderer_destroyed',
  'render-process-gone': 'renderer_process_gone',
  'did-start-loading': 'renderer_reloaded',
} as const

const UNAUTHORIZED = { ok: false, error: 'unauthorized stream owner' } as const

/** More would be no faster, and everything else that the page waits for comes after it. */
const MAX_UNDER_WAY = 256 * 1024

interface Owner {
  readonly page: PageContents
  /** How much the page was sent and has not taken yet. */
  underWay: number
}

/** Which page has taken over which terminal. A page that goes away gives its terminals back. */
export class StreamOwners {
  readonly #owners = new Map<string, Owner>()
  readonly #watched = new WeakSet<PageContents>()
  readonly #sessions: TerminalSessions

  constructor(messages: Pick<Channels, 'on'>, sessions: TerminalSessions) {
    this.#sessions = sessions
    sessions.setFrameSink((event) => this.#tell(event))
    messages.on(IPC_CHANNELS.herdrStreamEvent, ({ sender }, receipt) => {
      const { streamId, size } = receipt as { readonly streamId: string; readonly size: number }
      if (this.#owners.get(streamId)?.page === sender) this.#pace(streamId, -size)
    })
  }

  open(page: PageContents, input: HerdrStreamInput): HerdrStreamOpenResult {
    if (page.isDestroyed()) return { ok: false, message: 'renderer gone' }
    const result = this.#sessions.openProduct(input)
    if (!result.ok) return result
    this.#owners.set(result.streamId, { page, underWay: 0 })
    this.#watch(page)
    return result
  }

  /** Lets only the page that opened a stream use it. */
  use<Answer>(
    page: PageContents,
    streamId: string,
    operate: (sessions: TerminalSessions) => Answer,
  ): Answer | typeof UNAUTHORIZED {
    const isOwner = this.#owners.get(streamId)?.page === page && !page.isDestroyed()
    return isOwner ? operate(this.#sessions) : UNAUTHORIZED
  }

  #tell(event: HerdrStreamEvent): void {
    const { streamId } = event
    const page = this.#owners.get(streamId)?.page
    if (event.type === 'closed') this.#owners.delete(streamId)
    if (!page || page.isDestroyed()) return
    pushTo(page, 'herdrStreamEvent', event)
    if (event.type === 'frame') this.#pace(streamId, event.bytes.length)
  }

  /** A terminal that prints more than the page can take has to wait for it. */
  #pace(streamId: string, change: number): void {
    const owner = this.#owners.get(streamId)!
    owner.underWay += change
    this.#sessions.hold(streamId, owner.underWay > MAX_UNDER_WAY)
  }

  #watch(page: PageContents): void {
    if (this.#watched.has(page)) return
    this.#watched.add(page)
    for (const [event, reason] of Object.entries(LEAVING)) {
      page.on(event as keyof typeof LEAVING, () => {
        for (const [streamId, owner] of this.#owners) {
          if (owner.page === page) this.#sessions.closeProduct(streamId, reason)
        }
      })
    }
  }
}
