/*
 * Shows the detail of one work node at a time, chosen by the id in workDetailOpen$, where an empty
 * id means closed. The node is looked up in the current document, so the detail follows its edits.
 */
import { Suspense, useEffect } from 'react'
import { useStore } from 'zustand'
import { nodeKind } from '../../../shared/canvas/kinds.ts'
import { nodePart } from '../../app/subsystem-parts.ts'
import { usePageState } from '../../app/state.ts'
import { FailureBoundary } from '../../ui/failure-boundary.tsx'
import { workDetailOpen$ } from '../../cards/card-requests.ts'

const close = () => workDetailOpen$.setState({ nodeId: '' })

/** Belongs to the field and not to the card, which is taken away whenever it leaves the view. */
export function WorkDetail() {
  const nodeId = useStore(workDetailOpen$, (open) => open.nodeId)
  const node = usePageState(({ doc }) => (nodeId ? doc.nodes.find(({ id }) => id === nodeId) : undefined))
  // Resetting the store once the node is gone keeps the detail from opening again if a node with
  // that id comes back.
  const isGone = nodeId !== '' && node === undefined
  useEffect(() => {
    if (isGone) close()
  }, [isGone])
  const { Detail } = nodePart(nodeKind(node))
  if (!node || !Detail) return null
  // The key gives each node a boundary of its own, so the failure of one does not stay when
  // another is opened.
  return (
    <FailureBoundary key={nodeId} name="list" onClose={close}>
      <Suspense>
        <Detail node={node} onClose={close} />
      </Suspense>
    </FailureBoundary>
  )
}
