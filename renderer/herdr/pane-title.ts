import { useStore } from 'zustand'
import type { CanvasNode } from '../../shared/canvas/types.ts'
import { nodeName } from '../cards/card-body.tsx'
import { paneTitle } from './card-text.ts'
import { shownPanes$ } from './herdr-facts.ts'

/** What the card of a pane is called. Nothing for other nodes. */
export const usePaneTitle = (node: CanvasNode | undefined): string | undefined =>
  useStore(shownPanes$, ({ metaByNodeId }) => {
    const herdr = node?.devev?.herdr
    return herdr && paneTitle(nodeName(node!), herdr, metaByNodeId[node!.id]?.meta)
  })
