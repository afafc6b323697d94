/*
 * Checks admission against one shared canvas whose nodes and edges are laid out so that different
 * checks give the answer. The document is turned into a capability view once, and the table asks
 * that view about caller, target and port, expecting either "granted" or the exact refusal text. A
 * last test takes a placement out of a copy of the view to reach the refusal that the canvas
 * itself does not produce.
 */
import { expect, it } from 'vitest'
import { admitPure } from './admission.ts'
import { canvasDocToCapabilityView } from './capability-view.ts'
import { agent, canvas, edge, note, queue, region } from './fixtures.ts'
import type { Port } from './types.ts'

/**
 * Far enough to the right to leave the region. Nodes without this offset count as its members,
 * which is why "note" is a co-member of "agent" while "stranger" cannot even see "queue".
 */
const outside = { x: 5000 }
const page = note('page', { entity: { kind: 'page' } }, outside)
/**
 * Some pairs have two edges on purpose. "listed" has one port list in each direction, and the two
 * add up: tasks.list and tasks.claim pass, tasks.update does not. "both" has one edge with a list
 * and one without, and the edge without a list opens the pair. The edge to "ghost" leads to a node
 * that does not exist.
 */
const doc = canvas(
  [
    region('region'),
    agent('agent'),
    agent('friend'),
    agent('stranger', {}, outside),
    agent('box-a', { host: 'a' }, outside),
    agent('box-b', { host: 'b' }, outside),
    queue('queue'),
    queue('listed', [], outside),
    queue('both', [], outside),
    note('far', { entity: { kind: 'task' }, host: 'a' }, outside),
    note('watcher', { entity: { kind: 'watcher' } }, outside),
    note('note'),
    page,
  ],
  [
    edge('queue', 'agent'),
    edge('agent', 'friend', { ports: ['msg.send'] }),
    edge('agent', 'stranger', { ports: [] }),
    edge('box-a', 'box-b', { ports: ['msg.send'] }),
    edge('agent', 'listed', { ports: ['tasks.list'] }),
    edge('listed', 'agent', { ports: ['tasks.claim'] }),
    edge('agent', 'both', { ports: ['tasks.list'] }),
    edge('both', 'agent'),
    edge('agent', 'page', { ports: ['tasks.list'] }),
    edge('agent', 'far'),
    edge('watcher', 'queue'),
    edge('agent', 'ghost'),
  ],
)
const view = canvasDocToCapabilityView(doc)

// Messages between agents need the port named on the edge: an empty list, as towards "stranger",
// or the caller itself as target is not enough. Naming a port does not suffice either, since
// "page" refuses the tasks.list that its edge names. For "ghost" and "gone" the caller is
// reported, because it is looked up first.
it.each<[caller: string, target: string, port: Port, answer: string]>([
  ['agent', 'queue', 'tasks.claim', 'granted'],
  ['agent', 'far', 'tasks.claim', 'granted'],
  ['agent', 'friend', 'msg.send', 'granted'],
  ['agent', 'friend', 'msg.list', 'port "msg.list" is not granted on edge agent → friend'],
  ['agent', 'stranger', 'msg.send', 'port "msg.send" is not granted on edge agent → stranger'],
  ['agent', 'agent', 'msg.send', 'port "msg.send" is not granted on edge agent → agent'],
  ['agent', 'listed', 'tasks.list', 'granted'],
  ['agent', 'listed', 'tasks.claim', 'granted'],
  ['agent', 'listed', 'tasks.update', 'port "tasks.update" is not granted on edge agent → listed'],
  ['agent', 'both', 'tasks.claim', 'granted'],
  ['agent', 'page', 'browser.automate', 'port "browser.automate" is not granted on edge agent → page'],
  ['agent', 'page', 'tasks.list', 'port "tasks.list" is not granted on edge agent → page'],
  ['watcher', 'queue', 'tasks.list', 'role law denies scheduler → sink for port "tasks.list"'],
  ['ghost', 'gone', 'msg.send', 'unknown node "ghost"'],
  ['agent', 'ghost', 'msg.send', 'unknown node "ghost"'],
  [
    'agent',
    'note',
    'msg.send',
    'region co-member "note" is visible but has no edge from "agent" — ports require a connected edge',
  ],
  [
    'stranger',
    'queue',
    'tasks.list',
    'target "queue" is not visible from "stranger" — no edge and not region co-members',
  ],
  [
    'box-a',
    'box-b',
    'msg.send',
    'route denied station(a) → station(b): cross-runtime actions require a Ruvoded Center route (Station↔Station is not representable as a grant)',
  ],
])('%s on %s for %s: %s', (caller, target, port, answer) => {
  const admission = admitPure(view, caller, target, port)
  expect(admission._tag === 'Granted' ? 'granted' : admission.message).toBe(answer)
})

it('refuses what the view cannot place', () => {
  // Only the placement entry goes. The node and its edge stay in the view, so the request passes
  // the earlier checks and stops at placement.
  const placement = new Map([...view.placement].filter(([id]) => id !== 'queue'))
  const stale = { ...view, placement }
  expect(admitPure(stale, 'agent', 'queue', 'tasks.list')).toMatchObject({
    reason: 'placement_unknown',
    message: 'placement unknown for "queue" — fail closed (stale or missing projection)',
  })
})
