import { sinkGlance } from '../../../shared/canvas/attention.ts'
import { workItemsOn } from '../../../shared/canvas/edge-criteria.ts'
import { isWorkStoreKind, kindOf } from '../../../shared/canvas/kinds.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { nodeTypeLabel } from '../../app/canvas/node-text.ts'
import { editText } from '../../app/canvas/setters.ts'
import type { EntityBodyProps } from '../card-contract.ts'
import { CardBody, CardLine, CardName, nodeName } from './card-body.tsx'
import { LineEditor } from './card-editors.tsx'

interface PlainCardProps extends EntityBodyProps {
  /** For nodes that do not say it themselves. */
  state?: string
}

/** Kind, name and state, for what has no card of its own. */
export function PlainCard({ node, state = 'not connected', renaming, onRenameDone }: PlainCardProps) {
  const rename = (name = '') => {
    if (node.type === 'text' && name.trim()) {
      editText(node.id, [name.trim(), ...node.text.split('\n').slice(1)].join('\n'))
    }
    onRenameDone?.()
  }
  return (
    <CardBody caption={nodeTypeLabel(node)}>
      {renaming ? (
        <LineEditor label="Rename agent node" initial={nodeName(node)} onEnd={rename} />
      ) : (
        <CardName>{nodeName(node)}</CardName>
      )}
      <CardLine>{stateLine(node) ?? state}</CardLine>
    </CardBody>
  )
}

function stateLine(node: CanvasNode): string | undefined {
  if (kindOf(node) === 'artifacts') {
    const count = node.devev?.artifacts?.items.length ?? 0
    return count === 0 ? 'nothing published yet' : `${count} published`
  }
  if (!isWorkStoreKind(kindOf(node))) return undefined
  const { queued, inFlight, needsInput, total } = sinkGlance(workItemsOn(node))
  if (total === 0) return 'empty'
  const counts = [
    needsInput > 0 && `${needsInput} waiting for you`,
    inFlight > 0 && `${inFlight} in flight`,
    queued > 0 && `${queued} queued`,
  ].filter(Boolean)
  return counts.length > 0 ? counts.join(' · ') : `all ${total} settled`
}
