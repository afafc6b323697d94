export type ChatOpenResult =
  | {
      readonly ok: true
      readonly sessionId: string
      readonly resumed: boolean
      readonly models: readonly ChatModel[]
      /** The one that answers. */
      readonly currentModelId?: string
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

/** `kind` is the agent's own name for an update, or `permission_request`, `error`, `status`, `models` or `history`. */
export interface ChatEvent {
  readonly agentKey: string
  readonly kind: string
  readonly payload: unknown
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
