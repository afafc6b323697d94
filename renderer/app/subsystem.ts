import type { ComponentType } from 'react'
import type { CanvasNode } from '../../shared/canvas/types.ts'
import type { CommandBarProps, EntityBodyProps, NodeFacts, WorkDetailProps } from '../cards/card-contract.ts'
import type { NodeOwners } from './document/node-owners.ts'
import type { Point } from './document/placement.ts'
import type { Surface, SurfaceKind, Zone } from './workbench.ts'

/**
 * What the page knows of one of its subsystems, and all that it knows. The subsystem's folder exports one value
 * of this, and `subsystems.ts` lists it. What is not needed at the start comes in with `later`.
 */
export interface PageSubsystem {
  /** As the operator knows it. */
  readonly name: string
  /** Runs once the page is connected to the main process; answers how to stop. */
  readonly start?: () => () => void
  /** Its parts of the page. */
  readonly places?: Places
  /** What it does for nodes, by their kind. Several may share a kind, each with parts of its own. */
  readonly nodes?: NodeParts
  /** What it knows of the thing behind a node. A hook, which every card calls. */
  readonly useFacts?: (node: CanvasNode) => NodeFacts | undefined
  /** The work surfaces that it shows beside the canvas. */
  readonly surfaces?: { readonly [Kind in SurfaceKind]?: SurfacePart }
  /** Lets go of what nodes own when they are deleted. */
  readonly owners?: Partial<NodeOwners>
  /** Gets each key that no text field wants, the last in the list first. True: nobody else gets it. */
  readonly onKey?: (event: KeyboardEvent) => boolean
}

/** From the top of the window down. What lies over the field decides itself when it shows. */
export interface Places {
  /** Across the whole window. */
  readonly top?: ComponentType
  /** The node-graph field of the open canvas. */
  readonly field?: ComponentType
  /** On the field, where the hooks of its editor work. */
  readonly onField?: ComponentType
  /** Along the lower edge of the field. */
  readonly commandBar?: ComponentType<CommandBarProps>
  /** Over all of the field. */
  readonly stage?: ComponentType
  /** Right of the field. */
  readonly dock?: ComponentType
}

interface NodeParts {
  readonly agent?: ProgramPart & Pick<NodePart, 'Mark' | 'openChat'>
  readonly terminal?: ProgramPart & Pick<NodePart, 'create'>
  readonly herdr?: ProgramPart & Pick<NodePart, 'create'>
  readonly task?: WorkPart
  readonly requests?: WorkPart
  readonly artifacts?: WorkPart
  readonly page?: Pick<NodePart, 'Card' | 'open'>
  readonly watcher?: Pick<NodePart, 'Card'>
  readonly timer?: Pick<NodePart, 'Card'>
}

export type NodeKind = keyof NodeParts
type ProgramPart = Pick<NodePart, 'Card' | 'Toolbar' | 'open'>
type WorkPart = Pick<NodePart, 'Card' | 'Detail'>

export interface NodePart {
  /** The inside of its card. */
  readonly Card?: ComponentType<EntityBodyProps>
  /** Beside the caption of the card, for agents without a terminal. */
  readonly Mark?: ComponentType<{ node: CanvasNode }>
  /** Buttons above the selected card, when the node stands for a terminal or a pane. */
  readonly Toolbar?: ComponentType<{ node: CanvasNode }>
  /** Shows what the node stands for: a terminal, a pane, a page. */
  readonly open?: (node: CanvasNode) => void
  /** Talks to an agent without a terminal. */
  readonly openChat?: (node: CanvasNode) => void
  /** Opens over the page for the work that the node keeps. */
  readonly Detail?: ComponentType<WorkDetailProps>
  /** Asks what a new one needs to know and puts it there, by its top left corner. */
  readonly create?: (at: Point) => void
}

export interface SurfacePart {
  /** Without it the surface says that it is unavailable. */
  readonly Body?: ComponentType<SurfaceBodyProps>
  /** The name on its tab. A hook. */
  readonly useLabel: (id: string) => string
  /** Lets go of what it showed. What ran in it goes on running. */
  readonly close: (id: string) => void
}

export interface SurfaceBodyProps {
  readonly surface: Surface
  readonly zone: Zone
  /** Whether it stands in a pane. A parked surface goes on, out of sight. */
  readonly visible: boolean
  /** Brings the surface to the front of its zone, once the mouse button that is down is up. */
  readonly onActivate: () => void
}
