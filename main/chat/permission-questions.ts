import type { RpcId } from './acp-client.ts'

interface PermissionRequest {
  readonly requestId: string
}

interface Question {
  readonly id: RpcId
  readonly request: PermissionRequest
}

/**
 * The questions of one session that wait for an answer. Every program counts its questions from the start, and the
 * operator may still have those of an earlier one before him: each gets an id that the agent never had before.
 */
export class PermissionQuestions {
  readonly #known: Set<string>
  readonly #waiting = new Map<string, Question>()

  /** `known` are the ids of all questions that this agent has ever asked. */
  constructor(known: Set<string>) {
    this.#known = known
  }

  /** What the operator has to be shown. */
  ask(id: RpcId, params: unknown): PermissionRequest {
    let requestId = String(id)
    // An agent may call a question nothing at all.
    for (let round = 2; requestId === '' || this.#known.has(requestId); round++) requestId = `${id}-${round}`
    const request = { ...(params as object | undefined), requestId }
    this.#known.add(requestId)
    this.#waiting.set(requestId, { id, request })
    return request
  }

  get waiting(): readonly PermissionRequest[] {
    return [...this.#waiting.values()].map(({ request }) => request)
  }

  /** All that wait; none does from now on. */
  giveUp(): readonly RpcId[] {
    const given = [...this.#waiting.values()].map(({ id }) => id)
    this.#waiting.clear()
    return given
  }

  /** Each can be answered once. */
  take(requestId: string): RpcId | undefined {
    const question = this.#waiting.get(requestId)
    this.#waiting.delete(requestId)
    return question?.id
  }
}
