/*
 * Lets the operator search the nodes that this one has no outgoing edge to, pick one and draw the
 * edge. The document is narrowed in two steps, first to unlinked nodes and then to those that
 * match the query, and the choice is derived from what is left on every render. Submitting adds
 * the edge, tells the parent and then takes care of the focus.
 */
import { useState } from 'react'
import type { FormEvent } from 'react'
import { isWorkStoreKind, nodeKind } from '../../../shared/canvas/kinds.ts'
import type { CanvasDoc, CanvasNode } from '../../../shared/canvas/types.ts'
import { wakeLabel } from '../../app/document/edge-grants.ts'
import { addEdge } from '../../app/document/edges.ts'
import { searchText, titlesToPick } from '../../app/document/node-text.ts'
import { focusCardOnceLost } from '../../app/selection.ts'
import { usePageState } from '../../app/state.ts'
import { Button } from '../../ui/button.tsx'
import { apart } from '../../ui/apart.ts'
import { FieldLabel, Input } from '../../ui/fields.tsx'
import { Select } from '../../ui/select.tsx'
import css from './form.module.css'

interface ConnectEditorProps {
  node: CanvasNode
  /** The edge is there. */
  onDone: () => void
}

/** Draws an edge from the node to one that is picked by name. */
export function ConnectEditor({ node, onDone }: ConnectEditorProps) {
  const doc = usePageState((state) => state.doc)
  const [query, setQuery] = useState('')
  // Holds the id picked in the list, not the effective choice. It outlasts a filter that hides its
  // node: pick b, type a name that leaves only a, and a is chosen; clear the text and b is chosen
  // again.
  const [target, setTarget] = useState('')
  const available = unlinkedNodes(doc, node.id)
  const wanted = query.trim().toLowerCase()
  // An empty query keeps every available node, since each string includes the empty one.
  const shown = available.filter((one) => searchText(one).includes(wanted))
  // Runs parallel to the shown nodes: the options below look titles up by index, so both must come
  // from the same list in the same order.
  const titles = titlesToPick(shown, doc)
  // When only one node has the typed name, it is chosen.
  const chosen =
    shown.find(({ id }) => id === target) ?? (wanted && shown.length === 1 ? shown[0] : undefined)
  // Decides only which hint stands under the list. The edge is created in the same way for every
  // kind.
  const kind = nodeKind(node)
  const wakes = chosen && wakeLabel(node, chosen)
  const create = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault()
    // The button is disabled without a choice, and this check holds the same rule for the handler
    // itself.
    if (!chosen) return
    addEdge({ source: node.id, target: chosen.id })
    onDone()
    // The new edge is selected, and the key that led here gone.
    focusCardOnceLost(node.id)
  }
  return (
    <form className={css.form} onSubmit={create}>
      <FieldLabel>
        {`find a node ${shown.length}/${available.length}`}
        <Input
          autoFocus
          aria-label="Find a node"
          placeholder="name, source, or binding"
          value={query}
          onChange={(event) => setQuery(event.target.value)}
        />
      </FieldLabel>
      {shown.length === 0 ? (
        <p className={css.note}>
          {available.length === 0 ? 'No unlinked nodes available.' : 'No nodes match this filter.'}
        </p>
      ) : (
        <FieldLabel>
          connect to
          <Select
            aria-label="Connect to node"
            placeholder="choose a node"
            value={chosen?.id ?? ''}
            options={[
              { value: '', label: 'choose a node' },
              ...shown.map((one, index) => ({
                value: one.id,
                label: withKind(titles[index]!, one),
              })),
            ]}
            onChange={setTarget}
          />
        </FieldLabel>
      )}
      <p className={css.note}>
        {kind === 'task' || kind === 'requests'
          ? 'From a tasks/requests node: edge auto-binds tasks criteria (blocks while needs input).'
          : 'Soft relates by default. Attach tasks criteria on the edge after connect.'}
      </p>
      {wakes && <p className={css.note}>{wakes}</p>}
      <Button type="submit" variant="primary" disabled={!chosen}>
        create edge
      </Button>
    </form>
  )
}

/** Queues, inboxes and libraries are called after their kind. */
const withKind = (title: string, node: CanvasNode): string =>
  isWorkStoreKind(nodeKind(node)) ? title : `${apart(title)} · ${nodeKind(node) ?? node.type}`

/**
 * Only edges that start at the source count as links. With an edge from b to a, the form on a
 * still offers b, and a second edge may run the other way. The source itself and groups are left
 * out. The set makes each lookup cheap, and parallel edges to one node count once.
 */
function unlinkedNodes({ nodes, edges }: CanvasDoc, sourceId: string): readonly CanvasNode[] {
  const linked = new Set(edges.filter(({ fromNode }) => fromNode === sourceId).map(({ toNode }) => toNode))
  return nodes.filter(({ id, type }) => id !== sourceId && type !== 'group' && !linked.has(id))
}
