/*
 * Follows stoppages from their sources down to the agents behind them, and back up again. Most
 * checks share one chain in which S stops A and A stops B, with a few bystanders around it. The
 * graph is derived from the document, except in the check that hands in a graph which no longer
 * fits. Cones, ranking, waiting paths and selection marks are thus compared on the same facts.
 */
import { describe, expect, it } from 'vitest'
import { executionGraphContextFromActorRefs } from './edge-criteria.ts'
import { deriveExecutionGraph } from './execution-graph.ts'
import { agent, canvas, edge, note, queue, seatOf, task } from './fixtures.ts'
import { impactCone } from './impact-cone.ts'
import {
  edgeImpactClass,
  formatWaitingOnLines,
  nodeImpactClass,
  selectionImpact,
  waitingOnPath,
} from './selection-impact.ts'
import { formatRankedStoppageLine, rankStoppageSeeds } from './stoppage-rank.ts'
import type { CanvasDoc } from './types.ts'

const unproved = { criteria: { mode: 'proof', step: 'x' } } as const
const context = executionGraphContextFromActorRefs(
  'factory',
  ['S', 'A', 'B'].map((id) => seatOf(id)),
)
const coneOf = (doc: CanvasDoc, root: string) => impactCone(doc, deriveExecutionGraph(doc, context), root)

/**
 * The edges from lead and n carry no criteria, so they join the chain without stopping B.
 */
const chain = canvas(
  [agent('S', { flags: ['blocker'] }), agent('A'), agent('B'), agent('lead'), agent('idle'), note('n')],
  [edge('S', 'A', unproved), edge('A', 'B', unproved), edge('lead', 'B'), edge('n', 'B')],
)

describe('a chain of stopped agents', () => {
  it.each(['S', 'A', 'B'])('is one cone from %s', (root) => {
    // The root may sit anywhere in the chain. From B the walk climbs over A to the flagged S, then
    // comes down again and collects all three.
    const cone = coneOf(chain, root)
    expect([...cone.nodeIds].sort()).toEqual(['A', 'B', 'S'])
    expect([...cone.edgeIds].sort()).toEqual(['A>B', 'S>A'])
    // Both lead and n touch the cone from outside, but a note is not an agent and so is no lead.
    expect([...cone.attentionLeadIds]).toEqual(['lead'])
  })

  it('leads back to its nearest source', () => {
    expect(coneOf(chain, 'S').pathToSeed('B')).toEqual(['B', 'A', 'S'])
    // A stops B itself, so as root it is an apex too, and the path ends there instead of going on
    // to S.
    expect(coneOf(chain, 'A').pathToSeed('B')).toEqual(['B', 'A'])
    expect(coneOf(chain, 'S').pathToSeed('lead')).toEqual([])
  })

  // Neither idle nor n is blocked or stops anything, and gone is not in the document, so no apex
  // is found.
  it.each(['idle', 'n', 'gone'])('does not reach %s', (root) =>
    expect(coneOf(chain, root).nodeIds.size).toBe(0),
  )

  it('ranks its sources', () => {
    const ranked = rankStoppageSeeds(chain, deriveExecutionGraph(chain, context))
    const options = {
      titleOf: (id: string) => id.toUpperCase(),
      occupancyByNodeId: new Map([['lead', 'gone']]),
    }
    expect(ranked.map((stoppage) => formatRankedStoppageLine(stoppage, options))).toEqual([
      'A · stops 3 · leads: LEAD (unstaffed)',
      'blocker · stops 3 · leads: LEAD (unstaffed)',
    ])
    // The cone of S has one seed reason, the wait of A on S>A. The flag on S is left out, because
    // no flagged apex stands before S.
    expect(ranked.map(({ clearAction }) => clearAction)).toEqual([
      'clear: missing proof step "x"',
      'clear: missing proof step "x"',
    ])
  })

  it('tells what a node waits for', () => {
    const graph = deriveExecutionGraph(chain, context)
    expect(formatWaitingOnLines(waitingOnPath(chain, graph, 'B'), chain)).toEqual([
      'B · missing proof step "x"',
      'A · missing proof step "x"',
      'S · seed',
    ])
    expect(waitingOnPath(chain, graph, 'idle')).toEqual({ nodeId: 'idle', hops: [] })
  })
})

it('names the task that would clear a queue', () => {
  const doc = canvas(
    [queue('T', [task('1', 'input-required'), task('2', 'auth-required', 'A')]), agent('A')],
    [edge('T', 'A', { criteria: { mode: 'tasks' } })],
  )
  const [stoppage] = rankStoppageSeeds(doc, deriveExecutionGraph(doc, context))
  // The queue counts among the 2 stops although it cannot be blocked itself: it is the apex of the
  // cone.
  expect(stoppage).toMatchObject({ seedBrief: '1 task', stops: 2, clearAction: 'settle: Do 2' })
})

it('stays sound when the graph knows edges that the document has lost', () => {
  const reason = { kind: 'edge', edgeId: 'old', fromNodeId: 'n', detail: 'old wait' } as const
  const execution = {
    phaseByEdgeId: { old: 'blocks' },
    detailByEdgeId: { old: 'old wait' },
    blocked: ['A', 'gone'],
    blockedEdgeIds: ['old'],
    reasonsByNodeId: { A: [reason, { ...reason, edgeId: 'older', fromNodeId: 'gone' }] },
  } as const
  // Plain objects inherit the name constructor, so a careless lookup by this node id would find a
  // function instead of nothing.
  const doc = canvas([agent('A'), note('n')], [edge('constructor', 'A')])
  const impact = selectionImpact(doc, 'A', execution, context)
  // No document edge matches the blocked one, so the sources come from the reasons of A: n becomes
  // the apex and gone is dropped. Nothing leads from n to A, so the selected node stays outside.
  expect([...impact.cone.nodeIds]).toEqual(['n'])
  expect(impact.seedLabel).toBe('1 in cone · stoppage')
})

describe('a selection', () => {
  const { active, cone, seedLabel } = selectionImpact(chain, 'A', undefined, context)

  it('marks its cone', () => {
    expect(['A', 'B', 'lead', 'idle'].map((id) => nodeImpactClass(active, cone, id))).toEqual([
      'impact-in impact-root',
      'impact-in',
      'impact-lead',
      undefined,
    ])
    expect(['A>B', 'n>B'].map((id) => edgeImpactClass(active, cone, id))).toEqual([
      'impact-edge-in',
      undefined,
    ])
    expect(nodeImpactClass(false, cone, 'A')).toBeUndefined()
  })

  it('is labelled with its size and the first reason', () => {
    // The waits on S>A and A>B read alike but are kept apart by edge id, so one is shown and the
    // other becomes +1.
    expect(seedLabel).toBe('3 in cone · missing proof step "x" · +1')
    expect(selectionImpact(chain, 'idle', undefined, context)).toMatchObject({ active: false, seedLabel: '' })
    expect(selectionImpact(chain, '', undefined, context)).toMatchObject({ active: false, seedLabel: '' })
  })
})
