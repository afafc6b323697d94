import type { CanvasNode, NodeSide, TextNode } from '../../shared/canvas/types.ts'
import { DEFAULT_STATION_HOST_ID } from '../../shared/canvas/station-hosts.ts'
import { DEMO_HOST } from '../../shared/ipc/records/demo.ts'
import type { Task } from '../../shared/work/types.ts'
import type { Point } from '../app/canvas/placement.ts'
import { GREEN, HUE } from '../ui/palette.ts'
import type { DemoOp, DemoScenario } from './scenario.ts'

/**
 * One night in a minute: a plan is drawn, agents wake and work, one needs the operator, gets its answer, and all of
 * them finish.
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
const range = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, i) => from + i)

// ------------------------------------------------------------------------------------------------------- stage

/** The plan takes the middle of a grid; whatever comes later takes the next free cell around it. */
const CELL = { width: 300, height: 130 }
const MIDDLE = { x: 330, y: 100 }
const cells = range(-9, 9)
  .toReversed()
  .flatMap((column) => range(-9, 8).map((row) => ({ x: column * CELL.width, y: (row + 0.5) * CELL.height })))
  .filter(({ x, y }) => Math.abs(x) > CELL.width || Math.abs(y) > 2 * CELL.height)
  .toSorted((a, b) => farness(a) - farness(b))

/** As wide as a window. */
function farness({ x, y }: Point): number {
  return (x / 2.1) ** 4 + y ** 4
}

function inCell(index: number) {
  const { x, y } = cells[index]!
  const size = { width: CELL.width - 40, height: CELL.height - 20 }
  return { x: MIDDLE.x + x - size.width / 2, y: MIDDLE.y + y - size.height / 2, ...size }
}

// -------------------------------------------------------------------------------------------------------- cast

