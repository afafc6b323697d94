import { ACTOR_SEAT_ID_PATTERN } from '../work/decoders.ts'
import type { ActorRef } from '../work/types.ts'
import { roleOfNode } from './kinds.ts'
import type { CanvasNode, NodeRef } from './types.ts'

/** Gives the agent seat that stands behind a node, if there is exactly one. */
export type ActorRefResolver = (node: NodeRef) => ActorRef | undefined

/** A node that occurs twice is ambiguous and resolves to nothing. */
export function actorRefResolverFromProjection(actorRefs: readonly ActorRef[]): ActorRefResolver {
  const byNode = Map.groupBy(actorRefs, keyOf)
  return (node) => {
    const found = byNode.get(keyOf(node))
    return found?.length === 1 ? found[0] : undefined
  }
}

/** Trusts an answer only when it is well formed and about the node that was asked for. */
export function resolveCompiledActorRef(
  resolver: ActorRefResolver,
  canvasName: string,
  node: CanvasNode | undefined,
): ActorRef | undefined {
  if (node === undefined || roleOfNode(node) !== 'actor') return undefined
  const ref = resolver({ canvasName, nodeId: node.id })
  const isTrusted =
    ref !== undefined &&
    ref.canvasName === canvasName &&
    ref.nodeId === node.id &&
    ACTOR_SEAT_ID_PATTERN.test(ref.seatId) &&
    isReferable(canvasName) &&
    isReferable(node.id)
  return isTrusted ? ref : undefined
}

const isReferable = (name: string): boolean => name.length >= 1 && name.length <= 256
const keyOf = ({ canvasName, nodeId }: NodeRef): string => `${canvasName}\0${nodeId}`
