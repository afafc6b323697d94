import { Context } from 'effect'
import type { NodePlacement } from './placement.ts'

export interface PlacementView {
  /** Nothing for a node of which it does not know. */
  readonly placementFor: (nodeId: string) => NodePlacement | undefined
}

export const nullPlacementView: PlacementView = { placementFor: () => undefined }

/** No caller yet: for whoever knows where a node runs without its canvas. What agents may do follows the canvas alone. */
export const PlacementView = Context.Reference<PlacementView>('@orlend/PlacementView', {
  defaultValue: () => nullPlacementView,
})
