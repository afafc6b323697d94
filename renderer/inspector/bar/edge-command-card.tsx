/*
 * Shows the selected relation in the command bar: its live phase, its title, what it stops and
 * what it wakes, with keys for its arrowheads and its removal. The edge comes in as a prop, while
 * the phase, title and wake label are read through hooks. The keys change the document by the
 * edge's id and keep no state here.
 */
import { ArrowLeftToLine, ArrowRightToLine, Trash2 } from 'lucide-react'
import type { CanvasEdge } from '../../../shared/canvas/types.ts'
import { nodeById } from '../../app/document/edit.ts'
import { wakeLabel } from '../../app/document/edge-grants.ts'
import { deleteEdges, toggleEdgeArrow } from '../../app/document/edges.ts'
import { usePageState } from '../../app/state.ts'
import { useEdgeTitle } from '../edge-title.ts'
import { KeyRow } from '../key-row.tsx'
import { KeyRule, KindKey } from '../kind-key.tsx'
import { useLivePhase } from '../live-phase.ts'
import { BarPanel } from './bar-panel.tsx'
import css from './command-card.module.css'

export function EdgeCommandCard({ edge }: { edge: CanvasEdge }) {
  const { id, fromEnd, toEnd } = edge
  const criteria = edge.devev?.criteria
  // Without a live phase both names are undefined, and the texts below fall back to the criteria.
  const { phase, detail } = useLivePhase(id) ?? {}
  const title = useEdgeTitle(edge)
  // Needs both end nodes. While one of them is missing from the document there is no label, and
  // its line is left out.
  const wakes = usePageState(({ doc }) => {
    const [from, to] = [edge.fromNode, edge.toNode].map((end) => nodeById(doc, end))
    return from && to && wakeLabel(from, to)
  })
  // The live phase goes first, then the criteria, then the plain wording. With criteria of mode
  // "all" and no phase this would read "criteria · all".
  const phaseText = phase || (criteria ? `criteria · ${criteria.mode}` : 'soft relates')
  return (
    <BarPanel
      label="command · relation"
      meta={
        <span className={phase === 'blocks' ? css.crimson : undefined} data-tooltip={detail || phaseText}>
          {phaseText}
        </span>
      }
    >
      <strong className={css.title} data-tooltip={title}>
        {title}
      </strong>
      <p className={css.meta}>{detail || (criteria ? 'stops flow while unmet' : 'no stoppage')}</p>
      {wakes && <p className={css.meta}>{wakes}</p>}
      <KeyRow aria-label="Relation actions" className={css.keys}>
        <KindKey
          label="Toggle arrow at source"
          tooltip="arrowhead on the from end"
          active={fromEnd === 'arrow'}
          onClick={() => toggleEdgeArrow(id, 'from')}
        >
          <ArrowLeftToLine />
        </KindKey>
        <KindKey
          label="Toggle arrow at target"
          tooltip="arrowhead on the to end"
          active={toEnd === 'arrow'}
          onClick={() => toggleEdgeArrow(id, 'to')}
        >
          <ArrowRightToLine />
        </KindKey>
        <KeyRule />
        <KindKey danger label="Delete relation" onClick={() => deleteEdges([id])}>
          <Trash2 />
        </KindKey>
      </KeyRow>
    </BarPanel>
  )
}
