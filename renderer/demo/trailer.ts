import type { CanvasEdge, CanvasNode, DevevFlag, TextNode } from '../../shared/canvas/types.ts'
import { DEFAULT_STATION_HOST_ID } from '../../shared/canvas/station-hosts.ts'
import { DEMO_HOST } from '../../shared/ipc/records/demo.ts'
import type { Task } from '../../shared/work/types.ts'
import type { DemoOp, DemoScenario } from './scenario.ts'

/**
 * A minute in which a plan on an empty canvas becomes a fleet of agents that work, get stuck, are helped and finish.
 */
export const TRAILER_SCENARIO_ID = 'trailer-60'

const AGENTS = ['claude', 'codex', 'hermes', 'grok', 'cursor']
const SHORT_TASKS = [
  'sign-in',
  'search',
  'payments',
  'dark mode',
  'import',
  'offline',
  'release notes',
  'speed',
]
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

/** On a spiral that leaves each card about the same room. */
const pos = (i: number) => {
  const at = (turn: (angle: number) => number) => Math.round(340 * Math.sqrt(i + 1) * turn(2.399963 * i))
  return { x: 200 + at(Math.cos), y: at(Math.sin) }
}
const pad = (n: number, width: number) => String(n).padStart(width, '0')
const range = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, i) => from + i)

// ------------------------------------------------------------------------------------------------------- cast

