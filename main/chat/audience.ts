import type { Channels, PageContents } from '../../platform/index.ts'
import { IPC_CHANNELS } from '../../shared/ipc/channels.ts'
import type { ChatEvent } from '../../shared/ipc/records/chat.ts'
import { pushTo } from '../ipc/calls.ts'

/** After these the document that heard the agents is gone. */
const LEAVING = ['destroyed', 'render-process-gone', 'did-navigate'] as const

/**
 * The page that hears what the agents say, each from when it has opened the conversation. An agent is held while the
 * page has not taken all of its words: it could say more than the memory holds. Without a page nobody waits.
 */
export class Audience {
  readonly #hold: (agentKey: string, isHeld: boolean) => void
  readonly #watched = new WeakSet<PageContents>()
  #page: PageContents | undefined
  /** By agent key, how many events are on their way to the page. */
  readonly #underWay = new Map<string, number>()

  constructor(messages: Pick<Channels, 'on'>, hold: (agentKey: string, isHeld: boolean) => void) {
    this.#hold = hold
    messages.on(IPC_CHANNELS.chatEvent, ({ sender }, receipt) => {
      if (sender === this.#page) this.#count((receipt as ChatEvent).agentKey, -1)
    })
  }

  join(page: PageContents, agentKey: string): void {
    if (page.isDestroyed()) return
    if (page !== this.#page) this.#leave()
    this.#page = page
    this.#count(agentKey, 0)
    if (this.#watched.has(page)) return
    this.#watched.add(page)
    for (const event of LEAVING) page.on(event, () => page === this.#page && this.#leave())
  }

  tell(event: ChatEvent): void {
    if (!this.#page || !this.#underWay.has(event.agentKey)) return
    pushTo(this.#page, 'chatEvent', event)
    this.#count(event.agentKey, 1)
  }

  #count(agentKey: string, change: number): void {
    const count = (this.#underWay.get(agentKey) ?? 0) + change
    this.#underWay.set(agentKey, count)
    this.#hold(agentKey, count > 0)
  }

  #leave(): void {
    const agentKeys = [...this.#underWay.keys()]
    this.#page = undefined
    this.#underWay.clear()
    for (const agentKey of agentKeys) this.#hold(agentKey, false)
  }
}
