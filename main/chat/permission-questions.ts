import type { RpcId } from './acp-client.ts'

/**
 * The questions of one session that wait for an answer. Every program counts its questions from the start, and the
 * operator may still have those of an earlier one before him: each gets an id that the agent never had before.
 */
export class PermissionQuestions {
  readonly #known: Set<string>
  readonly #waiting = new Map<string, RpcId>()

  /** `known` are the ids of all questions that this agent has ever asked. */
  constructor(known: Set<string>) {
    this.#known = known
  }

  ask(id: RpcId): string {
    let requestId = String(id)
    for (let round = 2; this.#known.has(requestId); round++) requestId = `${id}-${round}`
    this.#known.add(requestId)
    this.#waiting.set(requestId, id)
    return requestId
  }

  /** Each can be answered once. */
  take(requestId: string): RpcId | undefined {
    const id = this.#waiting.get(requestId)
    this.#waiting.delete(requestId)
    return id
  }
}
