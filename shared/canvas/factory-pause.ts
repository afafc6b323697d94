import type { PauseState } from '../ipc/records/factory.ts'
import { isFullyContained, isGroup } from './regions.ts'
import type { CanvasDoc } from './types.ts'
import { findNode } from './work-target.ts'

/** How a canvas stands that nobody has played yet. */
export const PAUSED_CANVAS: PauseState = {
  playing: false,
  everPlayed: false,
  pausedNodes: [],
  pausedRegions: [],
}

export const PLAYING_CANVAS: PauseState = { ...PAUSED_CANVAS, playing: true, everPlayed: true }

/** Whether a node has to rest: with its canvas, by itself, or with any region that it lies in. */
export const seatPaused = (state: PauseState, doc: CanvasDoc, nodeId: string): boolean =>
  !state.playing || pausedBy(state, doc, nodeId) !== undefined

/** What has to be resumed before the node goes on with a playing canvas: the node itself, or a region around it. */
export function pausedBy(
  { pausedNodes, pausedRegions }: PauseState,
  doc: CanvasDoc,
  nodeId: string,
): string | undefined {
  if (pausedNodes.includes(nodeId)) return nodeId
  const node = pausedRegions.length > 0 ? findNode(doc, nodeId) : undefined
  if (node === undefined || isGroup(node)) return undefined
  return doc.nodes.find(
    (region) => isGroup(region) && pausedRegions.includes(region.id) && isFullyContained(region, node),
  )?.id
}
