export type ChatOpenResult =
  | {
      readonly ok: true
      readonly sessionId: string
      readonly resumed: boolean
      readonly models: readonly ChatModel[]
      /** The one that answers. */
      readonly currentModelId?: string
      /** The agent works on a prompt: `chatTurn` tells how that ends. */
      readonly isAnswering?: true
    }
  | { readonly ok: false; readonly error: string }

export interface ChatModel {
  readonly modelId: string
  readonly name?: string
  readonly description?: string
}

export type ChatPromptResult =
  | { readonly ok: true; readonly stopReason: string }
  | { readonly ok: false; readonly error: string }

export type AgentMessageResult =
  | { readonly ok: true; readonly reply: string }
  | { readonly ok: false; readonly error: string }

export type ChatResult = { readonly ok: true } | { readonly ok: false; readonly error: string }

/**
 * `kind` is the agent's own name for an update, or `permission_request`, `questions_over`, `error`, `status`, `models`,
 * `history`, `forgotten` (the agent remembers nothing of what was said before), `turn_over` (with the agent's reason, when
 * it has ended the turn itself) or `silence`.
 */
export interface ChatEvent {
  readonly agentKey: string
  readonly kind: string
  readonly payload: unknown
}

/** Of a conversation the latest is kept, by the page and by the main process: agents may talk without end. */
export const MOST_CHARACTERS = 1_000_000
/**
 * What a picture counts, by its own length: as much as a few pages of text, so that it does not drive out all that was
 * said before, and more when it is so large that many would fill the memory.
 */
export const pictureCharacters = (length: number): number => Math.max(Math.min(length, 25_000), length / 100)
/** What each message counts besides its text, so that empty ones come to an end as well. */
export const MESSAGE_CHARACTERS = 100
/** An answer goes on in another message when it is longer than a book chapter. */
export const LONGEST_MESSAGE = 100_000

/** An agent that works and says nothing for so long may hang. */
export const SILENT_MINUTES = 14

/** What was said before the page came. */
export interface ChatHistory {
  /** In which the agent can go on. */
  readonly sessionId: string
  readonly updates: readonly { readonly at: number; readonly update: { readonly [name: string]: unknown } }[]
  /** There was more, which nobody has kept. */
  readonly isCut: boolean
}

export interface NodeDeleteResource {
  readonly kind: 'agent'
  readonly agentKey: string
}

export type NodeDeleteLease =
  | {
      readonly ok: true
      readonly leaseId: string
      readonly closeResults: readonly {
        readonly agentKey: string
        readonly ok: boolean
        readonly clean: boolean
      }[]
    }
  | { readonly ok: false; readonly error: string }

export interface AgentIdentity {
  readonly key: string
  readonly displayName?: string
  readonly matrixUserId?: string
  readonly homeRoomName?: string
  readonly hasAvatar: boolean
}
