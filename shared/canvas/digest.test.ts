/*
 * Pins the digest text character by character, from an empty canvas through a small one to one
 * that fills all the sections. The expected strings fix the order of sections, the blank line
 * before each heading and the closing line break, so a change in wording has to be made here too.
 * The last test feeds in control characters to show that a label cannot start a line. All tests
 * share a resolver that knows the seat of Coder alone, which decides whose open tasks can block.
 */
import { expect, it } from 'vitest'
import type { SnapshotState } from '../ipc/records/factory.ts'
import { actorRefResolverFromProjection } from './actor-refs.ts'
import { digestCanvas } from './digest.ts'
import { agent, canvas, edge, inbox, note, queue, region, seatOf, task } from './fixtures.ts'
import type { LinkNode } from './types.ts'

const nothing: SnapshotState = { bundles: [] }
const resolveActorRef = actorRefResolverFromProjection([seatOf('Coder')])

// The three header lines and the physics counts appear even when everything is zero, while the
// other sections vanish for want of lines.
it('of an empty canvas', () => {
  expect(digestCanvas('factory', canvas([]), nothing, { resolveActorRef })).toBe(`canvas :: factory
nodes :: 0
edges :: 0

factory physics
roles :: actors=0 sinks=0 schedulers=0 geography=0
capabilities :: criteria=0 soft=0
`)
})

// The edge has neither kind nor criteria, so its label "feeds" stands in the arrow. Coder has no
// matching snapshot entity and reads "stale", and Plan has no entity and so no line under
// "entities".
it('of a note that feeds an agent', () => {
  const doc = canvas([note('Plan'), agent('Coder')], [edge('Plan', 'Coder', undefined, 'feeds')])
  expect(digestCanvas('factory', doc, nothing, { resolveActorRef })).toBe(`canvas :: factory
nodes :: 2
edges :: 1

factory physics
roles :: actors=1 sinks=0 schedulers=0 geography=1
capabilities :: criteria=0 soft=1

design
seats
  Coder :: empty
empty seats
  Coder :: empty
topology :: soft=1

entities
Coder :: agent
  hermes: stale

edges
Plan --feeds--> Coder
`)
})

