import type { NodeTypes } from '@xyflow/react'
import { memo } from 'react'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import type { Card } from '../../cards/card-contract.ts'
import { FileNode } from '../cards/file-node.tsx'
import { GroupNode } from '../cards/group-node.tsx'
import { LinkNode } from '../cards/link-node.tsx'
import { TextNode } from '../cards/text-node.tsx'
import { DevevEdge } from './devev-edge.tsx'

/** A card is drawn again only for what the contract names, so not while it is dragged. */
const card = (Part: Card) =>
  memo(Part, (a, b) => a.id === b.id && a.data === b.data && a.selected === b.selected)

/** Which card draws which type of node. The editor warns when this table is made anew. */
export const nodeTypes = {
  text: card(TextNode),
  file: card(FileNode),
  link: card(LinkNode),
  group: card(GroupNode),
} satisfies NodeTypes & { readonly [Type in CanvasNode['type']]: Card }

export const edgeTypes = { devev: DevevEdge }
