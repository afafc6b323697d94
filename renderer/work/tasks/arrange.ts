import type { CanvasTask, Task } from '../../../shared/work/types.ts'
import { LANES, laneForState } from '../items/lanes.ts'
import type { LaneId } from '../items/lanes.ts'

export type Lanes = { readonly [Lane in LaneId]: readonly Task[] }

/**
 * Each task in the lane of its state, in the order of the document; the closed ones begin with what was done last. A lane
 * on which the operator works keeps its cards where they were before, and takes new ones below them.
 */
export function arrange(
  tasks: readonly Task[],
  before?: Lanes,
  isHeld: (lane: LaneId) => boolean = () => false,
): Lanes {
  const held = LANES.flatMap(({ id }) => (before && isHeld(id) ? id : []))
  const staying = new Map<string, LaneId>()
  for (const lane of held) for (const { id } of before![lane]) staying.set(id, lane)

  const lanes: { [Lane in LaneId]: Task[] } = {
    queue: [],
    working: [],
    input: [],
    authorization: [],
    closed: [],
  }
  const current = staying.size > 0 ? new Map(tasks.map((task) => [task.id, task])) : undefined
  for (const [id, lane] of staying) {
    const task = current!.get(id)
    if (task) lanes[lane].push(task)
  }
  for (const task of tasks) if (!staying.has(task.id)) lanes[laneForState(task.state)].push(task)
  if (!held.includes('closed')) lanes.closed.sort(byEnd)
  return before ? withUnchanged(before, lanes) : lanes
}

function byEnd({ endedAt: a = '' }: CanvasTask, { endedAt: b = '' }: CanvasTask): number {
  if (a === b) return 0
  return a < b ? 1 : -1
}

/** A lane in which nothing has changed is the same list, and is not drawn again. */
function withUnchanged(before: Lanes, lanes: Lanes): Lanes {
  const isSame = (id: LaneId) =>
    before[id].length === lanes[id].length && lanes[id].every((task, index) => task === before[id][index])
  return {
    ...lanes,
    ...Object.fromEntries(LANES.flatMap(({ id }) => (isSame(id) ? [[id, before[id]]] : []))),
  }
}
