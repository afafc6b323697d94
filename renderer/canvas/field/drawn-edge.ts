import { useReactFlowStoreApi } from '@xyflow/react'
import { useEffect } from 'react'

/**
 * While an edge is drawn the view may move under a pointer that rests. The editor looks for the edge's end only
 * when the pointer moves, and would join a card that has long gone elsewhere.
 */
export function useDrawnEdgeEnd(): void {
  const { connectionStore, optionsStore, viewportStore } = useReactFlowStoreApi()
  useEffect(() => {
    const lookAgain = () => {
      const { pointer } = connectionStore.getState().connection
      const field = optionsStore.getState().domNode?.getBoundingClientRect()
      if (!pointer || !field) return
      const place = { clientX: field.x + pointer.x, clientY: field.y + pointer.y }
      document.dispatchEvent(new MouseEvent('mousemove', place))
    }
    return viewportStore.subscribe((now, before) => {
      const { inProgress } = connectionStore.getState().connection
      // The cards stand in their new places only with the next frame.
      if (inProgress && now.transform !== before.transform) requestAnimationFrame(lookAgain)
    })
  }, [connectionStore, optionsStore, viewportStore])
}
