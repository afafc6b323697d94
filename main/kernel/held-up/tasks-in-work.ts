import { actorDeliverySurfaceOf } from '../../../shared/canvas/delivery-surface.ts'
import { nameOfPaused, pausedBy } from '../../../shared/canvas/factory-pause.ts'
import { cardTitle } from '../../../shared/canvas/node-title.ts'
import type { CanvasDoc, CanvasNode } from '../../../shared/canvas/types.ts'
import { AWAITS_COMMAND } from '../../../shared/harness/seat-reasons.ts'
import type { HeldUp } from '../../../shared/ipc/records/factory.ts'
import { oneLine } from '../../../shared/one-line.ts'
import { taskBrief } from '../../../shared/work/item-text.ts'
import type { Task } from '../../../shared/work/types.ts'
import { agentInSeat, itemsInWork } from './canvas-work.ts'
import type { Known } from './known.ts'
import { undecidedMachines } from './machines.ts'

interface TaskInWork {
  readonly canvasName: string
  readonly doc: CanvasDoc
  readonly sink: CanvasNode
  readonly task: Task
  /** The card of whoever has it. */
  readonly agent: CanvasNode | undefined
}

const OUTAGES = {
  service: { what: 'waits for its service', todo: 'It goes on by itself when that is back.' },
  storage: {
    what: 'could not store its work',
    cause: 'Nothing can be stored',
    todo: 'Look whether the disk is full. It goes on by itself when there is room.',
  },
}

/** Tasks whose agent waits for the service of its model, or for room on the disk. It is told them again until it can go on. */
export const tasksInOutages = (known: Known): readonly HeldUp[] =>
  tasksInWork(known).flatMap(({ canvasName, task, agent }) => {
    const { factory, outages, seats } = known
    const surface = agent && actorDeliverySurfaceOf(agent)
    if (!surface || factory.isPaused(canvasName, agent.id) || seats.troubleOf(surface.bindingId)) return []
    const outage = outages.of(surface.bindingId)
    if (outage === undefined) return []
    const { triesAt, isLong } = outage
    const sentences = OUTAGES[outage.of]
    return {
      id: `outage:${task.id}`,
      kind: 'waits',
      canvasName,
      nodeId: agent.id,
      agentId: agent.id,
      who: cardTitle(agent),
      ...sentences,
      ...(isLong &&
        outage.of === 'service' && { todo: `${sentences.todo} If it lasts, look at its terminal.` }),
      // When another machine tries again, only that one knows.
      ...(triesAt !== undefined && surface.hostId === factory.station.hostId && { triesAt }),
    }
  })

/** Tasks in work beside which their agent sits idle, or whose agent is gone. */
export const tasksLeftAlone = (known: Known): readonly HeldUp[] =>
  tasksInWork(known).flatMap((task) => whyAlone(known, task) ?? [])

/** An agent that has asked something waits for the answer: its task is left out. */
function tasksInWork({ factory }: Known): readonly TaskInWork[] {
  const docs = [...factory.docs]
  const sinks = docs.flatMap(([canvasName, doc]) => doc.nodes.map((sink) => ({ canvasName, doc, sink })))
  const asking = new Set(
    sinks.flatMap(({ sink }) =>
      sink.devev?.requests ? itemsInWork(sink).map(({ claimedBy }) => claimedBy) : [],
    ),
  )
  return sinks.flatMap((place) => {
    const tasks = place.sink.devev?.tasks ? itemsInWork(place.sink) : []
    return tasks
      .filter(({ state, claimedBy }) => state === 'working' && !asking.has(claimedBy))
      .map((task) => ({
        ...place,
        task,
        agent: agentInSeat(factory, place.canvasName, place.doc, task.claimedBy),
      }))
  })
}

function whyAlone(known: Known, { canvasName, doc, sink, task, agent }: TaskInWork): HeldUp | undefined {
  const { factory, outages, seats } = known
  const brief = `“${oneLine(taskBrief(task))}”`
  const common = { id: `left:${task.id}`, kind: 'stands', canvasName } as const
  const place = factory.station.role === 'remote' ? ' on the Ruvoded Center' : ''
  if (!agent) {
    // An agent that has left the canvas may not change its tasks any more.
    const seat = factory.actors.refs.find(({ seatId }) => seatId === task.claimedBy)
    // It may be one of those that work on without a card.
    if (!seat && undecidedMachines(known).length > 0) return undefined
    const where = seat ? `on “${seat.canvasName}” now` : 'gone'
    const what = `is in work, and its agent is ${where}`
    return { ...common, nodeId: sink.id, itemId: task.id, who: brief, what, todo: `Settle the task${place}.` }
  }
  const about = { ...common, nodeId: agent.id, agentId: agent.id, who: cardTitle(agent) }
  const surface = actorDeliverySurfaceOf(agent)
  // What an agent that chats does, nobody knows here.
  if (!surface) return undefined
  const { bindingId } = surface
  const state = seats.stateOf(bindingId)
  if (factory.isPaused(canvasName, agent.id)) {
    // An agent that is paused still ends its turn.
    if (state === 'working' || state === 'attention') return undefined
    const pause = factory.pauseOf(canvasName)
    const paused = pause.playing ? nameOfPaused(doc, pausedBy(pause, doc, agent.id)) : `“${canvasName}”`
    return { ...about, kind: 'rests', what: `is paused, with ${brief} in work`, todo: `Resume ${paused}.` }
  }
  // A program that comes up and ends, over and over, is idle in between. Of another machine its agents are named.
  const isFar = surface.hostId !== factory.station.hostId
  if (state === 'working' || (state !== 'idle' && isFar) || seats.troubleOf(bindingId)) return undefined
  if (outages.of(bindingId)) return undefined
  if (seats.reasonOf(bindingId) === AWAITS_COMMAND) {
    const what = `waits for a command in the background, with ${brief} in work`
    const todo = 'It goes on by itself when that ends.'
    // Not the same as a stop: after the command it may take a moment to go on.
    return { ...about, id: `command:${task.id}`, kind: 'waits', what, todo }
  }
  return {
    ...about,
    what: `has stopped, and ${brief} is not done`,
    todo: `Tell it to go on, or settle the task${place}.`,
  }
}
