/*
 * Builds canvas parts as plain objects with defaults that a test overrides where it matters.
 * Agents, queues and inboxes are all notes with a different entity, so they share size, position
 * and the id as text. Seats and task claims both derive from the node id, which is how a claim
 * made for a node matches the seat of that node.
 */
import type { ActorRef, Task } from '../work/types.ts'
import type {
  CanvasDoc,
  CanvasEdge,
  CanvasNode,
  DevevEdgeExtension,
  DevevNodeExtension,
  GroupNode,
  TextNode,
} from './types.ts'

// Nodes, edges and whole canvases for tests and benchmarks.

export const seatIdOf = (nodeId: string): string =>
  `seat_${Array.from(nodeId, (char) => char.charCodeAt(0).toString(16))
    .join('')
    .padEnd(64, '0')
    .slice(0, 64)}`

/**
 * The seat id depends on the node id alone, not on the canvas: a has the code 61 in hex, so its id
 * is seat_61 and 62 zeros.
 */
export const seatOf = (nodeId: string, canvasName = 'factory'): ActorRef => ({
  seatId: seatIdOf(nodeId),
  canvasName,
  nodeId,
})

/**
 * The order of the spreads matters: place can replace any default, the text included, and a given
 * devev wins over one in place.
 */
export const note = (id: string, devev?: DevevNodeExtension, place: Partial<TextNode> = {}): TextNode => ({
  id,
  type: 'text',
  x: 0,
  y: 0,
  width: 100,
  height: 50,
  text: id,
  ...place,
  ...(devev && { devev }),
})

export const agent = (id: string, devev: DevevNodeExtension = {}, place: Partial<TextNode> = {}): TextNode =>
  note(id, { entity: { kind: 'agent', name: `local:${id}` }, ...devev }, place)

export const queue = (id: string, items: readonly Task[] = [], place: Partial<TextNode> = {}): TextNode =>
  note(id, { entity: { kind: 'task' }, tasks: { items } }, place)

export const inbox = (id: string, items: readonly Task[] = [], place: Partial<TextNode> = {}): TextNode =>
  note(id, { entity: { kind: 'requests' }, requests: { items } }, place)

export const region = (id: string, place: Partial<GroupNode> = {}): GroupNode => ({
  id,
  type: 'group',
  x: -10,
  y: -10,
  width: 1000,
  height: 1000,
  ...place,
})

/**
 * The id comes from the two ends, so two edges between the same nodes in the same direction would
 * share one id.
 */
export const edge = (
  fromNode: string,
  toNode: string,
  devev?: DevevEdgeExtension,
  label?: string,
): CanvasEdge => ({
  id: `${fromNode}>${toNode}`,
  fromNode,
  toNode,
  ...(label !== undefined && { label }),
  ...(devev && { devev }),
})

/**
 * The claimant is a node id and is stored as its seat id. The brief has two lines, which lets
 * tests see that a title stops after the first.
 */
export const task = (id: string, state: Task['state'], claimant?: string): Task => ({
  id,
  state,
  ...(claimant !== undefined && { claimedBy: seatIdOf(claimant) }),
  history: [{ messageId: `${id}-brief`, role: 'user', parts: [{ kind: 'text', text: `Do ${id}\nat once` }] }],
})

export const canvas = (nodes: readonly CanvasNode[], edges: readonly CanvasEdge[] = []): CanvasDoc => ({
  nodes,
  edges,
})

/** Regions of 25 nodes: agents with their seats, task queues, pages and notes, joined as people join them. */
export function largeCanvas(nodeCount = 500, edgeCount = 800): CanvasDoc {
  const nodes = Array.from({ length: nodeCount }, (_, index): CanvasNode => {
    const id = `01JH${String(index).padStart(22, '0')}`
    const column = index % 25
    // Regions do not overlap: each runs from 20 above its row to 780 below it, and the next begins
    // at 880.
    const place = { x: column * 260, y: Math.floor(index / 25) * 900, width: 220, height: 84 }
    if (column === 0) {
      const area = { x: -20, y: place.y - 20, width: 7000, height: 800 }
      return region(id, { ...area, label: `Region ${index}`, devev: { region: { hold: true } } })
    }
    switch (index % 4) {
      case 0:
        // The claimant is the next node, normally an agent. At index 24 the next node is a region,
        // so that claim names no agent.
        return queue(
          id,
          [task(`t${index}`, 'input-required', `01JH${String(index + 1).padStart(22, '0')}`)],
          place,
        )
      case 1:
        return agent(id, { terminal: { bindingId: `b${id}`, harness: 'claude', sessionId: `s${id}` } }, place)
      case 2:
        return {
          id,
          type: 'link',
          ...place,
          url: `https://example.com/${index}`,
          devev: { entity: { kind: 'page' }, browser: { profile: 'work' } },
        }
      default:
        return note(id, undefined, { ...place, text: `# Note ${index}\n\nWhat has to be known about it.` })
    }
  })
  const edges = Array.from({ length: edgeCount }, (_, index): CanvasEdge => {
    // With 500 nodes the sources are multiples of 4, so queues or regions, and the targets lie 1
    // to 25 further on: edge 1 runs from node 4 to node 9.
    const from = nodes[(index * 4) % nodeCount]!
    const to = nodes[(index * 4 + 1 + 4 * (index % 7)) % nodeCount]!
    return {
      id: `edge-${index}`,
      fromNode: from.id,
      fromSide: 'right',
      toNode: to.id,
      toSide: 'left',
      toEnd: 'arrow',
      ...(index % 2 === 0 && {
        devev: { criteria: { mode: 'tasks' }, ports: ['tasks.list', 'tasks.claim'] },
      }),
    }
  })
  return { nodes, edges }
}
