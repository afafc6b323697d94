import { useReactFlowStoreApi } from '@xyflow/react'
import { useEffect } from 'react'
import type { FieldFeed } from './field-feed.ts'

/**
 * The band that is drawn around cards picks each that it touches, but a region only when it covers it whole: to move or
 * delete it with two of its cards would take it off all others.
 */
export function useBandOverRegions(feed: FieldFeed): void {
  const { selectionStore, viewportStore } = useReactFlowStoreApi()
  useEffect(
    () =>
      selectionStore.subscribe(({ userSelectionRect: band }) => {
        // A press alone picks nothing.
        if (!band?.width && !band?.height) return
        const [left, top, zoom] = viewportStore.getState().transform
        feed.pickRegionsIn({
          x: (band.x - left) / zoom,
          y: (band.y - top) / zoom,
          width: band.width / zoom,
          height: band.height / zoom,
        })
      }),
    [feed, selectionStore, viewportStore],
  )
}
