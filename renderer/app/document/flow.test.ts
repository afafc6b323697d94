/*
 * Runs one small document, a queue with an edge to an agent plus a region, through `toFlow`: first
 * with everything derived from the document, then with a live execution laid over it, and last
 * with a shared cache. The cache test compares records by identity, because an unchanged record
 * must stay the same object.
 */
import { expect, it } from 'vitest'
import { executionGraphContextFromActorRefs } from '../../../shared/canvas/edge-criteria.ts'
import type { CanvasDoc, CanvasEdge } from '../../../shared/canvas/types.ts'
import { createFlowIdentityCache, toFlow } from './flow.ts'
import type { LiveExecution } from './flow.ts'
import { note, taskQueue } from './page.fixture.ts'

const context = executionGraphContextFromActorRefs('factory', [])
const agent = note('agent', { devev: { entity: { kind: 'agent', name: 'local:a' }, flags: ['blocker'] } })
const region = { id: 'region', type: 'group', x: 0, y: 0, width: 9, height: 9 } as const
/**
 * The id is a name that plain objects inherit, so looking it up in an empty `phaseByEdgeId`
 * without an own-property check would yield a function instead of nothing.
 */
const edge: CanvasEdge = {
  id: 'constructor',
  fromNode: 'queue',
  toNode: 'agent',
  fromSide: 'top',
  toEnd: 'arrow',
  devev: { kind: 'blocks' },
}
const doc: CanvasDoc = { nodes: [agent, taskQueue('queue', 'one'), region], edges: [edge] }

it('maps nodes and edges to the records of the field', () => {
  const { nodes, edges } = toFlow(doc, context, null)
  expect(nodes.map(({ zIndex, connectable, data }) => [zIndex, connectable, data.blocked])).toEqual([
    [1, true, true],
    [1, true, false],
    [0, false, false],
  ])
  expect(nodes[0]!.data.node).toBe(agent)
  expect(edges[0]).toMatchObject({
    source: 'queue',
    target: 'agent',
    sourceHandle: 's-top',
    targetHandle: 't-left',
    markerStart: undefined,
    markerEnd: { type: 'arrowclosed' },
    // The stored phase is only a mirror of an earlier one.
    data: { phase: 'relates', edge: { devev: { kind: 'relates' } } },
  })
  // The phase goes into a copy; the document's own edge must keep its stored kind.
  expect(edge.devev?.kind).toBe('blocks')
})

it('takes phases from the live execution where it has them, and never guesses who is blocked', () => {
  const live: LiveExecution = {
    phaseByEdgeId: { [edge.id]: 'blocks' },
    detailByEdgeId: {},
    blockedEdgeIds: [edge.id],
  }
  const { nodes, edges } = toFlow(doc, context, live)
  // Derived from the document the agent is blocked, but a live execution without a `blocked` list
  // yields an empty set.
  expect(nodes.some(({ data }) => data.blocked)).toBe(false)
  expect(edges[0]!.data).toMatchObject({ phase: 'blocks', rippling: true })
  expect(toFlow(doc, context, { phaseByEdgeId: {} }).edges[0]!.data).toMatchObject({
    phase: 'relates',
    rippling: false,
  })
})

it('builds only what changed', () => {
  const cache = createFlowIdentityCache()
  const first = toFlow(doc, context, null, cache)
  const edited = { ...doc, nodes: doc.nodes.with(1, taskQueue('queue', 'two')) }
  const second = toFlow(edited, context, null, cache)
  // Only the queue at index 1 was replaced, so its two neighbours come straight from the cache.
  expect(second.nodes.map((node, index) => node === first.nodes[index])).toEqual([true, false, true])
  expect(second.edges[0]).toBe(first.edges[0])

  const unblocked = toFlow(edited, context, { phaseByEdgeId: { [edge.id]: 'blocks' } }, cache)
  // The agent's node is untouched, yet its record is rebuilt: `blocked` goes from true to false
  // when the execution brings no list.
  expect(unblocked.nodes.map((node, index) => node === second.nodes[index])).toEqual([false, true, true])
  expect(unblocked.edges[0]).not.toBe(second.edges[0])

  // Ids that left the document must leave the cache too, or it would grow for as long as the field
  // is mounted.
  toFlow({ nodes: [region], edges: [] }, context, null, cache)
  expect([[...cache.nodes.keys()], cache.edges.size]).toEqual([['region'], 0])
})
