/*
 * Chooses the compartment of the command bar that fits the selection. It reads selection and
 * document from the page state and the matching rollup from regionRollups$, then tries the cases
 * in a fixed order: several nodes, a region with a rollup, one node, an edge, and at last an empty
 * panel.
 */
import { nodeById } from '../../app/document/edit.ts'
import { usePageState } from '../../app/state.ts'
import { regionRollups$ } from '../attention/region-rollups.ts'
import { useStore } from 'zustand'
import { BarPanel } from './bar-panel.tsx'
import css from './command-card.module.css'
import { EdgeCommandCard } from './edge-command-card.tsx'
import { MultiCommandCard } from './multi-command-card.tsx'
import { NodeCommandCard } from './node-command-card.tsx'
import { RegionCommandCard } from './region-command-card.tsx'

/** What is selected, and what can be done with it. */
export function CommandCard() {
  const count = usePageState((state) => state.selectedNodeIds.length)
  const node = usePageState(({ doc, selectedNodeId }) => nodeById(doc, selectedNodeId))
  const edge = usePageState(({ doc, selectedEdgeId }) => doc.edges.find(({ id }) => id === selectedEdgeId))
  const hasEdge = usePageState((state) => state.selectedEdgeId !== '')
  const rollup = useStore(regionRollups$, (rollups) => rollups.find(({ regionId }) => regionId === node?.id))

  if (count > 1) return <MultiCommandCard />
  // A group without a rollup yet falls through to the plain node card.
  if (node?.type === 'group' && rollup) return <RegionCommandCard node={node} rollup={rollup} />
  if (node) return <NodeCommandCard node={node} />
  if (edge) return <EdgeCommandCard edge={edge} />
  // The hint is left out while an edge id is selected that the document does not have.
  return (
    <BarPanel label="command">
      {!hasEdge && <p className={css.none}>No selection · click a node or tap 1–9</p>}
    </BarPanel>
  )
}
