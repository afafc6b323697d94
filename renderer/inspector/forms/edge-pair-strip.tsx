/*
 * Shows a relation as one row with its two ends, a summary of its stop criteria and a key that
 * opens the criteria editor in a popover. The editor writes to the document, and the summary
 * follows from the edge that comes back.
 */
import { Filter } from 'lucide-react'
import type { CanvasEdge } from '../../../shared/canvas/types.ts'
import { useEdgeTitle } from '../edge-title.ts'
import { KeyRow } from '../key-row.tsx'
import { KindKey } from '../kind-key.tsx'
import { useOpenFor } from '../open-for.ts'
import { PopOver } from '../pop-over.tsx'
import { EdgeCriteriaEditor } from './edge-criteria-editor.tsx'
import css from './kind-surface.module.css'

/** A relation in short, with the way to what makes it stop work. */
export function EdgePairStrip({ edge }: { edge: CanvasEdge }) {
  // The open state is bound to the edge's id, since the same strip may be given another edge while
  // it stays mounted.
  const [editing, setEditing] = useOpenFor(edge.id)
  const title = useEdgeTitle(edge)
  // Used twice, as the tooltip of the title and as visible text beside it.
  const summary = criteriaSummary(edge)
  return (
    <KeyRow aria-label="Relation pair actions" className={css.pair}>
      <strong className={css.name} data-tooltip={summary}>
        {title}
      </strong>
      <span className={css.live}>{summary}</span>
      <KindKey
        label={editing ? 'Close criteria editor' : 'Edit stop criteria'}
        tooltip="edit when this relation stops flow"
        active={editing}
        tone={editing ? 'cyan' : undefined}
        onClick={() => setEditing(!editing)}
      >
        <Filter />
      </KindKey>
      {editing && (
        <PopOver label="Stop criteria" onClose={() => setEditing(false)}>
          <EdgeCriteriaEditor edge={edge} />
        </PopOver>
      )}
    </KeyRow>
  )
}

/**
 * Describes the stored rule and not the present state: "needs input blocks" may stand here while
 * nothing is blocked. Any mode other than tasks is named as it is, without the step that the
 * editor adds.
 */
function criteriaSummary({ devev }: CanvasEdge): string {
  const mode = devev?.criteria?.mode
  if (!mode) return 'soft relates'
  return mode === 'tasks' ? 'tasks · needs input blocks' : `trust plane · ${mode}`
}
