import type { Entity, IdentityHint, SnapshotBundle, SnapshotState } from '../ipc/records/factory.ts'
import type { CanvasDoc, DevevEntity } from './types.ts'

/** The entity, if the latest attempt of its source saw it. Kept facts are for display only. */
export function findFreshEntity(
  state: SnapshotState,
  source: Entity['source'],
  key: string,
): Entity | undefined {
  const bundle = state.bundles.find((candidate) => candidate.source === source)
  const entity = bundle?.entities.find((candidate) => candidate.key === key)
  return entity !== undefined && isFresh(bundle!, entity) && entity.stale !== true ? entity : undefined
}

/** What a refresh must cover for these canvases. */
export function identityHints(docs: readonly CanvasDoc[], state: SnapshotState): readonly IdentityHint[] {
  const index = buildConnectionIndex(state)
  const hints = new Map<string, IdentityHint>()
  for (const { devev } of docs.flatMap(({ nodes }) => nodes)) {
    for (const { source, key } of resolveConnections(devev?.entity, index)) {
      hints.set(factKey({ source, key }), { source, key })
    }
  }
  return [...hints.values()]
}

/** What to keep after an attempt: a failed one leaves the facts that it did not see as last known ones. */
export function retainLastKnownFacts(
  previous: SnapshotBundle | undefined,
  attempted: SnapshotBundle,
): SnapshotBundle {
  if (attempted.ok) {
    const entities = attempted.entities.map(withoutMark)
    return { ...attempted, stale: false, lastSuccessfulAt: attempted.fetchedAt, entities }
  }
  const seen = new Set(attempted.entities.map(factKey))
  const kept = (previous?.entities ?? []).filter((entity) => !seen.has(factKey(entity)))
  const lastSuccessfulAt =
    attempted.lastSuccessfulAt ??
    previous?.lastSuccessfulAt ??
    (previous?.ok ? previous.fetchedAt : undefined)
  return {
    ...attempted,
    stale: true,
    ...(lastSuccessfulAt !== undefined && { lastSuccessfulAt }),
    entities: [
      ...attempted.entities.map((entity) => ({ ...entity, stale: false })),
      ...kept.map((entity) => ({ ...entity, stale: true })),
    ],
  }
}

export interface ConnectionIndex {
  readonly byKey: ReadonlyMap<string, Entity>
}

export interface EntityConnection extends IdentityHint {
  /** Absent when nothing fresh is known of it. */
  readonly entity?: Entity
}

export const buildConnectionIndex = ({ bundles }: SnapshotState): ConnectionIndex => ({
  byKey: new Map(
    bundles.flatMap((bundle) =>
      bundle.entities
        .filter((entity) => isFresh(bundle, entity))
        .map((entity): [string, Entity] => [factKey(entity), entity]),
    ),
  ),
})

/** The outside entities that a node stands for: an agent is the Hermes agent of its name. */
export function resolveConnections(
  entity: DevevEntity | undefined,
  index: ConnectionIndex,
): readonly EntityConnection[] {
  if (entity?.kind !== 'agent' || !entity.name) return []
  const hint: IdentityHint = { source: 'hermes', key: entity.name }
  const known = index.byKey.get(factKey(hint))
  return [{ ...hint, ...(known && { entity: known }) }]
}

function withoutMark(entity: Entity): Entity {
  const { stale: _, ...fact } = entity
  return fact
}

/** A failed attempt marks what it saw all the same. */
const isFresh = (bundle: SnapshotBundle, entity: Entity): boolean => bundle.ok || entity.stale === false

const factKey = ({ source, key }: IdentityHint): string => `${source}:${key}`
