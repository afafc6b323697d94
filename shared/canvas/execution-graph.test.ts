/*
 * Checks four readings of small canvases: which agents stand still and why, what a region holds,
 * the text its agents are given, and the attention a node draws. The region text is composed from
 * a graph derived from the same document, so both describe one state. Expected arrays pin order as
 * well as content.
 */
import { expect, it } from 'vitest'
import { attentionOf } from './attention.ts'
import { executionGraphContextFromActorRefs } from './edge-criteria.ts'
import { deriveExecutionGraph } from './execution-graph.ts'
import { agent, canvas, edge, inbox, largeCanvas, note, queue, region, seatOf, task } from './fixtures.ts'
import { composeRegionExecutionContext } from './region-context.ts'
import { groupMembers } from './regions.ts'
import type { CanvasDoc, CanvasNode } from './types.ts'

const unproved = { criteria: { mode: 'proof', step: 'x' } } as const
const derive = (doc: CanvasDoc) =>
  deriveExecutionGraph(doc, executionGraphContextFromActorRefs('factory', [seatOf('a')]))

it('blocks agents alone, by their flag and by unmet edges', () => {
  const doc = canvas(
    [note('n', { flags: ['blocker'] }), agent('b'), agent('a', { flags: ['blocker'] }), queue('q')],
    [edge('n', 'b', unproved), edge('n', 'a', unproved), edge('n', 'q', unproved), edge('q', 'a', unproved)],
  )
  const graph = derive(doc)
  const detail = 'missing proof step "x"'
  expect([...graph.seedNodeIds]).toEqual(['a'])
  // Flags go in before edges, so a precedes b although n>b is the first edge. The flag on n counts
  // for nothing, since a note cannot be stopped.
  expect([...graph.blocked]).toEqual(['a', 'b'])
  // The edge n>q is unmet as well, but it ends at a queue, so it has the phase without being a
  // blocked edge.
  expect([...graph.blockedEdgeIds]).toEqual(['n>b', 'n>a', 'q>a'])
  expect(graph.phaseByEdgeId.get('n>q')).toBe('blocks')
  expect(graph.reasonsByNodeId.get('a')).toEqual([
    { kind: 'seed', detail: 'blocker flag on a' },
    { kind: 'edge', edgeId: 'n>a', fromNodeId: 'n', detail },
    { kind: 'edge', edgeId: 'q>a', fromNodeId: 'q', detail },
  ])
})

it('finds stoppages on the canvas that the benchmark measures', () => {
  const doc = largeCanvas()
  // Seats for all ids, so that the claimants which largeCanvas names by node id are known to the
  // context.
  const refs = doc.nodes.map(({ id }) => seatOf(id))
  const graph = deriveExecutionGraph(doc, executionGraphContextFromActorRefs('factory', refs))
  expect(graph.blocked.size).toBeGreaterThan(20)
})

it('holds a node in every region around it, and regions in none', () => {
  const at = (x: number) => ({ x, y: 0, width: 10, height: 10 })
  const doc = canvas([
    region('outer', { x: 0, y: 0, width: 100, height: 100 }),
    region('inner', { x: 0, y: 0, width: 50, height: 50 }),
    note('both', undefined, at(40)),
    note('border', undefined, at(90)),
    note('beyond', undefined, at(91)),
  ])
  // Touching the border still counts as inside: 40 + 10 = 50 and 90 + 10 = 100 fit, while 91 + 10
  // = 101 does not.
  expect([...groupMembers(doc)]).toEqual([
    ['outer', ['both', 'border']],
    ['inner', ['both']],
  ])
})

it('tells the agents of a region how it stands', () => {
  const brief = (id: string, text: string, item: ReturnType<typeof task>) => ({
    ...item,
    id,
    history: [{ messageId: id, role: 'user' as const, parts: [{ kind: 'text' as const, text }] }],
  })
  const items = [
    brief('1', 'Fix login', task('1', 'input-required', 'a')),
    brief('2', 'Write docs', task('2', 'completed')),
  ]
  const doc = canvas(
    [agent('a', {}, { text: 'Builder\nmore' }), queue('q', items, { text: 'Queue' }), inbox('r'), note('n')],
    [edge('q', 'a', { criteria: { mode: 'tasks' } }), edge('r', 'n', { criteria: { mode: 'tasks' } })],
  )
  const compose = (...members: string[]) =>
    composeRegionExecutionContext(doc, 'region', derive(doc), members).split('\n')

  // One of two tasks is completed, hence 1/2, and just the open one is named.
  expect(compose('a', 'q')).toEqual([
    'execution',
    'members :: Builder, Queue',
    'edges',
    'Queue --blocks(1 need input · Fix login)--> Builder',
    'blocked',
    'Builder :: 1 need input · Fix login',
    'tasks',
    'Queue :: 1/2 settled · [ ] Fix login',
  ])
  // One end among the members is enough for an edge to be listed: n is not a member.
  expect(compose('r')).toEqual([
    'execution',
    'members :: r',
    'edges',
    'r --relates--> n',
    'tasks',
    'r :: (empty)',
  ])
  expect(compose()).toEqual(['execution', 'members :: (none)'])
})

it.each<[CanvasNode, string]>([
  [queue('q'), 'empty'],
  [queue('q', [task('1', 'completed'), task('2', 'auth-required', 'a')]), 'fire'],
  [queue('q', [task('1', 'completed')]), 'ice'],
  [queue('q', [task('1', 'submitted')]), 'idle'],
  [inbox('r', [task('1', 'completed')]), 'ice'],
  [agent('blocked'), 'fire'],
  [agent('a', { flags: ['parked'] }), 'idle'],
  [agent('a', { flags: ['parked', 'attention'] }), 'fire'],
  [agent('a'), 'ice'],
  [note('n'), 'idle'],
  [note('n', { flags: ['blocker'] }), 'fire'],
])('%j draws the eye as %s', (node, attention) => {
  // The set holds the id of one row's agent, which therefore draws fire without a flag.
  expect(attentionOf(node, { blocked: new Set(['blocked']) })).toBe(attention)
})
