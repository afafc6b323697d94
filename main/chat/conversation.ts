import {
  type ChatHistory,
  LONGEST_MESSAGE,
  MESSAGE_CHARACTERS,
  MOST_CHARACTERS,
} from '../../shared/ipc/records/chat.ts'
import type { Fields } from './acp-answers.ts'

interface Message {
  readonly at: number
  update: Fields
  /** When it is nothing but words. */
  text?: string
  size: number
}

/** The latest of what an operator and his agent have said, for a page that comes later. */
export class Conversation {
  readonly #messages: Message[] = []
  #size = 0
  #isCut = false

  ask(text: string): void {
    this.#grow(this.#begin({ sessionUpdate: 'user_message_chunk' }, text), text.length)
  }

  /** Words come in pieces: together they are one message. */
  say(kind: string, words: string): void {
    const last = this.#messages.at(-1)
    const goesOn =
      last?.text !== undefined && last.update.sessionUpdate === kind && last.size < LONGEST_MESSAGE
    const message = goesOn ? last : this.#begin({ sessionUpdate: kind }, '')
    // What the operator has sent comes back block by block.
    if (goesOn && kind === 'user_message_chunk') message.text += '\n'
    message.text += words
    this.#grow(message, words.length)
  }

  /** `length` is that of the update as it came. */
  add(update: Fields, length: number): void {
    const earlier = this.#messages.find((message) => isToldAgain(message.update, update))
    if (!earlier) return this.#grow(this.#begin(update), length)
    earlier.update = update
    this.#grow(earlier, length + MESSAGE_CHARACTERS - earlier.size)
  }

  get size(): number {
    return this.#size
  }

  /** Nothing when nobody has said anything. */
  get history(): Omit<ChatHistory, 'sessionId'> | undefined {
    if (this.#messages.length === 0) return undefined
    const updates = this.#messages.map(({ at, update, text }) => ({
      at,
      update: text === undefined ? update : { ...update, content: { type: 'text', text } },
    }))
    return { updates, isCut: this.#isCut }
  }

  #begin(update: Fields, text?: string): Message {
    const message = { at: Date.now(), update, text, size: 0 }
    this.#messages.push(message)
    this.#grow(message, MESSAGE_CHARACTERS)
    return message
  }

  /** The last message stays whole, however long it is. */
  #grow(message: Message, by: number): void {
    message.size += by
    this.#size += by
    while (this.#size > MOST_CHARACTERS && this.#messages.length > 1) {
      this.#size -= this.#messages.shift()!.size
      this.#isCut = true
    }
  }
}

/** A tool tells its whole output again with each line of it. */
const isToldAgain = (earlier: Fields, later: Fields): boolean =>
  later.sessionUpdate === 'tool_call_update' &&
  earlier.sessionUpdate === 'tool_call_update' &&
  earlier.toolCallId === later.toolCallId &&
  Object.keys(earlier).every((name) => name in later)
