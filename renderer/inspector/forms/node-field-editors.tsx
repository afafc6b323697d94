/*
 * Puts together the editable fields of a node or region. NodeFieldEditors stacks three layers: the
 * work role if the node stands for an entity, the fields that follow from node.type, and those
 * that follow from its kind. Text is held as a draft and reaches the document through the setters
 * when a field commits. Fields that are stored together share one set of drafts, so that a commit
 * from either writes a matching pair.
 */
import { isWorkStoreKind, nodeKind } from '../../../shared/canvas/kinds.ts'
import type { CanvasNode, FileNode, GroupNode } from '../../../shared/canvas/types.ts'
import {
  editFileDetails,
  editGroupBackground,
  editLink,
  editText,
  renameGroup,
} from '../../app/document/setters.ts'
import { FieldLabel } from '../../ui/fields.tsx'
import { Select } from '../../ui/select.tsx'
import { AgentMessagesPane } from '../../work/mail/index.ts'
import { DraftField, DraftInput, useDrafts } from './draft-field.tsx'
import css from './form.module.css'
import { PageBindingControl } from './page-binding.tsx'
import { RegionDefaultsControl } from './region-defaults.tsx'
import { RegionHoldControl } from './region-hold.tsx'
import { RegionPulseControl } from './region-pulse.tsx'
import { Section } from './section.tsx'
import { TaskQueueHomeControl } from './task-queue-home.tsx'
import { TimerEditor } from './timer-editor.tsx'
import { WatcherEditor } from './watcher-editor.tsx'
import { WorkRoleField } from './work-role.tsx'

interface NodeFieldEditorsProps {
  node: CanvasNode
  /** The keyboard goes into the name. */
  startsAtName?: boolean
}

/** Every field of a node that the operator may change. */
export function NodeFieldEditors({ node, startsAtName }: NodeFieldEditorsProps) {
  return (
    <>
      {node.devev?.entity && <WorkRoleField node={node} />}
      <OwnFields node={node} startsAtName={startsAtName} />
      <KindFields node={node} />
    </>
  )
}

function OwnFields({ node, startsAtName }: NodeFieldEditorsProps) {
  // There is no default branch, so a new node type needs its own case here to get fields.
  const { id } = node
  switch (node.type) {
    case 'text': {
      // Their text is made from their work.
      if (isWorkStoreKind(nodeKind(node))) return null
      // An entity changes just the wording, from note to label. The text is read and written in
      // the same place either way.
      const isLabel = node.devev?.entity !== undefined
      return (
        <DraftField
          multiline
          ref={startsAtName ? startTyping : undefined}
          caption={isLabel ? 'label' : 'note text'}
          aria-label={isLabel ? 'Node label' : 'Note text'}
          stored={node.text}
          onCommit={(text) => editText(id, text)}
        />
      )
    }
    // The address is trimmed before it is stored. Input of nothing but spaces trims to an empty
    // string, which stops at the && and leaves the stored address as it was. Links of the kind
    // 'page' also get the choice of host and profile.
    case 'link':
      return (
        <>
          <DraftField
            required
            caption="web reference"
            aria-label="Link URL"
            stored={node.url}
            onCommit={(url) => url.trim() && editLink(id, url.trim())}
          />
          {nodeKind(node) === 'page' && <PageBindingControl node={node} />}
        </>
      )
    case 'file':
      return <FileFields node={node} />
    case 'group':
      return (
        <>
          <DraftField
            caption="region label"
            aria-label="Region label"
            placeholder="unnamed region"
            stored={node.label ?? ''}
            onCommit={(label) => renameGroup(id, label)}
          />
          <BackgroundFields node={node} />
          <RegionHoldControl node={node} />
          <RegionDefaultsControl node={node} />
          <RegionPulseControl node={node} />
        </>
      )
  }
}

