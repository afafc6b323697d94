export type TaskState =
  | 'submitted'
  | 'working'
  | 'input-required'
  | 'completed'
  | 'canceled'
  | 'failed'
  | 'rejected'
  | 'auth-required'

/** `seat_` and 64 lowercase hex digits. */
export type ActorSeatId = string

/** 1 to 128 characters: a letter or digit, then letters, digits, `.`, `_`, `:` or `-`. */
export type InstallationId = string

export type WorkMetadata = { readonly [key: string]: unknown }

export type Part =
  | { readonly kind: 'text'; readonly text: string }
  | { readonly kind: 'url'; readonly url: string; readonly mediaType?: string }
  | { readonly kind: 'data'; readonly data: unknown }
  | { readonly kind: 'raw'; readonly bytesBase64: string; readonly mediaType?: string }

export interface Message {
  readonly messageId: string
  readonly role: 'user' | 'agent'
  readonly parts: readonly Part[]
  readonly taskId?: string
  readonly contextId?: string
  readonly referenceTaskIds?: readonly string[]
  readonly metadata?: WorkMetadata
}

/** A unit of work on a task list. Requests have the same shape. */
export interface Task {
  readonly id: string
  readonly state: TaskState
  readonly claimedBy?: ActorSeatId
  readonly history: readonly Message[]
  readonly artifactIds?: readonly string[]
  readonly metadata?: WorkMetadata
  /** Why the raiser raised it. */
  readonly reason?: string
  /** The operator's answer. */
  readonly response?: string
}

/** As canvases hold a task or request: of a finished one they know when it ended, as text. */
export interface CanvasTask extends Task {
  readonly endedAt?: string
}

export interface SinkRef {
  readonly canvasName: string
  readonly nodeId: string
}

export interface TaskRef {
  readonly kind: 'task'
  readonly itemId: string
  readonly sink: SinkRef
}

export interface Artifact {
  readonly artifactId: string
  readonly name?: string
  readonly parts: readonly Part[]
  readonly task?: TaskRef
  readonly metadata?: WorkMetadata
}

export interface WorkList<Item> {
  readonly items: readonly Item[]
}

/** Everything filed under one node of one canvas. */
export interface WorkSnapshot extends SinkRef {
  readonly tasks: WorkList<Task>
  readonly requests: WorkList<Task>
  readonly messages: WorkList<Message>
  readonly artifacts: WorkList<Artifact>
}

export type WorkItemKind = 'task' | 'request' | 'message' | 'artifact' | 'delivery'

/** The identity of one item: its kind, its id and the sink that holds it. */
export interface WorkItemRef {
  readonly kind: WorkItemKind
  readonly itemId: string
  readonly sink: SinkRef
}

/** An agent seat together with one canvas node through which it acts. */
export interface ActorRef {
  readonly seatId: ActorSeatId
  readonly canvasName: string
  readonly nodeId: string
}

/** Says that a managed agent seat accepted the typed delivery of an item. */
export interface DeliveryReceipt {
  readonly deliveryId: string
  readonly deliveredItem: WorkItemRef
  readonly actor: ActorRef
  readonly acceptedAt: string
}

export type WorkErrorType =
  | 'ScopeError'
  | 'ClaimConflict'
  | 'UnknownTarget'
  | 'StaleNodeRef'
  | 'InvalidTransition'
  | 'RuntimeDown'
  | 'AuthError'
  | 'InputError'
  | 'ProtocolError'
  | 'InternalError'
  | 'Paused'
  | 'Blocked'

/** What an agent is told when one of its work operations fails. */
export interface WorkErrorBody {
  readonly type: WorkErrorType
  readonly message: string
  readonly details?: WorkErrorDetails
}

export interface WorkErrorDetails {
  /** Where in the request the fault lies. */
  readonly path?: string
  readonly expected?: unknown
  readonly received?: unknown
  readonly hint?: string
  /** What the agent should do. */
  readonly next_step?: string
  readonly retryable?: boolean
  readonly from?: string
  readonly to?: string
  readonly holder?: string
  readonly target?: string
  readonly caller?: string
  readonly missing?: string
  readonly requestId?: string
  readonly stop_directive?: unknown
}
