import { createStore } from 'zustand/vanilla'
import type { DevevHerdr } from '../../shared/canvas/types.ts'

/** What the panes behind the nodes report, and what can be done with them. */
export interface HerdrFacts {
  readonly byNodeId: {
    readonly [nodeId: string]: { readonly agentStatus?: string; readonly connection?: string } | undefined
  }
  readonly actions?: HerdrActions
}

/** What the toolbar of a herdr node can do. */
export interface HerdrActions {
  readonly open: (nodeId: string, binding: DevevHerdr, title: string) => void
  readonly killPane: (nodeId: string, binding: DevevHerdr) => void
  readonly killTab: (nodeId: string, binding: DevevHerdr) => void
  readonly recreatePane: (nodeId: string, binding: DevevHerdr) => void
}

export const herdrFacts$ = createStore<HerdrFacts>()(() => ({ byNodeId: {} }))
