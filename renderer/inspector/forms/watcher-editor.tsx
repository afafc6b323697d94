/*
 * Edits what a watcher node waits for. One draft holds the fields of all kinds, and the kind in it
 * decides which of them are shown. Typing changes the draft alone; a finished field, a choice from
 * a list and a picked watchable go through commit, which updates the draft and writes the whole
 * definition to the node.
 */
import { useState } from 'react'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { setNodeWatch } from '../../app/document/setters.ts'
import { usePageState } from '../../app/state.ts'
import { FieldLabel } from '../../ui/fields.tsx'
import { Select } from '../../ui/select.tsx'
import { DraftInput } from './draft-field.tsx'
import css from './form.module.css'
import { Section } from './section.tsx'
import { ToggleButton } from './toggle-button.tsx'
import { projectKeyOf, watchablesOf, watchDraftOf, watchOf, whyNothingToWatch } from './watch-draft.ts'
import type { Watchable, WatchDraft } from './watch-draft.ts'

/** Nothing in this system knows of glyphs yet. Watchers that were made for them stay as they are. */
const WATCH_KIND_OPTIONS = [
  { value: 'stat_threshold', label: 'stat threshold' },
  { value: 'glyphs_done', label: 'all glyphs done · not available', disabled: true },
  { value: 'glyphs_entered_state', label: 'on glyphs entering state · not available', disabled: true },
]
const GLYPH_STATES = ['backlog', 'exploring', 'committed', 'building', 'reviewing', 'done', 'abandoned'].map(
  (state) => ({ value: state, label: state }),
)
const STAT_SOURCE_OPTIONS = [{ value: 'hermes', label: 'hermes' }]
const STAT_OP_OPTIONS = [
  { value: 'gt', label: 'greater than' },
  { value: 'lt', label: 'less than' },
  { value: 'eq', label: 'equal to' },
]

/**
 * The flag is a boolean, so it is kept out of the names that the two field helpers below accept.
 */
type Texts = Exclude<keyof WatchDraft, 'flagOnUnsatisfied'>

/** What a watcher waits for. Give the node's id as its key. */
export function WatcherEditor({ node }: { node: CanvasNode }) {
  // What one kind does not use is still there when the operator comes back to the other.
  const [draft, setDraft] = useState(() => watchDraftOf(node))
  // Read anew from the node at each render, while the draft is taken once, at mount. That is why
  // the node's id has to be the key: without a new mount, another node would be shown with the
  // draft of the one before, and a commit would write it there.
  const stored = watchDraftOf(node)
  // The definition is made from next, because draft still has its old value until the next render.
  // Called without a patch, it stores the draft as it stands.
  const commit = (patch: Partial<WatchDraft> = {}) => {
    const next = { ...draft, ...patch }
    setDraft(next)
    setNodeWatch(node.id, watchOf(next))
  }
  // A choice is complete as soon as it is made, so it is stored at once, unlike typed text.
  const select = (name: Texts, caption: string, label: string, options: typeof GLYPH_STATES) => (
    <FieldLabel>
      {caption}
      <Select
        aria-label={label}
        value={draft[name]}
        options={options}
        onChange={(value) => commit({ [name]: value })}
      />
    </FieldLabel>
  )
  // Typing reaches the draft only, and the node is written on commit. The stored text goes along
  // with the draft, so that DraftInput has both to compare. The step lets the threshold be a
  // fraction.
  const field = (name: Texts, caption: string, label: string, placeholder?: string) => (
    <DraftInput
      caption={caption}
      aria-label={label}
      placeholder={placeholder}
      type={name === 'value' ? 'number' : 'text'}
      step="any"
      stored={stored[name]}
      draft={draft[name]}
      onDraft={(text) => setDraft({ ...draft, [name]: text })}
      onCommit={commit}
    />
  )
  const { kind, flagOnUnsatisfied } = draft
  return (
    <Section label="watcher">
      {select('kind', 'kind', 'Watcher kind', WATCH_KIND_OPTIONS)}
      {kind !== 'stat_threshold' && (
        <p className={css.amber}>
          This watcher never fires: nothing tells it of glyphs. Choose the kind “stat threshold”.
        </p>
      )}
      {kind === 'stat_threshold' ? (
        <>
          <p className={css.note}>
            Wakes the agents that are joined to it each time this becomes true, and tells them its label.
          </p>
          <WatchablePicker draft={draft} onPick={commit} />
          <div className={css.pairs}>
            {select('source', 'source', 'Watcher stat source', STAT_SOURCE_OPTIONS)}
            {field('key', 'key', 'Watcher entity key', 'bound entity key')}
            {field('stat', 'stat', 'Watcher stat name', 'e.g. glyphs_active')}
            {select('op', 'op', 'Watcher comparison', STAT_OP_OPTIONS)}
            {field('value', 'value', 'Watcher threshold value')}
          </div>
        </>
      ) : (
        <>
          <div className={css.pairs}>
            {field('project', 'project', 'Watcher project', projectKeyOf(node))}
            {field('orbit', 'orbit', 'Watcher orbit', 'all orbits')}
          </div>
          {field(
            'glyphIds',
            'glyph ids',
            'Watcher glyph ids',
            'comma-separated · empty = every glyph in scope',
          )}
          {kind === 'glyphs_entered_state' &&
            select('state', 'entered state', 'Watcher target state', GLYPH_STATES)}
        </>
      )}
      {kind !== 'glyphs_entered_state' && (
        <div className={css.line}>
          <ToggleButton
            tone="crimson"
            aria-label="Flag when unsatisfied"
            pressed={flagOnUnsatisfied}
            disabled
          >
            flag when unsatisfied
          </ToggleButton>
          <span className={css.note}>not available</span>
        </div>
      )}
    </Section>
  )
}

interface WatchablePickerProps {
  draft: WatchDraft
  onPick: (picked: Partial<WatchDraft>) => void
}

/** Nobody knows by heart what there is to watch. */
function WatchablePicker({ draft, onPick }: WatchablePickerProps) {
  // Subscribed here, so the list and its figures are drawn again when new snapshots come in.
  const snapshots = usePageState((state) => state.snapshots)
  const watchables = watchablesOf(snapshots)
  if (watchables.length === 0) return <p className={css.amber}>{whyNothingToWatch(snapshots)}</p>
  // One key can have several stats, so an option is named by both: box:coder and running give
  // “box:coder running”. The draft is named in the same way, which makes the present choice show
  // as selected if it is in the list.
  const nameOf = ({ key, stat }: Pick<Watchable, 'key' | 'stat'>) => `${key} ${stat}`
  return (
    <FieldLabel>
      can be watched now
      <Select
        aria-label="Can be watched now"
        placeholder="choose one"
        value={nameOf(draft)}
        options={watchables.map((one) => ({
          value: nameOf(one),
          label: one.key,
          detail: `${one.stat} is ${one.now}`,
        }))}
        onChange={(name) => {
          // The select hands back only the name, so the pair is looked up by it. The patch holds
          // key and stat alone; the comparison and the threshold stay as the operator left them.
          const picked = watchables.find((one) => nameOf(one) === name)
          if (picked) onPick({ key: picked.key, stat: picked.stat })
        }}
      />
    </FieldLabel>
  )
}
