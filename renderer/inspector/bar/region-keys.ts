import { groupMembers, isGroup } from '../../../shared/canvas/regions.ts'
import { nodeById } from '../../app/document/edit.ts'
import { focusNode } from '../../app/selection.ts'
import { state$ } from '../../app/state.ts'
import { createRegionFromIds } from '../../canvas/index.ts'
import { assignSlot, mergeSlotOrder } from './slot-order.ts'

/** A second tap within this time goes into the region. */
const REGION_RETAP_GAP_MS = 200

export interface RetapMemory {
  readonly slotIndex: number
  readonly atMs: number
  /** The member that was selected last; -1 for the region itself. */
  readonly memberCursor: number
}

let memory: RetapMemory | undefined

/** A digit goes to the region on that slot, and with Ctrl or Cmd it puts the selection there. */
export function onRegionKey({ key, metaKey, ctrlKey, altKey, shiftKey }: KeyboardEvent): boolean {
  if (!/^[1-9]$/.test(key)) return false
  const slotIndex = Number(key) - 1
  if (metaKey || ctrlKey) {
    putSelectionOnSlot(slotIndex)
    return true
  }
  return !altKey && !shiftKey && goToSlot(slotIndex)
}

/** Every region that has a slot now, also while the hotbar has not stored it yet. */
export function currentSlotOrder(): readonly string[] {
  const { regionSlotOrder, doc } = state$.getState()
  return mergeSlotOrder(
    regionSlotOrder,
    doc.nodes.filter(isGroup).map(({ id }) => id),
  )
}

function goToSlot(slotIndex: number): boolean {
  const regionId = currentSlotOrder()[slotIndex]
  if (!regionId) return false
  const members = groupMembers(state$.getState().doc).get(regionId)!
  memory = regionDigitVerdict(memory, slotIndex, performance.now(), members.length)
  focusNode(members[memory.memberCursor] ?? regionId)
  return true
}

/** Quick taps on one digit walk through the members of its region. */
export function regionDigitVerdict(
  last: RetapMemory | undefined,
  slotIndex: number,
  nowMs: number,
  memberCount: number,
): RetapMemory {
  const isRetap = last?.slotIndex === slotIndex && nowMs - last.atMs <= REGION_RETAP_GAP_MS
  const memberCursor = isRetap && memberCount > 0 ? (last.memberCursor + 1) % memberCount : -1
  return { slotIndex, atMs: nowMs, memberCursor }
}

function putSelectionOnSlot(slotIndex: number): void {
  const { doc, selectedNodeIds, selectedNodeId } = state$.getState()
  const wanted = selectedNodeIds.length > 0 ? selectedNodeIds : [selectedNodeId]
  const selected = wanted.map((id) => nodeById(doc, id)).filter((node) => node !== undefined)
  const region = selected.find(isGroup)?.id ?? createRegionFromIds(selected.map(({ id }) => id))
  // A canvas that takes no edits got no region.
  if (!region || !nodeById(state$.getState().doc, region)) return
  state$.setState({ regionSlotOrder: assignSlot(currentSlotOrder(), region, slotIndex) })
  memory = undefined
  focusNode(region)
}
