import { useEffect, useEffectEvent } from 'react'
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import { state$, usePageState } from '../../app/state.ts'

/** Runs when the page asks this node to open its editor, and takes the request back. */
export function useEditRequest(nodeId: string, open: () => void): void {
  const asked = usePageState(({ editNodeId }) => editNodeId === nodeId)
  useRequest(asked, open, () => {
    state$.setState({ editNodeId: '' })
    // The editor gives the focus back to where it was: the menu that made the node is gone.
    const card = document.querySelector<HTMLElement>(`.react-flow__node[data-id="${CSS.escape(nodeId)}"]`)
    card?.focus({ preventScroll: true })
  })
}

/** The node whose tasks, requests or artifacts are to open. Its card opens them and empties this. */
export const workDetailOpen$ = createStore<{ readonly nodeId: string }>()(() => ({ nodeId: '' }))

export const openWorkDetail = (nodeId: string): void => workDetailOpen$.setState({ nodeId })

export function useWorkDetailRequest(nodeId: string, open: () => void): void {
  const asked = useStore(workDetailOpen$, (request) => request.nodeId === nodeId)
  useRequest(asked, open, () => workDetailOpen$.setState({ nodeId: '' }))
}

function useRequest(asked: boolean, open: () => void, clear: () => void): void {
  const serve = useEffectEvent(() => {
    clear()
    open()
  })
  useEffect(() => {
    if (asked) serve()
  }, [asked])
}
