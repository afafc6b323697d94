import { createStore } from 'zustand/vanilla'
import { herdr$ } from './herdr-store.ts'

/** The little that the rest of the page needs to know of the panes behind the nodes. */
export interface HerdrFacts {
  readonly byNodeId: { readonly [nodeId: string]: HerdrFact | undefined }
}

interface HerdrFact {
  readonly agentStatus?: string
  readonly connection?: string
}

/** Changes far less often than `herdr$`, where every line that a pane prints arrives. */
export const herdrFacts$ = createStore<HerdrFacts>()(() => ({ byNodeId: {} }))

herdr$.subscribe(({ metaByNodeId, connectionByNodeId }, before) => {
  if (metaByNodeId === before.metaByNodeId && connectionByNodeId === before.connectionByNodeId) return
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
})
