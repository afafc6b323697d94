/** What the operator is wanted for, the most urgent first. */
const ALERT_KINDS = ['permission', 'blocked', 'herdr-done', 'orphan'] as const
export type AlertKind = (typeof ALERT_KINDS)[number]

/** One reason to look at a card. It is there as long as the reason is. */
export interface AlertSignal {
  readonly id: string
  readonly kind: AlertKind
  /** Where to look; missing when nothing on the open canvas shows it. */
  readonly nodeId?: string
  /** How many questions wait there, when there are several. */
  readonly level?: number
}

export interface AlertItem extends AlertSignal {
  /** Since when, in epoch milliseconds. */
  readonly at: number
}

export interface AlertQueue {
  readonly items: readonly AlertItem[]
  /** The item whose turn it is; without one the first. */
  readonly nextId?: string
}

/** `risen` are the items that are new, or more than before. What the first observation finds is old news. */
export function observeSignals(
  queue: AlertQueue | undefined,
  signals: readonly AlertSignal[],
  now = Date.now(),
): { readonly queue: AlertQueue; readonly risen: readonly AlertItem[] } {
  const held = new Map(queue?.items.map((item) => [item.id, item]))
  const isRisen = (signal: AlertSignal) => levelOf(signal) > levelOf(held.get(signal.id))
  const items = signals.map((signal) => ({
    ...signal,
    at: isRisen(signal) ? now : held.get(signal.id)!.at,
  }))
  const present = new Set(items.map(({ id }) => id))
  // What comes in meanwhile does not change whose turn it is, nor does what has been dealt with.
  const upcoming = queue?.nextId ? queue.items.slice(indexOf(queue.items, queue.nextId)) : []
  return {
    queue: {
      items: items.toSorted(compareAlertItems),
      nextId: upcoming.find(({ id }) => present.has(id))?.id,
    },
    risen: queue ? items.filter(isRisen) : [],
  }
}

/** 0 for what is not there. */
export const levelOf = (signal: AlertSignal | undefined): number => (signal ? (signal.level ?? 1) : 0)

/** By urgency, then the newest first. */
function compareAlertItems(a: AlertItem, b: AlertItem): number {
  return ALERT_KINDS.indexOf(a.kind) - ALERT_KINDS.indexOf(b.kind) || b.at - a.at || a.id.localeCompare(b.id)
}

/** Goes on to the next item that can be looked at, and from the last one to the first. */
export function cycleNext(queue: AlertQueue): { readonly queue: AlertQueue; readonly item?: AlertItem } {
  const { items, nextId } = queue
  const start = Math.max(0, indexOf(items, nextId))
  const item = [...items.slice(start), ...items.slice(0, start)].find(({ nodeId }) => nodeId)
  if (!item) return { queue }
  return { queue: { items, nextId: items[items.indexOf(item) + 1]?.id }, item }
}

const indexOf = (items: readonly AlertItem[], id: string | undefined): number =>
  items.findIndex((item) => item.id === id)
