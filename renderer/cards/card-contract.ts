import type { NodeProps } from '@xyflow/react'
import type { ComponentType, ReactNode } from 'react'
import type { CanvasNode, HarnessId } from '../../shared/canvas/types.ts'
import type { FlowNode } from '../app/document/flow.ts'
import type { OccupancyClue } from './occupancy.ts'

/**
 * What the field and the cards on it know of each other.
 *
 * A card draws one record of the field: `data.node` is the document's own node (the same object as long as
 * nothing in it changed), `data.blocked` whether the execution graph holds it up, `selected` whether it is
 * the one selected node. Every card is wrapped in `memo` by the field and fills the box it is given:
 * `width: 100%; height: 100%`. It writes through the setters of `renderer/app/document` and through nothing else.
 *
 * A card of a node that can be connected draws eight handles, `s-` and `t-` followed by the side, centred on
 * the middle of each side, once the pointer has reached it. Regions have none.
 *
 * The field sets these global classes on itself, for the styles of cards to key on:
 * - `is-connecting`: an edge is being drawn; all source handles show
 * - `impact-mode`: an impact cone is shown; the field fades what is outside it
 * - `is-viewport-busy`: the view moves; the field stops all transitions and animations
 *
 * The element that answers a double-click on the card carries `data-double-click`: the Enter key goes there too.
 *
 * Inside a card, controls carry the classes `nodrag nopan` and what scrolls `nowheel`.
 */
export type CardProps = Pick<NodeProps<FlowNode>, 'id' | 'data' | 'selected'>

/** Each type of node has its own in `renderer/canvas/cards`. */
export type Card = ComponentType<CardProps>

/** Of the inside of a card, for the kinds of nodes that are more than their text or address. */
export interface EntityBodyProps {
  node: CanvasNode
  selected?: boolean
  /** The node's own rename is open; only herdr cards have one. */
  renaming?: boolean
  onRequestRename?: () => void
  onRenameDone?: () => void
}

/** Of what opens over the page for the work that a node keeps. */
export interface WorkDetailProps {
  node: CanvasNode
  onClose: () => void
}

/** What is known of the thing behind a node at this moment. */
export interface NodeFacts {
  /** Who works behind the node. If several subsystems know it, the first in their list counts. */
  readonly clue?: OccupancyClue
  /** How the host of a herdr pane calls what its agent does. */
  readonly herdrAgentStatus?: string
  /** What its card is called, if that is not the title of the node. */
  readonly title?: string
}

/** Of the columns beside the palette, where the host and the model of a new agent are chosen. */
export interface AgentCascadeMenuProps {
  readonly harness: HarnessId
  /** The row of the palette beside which the columns open. */
  readonly anchor: HTMLElement
  readonly initialHostId: string
  readonly initialAgentHostId: string
  /** Makes the agent and closes the palette, and the cascade with it. */
  readonly onSpawn: (choice: AgentSpawnChoice) => void
  /** Of the whole fly-out: the palette keeps it open, or closes it soon. */
  readonly onPointerEnter: () => void
  readonly onPointerLeave: () => void
}

export interface AgentSpawnChoice {
  readonly harness: HarnessId
  readonly profile?: string
  readonly model?: string
  readonly effort?: string
  /** Where the terminal runs. */
  readonly host: string
  /** The host key that names the agent. */
  readonly agentHost: string
}

/**
 * The fly-outs of the palettes stand in the page's own box, not in the palette's. They carry this attribute
 * on their outermost element, so that a press inside one does not count as a press beside the palette.
 */
export const PALETTE_SURFACE = { 'data-palette-surface': '' } as const

/** The bar under the field. */
export interface CommandBarProps {
  readonly minimap: ReactNode
  readonly tools: ReactNode
}
