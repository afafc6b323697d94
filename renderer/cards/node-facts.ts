import type { CanvasNode } from '../../shared/canvas/types.ts'
import { listedSubsystems } from '../app/subsystem-parts.ts'
import type { NodeFacts } from './card-contract.ts'
import { withFlags } from './occupancy.ts'

/** What the subsystems know of a node, and what the operator's flags say of it. */
export function useNodeFacts(node: CanvasNode): NodeFacts {
  // The list stays the same while the page lives, and so do the hooks.
  const facts = listedSubsystems().map(({ useFacts }) => useFacts?.(node))
  return {
    clue: withFlags(facts.find((known) => known?.clue)?.clue, node.devev?.flags),
    herdrAgentStatus: facts.find((known) => known?.herdrAgentStatus)?.herdrAgentStatus,
    title: facts.find((known) => known?.title)?.title,
  }
}
