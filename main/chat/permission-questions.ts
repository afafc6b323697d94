import { MOST_CHARACTERS } from '../../shared/ipc/records/chat.ts'
import type { RpcId } from './acp-client.ts'

interface PermissionRequest {
  readonly requestId: string
}

interface Question {
  readonly id: RpcId
  readonly request: PermissionRequest
  readonly length: number
}

/** Nobody answers more. */
const MOST_WAITING = 100

/** The questions of one session that wait for an answer. */
export class PermissionQuestions {
  readonly #nextId: () => string
  readonly #waiting = new Map<string, Question>()
  #length = 0

  /**
   * Every program counts its questions from the start, and the operator may still have those of an earlier one before
   * him: `nextId` gives each an id that none had before.
   */
  constructor(nextId: () => string) {
    this.#nextId = nextId
  }

  /** What the operator has to be shown. Fails when too much waits for him already. */
  ask(id: RpcId, params: unknown, length: number): PermissionRequest {
    const count = this.#waiting.size
    if (count >= MOST_WAITING || (count > 0 && this.#length + length > MOST_CHARACTERS)) {
      throw new Error('too many questions wait for an answer')
    }
    const requestId = this.#nextId()
    const request = { ...(params as object | undefined), requestId }
    this.#waiting.set(requestId, { id, request, length })
    this.#length += length
    return request
  }

  get waiting(): readonly PermissionRequest[] {
    return [...this.#waiting.values()].map(({ request }) => request)
  }

  /** All that wait; none does from now on. */
  giveUp(): readonly RpcId[] {
    return [...this.#waiting.keys()].map((requestId) => this.take(requestId)!)
  }

  /** Each can be answered once. */
  take(requestId: string): RpcId | undefined {
    const question = this.#waiting.get(requestId)
    this.#waiting.delete(requestId)
    this.#length -= question?.length ?? 0
    return question?.id
  }
}
