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
export function seatPaused(
  { playing, pausedNodes, pausedRegions }: PauseState,
  doc: CanvasDoc,
  nodeId: string,
): boolean {
  if (!playing || pausedNodes.includes(nodeId)) return true
  const node = pausedRegions.length > 0 ? findNode(doc, nodeId) : undefined
  if (node === undefined || isGroup(node)) return false
  return doc.nodes.some(
    (region) => isGroup(region) && pausedRegions.includes(region.id) && isFullyContained(region, node),
  )
}
