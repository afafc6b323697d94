import { Context } from 'effect'
import type { Effect } from 'effect'
import type { CanvasError } from '../../shared/canvas/canvas-name.ts'
import type { ActorRef, CanvasDoc } from '../../shared/canvas/types.ts'
import type { CanvasRead, CanvasSummary } from '../../shared/ipc/records/canvas.ts'

export type { CanvasRead, CanvasSummary }

/** Names the state of all canvases that a local work change was decided on. */
export interface IntentWitness {
  readonly generation: string
  readonly contentSha256: string
}

export interface AuthoritySnapshot {
  readonly generation: string
  readonly intentSha256: string
  readonly documents: ReadonlyMap<string, CanvasDoc>
}

export interface LiveDocument {
  readonly canvasName: string
  readonly doc: CanvasDoc
}

/** Documents without work lists: only `next` for a new canvas, only `previous` for a removed one. */
export interface CanvasChangeDetail {
  readonly previous?: CanvasDoc
  readonly next?: CanvasDoc
}

/** Work changes come without a detail. */
export type CanvasChangeListener = (canvasName: string, detail?: CanvasChangeDetail) => void

export interface CanvasesDoctorItem {
  readonly id: 'canvases'
  readonly label: 'Canvas Documents'
  readonly status: 'ok' | 'error'
  readonly detail: string
}

/** The one authority over canvas documents. Names are canonicalised by every operation. */
export class CanvasesService extends Context.Service<
  CanvasesService,
  {
    readonly doctor: Effect.Effect<CanvasesDoctorItem>
    readonly list: Effect.Effect<readonly CanvasSummary[], CanvasError>
    readonly read: (name: string) => Effect.Effect<CanvasRead, CanvasError>
    readonly readWithIntentWitness: (
      name: string,
    ) => Effect.Effect<{ readonly read: CanvasRead; readonly intentWitness: IntentWitness }, CanvasError>
    /** Without an expected revision the write is unconditional and may create the canvas. */
    readonly write: (
      name: string,
      doc: CanvasDoc,
      expectedRevision?: string,
    ) => Effect.Effect<{ readonly revision: string }, CanvasError>
    /** The function runs inside the transaction and may not wait for anything. */
    readonly mutate: (name: string, change: (doc: CanvasDoc) => CanvasDoc) => Effect.Effect<void, CanvasError>
    readonly create: (name: string) => Effect.Effect<CanvasRead, CanvasError>
    readonly remove: (name: string) => Effect.Effect<{ readonly name: string }, CanvasError>
    /** Makes what a damaged canvas shows the canvas. */
    readonly restore: (name: string) => Effect.Effect<void, CanvasError>
    /** Gives an installation without any canvas its first one. */
    readonly ensureSeed: Effect.Effect<void, CanvasError>
    /** Answers the path of the file. */
    readonly writeSidecar: (
      name: string,
      suffix: string,
      contents: string,
    ) => Effect.Effect<string, CanvasError>
    readonly start: Effect.Effect<void>
    /** For what gives a Remote other canvases: tells the listeners which of them have changed by it. */
    readonly announceChangesOf: <A, E>(operation: Effect.Effect<A, E>) => Effect.Effect<A, E | CanvasError>
    /** Answers a function that removes the listener. */
    readonly subscribeChanges: (listener: CanvasChangeListener) => () => void
    readonly liveDocuments: Effect.Effect<readonly LiveDocument[], CanvasError>
    readonly authoritySnapshot: Effect.Effect<AuthoritySnapshot, CanvasError>
    readonly activeIntentWitness: Effect.Effect<IntentWitness, CanvasError>
    readonly activeActorRefs: Effect.Effect<readonly ActorRef[], CanvasError>
  }
>()('@orlend/CanvasesService') {}
