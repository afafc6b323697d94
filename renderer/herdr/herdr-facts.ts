import { createStore } from 'zustand/vanilla'
import { fieldDragging$, viewportBusy$ } from '../canvas/index.ts'
import { herdr$ } from './herdr-store.ts'
import type { HerdrState } from './herdr-store.ts'

/**
 * What the cards show of their panes. While the operator moves the canvas it stands still: one card that changes has all
 * of them painted anew.
 */
export const shownPanes$ = createStore<Pick<HerdrState, 'metaByNodeId' | 'connectionByNodeId'>>()(() => ({
  metaByNodeId: {},
  connectionByNodeId: {},
}))

/** The little that the rest of the page needs to know of the panes behind the nodes. */
export interface HerdrFacts {
  readonly byNodeId: { readonly [nodeId: string]: HerdrFact | undefined }
}

interface HerdrFact {
  readonly agentStatus?: string
  readonly connection?: string
}

/** Changes far less often than what the panes print. */
export const herdrFacts$ = createStore<HerdrFacts>()(() => ({ byNodeId: {} }))

for (const store of [herdr$, viewportBusy$, fieldDragging$]) store.subscribe(showPanes)

function showPanes(): void {
  if (viewportBusy$.getState() || fieldDragging$.getState()) return
  const { metaByNodeId, connectionByNodeId } = herdr$.getState()
  const shown = shownPanes$.getState()
  if (shown.metaByNodeId === metaByNodeId && shown.connectionByNodeId === connectionByNodeId) return
  shownPanes$.setState({ metaByNodeId, connectionByNodeId })

  const { byNodeId } = herdrFacts$.getState()
  const changed: Record<string, HerdrFact> = {}
  for (const nodeId of new Set([...Object.keys(metaByNodeId), ...Object.keys(connectionByNodeId)])) {
    const agentStatus = metaByNodeId[nodeId]?.meta?.agentStatus
    const connection = connectionByNodeId[nodeId]?.state
    const known = byNodeId[nodeId]
    if (known?.agentStatus === agentStatus && known?.connection === connection) continue
    changed[nodeId] = { agentStatus, connection }
  }
  if (Object.keys(changed).length > 0) herdrFacts$.setState({ byNodeId: { ...byNodeId, ...changed } })
}
