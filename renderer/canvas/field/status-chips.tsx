import { Panel, useConnection } from '@xyflow/react'
import { useStore } from 'zustand'
import { describeConnectPreview } from '../../app/canvas/connect-preview.ts'
import type { FlowNode } from '../../app/canvas/flow.ts'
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

/** Says what an edge would allow, while it is being drawn. */
export function ConnectPreviewChip() {
  const from = useConnection(
    ({ fromNode }) => (fromNode?.internals.userNode as FlowNode | undefined)?.data.node,
  )
  const to = useConnection(({ toNode }) => (toNode?.internals.userNode as FlowNode | undefined)?.data.node)
  if (!from || !to) return null
  const { fromRole, toRole, label } = describeConnectPreview(from, to)
  return (
    <Panel position="top-center" role="status" aria-live="polite" className={css.chip}>
      <Eyebrow tone="cyan">
        {fromRole} → {toRole}
      </Eyebrow>
      <span>{label}</span>
    </Panel>
  )
}
