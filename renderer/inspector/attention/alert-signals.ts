/*
 * Turns a snapshot of the page and kernel state into a flat list of alert signals, without reading
 * a store itself. Blocked agents go in first, then held-up work, which checks them to avoid naming
 * a card twice, then finished panes and orphans. The map they share is keyed by id, so a reason
 * found twice stays one entry.
 */
import type { CanvasDoc } from '../../../shared/canvas/types.ts'
import type { ExecutionSnapshot, HeldUp, RegionRollup } from '../../../shared/ipc/records/factory.ts'
import type { HerdrFacts } from '../../herdr/index.ts'
import { levelOf } from './alert-queue.ts'
import type { AlertKind, AlertSignal } from './alert-queue.ts'

export interface AlertSources {
  readonly doc: CanvasDoc
  readonly rollups: readonly RegionRollup[]
  readonly execution: ExecutionSnapshot | null
  readonly heldUp: readonly HeldUp[]
  readonly canvasName: string
  readonly panes: HerdrFacts['byNodeId']
  /** `canvas::region` keys. */
  readonly orphaned: readonly string[]
}

/**
 * `rests` and `waits` have no entry, so the loop must skip them before it looks a kind up here.
 */
const KIND_OF = { asks: 'permission', stands: 'blocked' } as const

/** Everything that wants the operator now, each reason once. */
export function collectAlertSignals(sources: AlertSources): readonly AlertSignal[] {
  const { doc, rollups, execution, heldUp, canvasName, panes, orphaned } = sources
  const nodeIds = new Set(doc.nodes.map(({ id }) => id))
  const signals = new Map<string, AlertSignal>()
  // A node that is not in the open document is left out, which makes the queue pass the signal
  // over. Level 1 is left out too, since `levelOf` reads a missing level as 1.
  const add = (kind: AlertKind, subject: string, nodeId: string | undefined, level = 1) => {
    const id = `${kind}:${subject}`
    const isShown = nodeId !== undefined && nodeIds.has(nodeId)
    signals.set(id, { id, kind, ...(isShown && { nodeId }), ...(level > 1 && { level }) })
  }

  // What they ask is in the list itself.
  const asking = new Set(
    heldUp.map(({ kind, canvasName: where, nodeId, agentId = nodeId }) =>
      kind === 'asks' && where === canvasName ? agentId : undefined,
    ),
  )
  const members = rollups.flatMap((rollup) => rollup.members)
  const inRegions = new Set(members.map(({ nodeId }) => nodeId))
  const blocked = [
    ...members.flatMap(({ nodeId, severity }) => (severity === 'blocked' ? nodeId : [])),
    // Agents outside all regions are held up as well.
    ...(execution?.blocked ?? []).filter((id) => !inRegions.has(id)),
  ]
  for (const id of blocked) if (!asking.has(id)) add('blocked', id, id)

  for (const { kind, canvasName: where, nodeId, who } of heldUp) {
    const isHere = where === canvasName
    // The card may already be in the list as blocked.
    if (kind === 'rests' || kind === 'waits' || (isHere && signals.has(`${KIND_OF[kind]}:${nodeId}`)))
      continue
    const subject = `${where}::${nodeId || who}`
    // Two questions at `factory::asks`: the first finds nothing, 0 + 1 = 1; the second finds that
    // entry, 1 + 1 = 2, and replaces it.
    const level = levelOf(signals.get(`${KIND_OF[kind]}:${subject}`)) + 1
    add(KIND_OF[kind], subject, isHere ? nodeId : undefined, level)
  }
  for (const [id, pane] of Object.entries(panes)) {
    if (pane?.agentStatus?.toLowerCase() === 'done') add('herdr-done', id, id)
  }
  for (const key of orphaned) {
    const split = key.indexOf('::')
    add('orphan', key, split < 0 ? undefined : key.slice(split + 2).trim())
  }
  return [...signals.values()]
}
