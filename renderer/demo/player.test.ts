/*
 * Tests the player of demo takes against a bridge that only notes what it is sent, then the
 * document steps and the trailer's own data. Time is faked, so a take runs only as far as a test
 * advances the clock. Commands and records are collected in shared arrays that are renewed before
 * each test, and a take left running is stopped after it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { CanvasNode } from '../../shared/canvas/types.ts'
import type { DemoCommand, DemoEdl } from '../../shared/ipc/records/demo.ts'
import { replaceOrlendApi } from '../app/bridge.ts'
import { state$ } from '../app/state.ts'
import { applyDocOps, applyFlag } from './document-ops.ts'
import { demo$, startTake, stopTake } from './player.ts'
import type { DemoScenario } from './scenario.ts'
import { scenariosById } from './trailer.ts'

let commands: DemoCommand[] = []
let records: DemoEdl[] = []
let resets: (() => void)[] | undefined

beforeEach(() => {
  vi.useFakeTimers()
  commands = []
  records = []
  resets = undefined
  replaceOrlendApi({
    demoCommand: async (command) => {
      commands.push(command)
      // Once a test has set `resets`, every host reset waits here until the test calls its
      // function, which holds a take in its preparation.
      if (resets && command.kind === 'reset-host') await new Promise<void>((done) => resets!.push(done))
      return { ok: true }
    },
    demoWriteEdl: async (record) => {
      records.push(record)
      return { ok: true, path: '' }
    },
  })
})
afterEach(() => {
  // Comes before the real timers return, so that no take runs on into the next test.
  stopTake()
  vi.useRealTimers()
})

const note = (id: string): CanvasNode => ({ id, type: 'text', text: id, x: 0, y: 0, width: 10, height: 10 })
/**
 * At 120 beats a minute a beat lasts 500 ms, so these fall at 1500, 0 and 750 ms. They are out of
 * order on purpose of the test: the record below has them sorted.
 */
const scenario: DemoScenario = {
  id: 'short',
  title: '',
  bpm: 120,
  beats: [
    { at: 3, ops: [{ kind: 'hud', show: true }] },
    { at: 0, ops: [{ kind: 'add-nodes', nodes: [note('a'), note('b')] }] },
    {
      at: 1.5,
      ops: [
        { kind: 'select', nodeIds: ['b', 'a'] },
        { kind: 'add-edges', edges: [{ id: 'e', fromNode: 'a', toNode: 'b' }] },
        { kind: 'flag', nodeIds: ['a'], flag: 'blocker', on: true },
      ],
    },
  ],
}

test('every beat keeps its place on the grid, however late the one before was', async () => {
  startTake(scenario)
  await vi.advanceTimersByTimeAsync(0)
  expect(state$.getState().doc.nodes).toHaveLength(2)
  const { docVersion } = state$.getState()
  // One millisecond short of the second beat, so only the first has been played.
  await vi.advanceTimersByTimeAsync(749)
  expect(demo$.getState()).toEqual({ running: true, beat: 1, total: 3 })
  // The page was held up for 200 ms.
  const now = performance.now()
  // The clock stands at about 949 ms while the beat planned for 750 is played. `closeTo` with -1
  // allows 5 ms either way.
  const late = vi.spyOn(performance, 'now').mockImplementation(() => now + 200)
  await vi.advanceTimersByTimeAsync(1)
  late.mockRestore()
  // Three steps of one beat raise the version by one, and the first id selected becomes the single
  // selection.
  expect(state$.getState()).toMatchObject({
    docVersion: docVersion + 1,
    selectedNodeIds: ['b', 'a'],
    selectedNodeId: 'b',
    doc: { edges: [{ id: 'e' }], nodes: [{ devev: { flags: ['blocker'] } }, {}] },
  })
  await vi.advanceTimersByTimeAsync(2000)
  expect(demo$.getState()).toMatchObject({ running: false, beat: 3 })
  expect(records).toMatchObject([
    {
      scenarioId: 'short',
      entries: [
        { beat: 0, op: 'add-nodes:2', plannedMs: 0 },
        { beat: 1.5, op: 'select:2', plannedMs: 750, actualMs: expect.closeTo(950, -1) },
        { beat: 1.5, op: 'add-edges:1' },
        { beat: 1.5, op: 'flag:blocker:on:1' },
        { beat: 3, op: 'hud:on', plannedMs: 1500 },
      ],
    },
  ])
  // The last beat is on time again: the 200 ms were not passed on to it.
  const last = records[0]!.entries.at(-1)!
  expect(last.actualMs - last.plannedMs).toBeLessThan(1)
})

