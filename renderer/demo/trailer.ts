/*
 * Builds the trailer once, while the module loads. The upper part makes the cast: fixed nodes, 36
 * numbered panes and small result notes, each with a place of its own on one spiral. The script
 * below calls at, which gathers ops by beat in beatOps, and the last step sorts that map into the
 * scenario. Constants must therefore stand above the code that uses them, and each script line
 * above trailer60. Ids are derived from numbers, so later beats can name nodes that earlier ones
 * added.
 */
import type { CanvasNode, TextNode } from '../../shared/canvas/types.ts'
import { DEFAULT_STATION_HOST_ID } from '../../shared/canvas/station-hosts.ts'
import { DEMO_HOST } from '../../shared/ipc/records/demo.ts'
import type { Task } from '../../shared/work/types.ts'
import type { Point } from '../app/document/placement.ts'
import { GREEN, HUE } from '../ui/palette.ts'
import type { DemoOp, DemoScenario } from './scenario.ts'

/**
 * One night in a minute: a plan becomes a fleet of agents that work, get stuck, go on when they are helped, and finish.
 */
export const TRAILER_SCENARIO_ID = 'trailer-60'

const AGENTS = ['claude', 'codex', 'hermes', 'grok', 'gemini']
const SHORT_TASKS = ['Sign-in', 'Search', 'Checkout', 'Dark mode', 'Import', 'Offline', 'Speed', 'Backups']
const SNIPPETS = [
  'tests pass',
  'patch reviewed',
  'docs updated',
  'build signed',
  'bug closed',
  'page is faster',
  'links checked',
  'texts translated',
  'data migrated',
  'icons drawn',
  'backup verified',
  'ready to ship',
]

const pad = (n: number, width: number) => String(n).padStart(width, '0')
/**
 * Both ends are included: range(7, 10) gives 7, 8, 9, 10.
 */
const range = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, i) => from + i)

/** A spiral around the plan, on which nothing comes to lie on anything else. */
function pos(i: number): Point {
  // The radius grows with the square root, so the rings draw closer as the area grows and the
  // density stays about even. Index 0 lies at (540, 0), and index 3 is 680 from the centre at
  // (200, 0). Each index may be used once: panes take 0 to 29, the shower 30 to 69, the finale 70
  // to 189 and the last six panes 190 to 195.
  const [radius, angle] = [340 * Math.sqrt(i + 1), 2.399963 * i]
  return { x: 200 + Math.round(radius * Math.cos(angle)), y: Math.round(radius * Math.sin(angle)) }
}

// -------------------------------------------------------------------------------------------------------- cast

const text = (id: string, words: string, { x, y }: Point, width = 240, height = 100): TextNode => ({
  id,
  type: 'text',
  text: words,
  x,
  y,
  width,
  height,
})

const REGION = 'Release 2.0'
const PLAN = ['Finish the last features', 'Test every platform', 'Publish the release']

const region: CanvasNode = {
  id: 'demo-region',
  type: 'group',
  label: REGION,
  x: -120,
  y: -160,
  width: 900,
  height: 520,
}
const task: CanvasNode = {
  ...text('demo-task', PLAN.join('\n'), { x: 60, y: 150 }, 260, 160),
  devev: { entity: { kind: 'task' }, tasks: { items: PLAN.map(submitted) } },
}
const captain: CanvasNode = {
  ...text('demo-agent', 'Captain', { x: 420, y: 160 }, 240, 96),
  devev: { entity: { kind: 'agent', name: `${DEFAULT_STATION_HOST_ID}:captain` } },
}

/**
 * Called through map, so index starts at 0 while the ids start at 1: the first item is
 * "demo-task-i1" with the message "demo-msg-1".
 */
function submitted(words: string, index: number): Task {
  const id = `demo-task-i${index + 1}`
  const message = { messageId: `demo-msg-${index + 1}`, taskId: id, contextId: REGION }
  return {
    id,
    state: 'submitted',
    history: [{ ...message, role: 'user', parts: [{ kind: 'text', text: words }] }],
  }
}

interface Pane {
  readonly id: string
  readonly host: string
  readonly paneId: string
  readonly agent: string
  readonly label: string
  readonly node: CanvasNode
}
const HERDR = range(1, 36).map(herdrSpec)
/**
 * Pane numbers start at 1 and the array at 0. Numbers must lie within 1 to 36, as the assertion
 * hides a miss from the compiler.
 */
const panes = (numbers: readonly number[]) => numbers.map((n) => HERDR[n - 1]!)

/**
 * Everything about a pane follows from its number. For 7 the id is "demo-h07", the host is the
 * default one because 7 is odd, the pane is "w1:p07" and the label is "codex · Speed". Five agents
 * and eight tasks repeat as a pair only after 40, so the 36 labels all differ.
 */
