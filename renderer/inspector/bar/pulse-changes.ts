import type { PulseRecord, SnapshotBundle, SnapshotState } from '../../../shared/ipc/records/factory.ts'

/** Something that has changed about the entities outside the canvas. */
export interface SnapshotChangeItem {
  readonly id: string
  readonly source: SnapshotBundle['source']
  readonly text: string
}

/** First which sources came or went, then which numbers moved. */
export function comparePulse(
  before: SnapshotState,
  after: SnapshotState,
  now = Date.now(),
): readonly SnapshotChangeItem[] {
  const pairs = after.bundles.flatMap((bundle) => {
    const last = before.bundles.find(({ source }) => source === bundle.source)
    return last ? [{ last, bundle }] : []
  })
  const status = pairs
    .filter(({ last, bundle }) => last.ok !== bundle.ok)
    .map(({ bundle: { source, ok } }) => ({
      id: `${source}-${ok ? 'online' : 'offline'}-${now}`,
      source,
      text: ok ? `${source} back online` : `${source} went stale`,
    }))
  const stats = pairs.filter(({ bundle }) => bundle.ok).flatMap((pair) => movedStats(pair, now))
  return [...status, ...stats]
}

function movedStats(
  { last, bundle }: { readonly last: SnapshotBundle; readonly bundle: SnapshotBundle },
  now: number,
): readonly SnapshotChangeItem[] {
  const known = new Map(last.entities.map((entity) => [entity.key, entity]))
  return bundle.entities.flatMap(({ key, title, stats }) =>
    Object.entries(stats).flatMap(([name, value]) => {
      const moved = numberOf(value) - numberOf(known.get(key)?.stats[name])
      if (!Number.isFinite(moved) || moved === 0) return []
      return {
        id: [bundle.source, key, name, now].join('-'),
        source: bundle.source,
        text: `${title || key} · ${name} ${moved > 0 ? '+' : ''}${moved}`,
      }
    }),
  )
}

/** A text counts by the number that it begins with. */
const numberOf = (value: string | number | undefined): number => Number.parseFloat(String(value))

const PENDING = ' (delivery pending)'

/** The pulses that `after` has and `before` lacks. One that waits for its agents is recorded with every try. */
export function freshPulses(
  before: readonly PulseRecord[],
  after: readonly PulseRecord[],
): readonly PulseRecord[] {
  const known = new Set(before.map(({ id }) => id))
  return after.filter((pulse, index) => {
    if (known.has(pulse.id)) return false
    if (!pulse.summary.endsWith(PENDING)) return true
    const last = after
      .slice(0, index)
      .findLast(({ sourceNodeId, kind }) => sourceNodeId === pulse.sourceNodeId && kind === pulse.kind)
    return last?.summary !== pulse.summary
  })
}
