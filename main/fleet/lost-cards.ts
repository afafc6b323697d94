import { actorDeliverySurfaceOf } from '../../shared/canvas/delivery-surface.ts'
import { roleOfNode } from '../../shared/canvas/kinds.ts'
import { isFullyContained, isGroup } from '../../shared/canvas/regions.ts'
import type { CanvasDoc, CanvasNode } from '../../shared/canvas/types.ts'
import type { CanvasDocuments } from '../canvas/index.ts'

/** By the names of their canvases: cards that a machine works with, and that are missing here. */
export type LostCards = CanvasDocuments

/**
 * The programs of the machine that have no card on their canvas here, with what they are joined to, and the queues and the
 * like that its other agents use.
 */
export function lostCards(there: CanvasDocuments, here: CanvasDocuments, hostId: string): LostCards {
  const used = Array.from(there, ([canvasName, doc]) => {
    const isHere = knownOn(here.get(canvasName), hostId)
    const programs = doc.nodes.filter((node) => isOn(hostId, node) && programOf(node) !== undefined)
    const lost = programs.filter((node) => !isHere(node))
    const [byAny, byLost] = [joinedTo(doc, programs), joinedTo(doc, lost)]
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
    const edges = doc.edges.filter(({ fromNode, toNode }) => ids.has(fromNode) || ids.has(toNode))
    return [canvasName, { nodes, edges }] as const
  })
  return new Map(left.filter(([, { nodes }]) => nodes.length > 0))
}

/** A program may have got another card on its canvas, which is as good. */
function knownOn(doc: CanvasDoc | undefined, hostId: string): (node: CanvasNode) => boolean {
  const nodes = doc?.nodes ?? []
  const ids = new Set(nodes.map(({ id }) => id))
  const programs = new Set(nodes.filter((node) => isOn(hostId, node)).map(programOf))
  return (node) => (programOf(node) === undefined ? ids.has(node.id) : programs.has(programOf(node)))
}

/**
 * A canvas with its lost cards. An agent has the same program on all canvases, so that which the machine runs counts for
 * its other cards, too.
 */
export function withCards(doc = NOTHING, canvasName: string, lost: LostCards): CanvasDoc {
  const cards = lost.get(canvasName) ?? NOTHING
  const lostIds = new Set(cards.nodes.map(({ id }) => id))
  const running = new Map(
    [...lost.values()].flatMap(({ nodes }) => nodes.map((node) => [programOf(node), node])),
  )
  const isSame =
    cards === NOTHING && !doc.nodes.some((node) => programOf(node) && running.has(programOf(node)))
  if (isSame) return doc
  const others = doc.nodes
    .filter(({ id }) => !lostIds.has(id))
    .map((node) => {
      const { entity, host, terminal } = (programOf(node) && running.get(programOf(node))?.devev) || {}
      return terminal ? { ...node, devev: { ...node.devev, entity, host, terminal } } : node
    })
  const nodes = [...others, ...cards.nodes]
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
