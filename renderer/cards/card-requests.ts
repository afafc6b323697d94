import { useEffect, useEffectEvent } from 'react'
import { createStore } from 'zustand/vanilla'
import { isWorkStoreKind, nodeKind } from '../../shared/canvas/kinds.ts'
import { focusCard } from '../app/selection.ts'
import { state$, usePageState } from '../app/state.ts'

/** Runs when the page asks this node to open its editor, and takes the request back. */
export function useEditRequest(nodeId: string, open: () => void): void {
  const asked = usePageState(({ editNodeId }) => editNodeId !== '' && editNodeId === nodeId)
  const serve = useEffectEvent(() => {
    state$.setState({ editNodeId: '' })
    // The editor gives the focus back to where it was: the menu that made the node is gone.
    focusCard(nodeId)
    open()
  })
  useEffect(() => {
    if (asked) serve()
  }, [asked])
}

/** The node whose tasks, requests or artifacts are open, if any. */
export const workDetailOpen$ = createStore<{ readonly nodeId: string }>()(() => ({ nodeId: '' }))

/** Does nothing for a node that keeps none of them. */
export function openWorkDetail(nodeId: string): void {
  const node = state$.getState().doc.nodes.find(({ id }) => id === nodeId)
  if (isWorkStoreKind(nodeKind(node))) workDetailOpen$.setState({ nodeId })
}