test('a take that was stopped while it prepared never comes back', async () => {
  resets = []
  startTake(scenario)
  stopTake()
  startTake(scenario)
  // Releases the waiting resets in the order they came, that of the stopped take first.
  for (const done of resets) done()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(records).toHaveLength(1)
  // Two nodes and not four: the first take has added nothing.
  expect(state$.getState().doc.nodes).toHaveLength(2)
})

test('a flag comes and goes without a trace', () => {
  const plain = note('a')
  const flagged = applyFlag(plain, 'parked', true)
  expect(flagged.devev).toEqual({ flags: ['parked'] })
  // `toBe` asks for the same object, so a flag set twice makes no new node.
  expect(applyFlag(flagged, 'parked', true)).toBe(flagged)
  expect(applyFlag(flagged, 'parked', false)).toEqual(plain)
  expect(applyFlag(plain, 'parked', false)).toBe(plain)
})

test('a node takes its edges along', () => {
  // Around the removed 'b' one edge comes in, one goes out and one passes by; just the last may
  // stay.
  const edges = [
    { id: 'in', fromNode: 'a', toNode: 'b' },
    { id: 'out', fromNode: 'b', toNode: 'c' },
    { id: 'past', fromNode: 'a', toNode: 'c' },
  ]
  const doc = { nodes: [note('a'), note('b'), note('c')], edges }
  expect(applyDocOps(doc, [{ kind: 'remove-nodes', ids: ['b'] }])).toEqual({
    nodes: [note('a'), note('c')],
    edges: [edges[2]],
  })
})

test('the trailer names only what stands on the canvas by then, and no card covers another', () => {
  const trailer = scenariosById['trailer-60']
  const known = new Map<string, CanvasNode>()
  for (const { at, ops } of trailer.beats) {
    // Played on an empty document, a beat leaves just what it adds itself.
    const doc = applyDocOps({ nodes: [], edges: [] }, ops)
    // Collected before the names are checked, so a beat may name the cards it adds. Later beats
    // know them too.
    for (const node of doc.nodes) known.set(node.id, node)
    // Gathers the ends of new edges and the ids in steps that have `nodeIds`, which may be
    // undefined.
    const named = [
      ...doc.edges.flatMap(({ fromNode, toNode }) => [fromNode, toNode]),
      ...ops.flatMap((op) => ('nodeIds' in op ? (op.nodeIds ?? []) : [])),
    ]
    expect(
      named.filter((id) => !known.has(id)),
      `beat ${at}`,
    ).toEqual([])
  }
  // Groups are left out, so a card may lie on one.
  const cards = [...known.values()].filter(({ type }) => type !== 'group')
  // Each card is compared with those after it, so a pair is looked at once.
  const covered = cards.flatMap((one, index) =>
    cards
      .slice(index + 1)
      .filter((other) => {
        // Twice the distance of the centres against the sum of the widths. Two cards 10 wide at 0
        // and 10 give 20 < 20, which is false: touching is allowed.
        const across =
          Math.abs(one.x + one.width / 2 - other.x - other.width / 2) * 2 < one.width + other.width
        const down =
          Math.abs(one.y + one.height / 2 - other.y - other.height / 2) * 2 < one.height + other.height
        // Cards side by side or one above the other share only one direction; covering takes both.
        return across && down
      })
      .map((other) => `${one.id} ${other.id}`),
  )
  expect(covered).toEqual([])
})
