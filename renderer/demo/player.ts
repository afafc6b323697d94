/*
 * Plays a scripted film on the live canvas. startTake refuses a second take while one runs and
 * hands over to runTake, which empties the document, resets both hosts and then walks the sorted
 * beats, each one setting the timer for the next after it has run. executeBeat commits a beat's
 * document changes first and then performs its other ops against the page, the camera and the
 * bridge. A take that reaches its end sends a record of planned and actual times over the bridge;
 * a stopped one sends none.
 */
import { createStore } from 'zustand/vanilla'
import type { CanvasDoc } from '../../shared/canvas/types.ts'
import { formatNodeRef } from '../../shared/canvas/node-ref.ts'
import { DEFAULT_STATION_HOST_ID } from '../../shared/canvas/station-hosts.ts'
import { DEMO_HOST } from '../../shared/ipc/records/demo.ts'
import type { DemoCommand, DemoEdlEntry } from '../../shared/ipc/records/demo.ts'
import { openSoundDevice, playAlert } from '../app/alert-sounds.ts'
import { getOrlendApi } from '../app/bridge.ts'
import { commitDoc, loadDoc } from '../app/document/document.ts'
import { nodeById } from '../app/document/edit.ts'
import { EMPTY_DOC, state$ } from '../app/state.ts'
import { showWhatWaits } from '../canvas/index.ts'
import { closeHerdrTerminal, openHerdrTerminal } from '../herdr/index.ts'
import { cycleAlertFocus } from '../inspector/index.ts'
import { demoCamera } from './camera.ts'
import { applyDocOps, DOC_OP_KINDS } from './document-ops.ts'
import { beatMs } from './scenario.ts'
import type { DemoBeat, DemoOp, DemoScenario, Move } from './scenario.ts'
import { opTag } from './tags.ts'

/** How long a take goes on after its last beat. */
const TAIL_BEATS = 2

interface Take {
  readonly running: boolean
  /** How many beats have been played. */
  readonly beat: number
  readonly total: number
}

export const demo$ = createStore<Take>()(() => ({ running: false, beat: 0, total: 0 }))

/** Whether the line in the corner shows. */
export const demoHud$ = createStore<boolean>()(() => true)

/**
 * Holds the one pending beat. The next is set after the current one has run, so clearing this
 * halts the chain.
 */
let timer: ReturnType<typeof setTimeout> | undefined
/** Only the newest take plays on. */
let newest = 0

export function startTake(scenario: DemoScenario): void {
  if (demo$.getState().running) return
  demo$.setState({ running: true, beat: 0, total: scenario.beats.length })
  void runTake(scenario)
}

/** What is on its way arrives; nothing new begins. */
export function stopTake(): void {
  if (!demo$.getState().running) return
  // Clearing the timer is not enough while runTake still waits for its hosts: the raised number
  // makes it return before the first beat.
  newest++
  clearTimeout(timer)
  demo$.setState({ running: false })
}

export async function runTake(scenario: DemoScenario): Promise<void> {
  const take = ++newest
  loadDoc(EMPTY_DOC, undefined)
  openSoundDevice()
  // command swallows rejections, so a host that fails to reset does not keep the take from
  // starting.
  await Promise.all([DEFAULT_STATION_HOST_ID, DEMO_HOST].map((host) => command({ kind: 'reset-host', host })))
  if (take !== newest) return

  // play goes by index and the tail is counted from the last element, so the order must be by
  // time.
  const beats = scenario.beats.toSorted((a, b) => a.at - b.at)
  const length = beatMs(scenario.bpm)
  const entries: DemoEdlEntry[] = []
  const startedAtEpochMs = Date.now()
  const start = performance.now()
  /** Each keeps its place on the grid: a late one makes no other late. */
  const schedule = (at: number, run: () => void) => {
    // The delay is measured from the start of the take. At 110 bpm beat 2 is due at about 1091 ms;
    // if 1100 ms have gone by, it runs with no delay and beat 3 keeps its time.
    timer = setTimeout(run, Math.max(0, start + at * length - performance.now()))
  }
  const play = (index: number) => {
    const beat = beats[index]
    if (!beat) return schedule((beats.at(-1)?.at ?? 0) + TAIL_BEATS, finish)
    schedule(beat.at, () => {
      // Taken before the ops run, so their own cost does not count as lateness.
      const times = { beat: beat.at, plannedMs: beat.at * length, actualMs: performance.now() - start }
      executeBeat(scenario, beat)
      entries.push(...beat.ops.map((op) => ({ ...times, op: opTag(op) })))
      demo$.setState({ beat: index + 1 })
      play(index + 1)
    })
  }
  const finish = () => {
    demo$.setState({ running: false })
    const record = { scenarioId: scenario.id, bpm: scenario.bpm, startedAtEpochMs, entries }
    getOrlendApi()
      ?.demoWriteEdl?.(record)
      .catch(() => undefined)
  }
  play(0)
}

