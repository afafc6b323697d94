/*
 * Turns a stored watch definition into editable texts and back, and finds what there is to watch.
 * On the way in, gaps are filled with defaults, so that the editor has a value for each field; on
 * the way back, only what the chosen kind uses is kept. Separately, the snapshots are searched for
 * numeric stats, and when there are none, the reason is put into words.
 */
import { buildConnectionIndex } from '../../../shared/canvas/snapshots.ts'
import type { CanvasNode, DevevWatch } from '../../../shared/canvas/types.ts'
import type { SnapshotState } from '../../../shared/ipc/records/factory.ts'

/** The watch definition as its editor shows it: every field has a text, whatever the kind. */
export interface WatchDraft {
  readonly kind: DevevWatch['kind']
  readonly project: string
  readonly orbit: string
  readonly glyphIds: string
  readonly state: string
  readonly source: 'hermes'
  readonly key: string
  readonly stat: string
  readonly op: NonNullable<DevevWatch['op']>
  readonly value: string
  readonly flagOnUnsatisfied: boolean
}

export const projectKeyOf = ({ devev }: CanvasNode): string => devev?.entity?.name ?? ''

export function watchDraftOf(node: CanvasNode): WatchDraft {
  const watch: Partial<DevevWatch> = node.devev?.watch ?? {}
  return {
    kind: watch.kind ?? 'stat_threshold',
    project: watch.project ?? projectKeyOf(node),
    orbit: watch.orbit ?? '',
    glyphIds: watch.glyphIds?.join(', ') ?? '',
    state: watch.state ?? 'committed',
    source: watch.source ?? 'hermes',
    key: watch.key ?? '',
    stat: watch.stat ?? '',
    op: watch.op ?? 'gt',
    value: watch.value?.toString() ?? '',
    flagOnUnsatisfied: watch.flagOnUnsatisfied ?? false,
  }
}

/** Only what the kind looks at, and which glyphs are meant. */
export function watchOf({ kind, project, orbit, ...draft }: WatchDraft): DevevWatch {
  // Blank entries are dropped: “a, ,b” gives a and b, and an empty text gives an empty list.
  const glyphIds = draft.glyphIds
    .split(',')
    .map((id) => id.trim())
    .filter(Boolean)
  const scope = { kind, project, orbit, glyphIds }
  const { flagOnUnsatisfied, source, key, stat, op } = draft
  switch (kind) {
    case 'glyphs_entered_state':
      return { ...scope, state: draft.state.trim() || 'committed' }
    case 'glyphs_done':
      return { ...scope, flagOnUnsatisfied }
    case 'stat_threshold': {
      // Number would make 0 of a blank text, which is a real threshold, so blank is kept as
      // undefined.
      const value = draft.value.trim() ? Number(draft.value) : undefined
      return { ...scope, source, key, stat, op, value, flagOnUnsatisfied }
    }
  }
}

export interface Watchable {
  readonly key: string
  readonly stat: string
  readonly now: number
}

/** Every figure that is known to be true now. */
export const watchablesOf = (snapshots: SnapshotState): readonly Watchable[] =>
  [...buildConnectionIndex(snapshots).byKey.values()].flatMap(({ key, stats }) =>
    Object.entries(stats).flatMap(([stat, now]) => (typeof now === 'number' ? { key, stat, now } : [])),
  )

/**
 * Judges by the first bundle alone. None means no answer yet, one that is not ok means it does not
 * answer, and one that is ok means it has nothing. The last is true only if watchablesOf came back
 * empty, so ask that first.
 */
export function whyNothingToWatch({ bundles: [hermes] }: SnapshotState): string {
  const unanswered = hermes ? 'it does not answer. Is it installed?' : 'it has not answered yet.'
  const why = hermes?.ok ? 'it has none.' : unanswered
  return `There is nothing to watch now: a watcher looks at the agents of Hermes, and ${why}`
}
