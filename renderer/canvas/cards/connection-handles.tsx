import { Handle, useConnection, useNodeId, useReactFlowStoreApi } from '@xyflow/react'
import { useDeferredValue, useLayoutEffect } from 'react'
import { SIDES } from '../../app/document/edges.ts'
import { POSITIONS } from '../field/handles.ts'
import css from './connection-handles.module.css'

/**
 * Handles stand only on cards that the pointer has reached, and on all while an edge is drawn: eight of them
 * cost as much as the rest of a card.
 */
export function ConnectionHandles({ isReached }: { isReached: boolean }) {
  const isConnecting = useConnection(({ inProgress }) => inProgress)
  // So that a hundred cards that get theirs together do not hold up the edge that is drawn.
  const isPossibleEnd = useDeferredValue(isConnecting)
  return (isReached || isPossibleEnd) && <Handles />
}

function Handles() {
  const id = useNodeId()!
  const { optionsStore } = useReactFlowStoreApi()
  // The editor itself looks for handles only when it first draws the card.
  useLayoutEffect(() => {
    const { domNode, updateNodeInternals } = optionsStore.getState()
    const nodeElement = domNode?.querySelector<HTMLDivElement>(
      `.react-flow__node[data-id="${CSS.escape(id)}"]`,
    )
    if (nodeElement) updateNodeInternals(new Map([[id, { id, nodeElement, force: true }]]))
  }, [id, optionsStore])
  return HANDLES
}

// Made once, so that no card draws its handles again.
const HANDLES = (['source', 'target'] as const).flatMap((type) =>
  SIDES.map((side) => (
    <Handle
      key={`${type} ${side}`}
      id={`${type[0]}-${side}`}
      type={type}
      position={POSITIONS[side]}
      className={css[type]}
      aria-label={`Connect ${type === 'source' ? 'from' : 'to'} ${side}`}
    />
  )),
)