export function executeBeat(scenario: DemoScenario, { ops }: DemoBeat): void {
  // One commit covers the document ops of the beat, wherever they stand in its list. The acts that
  // follow can therefore select, frame or open nodes added in the same beat.
  if (ops.some(({ kind }) => DOC_OP_KINDS.has(kind))) {
    commitDoc(applyDocOps(state$.getState().doc, ops), true, false)
  }
  showWhatWaits()
  for (const op of ops) act(op, beatMs(scenario.bpm))
}

/**
 * Document kinds have no case here and pass through without effect, as executeBeat has applied
 * them already. Durations come in beats and leave in milliseconds.
 */
function act(op: DemoOp, beat: number): void {
  switch (op.kind) {
    case 'select':
      return state$.setState({ selectedNodeIds: [...op.nodeIds], selectedNodeId: op.nodeIds[0] ?? '' })
    case 'herdr':
      return void command(op.command)
    case 'sfx':
      return playAlert(op.id)
    case 'hud':
      return demoHud$.setState(op.show, true)
    case 'camera-fit':
      return void demoCamera.fitNodes(op.nodeIds, op.durationBeats * beat, op)
    case 'camera-center':
      return demoCamera.center(op.x, op.y, op.zoom, op.durationBeats * beat)
    case 'tween-nodes':
      return demoCamera.tweenNodes(op.moves, op.durationBeats * beat, op.easing ?? 'in-out', storeMoves)
    case 'alert-cycle':
      return void cycleAlertFocus()
    case 'open-terminal':
      return openTerminal(state$.getState().doc, op.nodeId)
    case 'close-terminal':
      return closeHerdrTerminal()
    case 'page-open':
      return void openPage(op.nodeId).catch(() => undefined)
  }
}

async function command(order: DemoCommand): Promise<void> {
  await getOrlendApi()
    ?.demoCommand?.(order)
    .catch(() => undefined)
}

function storeMoves(moves: readonly Move[]): void {
  // Read afresh on each call, so the moves are laid over the current document. Nodes without a
  // move keep their place, and positions are rounded to whole numbers.
  const { doc } = state$.getState()
  const places = new Map(moves.map(({ id, x, y }) => [id, { x: Math.round(x), y: Math.round(y) }]))
  commitDoc({ ...doc, nodes: doc.nodes.map((node) => ({ ...node, ...places.get(node.id) })) }, false, false)
}

function openTerminal(doc: CanvasDoc, nodeId: string): void {
  const node = nodeById(doc, nodeId)
  const herdr = node?.devev?.herdr
  if (!herdr) return
  // The title falls back from the node's trimmed text to the label of its binding, then to a fixed
  // word; blank text counts as none.
  const text = node.type === 'text' ? node.text.trim() : ''
  openHerdrTerminal(nodeId, herdr, text || herdr.label?.trim() || 'herdr')
}

async function openPage(nodeId: string): Promise<void> {
  const ref = formatNodeRef({ canvasName: state$.getState().canvasName, nodeId })
  await getOrlendApi()?.browserOpen?.({ ref })
}
