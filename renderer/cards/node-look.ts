import { attentionOf } from '../../shared/canvas/attention.ts'
import type { AttentionClass } from '../../shared/canvas/attention.ts'
import { nodeKind } from '../../shared/canvas/kinds.ts'
import type { CanvasNode, DevevFlag } from '../../shared/canvas/types.ts'
import { deriveOccupancy } from './occupancy.ts'
import type { Occupancy, OccupancyClue } from './occupancy.ts'

/** What the frame of a card tells of its node. */
export interface NodeLook {
  readonly flags: readonly DevevFlag[]
  /** The operator's flag, or a pane that says so itself. */
  readonly isBlocker: boolean
  /** Also when something else on the canvas holds the node up. */
  readonly shellBlocked: boolean
  readonly liveHerdrBlocked: boolean
  readonly occupancy: Occupancy
  /** The seat waits for the operator, who has not flagged it yet. */
  readonly seatWaits: boolean
  readonly attention: AttentionClass
  /** The flag that gives the frame its colour. */
  readonly primaryFlag?: DevevFlag
}

export const FLAG_HUES = { blocker: 'crimson', attention: 'amber', parked: 'violet' } as const satisfies {
  readonly [Flag in DevevFlag]: string
}

export function nodeBlockPresentation({
  node,
  graphBlocked,
  herdrAgentStatus,
}: {
  readonly node: CanvasNode
  readonly graphBlocked: boolean
  readonly herdrAgentStatus?: string
}): Pick<NodeLook, 'flags' | 'isBlocker' | 'shellBlocked' | 'liveHerdrBlocked'> {
  const flags = node.devev?.flags ?? []
  const liveHerdrBlocked = isHerdrCanvasNode(node) && herdrAgentStatus === 'blocked'
  const isBlocker = liveHerdrBlocked || flags.includes('blocker')
  return { flags, isBlocker, shellBlocked: graphBlocked || isBlocker, liveHerdrBlocked }
}

export const isHerdrCanvasNode = (node: CanvasNode): boolean =>
  node.devev?.herdr !== undefined || nodeKind(node) === 'herdr'

export function nodeLook(input: {
  readonly node: CanvasNode
  readonly graphBlocked: boolean
  readonly herdrAgentStatus?: string
  readonly clue?: OccupancyClue
  readonly nowMs?: number
}): NodeLook {
  const { node, graphBlocked, clue, nowMs = Date.now() } = input
  const block = nodeBlockPresentation(input)
  const occupancy = deriveOccupancy({ hasOccupant: false, ...clue, nowMs })
  const flagged = (flag: DevevFlag) => block.flags.includes(flag)
  const seatWaits = occupancy === 'attention' && !flagged('attention')
  return {
    ...block,
    occupancy,
    seatWaits,
    attention: attentionOf(node, { blocked: new Set(graphBlocked ? [node.id] : []) }),
    primaryFlag: block.isBlocker
      ? 'blocker'
      : flagged('attention') || seatWaits
        ? 'attention'
        : flagged('parked')
          ? 'parked'
          : undefined,
  }
}
