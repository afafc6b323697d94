import { actorDeliverySurfaceOf } from '../../shared/canvas/delivery-surface.ts'
import { roleOfNode } from '../../shared/canvas/kinds.ts'
import { isFullyContained, isGroup } from '../../shared/canvas/regions.ts'
import type { CanvasDoc, CanvasEdge, CanvasNode } from '../../shared/canvas/types.ts'
import type { CanvasDocuments } from '../canvas/index.ts'

/** By the names of their canvases: cards that a machine works with, and that are missing here. */
export type LostCards = CanvasDocuments

/**
 * The programs of the machine that have no card on their canvas here, with what they are joined to, and the queues and the
 * like that its other agents use. No program changes its machine: one that has a card on another is not its own.
 */
export function lostCards(there: CanvasDocuments, here: CanvasDocuments, hostId: string): LostCards {
  const cardsHere = [...here.values()].flatMap(({ nodes }) => nodes)
  const ofOthers = new Set(cardsHere.filter((node) => !isOn(hostId, node)).map(programOf))
  const used = Array.from(there, ([canvasName, told]) => {
    const isHere = knownOn(here.get(canvasName), hostId)
    const isProgram = (node: CanvasNode) => isOn(hostId, node) && programOf(node) !== undefined
    const isLost = (node: CanvasNode) => isProgram(node) && !isHere(node) && !ofOthers.has(programOf(node))
    const doc = withFreeIds(told, told.nodes.filter(isLost), here.get(canvasName))
    const lost = doc.nodes.filter(isLost)
    const [byAny, byLost] = [joinedTo(doc, doc.nodes.filter(isProgram)), joinedTo(doc, lost)]
    const isUsed = (node: CanvasNode) => {
      if (isGroup(node) || programOf(node) !== undefined) return isGroup(node) || lost.includes(node)
      return (
        byLost.has(node.id) || (roleOfNode(node) === 'sink' && (isOn(hostId, node) || byAny.has(node.id)))
      )
    }
    return [canvasName, { ...doc, nodes: doc.nodes.filter(isUsed) }] as const
  })
  return stillLost(new Map(used), here, hostId)
}

/** Another card may have got the id of a lost one since, and keeps it. */
function withFreeIds(doc: CanvasDoc, lost: readonly CanvasNode[], here = NOTHING): CanvasDoc {
  const taken = lost.filter(({ id }) => here.nodes.some((node) => node.id === id)).map(({ id }) => id)
  if (taken.length === 0) return doc
  const free = (id: string) => (taken.includes(id) ? `${id}-lost` : id)
  return {
    nodes: doc.nodes.map((node) => ({ ...node, id: free(node.id) })),
    edges: doc.edges.map((edge) => {
      const [fromNode, toNode] = [free(edge.fromNode), free(edge.toNode)]
      const isSame = fromNode === edge.fromNode && toNode === edge.toNode
      return isSame ? edge : { ...edge, id: `${edge.id}-lost`, fromNode, toNode }
    }),
  }
}

/** Those of them that are missing here now, each with its region. */
export function stillLost(lost: LostCards, here: CanvasDocuments, hostId: string): LostCards {
  const left = Array.from(lost, ([canvasName, doc]) => {
    const isHere = knownOn(here.get(canvasName), hostId)
    const missing = doc.nodes.filter((node) => !isHere(node))
    const cards = missing.filter((node) => !isGroup(node))
    const nodes = missing.filter(
      (node) => !isGroup(node) || cards.some((card) => isFullyContained(node, card)),
    )
    const ids = new Set(cards.map(({ id }) => id))
    const isCut = cutOff(here.get(canvasName), hostId)
    const edges = doc.edges.filter((edge) => ids.has(edge.fromNode) || ids.has(edge.toNode) || isCut(edge))
    return [canvasName, { nodes, edges }] as const
  })
  return new Map(left.filter(([, { nodes, edges }]) => nodes.length + edges.length > 0))
}

/** Without its edge to a queue a program that has its card cannot say that its task is done. */
function cutOff({ nodes, edges } = NOTHING, hostId: string): (edge: CanvasEdge) => boolean {
  const ids = new Set(nodes.map(({ id }) => id))
  const own = new Set(nodes.filter((node) => isOn(hostId, node) && programOf(node)).map(({ id }) => id))
  const ends = ({ fromNode, toNode }: CanvasEdge) => [fromNode, toNode].toSorted().join('\n')
  const joined = new Set(edges.map(ends))
  return (edge) => {
    const { fromNode, toNode } = edge
    const isOwn = own.has(fromNode) || own.has(toNode)
    return isOwn && ids.has(fromNode) && ids.has(toNode) && !joined.has(ends(edge))
  }
}

/** A program may have got another card on its canvas, which is as good. */
function knownOn(doc: CanvasDoc | undefined, hostId: string): (node: CanvasNode) => boolean {
  const nodes = doc?.nodes ?? []
  const ids = new Set(nodes.map(({ id }) => id))
  const programs = new Set(nodes.filter((node) => isOn(hostId, node)).map(programOf))
  return (node) => (programOf(node) === undefined ? ids.has(node.id) : programs.has(programOf(node)))
}

/**
 * A canvas with its lost cards beside its own. An agent has the same program on all canvases, so that which the machine
 * runs counts for its other cards, too.
 */
export function withCards(doc = NOTHING, canvasName: string, lost: LostCards): CanvasDoc {
  const cards = lost.get(canvasName) ?? NOTHING
  const running = new Map(
    [...lost.values()].flatMap(({ nodes }) => nodes.map((node) => [programOf(node), node])),
  )
  const isSame =
    cards === NOTHING && !doc.nodes.some((node) => programOf(node) && running.has(programOf(node)))
  if (isSame) return doc
  const own = doc.nodes.map((node) => {
    const { entity, host, terminal } = (programOf(node) && running.get(programOf(node))?.devev) || {}
    return terminal && host === node.devev?.host
      ? { ...node, devev: { ...node.devev, entity, terminal } }
      : node
  })
  const taken = new Set(own.map(({ id }) => id))
  const nodes = [...own, ...cards.nodes.filter(({ id }) => !taken.has(id))]
  const ids = new Set([...nodes, ...doc.edges].map(({ id }) => id))
  const edges = cards.edges.filter(
    ({ id, fromNode, toNode }) => ids.has(fromNode) && ids.has(toNode) && !ids.has(id),
  )
  return { ...doc, nodes, edges: [...doc.edges, ...edges] }
}

export const agentsAmong = (lost: LostCards): number =>
  new Set(
    [...lost.values()].flatMap(({ nodes }) =>
      nodes.flatMap((node) => actorDeliverySurfaceOf(node)?.bindingId ?? []),
    ),
  ).size

const NOTHING: CanvasDoc = { nodes: [], edges: [] }

const isOn = (hostId: string, { devev }: CanvasNode): boolean => devev?.host === hostId

const programOf = ({ devev }: CanvasNode): string | undefined =>
  devev?.terminal?.bindingId.trim() || undefined

function joinedTo({ edges }: CanvasDoc, nodes: readonly CanvasNode[]): ReadonlySet<string> {
  const ids = new Set(nodes.map(({ id }) => id))
  return new Set(
    edges.flatMap(({ fromNode, toNode }) => [
      ...(ids.has(fromNode) ? [toNode] : []),
      ...(ids.has(toNode) ? [fromNode] : []),
    ]),
  )
}
