import type { PauseState } from '../ipc/records/factory.ts'
import { roleOfNode } from './kinds.ts'
import { cardTitle } from './node-title.ts'
import { isFullyContained, isGroup } from './regions.ts'
import type { CanvasDoc } from './types.ts'
import { areConnected, findNode } from './work-target.ts'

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

/** What the operator has to resume before agents take the tasks of a queue, as long as the canvas itself plays. */
export function pauseOfQueue(state: PauseState, doc: CanvasDoc, queueId: string): string | undefined {
  if (state.pausedNodes.length + state.pausedRegions.length === 0) return undefined
  const agents = doc.nodes.filter(
    (node) => roleOfNode(node) === 'actor' && areConnected(doc, queueId, node.id),
  )
  const pauses = agents.map(({ id }) => pausedBy(state, doc, id))
  const id = pausedBy(state, doc, queueId) ?? (pauses.includes(undefined) ? undefined : pauses[0])
  return id === queueId ? 'the queue' : nameOfPaused(doc, id)
}

/** What has to be resumed, as the operator knows it. */
export function nameOfPaused(doc: CanvasDoc, id: string | undefined): string | undefined {
  const paused = findNode(doc, id ?? '')
  return paused && `${isGroup(paused) ? 'the region ' : ''}“${cardTitle(paused)}”`
}
