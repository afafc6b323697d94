/*
 * Shows a node as a caption, a name and a line of state, and swaps the name for a line editor
 * while it is being renamed.
 */
import { nodeTypeLabel } from '../../app/document/node-text.ts'
import { editText } from '../../app/document/setters.ts'
import type { EntityBodyProps } from '../../cards/card-contract.ts'
import { CardBody, CardLine, CardName, nodeName } from '../../cards/card-body.tsx'
import { LineEditor } from '../../cards/card-editors.tsx'

interface PlainCardProps extends EntityBodyProps {
  state?: string
}

/** Kind, name and state, for what has no card of its own. */
export function PlainCard({ node, state = 'not connected', renaming, onRenameDone }: PlainCardProps) {
  // Replaces only the first line of a text node: "old\nbody" renamed to " new " becomes
  // "new\nbody". A blank name or another type of node changes nothing.
  const rename = (name: string) => {
    if (node.type !== 'text' || !name.trim()) return
    editText(node.id, [name.trim(), ...node.text.split('\n').slice(1)].join('\n'))
  }
  return (
    <CardBody caption={nodeTypeLabel(node)}>
      {renaming ? (
        <LineEditor
          label="Rename agent node"
          initial={nodeName(node)}
          onSave={rename}
          onClose={() => onRenameDone?.()}
        />
      ) : (
        <CardName>{nodeName(node)}</CardName>
      )}
      <CardLine>{state}</CardLine>
    </CardBody>
  )
}
