/*
 * Gathers what can be changed on one relation into a panel: its ports, its stop criteria, its
 * label and its arrow ends. Each control writes to the document by the edge's id, and the result
 * returns as a new edge prop, so the form keeps no copy. The label is the exception while it is
 * being typed: its draft is committed when the field is left.
 */
import type { CanvasEdge } from '../../../shared/canvas/types.ts'
import { deleteEdges, editEdgeLabel, setEdgeCriteria, toggleEdgeArrow } from '../../app/document/edges.ts'
import { Button } from '../../ui/button.tsx'
import { useEdgeTitle } from '../edge-title.ts'
import { useLivePhase } from '../live-phase.ts'
import { DraftField } from './draft-field.tsx'
import { EdgeCriteriaEditor } from './edge-criteria-editor.tsx'
import { EdgeCapabilitySection, EdgePortsAttenuator } from './edge-ports.tsx'
import { FieldsForm } from './fields-form.tsx'
import css from './form.module.css'
import { Section } from './section.tsx'
import { ToggleButton } from './toggle-button.tsx'

interface EdgeFormFocusProps {
  edge: CanvasEdge
  /**
   * Reached in two ways: through the panel, which first commits open drafts, and directly after
   * the edge has been deleted.
   */
  onClose: () => void
}

/** The fields of a relation. */
export function EdgeFormFocus({ edge, onClose }: EdgeFormFocusProps) {
  // An absent label becomes an empty string, so an untouched field equals what is stored and
  // nothing is written when it is left.
  const { id, label = '', fromEnd, toEnd, devev } = edge
  // Stands in while no live phase is known. An edge with criteria then reads "live · relates" at
  // the top, and an empty label field shows "relates" as its placeholder.
  const { phase } = useLivePhase(id) ?? { phase: 'relates' }
  return (
    <FieldsForm
      label="Relation fields"
      eyebrow={`${devev?.criteria ? 'live' : 'soft'} · ${phase}`}
      title="execution edge"
      status={useEdgeTitle(edge)}
      onClose={onClose}
    >
      <EdgeCapabilitySection edge={edge} />
      <EdgePortsAttenuator edge={edge} />
      <EdgeCriteriaEditor edge={edge} />
      <DraftField
        caption="optional label"
        aria-label="Edit edge label"
        placeholder={phase}
        stored={label}
        onCommit={(text) => editEdgeLabel(id, text)}
      />
      <Section label="arrow ends">
        <div className={css.line}>
          <ToggleButton
            tone="cyan"
            aria-label="Toggle source arrow"
            pressed={fromEnd === 'arrow'}
            onClick={() => toggleEdgeArrow(id, 'from')}
          >
            source
          </ToggleButton>
          <ToggleButton
            tone="cyan"
            aria-label="Toggle target arrow"
            pressed={toEnd === 'arrow'}
            onClick={() => toggleEdgeArrow(id, 'to')}
          >
            target
          </ToggleButton>
        </div>
      </Section>
      <footer className={css.line}>
        {devev?.criteria && <Button onClick={() => setEdgeCriteria(id)}>clear criteria</Button>}
        <Button
          variant="danger"
          onClick={() => {
            // Calls the given onClose and not the panel's own close, so no drafts are committed
            // after the edge is deleted.
            deleteEdges([id])
            onClose()
          }}
        >
          delete edge
        </Button>
      </footer>
    </FieldsForm>
  )
}
