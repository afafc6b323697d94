import { MOST_CHARACTERS } from '../../shared/ipc/records/chat.ts'
import type { Conversation } from './conversation.ts'

export interface Chat {
  readonly agentKey: string
  sessionId: string
  said: Conversation
}

const MOST_TOGETHER = 20 * MOST_CHARACTERS

/** What was said with agents that have ended, for a page that is loaded anew and for when they come back. */
export class EndedChats {
  /** By agent key, the latest last. */
  readonly #chats = new Map<string, Chat>()

  add({ agentKey, sessionId, said }: Chat): void {
    this.delete(agentKey)
    this.#chats.set(agentKey, { agentKey, sessionId, said })
    let size = 0
    for (const chat of [...this.#chats.values()].toReversed()) {
      size += chat.said.size
      if (size > MOST_TOGETHER) this.delete(chat.agentKey)
    }
  }

  get(agentKey: string): Chat | undefined {
    return this.#chats.get(agentKey)
  }

  delete(agentKey: string): void {
    this.#chats.delete(agentKey)
  }
}
