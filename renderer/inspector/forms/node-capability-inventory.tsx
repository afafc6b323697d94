/*
 * Lists the nodes that an agent can reach, or the agents that can reach a place of work, with the
 * ports open between them. The component reads the whole document and leaves the answer to
 * reachOf, which is a plain function of document and node. An empty answer hides the section.
 */
import { useMemo } from 'react'
import { effectivePorts } from '../../../shared/canvas/admission.ts'
import { canvasDocToCapabilityView } from '../../../shared/canvas/capability-view.ts'
import { nodeKind, roleOfNode } from '../../../shared/canvas/kinds.ts'
import type { CanvasDoc, CanvasNode, Port } from '../../../shared/canvas/types.ts'
import { nodeTitle } from '../../app/document/node-text.ts'
import { usePageState } from '../../app/state.ts'
import css from './form.module.css'
import { Section } from './section.tsx'

/** Whom an agent may reach, or which agents may reach a place of work. */
export function NodeCapabilityInventory({ node }: { node: CanvasNode }) {
  const doc = usePageState((state) => state.doc)
  // The capability view is built from the entire document, so the result is kept until the
  // document or the node changes.
  const reached = useMemo(() => reachOf(doc, node), [doc, node])
  if (reached.length === 0) return null
  return (
    <Section label={roleOfNode(node) === 'actor' ? 'reaches' : 'reached by'}>
      <ul className={css.reach}>
        {reached.map(({ id, title, kind, ports }) => (
          <li key={id}>
            <small>{kind}</small>
            <span data-tooltip={title}>{title}</span>
            {ports.length > 0 && <em>{ports.join(' · ')}</em>}
          </li>
        ))}
      </ul>
    </Section>
  )
}

export interface Reach {
  readonly id: string
  readonly title: string
  readonly kind: string
  readonly ports: readonly Port[]
}

/** The direction of the edges plays no part: agents reach, and places of work are reached. */
export function reachOf(doc: CanvasDoc, node: CanvasNode): readonly Reach[] {
  const role = roleOfNode(node)
  // Nodes of another role take no part and get an empty list.
  if (role !== 'actor' && role !== 'sink') return []
  const view = canvasDocToCapabilityView(doc)
  // For an agent every neighbour counts, other agents included. For a sink only the agents among
  // its neighbours do, so two connected sinks do not list each other.
  const neighbours = view.connected.get(node.id) ?? new Set()
  return doc.nodes
    .filter((other) => neighbours.has(other.id) && (role === 'actor' || roleOfNode(other) === 'actor'))
    .map((other) => {
      // Ports are asked for from caller to target, and the caller must be the agent. For a task
      // next to agent A the pair is [A, task], whichever of the two is selected.
      const [caller, target] = role === 'actor' ? [node, other] : [other, node]
      return {
        id: other.id,
        title: nodeTitle(other),
        kind: nodeKind(other) ?? roleOfNode(other),
        ports: effectivePorts(view, caller.id, target.id),
      }
    })
    .sort((a, b) => a.title.localeCompare(b.title))
}
