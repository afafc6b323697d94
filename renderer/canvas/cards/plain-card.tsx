import { nodeTypeLabel } from '../../app/canvas/node-text.ts'
import { editText } from '../../app/canvas/setters.ts'
import type { EntityBodyProps } from '../card-contract.ts'
import { CardBody, CardLine, CardName, nodeName } from './card-body.tsx'
import { LineEditor } from './card-editors.tsx'

interface PlainCardProps extends EntityBodyProps {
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
      <CardLine>{state}</CardLine>
    </CardBody>
  )
}
