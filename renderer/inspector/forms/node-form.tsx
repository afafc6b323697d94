/*
 * Lays out the full form of one node or region inside FieldsForm. What can only be read comes
 * first: what it waits on, where it runs, whom it reaches and its longer text. The editors follow
 * at the end. Nothing is stored here, as the editors write to the document themselves and closing
 * is left to the caller.
 */
import { nodeKind } from '../../../shared/canvas/kinds.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { nodeDetail, nodeTitle, nodeTypeLabel } from '../../app/document/node-text.ts'
import { NoteMarkdown } from '../../cards/note-markdown.tsx'
import { FieldsForm } from './fields-form.tsx'
import css from './form.module.css'
import { NodeCapabilityInventory } from './node-capability-inventory.tsx'
import { NodeFieldEditors } from './node-field-editors.tsx'
import { NodePlacementSection } from './node-placement.tsx'
import { Section } from './section.tsx'
import { WaitingOnSection } from './waiting-on.tsx'

interface NodeFormFocusProps {
  node: CanvasNode
  /** Whoever opens it wants to rename the node. */
  startsAtName?: boolean
  onClose: () => void
}

/** The fields of a node or region. */
export function NodeFormFocus({ node, startsAtName, onClose }: NodeFormFocusProps) {
  // Names the form twice, as its accessible label and as the line above the title, so the two
  // cannot drift apart.
  const type = nodeTypeLabel(node)
  return (
    <FieldsForm
      label={`${type} fields`}
      eyebrow={type}
      title={nodeTitle(node)}
      status={
        <>
          <span className={css.atRest}>edit fields · esc closes</span>
          <span className={css.whileTyping}>
            esc takes back what you typed<span className={css.ifValid}> · leaving the field keeps it</span>
          </span>
        </>
      }
      onClose={onClose}
    >
      <WaitingOnSection nodeId={node.id} />
      <Section label="placement">
        <NodePlacementSection node={node} />
      </Section>
      <NodeCapabilityInventory node={node} />
      <NodeText node={node} />
      <NodeFieldEditors node={node} startsAtName={startsAtName} />
    </FieldsForm>
  )
}

/** What the card has no room for. */
function NodeText({ node }: { node: CanvasNode }) {
  // A node with a kind shows its derived detail, and an empty detail draws nothing. For the rest,
  // only text nodes have a body to show.
  if (nodeKind(node)) {
    const detail = nodeDetail(node)
    return detail && <p className={css.note}>{detail}</p>
  }
  if (node.type !== 'text') return null
  // The first line is dropped because the card treats it as the title. 'Plan\n\nBuy wood\n' leaves
  // 'Buy wood', and a note of one line leaves an empty body.
  const body = node.text.split('\n').slice(1).join('\n').trim()
  return <NoteMarkdown source={body} />
}
