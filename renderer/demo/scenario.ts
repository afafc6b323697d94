/*
 * Describes a film as data: a scenario holds beats, a beat holds ops, and the kind of an op
 * decides which other fields it has. Times and durations are in beats, so a new tempo stretches
 * the whole film alike; beatMs gives the factor that turns them into milliseconds.
 */
import type { CanvasEdge, CanvasNode, DevevFlag } from '../../shared/canvas/types.ts'
import type { DemoCommand } from '../../shared/ipc/records/demo.ts'
import type { Point } from '../app/document/placement.ts'

/** A film: what happens to the canvas at which beat. */
export interface DemoScenario {
  readonly id: string
  readonly title: string
  /** Beats a minute. */
  readonly bpm: number
  readonly beats: readonly DemoBeat[]
}

/**
 * Beats may be listed in any order, since the player sorts them. Those with an equal time keep
 * their order in the list.
 */
export interface DemoBeat {
  /** Counted from the start of the take; may lie between two beats. */
  readonly at: number
  readonly ops: readonly DemoOp[]
}

export type DemoOp = DocOp | ActOp

/** They change the document. */
export type DocOp =
  | { readonly kind: 'add-nodes'; readonly nodes: readonly CanvasNode[] }
  | { readonly kind: 'add-edges'; readonly edges: readonly CanvasEdge[] }
  | { readonly kind: 'remove-nodes'; readonly ids: readonly string[] }
  | {
      readonly kind: 'flag'
      readonly nodeIds: readonly string[]
      readonly flag: DevevFlag
      readonly on: boolean
    }

/**
 * They run in list order after the document ops of their beat. A new kind needs a case in the
 * player's act, whose void return type lets a missing one pass unnoticed.
 */
type ActOp =
  | { readonly kind: 'select'; readonly nodeIds: readonly string[] }
  | { readonly kind: 'herdr'; readonly command: DemoCommand }
  | {
      readonly kind: 'camera-fit'
      /** Without them all nodes. */
      readonly nodeIds?: readonly string[]
      readonly durationBeats: number
      readonly padding?: number
      readonly maxZoom?: number
    }
  | {
      readonly kind: 'camera-center'
      readonly x: number
      readonly y: number
      readonly zoom: number
      readonly durationBeats: number
    }
  | { readonly kind: 'sfx'; readonly id: string }
  | { readonly kind: 'hud'; readonly show: boolean }
  | {
      readonly kind: 'tween-nodes'
      readonly moves: readonly Move[]
      readonly durationBeats: number
      /**
       * Left out, it plays as 'in-out'.
       */
      readonly easing?: Easing
    }
  | { readonly kind: 'alert-cycle' | 'close-terminal' }
  | { readonly kind: 'open-terminal' | 'page-open'; readonly nodeId: string }

export type Move = Point & { readonly id: string }
export type Easing = 'linear' | 'in-out'

/**
 * At 120 bpm a beat lasts 500 ms, at 110 about 545.5 ms.
 */
export const beatMs = (bpm: number): number => 60_000 / bpm
