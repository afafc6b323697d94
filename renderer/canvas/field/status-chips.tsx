/*
 * Shows two small status panels over the field. One repeats the impact label that currentImpact in
 * the records module writes, and the other describes the edge being drawn, from the node it starts
 * at to the one under the pointer. Each draws nothing while it has nothing to say.
 */
import { Panel, useConnection } from '@xyflow/react'
import { useStore } from 'zustand'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { describeConnectPreview, wakeLabel } from '../../app/document/edge-grants.ts'
import type { FlowNode } from '../../app/document/flow.ts'
import type { Point } from '../../app/document/placement.ts'
import { state$ } from '../../app/state.ts'
import { Eyebrow, StatusDot } from '../../ui/captions.tsx'
import { impactLabel$ } from './records.ts'
import css from './status-chips.module.css'

/** Says what the shown impact cone is about. */
export function ImpactSeedChip() {
  const label = useStore(impactLabel$)
  if (!label) return null
  return (
    <Panel
      position="top-left"
      role="status"
      aria-live="polite"
      title="Stoppage impact cone for selection"
      className={css.chip}
    >
      <StatusDot tone="crimson" />
      <Eyebrow>impact</Eyebrow>
      <span>{label}</span>
    </Panel>
  )
}

/**
 * Borders count as inside. Regions are passed over, as they lie behind their cards, and so is the
 * card the edge starts from. Where cards overlap, the last in the document wins.
 */
function cardAround({ x, y }: Point, sourceId: string | undefined): CanvasNode | undefined {
  return state$
    .getState()
    .doc.nodes.findLast(
      (node) =>
        node.type !== 'group' &&
        node.id !== sourceId &&
        x >= node.x &&
        x <= node.x + node.width &&
        y >= node.y &&
        y <= node.y + node.height,
    )
}

/** Says what an edge would allow, while it is being drawn. */
export function ConnectPreviewChip() {
  const from = useConnection(
    ({ fromNode }) => (fromNode?.internals.userNode as FlowNode | undefined)?.data.node,
  )
  // The node that the editor has found comes first; the search by position is only the fallback.
  const to = useConnection((connection) => {
    const { toNode, fromNode } = connection
    if (toNode) return (toNode.internals.userNode as FlowNode).data.node
    // An edge may be dropped anywhere on a card, not only on a handle.
    return connection.to ? cardAround(connection.to, fromNode?.id) : undefined
  })
  // Covers the time when no edge is being drawn, a pointer over empty ground, and an edge led back
  // to its own card.
  if (!from || !to || from.id === to.id) return null
  const { fromRole, toRole, label } = describeConnectPreview(from, to)
  const wakes = wakeLabel(from, to)
  return (
    <Panel position="top-center" role="status" aria-live="polite" className={`${css.chip} ${css.preview}`}>
      <Eyebrow tone="cyan">
        {fromRole} → {toRole}
      </Eyebrow>
      <span>{label}</span>
      {wakes && <span>{wakes}</span>}
    </Panel>
  )
}
