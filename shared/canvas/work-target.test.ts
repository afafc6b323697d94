/*
 * Tests the admission of work operations and the listings that tell an agent about its
 * surroundings, all on one shared canvas that no test changes. Tables cover the verdicts and the
 * refusals for withheld operations, while whole error bodies are compared where the hints matter.
 * The last test reads the same canvas through the listing functions.
 */
import { describe, expect, it } from 'vitest'
import type { WorkErrorBody } from '../work/types.ts'
import { agent, canvas, edge, note, queue, region } from './fixtures.ts'
import { admitWorkTarget, connectedCapabilities, containingRegion, regionVisibility } from './work-target.ts'
import type { WorkOpName } from './work-operations.ts'

/**
 * The id "ghost" occurs only in edges and "gone" nowhere at all, which separates an unknown target
 * from an invisible one. The nodes at x 9000 lie outside both regions.
 */
const doc = canvas(
  [
    region('outer', { label: ' Build ', devev: { region: { instruction: ' Test first ' } } }),
    region('inner', { x: -5, y: -5, width: 500, height: 500 }),
    agent('agent', {}, { text: 'Builder' }),
    queue('queue', [], { text: 'Queue' }),
    agent('friend'),
    agent('far', { host: 'r1' }, { x: 9000 }),
    agent('farther', { host: 'r2' }, { x: 9000 }),
    note('inbox', { entity: { kind: 'requests' } }),
    note('note'),
    note('timer', { entity: { kind: 'timer' } }),
    queue('unseen', [], { x: 9000 }),
  ],
  [
    edge('agent', 'queue', { ports: ['tasks.list'] }),
    edge('agent', 'friend'),
    edge('far', 'farther', { ports: ['msg.send'] }),
    edge('inbox', 'agent'),
    edge('agent', 'note'),
    edge('timer', 'agent'),
    edge('agent', 'ghost'),
    edge('ghost', 'agent'),
  ],
)

// The operation onboard needs no port, so it passes on "unseen" without an edge or a shared
// region.
it.each<[op: WorkOpName, target: string, refusal: string | undefined]>([
  ['tasks.list', 'queue', undefined],
  ['request.escalate', 'inbox', undefined],
  ['onboard', 'unseen', undefined],
  ['tasks.claim', 'timer', 'ScopeError: node "timer" kind timer does not support tasks.claim'],
  ['tasks.claim', 'note', 'ScopeError: node "note" kind none does not support tasks.claim'],
  ['tasks.list', 'ghost', 'UnknownTarget: target "ghost" not found'],
  [
    'tasks.list',
    'gone',
    'ScopeError: target "gone" is not visible from "agent" — no edge and not region co-members',
  ],
])('%s on %s: %s', (op, target, refusal) => {
  const answer = admitWorkTarget(doc, 'agent', target, op)
  // The presence of a node marks success, and undefined then stands for no refusal.
  expect('node' in answer ? undefined : `${answer.type}: ${answer.message}`).toBe(refusal)
})

describe('errors tell the agent what to do', () => {
  it('about a node of the wrong kind', () => {
    // The expected list is empty because a timer offers no operation, and the strict comparison
    // also fails on a key that is present but undefined.
    expect(admitWorkTarget(doc, 'agent', 'timer', 'tasks.claim')).toStrictEqual({
      type: 'ScopeError',
      message: 'node "timer" kind timer does not support tasks.claim',
      details: {
        target: 'timer',
        caller: 'agent',
        expected: [],
        received: 'timer',
        hint: 'connect the caller to a node of the required kind',
        next_step: 'draw an edge in Orlend Ruvoded between the nodes',
        retryable: false,
        missing: 'compatible target kind',
      },
    })
  })

  // The edge to "friend" names no ports and msg.send is still refused, whereas "far" holds that
  // port and fails because its host is r1 and the other's is r2.
  it.each([
    ['agent', 'msg.send', 'agent', '"agent" cannot use msg.send on itself'],
    ['agent', 'msg.send', 'friend', 'the edge between "agent" and "friend" does not grant msg.send'],
    ['agent', 'tasks.claim', 'queue', 'the edge between "agent" and "queue" does not grant tasks.claim'],
    ['far', 'msg.send', 'farther', '"far" and "farther" are on two machines'],
  ] as const)('about what %s may not do: %s on %s', (caller, op, target, reason) => {
    // The cast assumes a refusal. Were the target admitted, message would be undefined and the
    // slice below would throw.
    const { message, details } = admitWorkTarget(doc, caller, target, op) as WorkErrorBody
    // Only the opening is compared, so the explanation after it can be reworded freely.
    expect(message.slice(0, reason.length)).toBe(reason)
    // An edge would not help, nor does the node lack the operation.
    expect(details).toStrictEqual({
      target,
      caller,
      next_step: 'do only what `orlend onboard` grants you',
      retryable: false,
    })
  })

  it('about a missing edge', () => {
    // The two share a region, so the queue is visible and the error asks for an edge only. Sharing
    // a region is not enough to use a node.
    expect(admitWorkTarget(doc, 'friend', 'queue', 'tasks.list')).toStrictEqual({
      type: 'ScopeError',
      message: 'missing edge between "friend" and "queue" — connect the nodes',
      details: {
        target: 'queue',
        caller: 'friend',
        hint: 'connect the nodes',
        next_step: 'draw an edge in Orlend Ruvoded between the nodes',
        retryable: false,
        missing: 'edge',
      },
    })
  })
})

it('tells an agent what it reaches, and what it only sees', () => {
  // Edges count in both directions: "inbox" and "timer" point at the agent and are listed. The
  // edges to "ghost" add nothing, as it has no node.
  expect(connectedCapabilities(doc, 'agent').map(({ id, summary }) => `${id}: ${summary}`)).toEqual([
    'friend: connected (no held grants)',
    'inbox: msg.list, msg.send, request.create',
    'note: connected (no held grants)',
    'queue: tasks.list',
    'timer: connected (no held grants)',
  ])
  // The agent is left out because "friend" has an edge to it.
  expect(regionVisibility(doc, 'friend').map(({ id }) => id)).toEqual(['inbox', 'note', 'queue', 'timer'])
  // The outer region is expected because it comes first in the node list.
  expect(containingRegion(doc, 'agent')).toEqual({ id: 'outer', label: 'Build', instruction: 'Test first' })
  expect(containingRegion(doc, 'unseen')).toBeUndefined()
})
