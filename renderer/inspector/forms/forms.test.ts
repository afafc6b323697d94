/*
 * Checks the plain functions behind the forms, without rendering anything: which ports an edge
 * grants, what a node reaches through all its edges, and how the drafts of watchers and region
 * defaults turn into stored values. The last two run draft and result through the same stripping
 * of empty values that belongs to the document, so the expectations show what would be kept.
 */
import { expect, test } from 'vitest'
import { agent, canvas, edge, note, queue } from '../../../shared/canvas/fixtures.ts'
import { nodeKind } from '../../../shared/canvas/kinds.ts'
import type { DevevWatch, Port } from '../../../shared/canvas/types.ts'
import { stripEmptyRegionDefaults } from '../../../shared/canvas/region-defaults.ts'
import { grantsBetween } from '../../app/document/edge-grants.ts'
import { stripEmptyWatch } from '../../app/document/setters.ts'
import { reachOf } from './node-capability-inventory.tsx'
import { defaultsOf, draftsOf } from './region-defaults.tsx'
import { watchDraftOf, watchOf } from './watch-draft.ts'
import type { WatchDraft } from './watch-draft.ts'

// Each expected string is one grant: the caller's kind, then its ports. The second row shows that
// the mask's order does not matter, as msg.send is listed first and comes out last, and that
// browser.automate is dropped because a task does not offer it. Two agents yield two grants, one
// for each direction.
test.each<[string, string, Port[] | undefined, readonly string[]]>([
  ['agent', 'task', undefined, ['agent: tasks.list tasks.claim tasks.update msg.list msg.send']],
  ['agent', 'task', ['msg.send', 'tasks.list', 'browser.automate'], ['agent: tasks.list msg.send']],
  ['agent', 'page', ['tasks.list'], ['agent: ']],
  ['agent', 'page', undefined, ['agent: browser.automate']],
  ['agent', 'agent', undefined, ['agent: ', 'agent: ']],
  ['agent', 'agent', ['msg.send'], ['agent: msg.send', 'agent: msg.send']],
  ['agent', 'timer', undefined, ['agent: ']],
])('an edge between %s and %s with %j, whichever end it was drawn from', (one, other, ports, said) => {
  const a = note('a', { entity: { kind: one } })
  const b = note('b', { entity: { kind: other } })
  // Both directions must give the same result, so the caller is found by the kinds of the nodes
  // and not by where the edge starts.
  for (const [from, to] of [
    [a, b],
    [b, a],
  ] as const) {
    const grants = grantsBetween(from, to, [edge(from.id, to.id, { ports })])
    expect(grants.map((grant) => `${nodeKind(grant.caller)}: ${grant.ports.join(' ')}`)).toEqual(said)
  }
})

test('agents reach and queues are reached, whatever way the edges run; one open edge is enough', () => {
  const [me, tasks, page] = [agent('me'), queue('tasks'), note('page', { entity: { kind: 'page' } })]
  // Two edges join the agent and the queue, one limited to msg.send and one open. The page hangs
  // on the queue only, and neither of those two is an agent.
  const doc = canvas(
    [me, tasks, page, note('note')],
    [
      edge('tasks', 'me', { ports: ['msg.send'] }),
      { ...edge('me', 'tasks'), id: 'second' },
      edge('tasks', 'page'),
      edge('me', 'note'),
    ],
  )
  const reach = (node: typeof me) => reachOf(doc, node).map(({ id, ports }) => [id, ports.length])
  // The five ports are the full default of the first table row, so the limited edge takes nothing
  // away, and the queue appears once despite two edges. The plain note is listed with no ports.
  expect(reach(me)).toEqual([
    ['note', 0],
    ['tasks', 5],
  ])
  expect(reach(tasks)).toEqual([['me', 5]])
  // Index 3 is the plain note. The agent lists it, but the note itself does not list the agent.
  expect(reachOf(doc, doc.nodes[3]!)).toEqual([])
})

// The rows cover trimming, number parsing and leftovers of other kinds. "1e2" becomes 100, " a, ,b
// " becomes a and b, and a blank state becomes "committed". The flag survives for the threshold
// kind and is dropped for the entered state, as is the value for glyphs_done.
test.each<[Partial<WatchDraft>, DevevWatch]>([
  [
    { kind: 'stat_threshold', key: ' scout ', stat: 'open', value: '1e2', flagOnUnsatisfied: true },
    {
      kind: 'stat_threshold',
      project: 'shop',
      source: 'hermes',
      key: 'scout',
      stat: 'open',
      op: 'gt',
      value: 100,
      flagOnUnsatisfied: true,
    },
  ],
  [
    { kind: 'glyphs_done', glyphIds: ' a, ,b ', value: 'x' },
    { kind: 'glyphs_done', project: 'shop', glyphIds: ['a', 'b'] },
  ],
  [
    { kind: 'glyphs_entered_state', state: ' ', flagOnUnsatisfied: true },
    { kind: 'glyphs_entered_state', project: 'shop', state: 'committed' },
  ],
])('a watcher keeps what its kind looks at: %j', (patch, watch) => {
  // The patch goes over a full draft, so the source and the operator expected in the first row
  // come from the draft's defaults, and the project from the node's name.
  const draft = watchDraftOf(note('w', { entity: { kind: 'watcher', name: 'shop' } }))
  expect(stripEmptyWatch(watchOf({ ...draft, ...patch }))).toEqual(watch)
})

test('the defaults of a region come back from their form as they went in', () => {
  // The null session is deliberate data: it has to survive the trip and not vanish as an empty
  // value.
  const defaults = {
    herdr: { host: 'box', session: null, tabId: 't' },
    page: { profile: 'personal' },
    paths: { local: '/work' },
  }
  // The paths are passed separately, since the drafts alone do not bring them back.
  expect(stripEmptyRegionDefaults(defaultsOf(draftsOf(defaults), defaults.paths))).toEqual(defaults)
  // What is typed there next would stand behind any text.
  expect(draftsOf({ herdr: { host: 'box', session: null } }).session).toBe('')
  // A blank host takes the session and the tab with it, although the tab is still filled in. With
  // no profile and no paths either, nothing is left to store.
  const withoutHost = { ...draftsOf(defaults), host: ' ', pageProfile: '' }
  expect(stripEmptyRegionDefaults(defaultsOf(withoutHost, undefined))).toBeUndefined()
})
