/*
 * Measures three things on a canvas of 2,000 nodes: one text edit, building the field after an
 * edit, and moving and saving a long task list. The canvas is opened in the real page state, with
 * `writeCanvas` replaced by a function that copies the document and answers at once. Every
 * measurement returns its own time next to a yardstick, which is either a fixed number of
 * milliseconds or the time of comparable work.
 */
import { executionGraphContextFromActorRefs } from '../../../shared/canvas/edge-criteria.ts'
import type { CanvasDoc, CanvasNode } from '../../../shared/canvas/types.ts'
import { median, timeOf } from '../../../test/benchmark.ts'
import type { Benchmark } from '../../../test/benchmark.ts'
import { replaceOrlendApi } from '../bridge.ts'
import { state$ } from '../state.ts'
import { loadDoc } from './document.ts'
import { createFlowIdentityCache, toFlow } from './flow.ts'
import { syncPositions } from './geometry.ts'
import { flushPendingCanvasSave } from './saving.ts'
import { editText } from './setters.ts'

const NODES = 2000
const context = executionGraphContextFromActorRefs('factory', [])

/** A task list with so many tasks of five messages each. */
function taskList(tasks: number): CanvasNode {
  // With 5,000 tasks this makes 25,000 messages; with 0 the node stays and its list is empty.
  const items = Array.from({ length: tasks }, (_, task) => {
    const history = Array.from({ length: 5 }, (_message, index) => ({
      messageId: `m${task}-${index}`,
      role: 'user' as const,
      parts: [{ kind: 'text' as const, text: 'Have a look at the login page.' }],
    }))
    return { id: `t${task}`, state: 'submitted' as const, history }
  })
  const devev = { entity: { kind: 'task' }, tasks: { items } }
  return { id: 'queue', type: 'text', text: 'tasks', x: 0, y: 0, width: 240, height: 100, devev }
}

function openLargeCanvas(more: readonly CanvasNode[] = []): CanvasDoc {
  const nodes = Array.from({ length: NODES }, (_, index): CanvasNode => {
    const place = { x: (index % 50) * 300, y: Math.floor(index / 50) * 160, width: 240, height: 100 }
    const devev = { entity: { kind: 'agent', name: `local:${index}` }, flags: ['parked'] as const }
    return { id: `n${index}`, type: 'text', text: `node ${index}`, ...place, devev }
  })
  // The nodes form one chain: after the slice, index 0 is `n1`, so `e0` runs from `n0` to `n1`,
  // and 2,000 nodes give 1,999 edges.
  const edges = nodes
    .slice(1)
    .map((node, index) => ({ id: `e${index}`, fromNode: `n${index}`, toNode: node.id }))
  const doc = { nodes: [...nodes, ...more], edges }
  // Saves are queued as in the real page, and copied on their way.
  replaceOrlendApi({
    writeCanvas: async (_, written) => {
      structuredClone(written)
      return { revision: 'r' }
    },
  })
  state$.setState({ canvasName: 'factory' })
  loadDoc(doc, 'r')
  return doc
}

export default [
  {
    name: 'an edit in a document of 2,000 nodes commits within its budget of 4 ms',
    limit: 1,
    async measure() {
      const before = openLargeCanvas()
      let round = 0
      const ours = await timeOf(() => editText('n1000', `edit ${round++}`))
      const { doc } = state$.getState()
      // Compared by identity, so an edit that copied untouched nodes is found here even if it kept
      // within the time.
      const renewed = doc.nodes.filter((node, index) => node !== before.nodes[index]).length
      if (renewed !== 1) throw new Error(`one node was edited, ${renewed} are new objects`)
      return { ours, yardstick: 4, unit: 'ms' }
    },
  },
  {
    name: 'after an edit the field gets its 2,000 nodes for less than building them anew',
    limit: 0.8,
    async measure() {
      openLargeCanvas()
      const cache = createFlowIdentityCache()
      let round = 0
      const build = (known?: typeof cache) => {
        // The edit belongs to both sides of the comparison, and its new text each round gives
        // toFlow a changed document.
        editText('n1000', `edit ${round++}`)
        return toFlow(state$.getState().doc, context, null, known)
      }
      return { ours: await timeOf(() => build(cache)), yardstick: await timeOf(() => build()), unit: 'ms' }
    },
  },
  {
    name: 'a task list is moved and saved with 5,000 tasks for what it costs without any',
    limit: 1.5,
    async measure() {
      let round = 0
      const timeWith = async (list: CanvasNode) => {
        openLargeCanvas([list])
        return timeOf(async () => {
          // `x` rises each round, so there is a real move to save, and the flush is awaited to
          // have the write in the measured time.
          syncPositions(new Map([['queue', { x: round++, y: 0 }]]))
          await flushPendingCanvasSave()
        }, 30)
      }
      const [long, empty] = [taskList(5000), taskList(0)]
      const turns: { readonly ours: number; readonly yardstick: number }[] = []
      // Long and empty lists take turns, so a slow spell of the machine touches both, and the
      // median keeps single outliers from deciding.
      for (let turn = 0; turn < 9; turn++) {
        turns.push({ ours: await timeWith(long), yardstick: await timeWith(empty) })
      }
      const yardstick = median(turns.map((turn) => turn.yardstick))
      return { ours: median(turns.map((turn) => turn.ours)), yardstick, unit: 'ms' }
    },
  },
] satisfies Benchmark[]
