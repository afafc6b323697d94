/*
 * Drives the alert queue with made-up signals and explicit times, and checks which sounds are
 * played and which node gets selected. The queue, the times of the last sounds and the page state
 * are shared by the whole module, so they are reset before each test. A first observation sets the
 * baseline; what a later one adds can be heard. The last two tests pass plain data to the
 * collecting and fusing functions and touch no store.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { agent, canvas, region } from '../../../shared/canvas/fixtures.ts'
import type {
  HeldUp,
  MemberSeverity,
  MemberStatus,
  RegionRollup,
} from '../../../shared/ipc/records/factory.ts'
import { playAlert } from '../../app/alert-sounds.ts'
import { state$ } from '../../app/state.ts'
import { collectAlertSignals } from './alert-signals.ts'
import type { AlertSources } from './alert-signals.ts'
import { cycleAlertFocus, observeAlertSignals, resetAlertQueue } from './alerts.ts'
import { fuseRegionRollups } from './fuse-rollups.ts'

vi.mock(import('../../app/alert-sounds.ts'), async (original) => ({
  ...(await original()),
  playAlert: vi.fn(),
}))

/**
 * The padded numbers make the names sort in index order, which the queue falls back on when kind
 * and time are equal.
 */
const AGENTS = Array.from({ length: 20 }, (_, index) => `agent-${String(index).padStart(2, '0')}`)
const blocked = (...ids: readonly string[]) =>
  ids.map((id) => ({ id: `blocked:${id}`, kind: 'blocked' as const, nodeId: id }))
const permission = (id: string) => ({ id: `permission:${id}`, kind: 'permission' as const, nodeId: id })
/**
 * Empties the record as it reads it, so each call gives what was played since the one before. A
 * visit leaves a `cycle` there too.
 */
const heard = () =>
  vi
    .mocked(playAlert)
    .mock.calls.splice(0)
    .map(([id]) => id)
const visit = () => {
  cycleAlertFocus()
  return state$.getState().selectedNodeId
}

// The reset also forgets when each kind was last played. The tests count their times from near 0
// again, and a later time left over would make the difference negative, hence below the gap, and
// mute the sound.
beforeEach(() => {
  vi.stubGlobal('document', { querySelector: () => null })
  resetAlertQueue()
  heard()
  state$.setState({ doc: canvas(AGENTS.map((id) => agent(id))), selectedNodeId: '' })
})

// The queue does not exist before the first observation, so nothing counts as risen. No turn is
// set either, and the visit starts at the first item.
test('what is there from the start makes no sound, and Space still reaches it', () => {
  observeAlertSignals(blocked('agent-03'))
  expect(heard()).toEqual([])
  expect(visit()).toBe('agent-03')
})

test('twenty agents that are held up together are heard once, however they trickle in', () => {
  // An empty first look creates the queue, so that the agents after it count as new.
  observeAlertSignals([], 0)
  // The last of the twenty arrives at 1000 + 40 * 19 = 1760, only 760 ms after the sound at 1000
  // and so within the gap of 1500.
  AGENTS.forEach((_, index) => observeAlertSignals(blocked(...AGENTS.slice(0, index + 1)), 1000 + 40 * index))
  expect(heard()).toEqual(['blocked'])
  // The gap is kept per kind: the permission is heard although a blocked agent was heard 1000 ms
  // before.
  observeAlertSignals([...blocked(...AGENTS), permission('agent-07')], 2000)
  expect(heard()).toEqual(['permission'])
})

test('a second question in the same place is heard, and one that was answered is not', () => {
  const inbox = { id: 'permission:inbox', kind: 'permission', nodeId: 'agent-01' } as const
  observeAlertSignals([inbox], 0)
  // The first observation stands for level 1. Then 2 rises, 1 does not, 2 rises again and the last
  // 2 is no change: two sounds. Steps of 10 seconds keep the gap out of it.
  for (const [index, level] of [2, 1, 2, 2].entries())
    observeAlertSignals([{ ...inbox, level }], 10_000 * (index + 1))
  expect(heard()).toEqual(['permission', 'permission'])
})

test('an agent that is held up again later is heard again', () => {
  observeAlertSignals([], 0)
  // The empty observation in between drops the item, so at 61000 its level goes from 0 to 1 once
  // more.
  for (const at of [1000, 61_000]) {
    observeAlertSignals(blocked('agent-01'), at)
    observeAlertSignals([], at + 10)
  }
  expect(heard()).toEqual(['blocked', 'blocked'])
})

test('the order of the visits stays while agents are served and others come in', () => {
  observeAlertSignals([], 0)
  observeAlertSignals(blocked('agent-01', 'agent-02', 'agent-03', 'agent-04'), 1)
  expect([visit(), visit()]).toEqual(['agent-01', 'agent-02'])
  // The one just visited is served, the next one too, and two more urgent ones arrive.
  observeAlertSignals([permission('agent-09'), ...blocked('agent-01', 'agent-04', 'agent-08')], 2)
  // The turn was with agent-03, which is gone; the next one of the old order that is still present
  // is agent-04.
  expect(visit()).toBe('agent-04')
  // agent-04 is last in the new order, so the round starts over: the permission, then agent-08 as
  // the newer blocked one, then the two from time 1.
  expect([visit(), visit(), visit(), visit()]).toEqual(['agent-09', 'agent-08', 'agent-01', 'agent-04'])
})