function herdrSpec(n: number): Pane {
  const id = `demo-h${pad(n, 2)}`
  const host = n % 2 === 1 ? DEFAULT_STATION_HOST_ID : DEMO_HOST
  const paneId = `w1:p${pad(n, 2)}`
  const agent = AGENTS[(n - 1) % AGENTS.length]!
  const shortTask = SHORT_TASKS[(n - 1) % SHORT_TASKS.length]!
  const label = `${agent} · ${shortTask}`
  const binding = { host, session: null, workspaceId: 'w1', tabId: 'w1:t1', paneId, label }
  const node: CanvasNode = {
    // The last ones come when the first results lie there already.
    ...text(id, shortTask, pos(n <= 30 ? n - 1 : n + 159), 260, 110),
    color: HUE.cyan,
    devev: { entity: { kind: 'herdr' }, herdr: { ...binding, terminalId: `term-p${pad(n, 2)}` } },
  }
  return { id, host, paneId, agent, label, node }
}

/**
 * i picks the words, going round the list of snippets, and place picks the spot on the spiral; the
 * two are counted separately.
 */
const smallTextNode = (id: string, i: number, place: number): CanvasNode => ({
  ...text(id, SNIPPETS[i % SNIPPETS.length]!, pos(place), 200, 72),
  color: GREEN,
})
/**
 * Numbers 1 to 40 take places 30 to 69, right behind the first thirty panes.
 */
const showerBatch = (from: number, to: number) =>
  range(from, to).map((n) => smallTextNode(`demo-s${pad(n, 2)}`, n - 1, 29 + n))
/**
 * Numbers 1 to 120 take places 70 to 189. A longer finale would run into the places of panes 31 to
 * 36.
 */
const finaleBatch = (from: number, to: number) =>
  range(from, to).map((n) => smallTextNode(`demo-f${pad(n, 3)}`, n - 1, 69 + n))

// ------------------------------------------------------------------------------------------------------ script

const beatOps = new Map<number, DemoOp[]>()
/**
 * Several calls for one beat add up in the order they are made. Beat 32, for instance, gets its
 * camera move from one line and pane 7 from the next.
 */
function at(beat: number, ...ops: readonly DemoOp[]): void {
  beatOps.set(beat, [...(beatOps.get(beat) ?? []), ...ops])
}

const add = (...nodes: readonly CanvasNode[]): DemoOp => ({ kind: 'add-nodes', nodes })
/**
 * n only makes the edge id unique, so each call needs a number of its own.
 */
const join = (n: number, fromNode: string, toNode: string): DemoOp => ({
  kind: 'add-edges',
  edges: [{ id: `demo-e${n}`, fromNode, toNode }],
})
/**
 * Without nodeIds the key is left out altogether, which asks for all nodes.
 */
const fit = (
  nodeIds: readonly string[] | undefined,
  durationBeats: number,
  frame: { readonly padding?: number; readonly maxZoom?: number } = {},
): DemoOp => ({ kind: 'camera-fit', ...(nodeIds && { nodeIds }), durationBeats, ...frame })
/**
 * The duration comes before the zoom here: centre(420, 160, 4, 1.2) takes four beats and ends at
 * zoom 1.2.
 */
const centre = (x: number, y: number, durationBeats: number, zoom: number): DemoOp => ({
  kind: 'camera-center',
  x,
  y,
  zoom,
  durationBeats,
})
const blocker = (on: boolean, ...nodeIds: readonly string[]): DemoOp => ({
  kind: 'flag',
  nodeIds,
  flag: 'blocker',
  on,
})
const ids = (...numbers: readonly number[]) => panes(numbers).map(({ id }) => id)
/**
 * The op that adds the nodes must stay first: the beat that wakes pane 1 adds the node itself and
 * drops this op with slice(1), keeping just the pane command.
 */
const enter = (status: string, ...numbers: readonly number[]): DemoOp[] => [
  add(...panes(numbers).map(({ node }) => node)),
  ...panes(numbers).map(({ host, paneId, agent, label }): DemoOp => ({
    kind: 'herdr',
    command: { kind: 'ensure-pane', pane: { host, paneId, agent, label }, status },
  })),
]
/**
 * Changes the status of panes that enter has already set up; the nodes are not touched.
 */
const become = (status: string, ...numbers: readonly number[]): DemoOp[] =>
  panes(numbers).map(({ host, paneId }) => ({
    kind: 'herdr',
    command: { kind: 'set-status', host, paneId, status },
  }))

/** They finish in groups, one every half beat, the larger ones first. */
function finish(beat: number, groups: number, numbers: readonly number[]): void {
  let rest = numbers
  for (let left = groups; left > 0; left--) {
    const size = Math.ceil(rest.length / left)
    at(beat + (groups - left) / 2, ...become('done', ...rest.slice(0, size)))
    rest = rest.slice(size)
  }
}

// A plan is drawn.
at(
  0,
  { kind: 'hud', show: false },
  centre(120, 50, 0, 1.35),
  add(text('demo-t1', '# Tonight\nWe ship Release 2.0.', { x: 0, y: 0 })),
)
at(2, centre(160, 30, 6, 1.28))
at(4, add(text('demo-t2', '# Draw the work\nAgents do it.', { x: 320, y: -120 })))
at(8, add(region), fit([region.id], 4, { padding: 0.18 }))
at(12, add(task))
at(14, add(text('demo-t3', '# Stay in charge\nThey ask. You decide.', { x: 0, y: -120 })))
at(16, add(captain), join(1, task.id, captain.id), fit([task.id, captain.id], 3))
at(20, centre(420, 160, 4, 1.2))