const note = (id: string, text: string, x: number, y: number): TextNode => ({
  id,
  type: 'text',
  text,
  x,
  y,
  width: 240,
  height: 100,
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
  ...note('demo-task', PLAN.join('\n'), 60, 180),
  width: 260,
  height: 160,
  devev: { entity: { kind: 'task' }, tasks: { items: PLAN.map(submitted) } },
}
const agent: CanvasNode = {
  ...note('demo-agent', 'Captain', 420, 160),
  height: 96,
  devev: { entity: { kind: 'agent', name: `${DEFAULT_STATION_HOST_ID}:captain` } },
}

function submitted(text: string, index: number): Task {
  const id = `demo-task-i${index + 1}`
  return {
    id,
    state: 'submitted',
    history: [
      {
        messageId: `demo-msg-${index + 1}`,
        role: 'user',
        parts: [{ kind: 'text', text }],
        taskId: id,
        contextId: REGION,
      },
    ],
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
const h = (n: number) => HERDR[n - 1]!
const panes = (...numbers: number[]) => numbers.map(h)

function herdrSpec(n: number): Pane {
  const id = `demo-h${pad(n, 2)}`
  const host = n % 2 === 1 ? DEFAULT_STATION_HOST_ID : DEMO_HOST
  const paneId = `w1:p${pad(n, 2)}`
  const program = AGENTS[(n - 1) % AGENTS.length]!
  const label = `${program} · ${SHORT_TASKS[(n - 1) % SHORT_TASKS.length]}`
  const node: CanvasNode = {
    id,
    type: 'text',
    text: label,
    ...pos(n - 1),
    width: 260,
    height: 110,
    devev: {
      entity: { kind: 'herdr' },
      herdr: {
        host,
        session: null,
        workspaceId: 'w1',
        tabId: 'w1:t1',
        paneId,
        terminalId: `term-p${pad(n, 2)}`,
        label,
      },
    },
  }
  return { id, host, paneId, agent: program, label, node }
}

const smallTextNode = (id: string, i: number, place: number): CanvasNode => ({
  id,
  type: 'text',
  text: SNIPPETS[i % SNIPPETS.length]!,
  ...pos(place),
  width: 200,
  height: 72,
})
const showerBatch = (from: number, to: number) =>
  range(from, to).map((n) => smallTextNode(`demo-s${pad(n, 2)}`, n - 1, 29 + n))
const finaleBatch = (from: number, to: number) =>
  range(from, to).map((n) => smallTextNode(`demo-f${pad(n, 3)}`, n - 1, 69 + n))

// ------------------------------------------------------------------------------------------------------ script

const beatOps = new Map<number, DemoOp[]>()
const at = (beat: number, ...ops: DemoOp[]) => {
  beatOps.set(beat, [...(beatOps.get(beat) ?? []), ...ops])
}

const addNodes = (...nodes: CanvasNode[]): DemoOp => ({ kind: 'add-nodes', nodes })
const addEdge = (n: number, fromNode: string, toNode: string): DemoOp => ({
  kind: 'add-edges',
  edges: [{ id: `demo-e${n}`, fromNode, toNode } satisfies CanvasEdge],
})
const fit = (
  nodeIds: readonly string[] | undefined,
  durationBeats: number,
  frame: { readonly padding?: number; readonly maxZoom?: number } = {},
): DemoOp => ({ kind: 'camera-fit', durationBeats, ...(nodeIds && { nodeIds }), ...frame })
const fitAll = (durationBeats: number) => fit(undefined, durationBeats)
const centre = (x: number, y: number, durationBeats: number, zoom: number): DemoOp => ({
  kind: 'camera-center',
  x,
  y,
  zoom,
  durationBeats,
})
const flag = (nodeIds: readonly string[], on: boolean, name: DevevFlag = 'blocker'): DemoOp => ({
  kind: 'flag',
  nodeIds,
  flag: name,
  on,
})
const select = (nodeIds: readonly string[]): DemoOp => ({ kind: 'select', nodeIds })
const sound = (id: string): DemoOp => ({ kind: 'sfx', id })
const hud = (show: boolean): DemoOp => ({ kind: 'hud', show })

const ensure = ({ host, paneId, agent: program, label }: Pane, status: string): DemoOp => ({
  kind: 'herdr',
  command: { kind: 'ensure-pane', pane: { host, paneId, agent: program, label }, status },
})
const become = (status: string, ...numbers: number[]): DemoOp[] =>
  panes(...numbers).map(({ host, paneId }) => ({
    kind: 'herdr',
    command: { kind: 'set-status', host, paneId, status },
  }))
const enter = (status: string, ...numbers: number[]): DemoOp[] => [
  addNodes(...panes(...numbers).map(({ node }) => node)),
  ...panes(...numbers).map((pane) => ensure(pane, status)),
]

// A plan is drawn.
at(0, hud(false), centre(120, 50, 0, 1.35), addNodes(note('demo-t1', 'Tonight we ship Release 2.0.', 0, 0)))
at(2, centre(160, 30, 6, 1.28))
at(4, addNodes(note('demo-t2', 'Draw the work. Agents do it.', 320, -40)))
at(8, addNodes(region), fit([region.id], 4, { padding: 0.18 }))
at(12, addNodes(task))
at(14, addNodes(note('demo-t3', 'One agent leads the others.', -60, 320)))
at(16, addNodes(agent), addEdge(1, task.id, agent.id), fit([task.id, agent.id], 3))
at(20, centre(420, 160, 4, 1.2))

// Agents wake.
at(24, addNodes(h(1).node), addEdge(2, agent.id, h(1).id), ensure(h(1), 'idle'))
at(26, ...become('working', 1), fit([agent.id, h(1).id], 2))
at(28, ...enter('working', 2), addEdge(3, agent.id, h(2).id))
at(28.5, ...enter('working', 3), addEdge(4, h(1).id, h(3).id))
for (const n of range(4, 6)) at(28 + n / 2, ...enter('working', n))
at(32, fitAll(4))
for (const n of range(7, 10)) at(28.5 + n / 2, ...enter('working', n))
at(36, ...enter('working', 11, 12), addEdge(5, h(2).id, h(11).id))
at(37, ...enter('working', 13, 14), addEdge(6, h(4).id, h(13).id))
at(38, ...enter('working', 15, 16))
at(40, fitAll(4))
for (const n of range(17, 24)) at(31.5 + n / 2, ...enter('working', n))

// Work flows.
at(44, fitAll(8), addNodes(...showerBatch(1, 10)))
at(46, addNodes(...showerBatch(11, 20)), ...become('done', 3))
at(48, addNodes(...showerBatch(21, 30)))
at(50, addNodes(...showerBatch(31, 40)), ...become('done', 5))

// Some get stuck, and ask.
const blocked = [7, 13, 2, 19, 5, 22, 9, 16, 3, 11, 20]
const idsOf = (numbers: readonly number[]) => panes(...numbers).map(({ id }) => id)
const stuck = [task.id, 'demo-s03', 'demo-s07']
at(52, ...become('blocked', 7), fit(idsOf([7]), 1, { maxZoom: 1.6 }))
at(54, ...become('blocked', 13, 2), flag(stuck.slice(1), true), fit(idsOf([13, 2]), 2))
at(56, ...become('blocked', 19, 5, 22), fit(idsOf([19, 5, 22]), 2))
at(58, flag([task.id], true), fit([task.id], 2))
at(60, ...become('blocked', 9, 16), fitAll(4))
at(64, ...become('blocked', 3), sound('cycle'), fit(idsOf(blocked.slice(0, 10)), 2))
at(64.5, ...become('blocked', 11))
at(65, ...become('blocked', 20))
at(66, select(idsOf(blocked).toSorted()))

// The operator answers, and they go on.
at(68, ...become('working', 7, 2))
at(69, ...become('working', 13, 19))
at(70, ...become('working', 5, 22, 9, 16), flag(stuck, false))
at(71, ...become('working', 3, 11, 20))

// Results come in.
at(72, fitAll(4))
inTurn(72, 4, range(1, 6))
inTurn(74, 4, range(7, 14))
for (const beat of range(0, 11)) {
  const first = beat * 10 + 1
  at(76 + beat, addNodes(...finaleBatch(first, first + 9)))
  if (beat % 8 === 0) at(76 + beat, fitAll(8))
  if (beat % 4 === 0) at(76 + beat, ...enter('working', ...range(25 + beat, 28 + beat)))
}
at(88, sound('herdr-done'))
inTurn(88, 7, range(15, 36))

// The whole fleet, and back to where it began.
at(92, centre(300, 60, 8, 0.55))
at(100, fit([region.id, task.id, agent.id, h(1).id], 6))
at(106, select([]))
at(110, hud(true))

/** Has them finish in groups, one every half beat, the larger ones first. */
function inTurn(beat: number, groups: number, numbers: readonly number[]): void {
  let rest = numbers
  for (let left = groups; left > 0; left--) {
    const size = Math.ceil(rest.length / left)
    at(beat + (groups - left) / 2, ...become('done', ...rest.slice(0, size)))
    rest = rest.slice(size)
  }
}

const trailer60: DemoScenario = {
  id: TRAILER_SCENARIO_ID,
  title: 'Release night',
  bpm: 110,
  beats: Array.from(beatOps, ([beat, ops]) => ({ at: beat, ops })).toSorted((a, b) => a.at - b.at),
}

export const scenariosById = { [TRAILER_SCENARIO_ID]: trailer60 } as const
