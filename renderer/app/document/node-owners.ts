import type { CanvasNode } from '../../../shared/canvas/types.ts'

/**
 * What nodes own outside the document, and who lets go of it when they are deleted: each is the business of one
 * subsystem. Without it the nodes own nothing of the kind.
 */
export interface NodeOwners {
  readonly programs: {
    /** Asked before the operator is. */
    readonly runningPrograms: (cards: readonly CanvasNode[]) => Promise<RunningPrograms>
    readonly leavePrograms: (cards: readonly CanvasNode[]) => void
  }
  readonly pages: {
    /** Page references are canonical node references. False when the page did not stop. */
    readonly stopDockBrowser: (ref: string) => Promise<boolean>
  }
  readonly herdr: {
    /** Removes the node itself, or keeps it when its pane cannot be killed. False: not its business. */
    readonly handleHerdrNodeDelete: (nodeId: string) => Promise<boolean>
  }
  readonly chat: {
    /** In the middle of an answer, or of a question to the operator. */
    readonly isAtWork: (agentKey: string) => boolean
    readonly beginAgentNodeDelete: (agentKeys: readonly string[]) => Promise<AgentDeleteLease>
    readonly finishAgentNodeDelete: (leaseId: string, outcome: 'committed' | 'aborted') => unknown
  }
}

export type AgentDeleteLease =
  | {
      readonly ok: true
      readonly leaseId: string
      readonly closeResults: readonly { readonly agentKey: string; readonly ok: boolean }[]
    }
  | { readonly ok: false; readonly error?: string }

/** What runs in cards that are to be deleted: how many programs end with them, and how many go on without. */
export interface RunningPrograms {
  readonly ending: number
  readonly staying: number
}
