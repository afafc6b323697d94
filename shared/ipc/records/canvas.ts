import type { ActorRef, CanvasDoc } from '../../canvas/types.ts'
import type { Message, Task, TaskState } from '../../work/types.ts'
import type { Changes } from '../changes.ts'

export interface CanvasSummary {
  readonly name: string
  readonly modifiedAt: string
  /** It cannot be read any more, and shows how it was at that time, or what can still be made out of it. */
  readonly damaged?: 'whole before' | 'in parts'
  /** It is not damaged after all: a newer version has saved something in it that this one does not know. */
  readonly isOfNewerVersion?: boolean
}

interface CanvasVersion {
  /** SHA-256 of the stored document. It does not move when only work changes. */
  readonly revision: string
  /** Count of the canvas's work events, in decimal. */
  readonly workRevision: string
}

export interface CanvasRead extends CanvasVersion {
  readonly name: string
  readonly doc: CanvasDoc
  readonly actorRefs: readonly ActorRef[]
  /** Names this answer to a page, so that the next one can build on it. */
  readonly answer?: number
}

/** What a page has of a canvas. Without a version it has not all that it shows, and gets an answer in any case. */
export interface KnownCanvas extends Partial<CanvasVersion> {
  /** The last answer that it has kept. */
  readonly answer?: number
  /** The node whose tasks or requests are open: their finished ones come as a list shows them. */
  readonly openList?: string
}

/** What makes the last answer that the page has kept the present one. */
export interface CanvasNews {
  readonly changes: Changes
}

export interface CanvasDigest {
  readonly digest: string
  readonly path: string
}

/** What the operator is about to delete: nodes of a canvas, or all of it. */
export interface WorkPlace {
  readonly canvas: string
  readonly nodeIds?: readonly string[]
}

/** The message says why nothing may be deleted. */
export type WorkEndResult = { readonly ok: true } | { readonly ok: false; readonly message: string }

export type WorkErrorCode =
  | 'canvas_not_found'
  | 'node_not_found'
  | 'task_not_found'
  | 'illegal_kind'
  | 'illegal_transition'
  | 'claim_contention'
  | 'too_many_questions'
  /** The call is right, and the database took nothing: it may be locked, or the disk full. */
  | 'not_stored'
  | 'invalid'

/** Work calls answer a refusal; they do not fail. */
export type WorkCallResult<Item = Task> =
  | (WorkDone<Item> & { readonly doc: CanvasDoc; readonly revision: string })
  | WorkRefusal

/** A change of work that another machine has to make, and has not answered yet, or has refused. */
export interface SentWork {
  readonly id: string
  readonly canvasName: string
  readonly nodeId: string
  readonly itemId: string
  /** The machine that keeps the item; nothing once it is gone. */
  readonly hostId?: string
  /** The machine was removed from the fleet. It hears of the change when it is added again. */
  readonly isRemoved?: true
  /** The queue or inbox was deleted, and with it the fields in which one writes. */
  readonly isWithoutCard?: true
  /** The new task, when it is one. */
  readonly task?: Task
  /** What becomes of the item, when that was decided. */
  readonly state?: TaskState
  /** What the operator wrote. */
  readonly message?: Message
  readonly refusal?: SentWorkRefusal
}

export interface SentWorkRefusal {
  readonly at: string
  /** What the item is called. */
  readonly title: string
  /** As the end of a sentence. */
  readonly why: string
  /** The machine has the new task already. */
  readonly isThere?: true
}

/** What the page is told. It reads the canvas as after every other change. */
export type WorkCallAnswer<Item = Task> = WorkDone<Item> | WorkRefusal

interface WorkDone<Item> {
  readonly ok: true
  readonly data: Item
  /** `queued`: written as a command for the installation that owns the item. */
  readonly disposition: 'applied' | 'queued'
}

interface WorkRefusal {
  readonly ok: false
  readonly code: WorkErrorCode
  readonly message: string
}