// Agents wake.
at(
  24,
  add(...panes([1]).map(({ node }) => node)),
  join(2, captain.id, 'demo-h01'),
  ...enter('idle', 1).slice(1),
)
at(26, ...become('working', 1), fit([captain.id, ...ids(1)], 2))
at(28, ...enter('working', 2), join(3, captain.id, 'demo-h02'))
at(28.5, ...enter('working', 3), join(4, 'demo-h01', 'demo-h03'))
// Half a beat apart: panes 4, 5 and 6 come at 30, 30.5 and 31.
for (const n of [4, 5, 6]) at(28 + n / 2, ...enter('working', n))
at(32, fit(undefined, 4))
for (const n of range(7, 10)) at(28.5 + n / 2, ...enter('working', n))
at(36, ...enter('working', 11, 12), join(5, 'demo-h02', 'demo-h11'))
at(37, ...enter('working', 13, 14), join(6, 'demo-h04', 'demo-h13'))
at(38, ...enter('working', 15, 16))
at(40, fit(undefined, 4))
// Panes 17 to 24 come at 40 to 43.5, the first together with the camera move of beat 40.
for (const n of range(17, 24)) at(31.5 + n / 2, ...enter('working', n))

// Work flows.
at(44, fit(undefined, 8), add(...showerBatch(1, 10)))
at(46, add(...showerBatch(11, 20)), ...become('done', 3))
at(48, add(...showerBatch(21, 30)))
at(50, add(...showerBatch(31, 40)), ...become('done', 5))

// One gets stuck, and soon others cannot go on either.
at(52, ...become('blocked', 7), fit(ids(7), 1, { maxZoom: 1.6 }))
// The flagged notes come from the first shower batch at beat 44, so they exist by now.
at(54, ...become('blocked', 13, 2), blocker(true, 'demo-s03', 'demo-s07'), fit(ids(13, 2), 2))
at(56, ...become('blocked', 19, 5, 22), fit(ids(19, 5, 22), 2))
at(58, blocker(true, task.id), fit([task.id], 2))
at(60, ...become('blocked', 9, 16), fit(undefined, 4))
// Pane 11 is framed already, though it gets stuck half a beat later.
at(64, ...become('blocked', 3), { kind: 'sfx', id: 'cycle' }, fit(ids(7, 13, 2, 19, 5, 22, 9, 16, 3, 11), 2))
at(64.5, ...become('blocked', 11))
at(65, ...become('blocked', 20))
// These are the eleven panes blocked since beat 52, and the lines below set the same eleven
// working again. A pane added to one list belongs in the others too.
at(66, { kind: 'select', nodeIds: ids(2, 3, 5, 7, 9, 11, 13, 16, 19, 20, 22) })

// They are helped, and all of them go on.
at(68, ...become('working', 7, 2))
at(69, ...become('working', 13, 19))
// Clears the flags of the three nodes that were marked at beats 54 and 58.
at(70, ...become('working', 5, 22, 9, 16), blocker(false, task.id, 'demo-s03', 'demo-s07'))
at(71, ...become('working', 3, 11, 20))

// Results come in.
at(72, fit(undefined, 4))
finish(72, 4, range(1, 6))
finish(74, 4, range(7, 14))
// Twelve waves bring ten notes each, 1 to 120, at beats 76 to 87. Waves 0 and 8 start a camera
// move of eight beats, so the first ends as the second begins. Waves 0, 4 and 8 bring panes 25 to
// 28, 29 to 32 and 33 to 36.
for (const wave of range(0, 11)) {
  at(76 + wave, add(...finaleBatch(wave * 10 + 1, wave * 10 + 10)))
  if (wave % 8 === 0) at(76 + wave, fit(undefined, 8))
  if (wave % 4 === 0) at(76 + wave, ...enter('working', ...range(25 + wave, 28 + wave)))
}
at(88, { kind: 'sfx', id: 'herdr-done' })
// The last panes came at beat 84, so each of them exists before it is done. The 22 panes go as one
// group of four and six of three, from beat 88 to 91.
finish(88, 7, range(15, 36))

// Back to where it began.
at(92, centre(300, 60, 8, 0.55))
at(100, fit([region.id, task.id, captain.id, ...ids(1)], 6))
at(106, { kind: 'select', nodeIds: [] })
at(110, { kind: 'hud', show: true })

/**
 * At 110 bpm the last beat, 110, falls exactly 60 seconds after the start. The sort is needed
 * because the script does not add its beats strictly in order of time.
 */
const trailer60: DemoScenario = {
  id: TRAILER_SCENARIO_ID,
  title: 'Release night',
  bpm: 110,
  beats: Array.from(beatOps, ([beat, ops]) => ({ at: beat, ops })).toSorted((a, b) => a.at - b.at),
}

export const scenariosById = { [TRAILER_SCENARIO_ID]: trailer60 } as const