const note = (id: string, text: string, x: number, y: number, width = 260, height = 90): TextNode => ({
  id,
  type: 'text',
  text,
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
  ...note('demo-task', PLAN.join('\n'), -90, 20, 260, 170),
  devev: { entity: { kind: 'task' }, tasks: { items: PLAN.map(submitted) } },
}
const captain: CanvasNode = {
  ...note('demo-agent', 'Captain', 490, 55, 260, 100),
  devev: { entity: { kind: 'agent', name: `${DEFAULT_STATION_HOST_ID}:captain` } },
}
const question = note('demo-question', '# Ship to Europe first?\nCaptain wants to know.', -90, 235)
const answer = { ...note('demo-answer', '# You: yes, go.\nAnd all go on.', 200, 235), color: HUE.cyan }
const end = { ...note('demo-end', '# Shipped\nEvery agent on one canvas.', 490, 235), color: GREEN }

function submitted(text: string, index: number): Task {
  const id = `demo-task-i${index + 1}`
  const message = { messageId: `demo-msg-${index + 1}`, taskId: id, contextId: REGION }
  return {
    id,
    state: 'submitted',
    history: [{ ...message, role: 'user', parts: [{ kind: 'text', text }] }],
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
const pane = (n: number) => HERDR[n - 1]!
const panes = (numbers: readonly number[]) => numbers.map(pane)

function herdrSpec(n: number): Pane {
  const id = `demo-h${pad(n, 2)}`
  const host = n % 2 === 1 ? DEFAULT_STATION_HOST_ID : DEMO_HOST
  const paneId = `w1:p${pad(n, 2)}`
  const agent = AGENTS[(n - 1) % AGENTS.length]!
  const shortTask = SHORT_TASKS[(n - 1) % SHORT_TASKS.length]!
  const label = `${agent} · ${shortTask}`
  const binding = { host, session: null, workspaceId: 'w1', tabId: 'w1:t1', paneId, label }
  const node: CanvasNode = {
    id,
    type: 'text',
    text: shortTask,
    // The last ones come when the first results lie there already.
    ...inCell(n <= 24 ? n - 1 : n + 39),
    color: HUE.cyan,
    devev: { entity: { kind: 'herdr' }, herdr: { ...binding, terminalId: `term-p${pad(n, 2)}` } },
  }
  return { id, host, paneId, agent, label, node }
}

const result = (id: string, n: number, cell: number): CanvasNode => ({
  id,
  type: 'text',
  text: SNIPPETS[n % SNIPPETS.length]!,
  ...inCell(cell),
  color: GREEN,
})
const showerBatch = (from: number, to: number) =>
  range(from, to).map((n) => result(`demo-s${pad(n, 2)}`, n, 23 + n))
const finaleBatch = (from: number, to: number) =>
  range(from, to).map((n) => result(`demo-f${pad(n, 3)}`, n, 75 + n))

// ------------------------------------------------------------------------------------------------------ script

const beatOps = new Map<number, DemoOp[]>()
function at(beat: number, ...ops: readonly DemoOp[]): void {
  beatOps.set(beat, [...(beatOps.get(beat) ?? []), ...ops])
}

const add = (...nodes: readonly CanvasNode[]): DemoOp => ({ kind: 'add-nodes', nodes })
const join = (
  id: string,
  from: { readonly id: string },
  to: { readonly id: string },
  [fromSide, toSide]: readonly [NodeSide, NodeSide] = ['right', 'left'],
): DemoOp => ({ kind: 'add-edges', edges: [{ id, fromNode: from.id, fromSide, toNode: to.id, toSide }] })
const fit = (
  nodes: readonly { readonly id: string }[] | undefined,
  durationBeats: number,
  padding: number,
): DemoOp => ({
  kind: 'camera-fit',
  ...(nodes && { nodeIds: nodes.map(({ id }) => id) }),
  durationBeats,
  padding,
})
const centre = (x: number, y: number, durationBeats: number, zoom: number): DemoOp => ({
  kind: 'camera-center',
  x,
  y,
  zoom,
  durationBeats,
})
const callForOperator = (on: boolean): DemoOp => ({
  kind: 'flag',
  nodeIds: [question.id],
  flag: 'attention',
  on,
})
const enter = (status: string, ...numbers: readonly number[]): DemoOp[] => [
  add(...panes(numbers).map(({ node }) => node)),
  ...panes(numbers).map(({ host, paneId, agent, label }): DemoOp => ({
    kind: 'herdr',
    command: { kind: 'ensure-pane', pane: { host, paneId, agent, label }, status },
  })),
]
const become = (status: string, ...numbers: readonly number[]): DemoOp[] =>
  panes(numbers).map(({ host, paneId }) => ({
    kind: 'herdr',
    command: { kind: 'set-status', host, paneId, status },
  }))

/** They come to rest in groups, one every half beat, the larger ones first. */
function finish(beat: number, groups: number, numbers: readonly number[]): void {
  let rest = numbers
  for (let left = groups; left > 0; left--) {
    const size = Math.ceil(rest.length / left)
    at(beat + (groups - left) / 2, ...become('idle', ...rest.slice(0, size)))
    rest = rest.slice(size)
  }
}

// A plan is drawn.
at(
  0,
  { kind: 'hud', show: false },
  centre(40, -65, 0, 1.5),
  add(note('demo-t1', '# Tonight\nWe ship Release 2.0.', -90, -110)),
)
at(2, centre(185, -65, 6, 1.4))
at(4, add(note('demo-t2', '# Draw the work\nAgents do it.', 200, -110)))
at(8, add(region), fit([region], 4, 0.12))
at(12, add(task))
at(14, add(note('demo-t3', '# Stay in charge\nThey ask. You decide.', 490, -110)))
at(16, add(captain), join('demo-e1', task, captain), fit([task, captain], 4, 0.3))
at(20, centre(640, 100, 4, 1.1))

// Agents wake.
at(24, ...enter('idle', 1), join('demo-e2', captain, pane(1)))
at(26, ...become('working', 1), fit([region, pane(1)], 4, 0.5))
at(28, ...enter('working', 2), join('demo-e3', captain, pane(2)))
at(28.5, ...enter('working', 3), join('demo-e4', task, pane(3), ['left', 'right']))
at(30, ...enter('working', 4))
at(30.5, ...enter('working', 5), join('demo-e5', pane(1), pane(5), ['top', 'bottom']))
at(31, ...enter('working', 6), join('demo-e6', pane(2), pane(6), ['bottom', 'top']))
at(32, fit(undefined, 4, 0.3))
for (const n of range(7, 10)) at(28.5 + n / 2, ...enter('working', n))
for (const n of [11, 13, 15]) at(30.5 + n / 2, ...enter('working', n, n + 1))
at(40, fit(undefined, 4, 0.3))
for (const n of range(17, 24)) at(31.5 + n / 2, ...enter('working', n))

// Work flows.
at(44, fit(undefined, 8, 0.4), add(...showerBatch(1, 10)))
at(46, add(...showerBatch(11, 20)), ...become('done', 3))
at(48, add(...showerBatch(21, 30)))
at(50, add(...showerBatch(31, 40)), ...become('done', 5))

// One needs the operator, and soon others cannot go on either.
at(52, ...become('blocked', 7), add(question), fit([question, task], 4, 0.5))
at(54, ...become('blocked', 13, 2), callForOperator(true))
at(56, ...become('blocked', 19, 5), fit([question, task], 4, 0.3))
at(58, ...become('blocked', 22))
at(60, ...become('blocked', 9, 16), fit([region, pane(1), pane(3)], 4, 0.1))
at(64, ...become('blocked', 3), { kind: 'sfx', id: 'cycle' }, centre(185, 250, 3, 1.4))
at(64.5, ...become('blocked', 11))
at(65, ...become('blocked', 20))
at(66, { kind: 'select', nodeIds: [question.id] })

// An answer, and all of them go on.
at(68, add(answer), callForOperator(false), ...become('working', 7, 2))
at(69, ...become('working', 13, 19))
at(70, ...become('working', 5, 22, 9, 16))
at(71, ...become('working', 3, 11, 20))

// Results come in.
at(72, { kind: 'select', nodeIds: [] }, fit(undefined, 4, 0.1))
finish(72, 4, range(1, 6))
finish(74, 4, range(7, 14))
for (const wave of range(0, 11)) {
  at(76 + wave, add(...finaleBatch(wave * 10 + 1, Math.min(wave * 10 + 10, 117))))
  if (wave % 8 === 0) at(76 + wave, fit(undefined, 8, 0.3))
  if (wave % 4 === 0) at(76 + wave, ...enter('working', ...range(25 + wave, 28 + wave)))
}
at(88, { kind: 'sfx', id: 'herdr-done' })
finish(88, 7, range(15, 36))

// Back to where it began.
at(92, centre(MIDDLE.x, MIDDLE.y, 8, 0.5))
at(100, fit([region], 6, 0.12))
at(106, add(end))
at(110, { kind: 'hud', show: true })

const trailer60: DemoScenario = {
  id: TRAILER_SCENARIO_ID,
  title: 'Release night',
  bpm: 110,
  beats: Array.from(beatOps, ([beat, ops]) => ({ at: beat, ops })).toSorted((a, b) => a.at - b.at),
}

export const scenariosById = { [TRAILER_SCENARIO_ID]: trailer60 } as const