test('what cannot be shown is passed over, and alone it goes nowhere', () => {
  observeAlertSignals([{ id: 'orphan:x::y', kind: 'orphan' }])
  // Without a node to go to, the function returns before it plays the `cycle` sound.
  expect(cycleAlertFocus()).toBe(false)
  expect(heard()).toEqual([])
})

const member = (nodeId: string, severity: MemberSeverity): MemberStatus => ({
  nodeId,
  label: nodeId,
  kind: 'agent',
  severity,
  reasons: [],
})
/**
 * The region takes the severity of its first member, so pass the worst one first. The zeros in the
 * counts are placeholders; fusing counts anew.
 */
const rollup = (regionId: string, ...members: MemberStatus[]): RegionRollup => ({
  regionId,
  label: regionId,
  severity: members[0]?.severity ?? 'idle',
  counts: { total: members.length, blocked: 0, attention: 0, working: 0 },
  members,
})

test('every reason to call the operator is found once', () => {
  const heldUp = (kind: HeldUp['kind'], canvasName: string, nodeId: string, agentId = nodeId): HeldUp => ({
    id: `${kind} ${nodeId}`,
    kind,
    canvasName,
    nodeId,
    agentId,
    who: nodeId,
    what: 'waits',
    todo: 'Go there.',
  })
  const sources: AlertSources = {
    doc: canvas([region('r'), agent('in'), agent('out'), agent('asks')]),
    rollups: [
      rollup('r', member('in', 'blocked')),
      rollup('r2', member('in', 'blocked'), member('x', 'idle'), member('asker', 'blocked')),
    ],
    execution: {
      blocked: ['out', 'x'],
      phaseByEdgeId: {},
      detailByEdgeId: {},
      blockedEdgeIds: [],
      reasonsByNodeId: {},
    },
    canvasName: 'factory',
    heldUp: [
      heldUp('asks', 'factory', 'asks', 'asker'),
      heldUp('asks', 'factory', 'asks'),
      heldUp('asks', 'shop', 'till'),
      heldUp('stands', 'factory', 'out'),
      heldUp('stands', 'factory', 'in'),
      heldUp('rests', 'factory', 'out'),
      heldUp('waits', 'shop', 'till'),
    ],
    panes: { pane: { agentStatus: 'Done' }, other: { agentStatus: 'working' } },
    orphaned: ['factory::r', 'old::gone'],
  }
  // `in` is blocked in two regions and listed once. `x` is idle in a region, which overrules the
  // execution's word, and `asker` is left out because it asks. The two `stands` entries are
  // already there as blocked. `till` and `pane` have no node on this canvas.
  expect(collectAlertSignals(sources)).toEqual([
    { id: 'blocked:in', kind: 'blocked', nodeId: 'in' },
    { id: 'blocked:out', kind: 'blocked', nodeId: 'out' },
    { id: 'permission:factory::asks', kind: 'permission', nodeId: 'asks', level: 2 },
    { id: 'permission:shop::till', kind: 'permission' },
    { id: 'herdr-done:pane', kind: 'herdr-done' },
    { id: 'orphan:factory::r', kind: 'orphan', nodeId: 'r' },
    { id: 'orphan:old::gone', kind: 'orphan' },
  ])
})

test('of what page and main process say of a node the worse counts, unless the page knows better', () => {
  const client = [rollup('r', member('a', 'working'), member('b', 'idle'), member('c', 'idle'))]
  const live = [
    rollup(
      'r',
      member('c', 'blocked'),
      member('a', 'blocked'),
      member('b', 'working'),
      member('moved', 'blocked'),
    ),
    rollup('deleted'),
    rollup('new'),
  ]
  // `moved` and `deleted` are known to the page but absent from its own rollups, so they are
  // dropped; only `new` is added.
  const known = ['r', 'a', 'b', 'c', 'moved', 'deleted']
  const fused = fuseRegionRollups(client, live, {
    isCurrent: (id) => id !== 'c',
    isNew: (id) => !known.includes(id),
  })
  expect(fused.map(({ regionId, severity }) => [regionId, severity])).toEqual([
    ['r', 'blocked'],
    ['new', 'idle'],
  ])
  // `a` and `b` take the worse word of the main process. `c` stays idle, since that word is not
  // current for it.
  expect(fused[0]!.members.map(({ nodeId, severity }) => [nodeId, severity])).toEqual([
    ['a', 'blocked'],
    ['b', 'working'],
    ['c', 'idle'],
  ])
  expect(fused[0]!.counts).toEqual({ total: 3, blocked: 1, attention: 0, working: 1 })
})
