import type { ActorRef, CanvasDoc } from '../../canvas/types.ts'
import type { Task } from '../../work/types.ts'

export interface CanvasSummary {
  readonly name: string
  readonly modifiedAt: string
}

export interface CanvasVersion {
  /** SHA-256 of the stored document. It does not move when only work changes. */
  readonly revision: string
  /** Count of the canvas's work events, in decimal. */
  readonly workRevision: string
}

export interface CanvasRead extends CanvasVersion {
  readonly name: string
  readonly doc: CanvasDoc
  readonly actorRefs: readonly ActorRef[]
}

export interface CanvasDigest {
  readonly digest: string
  readonly path: string
}

export type WorkErrorCode =
  | 'canvas_not_found'
  | 'node_not_found'
  | 'task_not_found'
  | 'illegal_kind'
  | 'illegal_transition'
  | 'claim_contention'
  | 'invalid'

/** Work calls answer a refusal; they do not fail. */
export type WorkCallResult<Item = Task> =
  | {
      readonly ok: true
      readonly data: Item
      readonly doc: CanvasDoc
      readonly revision: string
      /** `queued`: written as a command for the installation that owns the item. */
      readonly disposition: 'applied' | 'queued'
    }
  | { readonly ok: false; readonly code: WorkErrorCode; readonly message: string }