/** In place of a name that stands there, as on a card, but not of what a timer or watcher is to tell. */
function startTyping(field: HTMLInputElement | null): void {
  // Serves as a ref callback, and React passes null when the field goes away, hence the optional
  // calls. It has to stay a module-level function: one made during render would be new each time,
  // and React would call it again, taking the focus back and selecting the text while someone
  // types.
  field?.focus()
  // A single line such as 'standup' is selected, so the first key replaces it. With 'standup\nask
  // for news' nothing is selected, and typing does not wipe the instructions.
  if (!field?.value.includes('\n')) field?.select()
  // The browser is content with a part of it in sight.
  field?.scrollIntoView({ block: 'nearest' })
}

function FileFields({ node }: { node: FileNode }) {
  const stored = { file: node.file, subpath: node.subpath ?? '' }
  // Path and subpath go to one setter, so they share their drafts. With 'a.md' stored and '#intro'
  // typed, leaving the subpath writes both 'a.md' and '#intro'.
  const [drafts, change] = useDrafts(stored)
  const commit = () => editFileDetails(node.id, drafts.file, drafts.subpath)
  return (
    <Section label="file reference">
      <DraftInput
        required
        caption="path"
        aria-label="File path"
        stored={stored.file}
        draft={drafts.file}
        onDraft={(file) => change({ file })}
        onCommit={commit}
      />
      <DraftInput
        caption="subpath"
        aria-label="File subpath"
        placeholder="#section or block"
        stored={stored.subpath}
        draft={drafts.subpath}
        onDraft={(subpath) => change({ subpath })}
        onCommit={commit}
      />
    </Section>
  )
}

/**
 * The type comes from the node itself, without undefined, so the list below cannot offer a value
 * that the document does not allow. The stored 'ratio' is shown to the operator as 'contain'.
 */
type Fit = NonNullable<GroupNode['backgroundStyle']>

const FITS: readonly { readonly value: Fit; readonly label: string }[] = [
  { value: 'cover', label: 'cover' },
  { value: 'ratio', label: 'contain' },
  { value: 'repeat', label: 'repeat' },
]

/**
 * A region without a background shows an empty source and the fit 'cover'; these defaults are for
 * display until something is committed.
 */
function BackgroundFields({ node: { id, background = '', backgroundStyle = 'cover' } }: { node: GroupNode }) {
  const [drafts, change] = useDrafts({ background })
  // Called without a fit it keeps the current one. The select passes its new fit, and the source
  // draft goes along with it, so picking a fit also stores a source that was typed but not yet
  // committed.
  const commit = (fit = backgroundStyle) => editGroupBackground(id, drafts.background, fit)
  return (
    <Section label="background">
      <DraftInput
        caption="source"
        aria-label="Region background source"
        placeholder="image URL or file path"
        stored={background}
        draft={drafts.background}
        onDraft={(next) => change({ background: next })}
        onCommit={commit}
      />
      <FieldLabel>
        fit
        <Select
          aria-label="Region background fit"
          value={backgroundStyle}
          options={FITS}
          onChange={(fit) => commit(fit as Fit)}
        />
      </FieldLabel>
    </Section>
  )
}

function KindFields({ node }: { node: CanvasNode }) {
  // This goes by kind and not by node.type, so it adds to the fields above instead of replacing
  // them. The watcher editor is keyed by node id and starts afresh for another watcher. Tasks,
  // requests and artifacts share a note, and only a task has a home for its queue.
  const kind = nodeKind(node)
  switch (kind) {
    case 'watcher':
      return <WatcherEditor key={node.id} node={node} />
    case 'timer':
      return <TimerEditor node={node} />
    case 'task':
    case 'requests':
    case 'artifacts':
      return (
        <>
          {kind === 'task' && <TaskQueueHomeControl node={node} />}
          <Section label="work plane">
            <p className={css.note}>
              Double-click the card for the full {kind} surface. Mutations go through the work service.
            </p>
          </Section>
        </>
      )
    case 'agent':
      return (
        <>
          <Section label="actor placement">
            <p className={css.note}>
              This host is part of the actor seat identity. Create a new actor seat to move it.
            </p>
          </Section>
          <AgentMessagesPane node={node} />
        </>
      )
    default:
      return null
  }
}
