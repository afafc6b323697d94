/*
 * Decides what the inspector shows for the current selection and holds the switch that opens the
 * full form. KindSurface reads the selection from the page state and hands over to the surface for
 * an edge, a region or a node, or to a quiet hint. Those three surfaces have the same shape: a row
 * with a FieldsKey, and below it the form while it is open. Both the key and the form's close
 * callback write to the same open state.
 */
import { SlidersHorizontal } from 'lucide-react'
import { nodeKind } from '../../../shared/canvas/kinds.ts'
import type { CanvasEdge, CanvasNode } from '../../../shared/canvas/types.ts'
import { nodeById } from '../../app/document/edit.ts'
import { usePageState } from '../../app/state.ts'
import { Eyebrow } from '../../ui/captions.tsx'
import { KeyRow } from '../key-row.tsx'
import { KindKey } from '../kind-key.tsx'
import { useOpenFor } from '../open-for.ts'
import { EdgeFormFocus } from './edge-form.tsx'
import { EdgePairStrip } from './edge-pair-strip.tsx'
import { NodeIdentity } from './identity.tsx'
import { KindActions } from './kind-actions.tsx'
import css from './kind-surface.module.css'
import { NodeFormFocus } from './node-form.tsx'
import { NodePlacementSection } from './node-placement.tsx'

/** What belongs to the kind of the selected thing, and the way to its fields. */
export function KindSurface() {
  // The order of the checks below matters. Several selected nodes win over everything, then an
  // edge, then a single node. An id whose node or edge is gone from the document finds nothing, so
  // it ends in the hint to select something.
  const count = usePageState((state) => state.selectedNodeIds.length)
  const node = usePageState(({ doc, selectedNodeId }) => nodeById(doc, selectedNodeId))
  const edge = usePageState(({ doc, selectedEdgeId }) => doc.edges.find(({ id }) => id === selectedEdgeId))
  if (count > 1) return <Quiet>Multi-select · kind actions need a single node</Quiet>
  if (edge) return <EdgeSurface edge={edge} />
  if (!node) return <Quiet>Select a node · or tap 1–9</Quiet>
  return node.type === 'group' ? <RegionSurface node={node} /> : <NodeSurface node={node} />
}

const Quiet = ({ children }: { children: string }) => <p className={css.quiet}>{children}</p>

function EdgeSurface({ edge }: { edge: CanvasEdge }) {
  // Asked for by the id of the edge, so that being open belongs to one thing and not to the
  // surface as a whole.
  const [open, setOpen] = useOpenFor(edge.id)
  return (
    <div className={css.relation}>
      <EdgePairStrip edge={edge} />
      <KeyRow aria-label="Relation fields">
        <FieldsKey open={open} tooltip="ports · criteria · label" onToggle={setOpen} />
      </KeyRow>
      {open && <EdgeFormFocus edge={edge} onClose={() => setOpen(false)} />}
    </div>
  )
}

/**
 * Regions get neither the identity row nor the kind keys, just the hint and the way to their
 * fields.
 */
function RegionSurface({ node }: { node: CanvasNode }) {
  const [open, setOpen] = useOpenFor(node.id)
  return (
    <>
      <Quiet>Region · arm · pulse · rollcall live on the left</Quiet>
      <KeyRow aria-label="Region fields" className={css.keys}>
        <FieldsKey open={open} tooltip="spawn defaults · pulse briefing · label" onToggle={setOpen} />
      </KeyRow>
      {open && <NodeFormFocus node={node} onClose={() => setOpen(false)} />}
    </>
  )
}

function NodeSurface({ node }: { node: CanvasNode }) {
  const [open, setOpen] = useOpenFor(node.id)
  // A plain note or link may have no kind. It then shows no placement and no kind caption, and the
  // row is announced as 'node actions'.
  const kind = nodeKind(node)
  return (
    <>
      <NodeIdentity node={node} />
      {kind && <NodePlacementSection node={node} />}
      <KeyRow aria-label={`${kind ?? 'node'} actions`} className={css.keys}>
        {kind && <Eyebrow size="xs">{kind}</Eyebrow>}
        <KindActions node={node} />
        <FieldsKey open={open} tone="amber" tooltip="placement · label · kind fields" onToggle={setOpen} />
      </KeyRow>
      {open && <NodeFormFocus node={node} onClose={() => setOpen(false)} />}
    </>
  )
}

interface FieldsKeyProps {
  open: boolean
  tooltip: string
  tone?: 'amber'
  onToggle: (open: boolean) => void
}

/**
 * It keeps no state: the parent owns open, and the key reports the opposite of what it was given.
 * The tone applies only while open, so a closed key looks the same on all three surfaces.
 */
function FieldsKey({ open, tooltip, tone, onToggle }: FieldsKeyProps) {
  return (
    <KindKey
      label={open ? 'Close fields' : 'Open fields'}
      tooltip={tooltip}
      active={open}
      tone={open ? tone : undefined}
      onClick={() => onToggle(!open)}
    >
      <SlidersHorizontal />
    </KindKey>
  )
}
