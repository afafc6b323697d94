// A digit key for each region, up to nine. The order never has gaps.

const SLOTS = 9

/** Regions keep their slots while they exist; new ones take the free slots. */
export function mergeSlotOrder(order: readonly string[], regionIds: readonly string[]): readonly string[] {
  const existing = new Set(regionIds)
  const kept = order.filter((id) => existing.has(id))
  return [...new Set([...kept, ...regionIds])].slice(0, SLOTS)
}

/** The regions from that slot on move one to the right. A tenth falls off. */
export function assignSlot(order: readonly string[], regionId: string, slotIndex: number): readonly string[] {
  const at = Math.min(Math.max(slotIndex, 0), SLOTS - 1)
  return order
    .filter((id) => id !== regionId)
    .toSpliced(at, 0, regionId)
    .slice(0, SLOTS)
}

export function slotIndexOf(order: readonly string[], regionId: string): number | undefined {
  const index = order.indexOf(regionId)
  return index >= 0 && index < SLOTS ? index : undefined
}

/** Where a region without a slot goes: after the others, or in place of the last. */
export const firstFreeSlot = (order: readonly string[]): number => Math.min(order.length, SLOTS - 1)
