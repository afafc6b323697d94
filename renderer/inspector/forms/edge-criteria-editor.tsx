/*
 * Shows the current phase of a relation and lets the operator switch its stop criteria between
 * none and tasks. The stored edge is the only source of the selected mode: a choice is written to
 * the document, and the new value comes back through the edge prop. Criteria of another mode are
 * shown as text and cannot be changed here.
 */
import { nodeKind } from '../../../shared/canvas/kinds.ts'
import type { CanvasEdge } from '../../../shared/canvas/types.ts'
import { nodeById } from '../../app/document/edit.ts'
import { setEdgeCriteria } from '../../app/document/edges.ts'
import { usePageState } from '../../app/state.ts'
import { FieldLabel } from '../../ui/fields.tsx'
import { Select } from '../../ui/select.tsx'
import { useLivePhase } from '../live-phase.ts'
import css from './form.module.css'
import { Section } from './section.tsx'

/** When a relation stops the flow of work, and whether it does now. */
export function EdgeCriteriaEditor({ edge }: { edge: CanvasEdge }) {
  // No criteria at all is what the list calls none, so choosing none writes undefined and not a
  // mode of that name.
  const criteria = edge.devev?.criteria
  // Changes only the wording of the tasks option. The stored mode is the same for requests and for
  // other sources.
  const ofRequests = usePageState(({ doc }) => nodeKind(nodeById(doc, edge.fromNode)) === 'requests')
  return (
    <>
      <LivePhase edge={edge} />
      <Section label="stop when">
        {criteria && criteria.mode !== 'tasks' ? (
          <p>{['trust plane', criteria.mode, criteria.step].filter(Boolean).join(' · ')}</p>
        ) : (
          <FieldLabel>
            mode
            <Select
              aria-label="Edge phase filter mode"
              value={criteria?.mode ?? 'none'}
              options={[
                { value: 'none', label: 'none · soft relates' },
                {
                  value: 'tasks',
                  label: ofRequests ? 'tasks · pending requests block' : 'tasks · needs input blocks',
                },
              ]}
              onChange={(mode) => setEdgeCriteria(edge.id, mode === 'tasks' ? { mode } : undefined)}
            />
          </FieldLabel>
        )}
      </Section>
    </>
  )
}

function LivePhase({ edge }: { edge: CanvasEdge }) {
  const live = useLivePhase(edge.id)
  // Without a live phase the whole section is left out, heading included.
  if (!live) return null
  const { phase, detail } = live
  // Read from the stored edge and not from the live phase, so the remark can follow any phase and
  // detail when criteria are absent.
  const isSoft = !edge.devev?.criteria
  return (
    <Section label="phase">
      <p>
        <strong className={phase === 'blocks' ? css.crimson : undefined}>{phase}</strong>
        {detail && ` · ${detail}`}
        {isSoft && ' · soft relates (no stoppage)'}
      </p>
    </Section>
  )
}