it('of a canvas with everything on it', () => {
  // Moves a node far to the right, out of region R, so that R lists four members. Region E at
  // 20000 holds nothing and shows how an empty region prints.
  const outside = { x: 5000 }
  const docs: LinkNode = {
    id: 'Docs',
    type: 'link',
    ...outside,
    y: 0,
    width: 10,
    height: 10,
    url: 'https://docs.example',
    devev: { entity: { kind: 'page' } },
  }
  // The edges cover the ways a token is chosen. "asks" gives way to the edge's kind and "waits" to
  // its criteria, although both edges end up as plain "relates". The edge to "gone" has no node at
  // its end and prints the bare id. Inbox holds an open request of Scout, but Plan is a note
  // without a seat, so nothing blocks there.
  const doc = canvas(
    [
      region('R', { label: ' Build ' }),
      region('E', { x: 20_000 }),
      agent('Coder', { flags: ['attention'] }),
      agent('Reviewer', { flags: ['blocker', 'parked'] }),
      queue('Queue', [task('t1', 'input-required', 'Coder'), task('t2', 'completed')]),
      note('Plan'),
      agent('Scout', {}, outside),
      inbox('Inbox', [task('q1', 'input-required', 'Scout'), task('q2', 'completed', 'Scout')], outside),
      note(
        'Shelf',
        { entity: { kind: 'artifacts' }, artifacts: { items: [{ artifactId: 'a', parts: [] }] } },
        outside,
      ),
      note('Watch', { entity: { kind: 'watcher' } }, outside),
      note('Pane', { entity: { kind: 'herdr' } }, outside),
      docs,
    ],
    [
      edge('Queue', 'Coder', { criteria: { mode: 'tasks' } }),
      edge('Plan', 'Coder', undefined, 'feeds'),
      edge('Coder', 'Reviewer', { kind: 'relates' }, 'asks'),
      edge('Inbox', 'Plan', { criteria: { mode: 'tasks' } }, 'waits'),
      edge('Coder', 'gone'),
      edge('Scout', 'Queue'),
      edge('Shelf', 'Reviewer', { criteria: { mode: 'proof', step: 'lint' } }),
      edge('Shelf', 'Scout', { criteria: { mode: 'approval', step: 'ship' } }),
      edge('Plan', 'Reviewer', { criteria: { mode: 'proof', step: 'test' } }),
    ],
  )
  const fact = { source: 'hermes', kind: 'agent', updatedAt: '' } as const
  // The bundle failed yet still carries entities, so the source reads "down" while Coder shows its
  // stats. They are given as running, host, load and print in sorted order. Scout's entity is
  // marked stale and prints no stats.
  const snapshots: SnapshotState = {
    bundles: [
      {
        source: 'hermes',
        fetchedAt: '',
        ok: false,
        error: 'host down',
        entities: [
          { ...fact, key: 'local:Coder', stats: { running: 1, host: 'mini', load: 0.5 }, stale: false },
          { ...fact, key: 'local:Scout', stats: { running: 1 }, stale: true },
        ],
      },
    ],
  }
  // Recorded under Shelf, it clears the "lint" edge from there. The "test" edge from Plan finds no
  // stamp and goes on blocking Reviewer.
  const lint = {
    step: 'lint',
    seat: 'Coder',
    occupant: 'x',
    inputsHash: 'h',
    evidenceRefs: ['a', 'b'],
    ts: 0,
  }

  // Scout is left out of the occupancy map on purpose of the default: it must read "empty", while
  // Reviewer keeps the word "gone" and is listed among the empty seats as well.
  const digest = digestCanvas('factory', doc, snapshots, {
    resolveActorRef,
    stamps: new Map([['Shelf', [lint]]]),
    approvals: new Map([['ship', { step: 'ship', principal: 'human' }]]),
    occupancy: new Map([
      ['Coder', 'working'],
      ['Reviewer', 'gone'],
    ]),
  })
  // The counts can be checked against each other: 3 + 4 + 1 + 4 roles make 12 nodes, and 5
  // criteria with 4 soft edges make 9. The `${' '}` spells out the trailing space that a region
  // without members leaves.
  expect(digest).toBe(`canvas :: factory
nodes :: 12
edges :: 9

regions
Build :: Coder, Reviewer, Queue, Plan
unnamed region ::${' '}

region rollups
Build :: blocked · 4 members (2 blocked)
  Coder :: blocked · edge:1 need input · Do t1, flag:attention
  Reviewer :: blocked · flag:blocker, edge:missing proof step "test", seed:blocker flag on Reviewer, flag:parked
unnamed region :: idle · 0 members

factory physics
roles :: actors=3 sinks=4 schedulers=1 geography=4
capabilities :: criteria=5 soft=4

design
seats
  Coder :: working
  Reviewer :: gone
  Scout :: empty
empty seats
  Reviewer :: gone
  Scout :: empty
topology :: approval=1 proof=2 soft=4 tasks=2

completion
stamps
  lint · seat=Coder · edge=Shelf>Reviewer · refs=a,b
cleared
  proof edge Shelf>Reviewer · step=lint
  approval edge Shelf>Scout · step=ship

entities
Coder :: agent
  hermes: host=mini load=0.5 running=1
Reviewer :: agent
  hermes: stale
Queue :: task
  tasks: 1/2 settled
Scout :: agent
  hermes: stale
Inbox :: requests
  requests: 1/2 pending
Shelf :: artifacts
  artifacts: 1
Watch :: watcher
Pane :: herdr
https://docs.example :: page

edges
Queue --blocks(1 need input · Do t1)--> Coder
Plan --feeds--> Coder
Coder --relates--> Reviewer
Inbox --relates--> Plan
Coder --relates--> gone
Scout --relates--> Queue
Shelf --relates--> Reviewer
Shelf --relates--> Scout
Plan --blocks(missing proof step "test")--> Reviewer

blockers
Reviewer
blocked closure :: 2 nodes
Coder · 1 need input · Do t1
Reviewer · blocker flag on Reviewer

impact
Plan · stops 2 · leads: Coder
  seed: Plan
  clear: missing proof step "test"
1 task · stops 2 · leads: Reviewer, Scout
  seed: Queue
  settle: Do t1
blocker · stops 1 · leads: Coder
  seed: Reviewer
  clear: blocker flag

seeds
Queue
Inbox
Shelf
Watch

sources
hermes :: down (host down)
`)
})

// Each run of control characters becomes one space, so the two line breaks after "north" leave a
// single gap and "blockers" cannot pass for a heading. The escape character goes, but the
// printable "[31m" behind it stays.
it('gives no name a line of its own', () => {
  const doc = canvas([region('r', { label: 'north\n\nblockers\n\u001b[31mall' })])
  const digest = digestCanvas('factory', doc, nothing, { resolveActorRef })
  expect(digest.split('\n')).toContain('north blockers [31mall :: ')
})
