import { actorDeliverySurfaceOf } from '../../../shared/canvas/delivery-surface.ts'
import { nameOfPaused, pausedBy } from '../../../shared/canvas/factory-pause.ts'
import { cardTitle } from '../../../shared/canvas/node-title.ts'
import type { CanvasDoc, CanvasNode } from '../../../shared/canvas/types.ts'
import type { HeldUp } from '../../../shared/ipc/records/factory.ts'
import { oneLine } from '../../../shared/one-line.ts'
import { taskBrief } from '../../../shared/work/item-text.ts'
import type { Task } from '../../../shared/work/types.ts'
import { agentInSeat, itemsInWork } from './canvas-work.ts'
import type { Known } from './held-up.ts'

/** Tasks in work beside which their agent sits idle, or whose agent is gone. */
export function tasksLeftAlone(known: Known): readonly HeldUp[] {
  const docs = [...known.factory.docs]
  const sinks = docs.flatMap(([canvasName, doc]) => doc.nodes.map((sink) => ({ canvasName, doc, sink })))
  // Agents that have asked something: they wait for the answer.
  const asking = new Set(
    sinks.flatMap(({ sink }) =>
      sink.devev?.requests ? itemsInWork(sink).map(({ claimedBy }) => claimedBy) : [],
    ),
  )
  return sinks.flatMap(({ canvasName, doc, sink }) => {
    const tasks = sink.devev?.tasks ? itemsInWork(sink) : []
    return tasks
      .filter(({ state, claimedBy }) => state === 'working' && !asking.has(claimedBy))
      .flatMap((task) => whyAlone(known, canvasName, doc, sink, task) ?? [])
  })
}

function whyAlone(
  { factory, seats }: Known,
  canvasName: string,
  doc: CanvasDoc,
  sink: CanvasNode,
  task: Task,
): HeldUp | undefined {
  const brief = `“${oneLine(taskBrief(task))}”`
  const common = { id: `left:${task.id}`, kind: 'stands', canvasName } as const
  const agent = agentInSeat(factory, canvasName, doc, task.claimedBy)
  if (!agent) {
    // An agent that has left the canvas may not change its tasks any more.
    const place = factory.actors.refs.find(({ seatId }) => seatId === task.claimedBy)
    const where = place ? `on “${place.canvasName}” now` : 'gone'
    const what = `is in work, and its agent is ${where}`
    return { ...common, nodeId: sink.id, who: brief, what, todo: 'Settle the task.' }
  }
  const about = { ...common, nodeId: agent.id, agentId: agent.id, who: cardTitle(agent) }
  const surface = actorDeliverySurfaceOf(agent)
  // What an agent that chats does, nobody knows here.
  if (!surface) return undefined
  const state = seats.stateOf(surface.bindingId)
  if (factory.isPaused(canvasName, agent.id)) {
    // An agent that is paused still ends its turn.
    if (state === 'working' || state === 'attention') return undefined
    const pause = factory.pauseOf(canvasName)
    const paused = pause.playing ? nameOfPaused(doc, pausedBy(pause, doc, agent.id)) : `“${canvasName}”`
    return { ...about, kind: 'rests', what: `is paused, with ${brief} in work`, todo: `Resume ${paused}.` }
  }
  // A program that comes up and ends, over and over, is idle in between. Of another machine its agents are named.
  const isFar = surface.hostId !== factory.station.hostId
  if (state === 'working' || (state !== 'idle' && isFar) || seats.troubleOf(surface.bindingId))
    return undefined
  return {
    ...about,
    what: `has stopped, and ${brief} is not done`,
    todo: 'Tell it to go on, or settle the task.',
  }
}
