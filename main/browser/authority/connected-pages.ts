import { admitPure } from '../../../shared/canvas/admission.ts'
import { canvasDocToCapabilityView, type CapabilityView } from '../../../shared/canvas/capability-view.ts'
import { nodeKind } from '../../../shared/canvas/kinds.ts'
import { nodeRefOf } from '../../../shared/canvas/node-ref.ts'
import { byCodeUnits } from '../../../shared/canvas/text-order.ts'
import type { CanvasDoc, CanvasNode } from '../../../shared/canvas/types.ts'
import type { LiveDocument } from '../../canvas/index.ts'

export interface ConnectedPage {
  readonly ref: string
  readonly node: CanvasNode
}

/** Documents stay the same object until they change, and every request of an agent looks at them. */
const views = new WeakMap<CanvasDoc, CapabilityView>()

/** The pages that the edges of a canvas open to one of its agents. */
export function connectedPages({ canvasName, doc }: LiveDocument, agentId: string): readonly ConnectedPage[] {
  const view = views.get(doc) ?? canvasDocToCapabilityView(doc)
  views.set(doc, view)
  const neighbours = view.connected.get(agentId)
  return doc.nodes
    .filter((node) => neighbours?.has(node.id) && node.type === 'link' && nodeKind(node) === 'page')
    .filter(({ id }) => admitPure(view, agentId, id, 'browser.automate')._tag === 'Granted')
    .flatMap((node) => {
      const ref = nodeRefOf(canvasName, node.id)
      return ref === undefined ? [] : { ref, node }
    })
    .toSorted((a, b) => byCodeUnits(a.ref, b.ref))
}
