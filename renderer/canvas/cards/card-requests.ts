import { useEffect, useEffectEvent } from 'react'
import { useStore } from 'zustand'
import { state$, usePageState } from '../../app/state.ts'
import { workDetailOpen$ } from './live-facts.ts'

/** Runs when the page asks this node to open its editor, and takes the request back. */
export function useEditRequest(nodeId: string, open: () => void): void {
  const asked = usePageState(({ editNodeId }) => editNodeId === nodeId)
  useRequest(asked, open, () => state$.setState({ editNodeId: '' }))
}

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
