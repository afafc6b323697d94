import { pauseOfQueue } from '../../../shared/canvas/factory-pause.ts'
import { roleOfNode } from '../../../shared/canvas/kinds.ts'
import { resolveNodeHostId } from '../../../shared/canvas/station-hosts.ts'
import type { CanvasDoc, CanvasNode } from '../../../shared/canvas/types.ts'
import { workRoleOf } from '../../../shared/canvas/work-roles.ts'
import { areConnected } from '../../../shared/canvas/work-target.ts'
import type { HeldUp } from '../../../shared/ipc/records/factory.ts'
import { findHostById } from '../../hosts/index.ts'
import { fitsRole, isClaimableTaskSink, mayClaim } from '../claims.ts'
import { type Agent, agentsOn, seatsWithWork, waitingTasks } from './canvas-work.ts'
import type { Known } from './known.ts'

/** Tasks that no agent may take. */
export const tasksWithoutAgents = (known: Known): readonly HeldUp[] =>
  playingQueues(known)
    .filter(({ agents }) => agents.length === 0)
    .map((queue) => waits(queue, 'stands', ...whyNobodyMay(queue)))

function whyNobodyMay({ doc, sink, farHost }: Queue): readonly [why: string, todo: string] {
  const isConnected = ({ id }: CanvasNode) => areConnected(doc, id, sink.id)
  const connected = agentsOn(doc).filter(({ node }) => isConnected(node))
  if (connected.length === 0) {
    return doc.nodes.some((node) => roleOfNode(node) === 'actor' && isConnected(node))
      ? ['only agents that chat are connected', 'Connect an agent with a terminal.']
      : ['no agent is connected', 'Connect an agent.']
  }
  const inReach = connected.filter(({ surface }) => !farHost || surface.hostId === farHost)
  if (farHost && inReach.length === 0) {
    const machine = findHostById(farHost)?.label ?? farHost
    return [`no agent on ${machine} is connected`, `Connect an agent that runs on ${machine}.`]
  }
  return inReach.some(({ node }) => fitsRole(node, sink))
    ? ['no connected agent may take them', 'Allow “tasks.claim” on an edge.']
    : [`no connected agent has the role “${workRoleOf(sink)}”`, 'Give an agent this role.']
}

/** Tasks beside agents that have nothing else to do. All others are at work, or are named themselves. */
export function tasksNobodyTakes(known: Known): readonly HeldUp[] {
  const { factory, seats } = known
  const busy = seatsWithWork(factory)
  const isFree = (canvasName: string, { node, surface: { bindingId, hostId } }: Agent) =>
    hostId === factory.station.hostId &&
    !busy.has(factory.actors.resolve({ canvasName, nodeId: node.id })?.seatId) &&
    seats.stateOf(bindingId) !== 'working' &&
    !seats.troubleOf(bindingId)
  return playingQueues(known)
    .filter(({ canvasName, agents }) => agents.some((agent) => isFree(canvasName, agent)))
    .map((queue) => waits(queue, 'stands', 'no agent takes them', 'Look at the connected agents.'))
}

/** Tasks that wait because the operator has paused something. */
export const restingTasks = (known: Known): readonly HeldUp[] =>
  waitingQueues(known).flatMap((queue) =>
    queue.paused ? waits(queue, 'rests', `${queue.paused} is paused`, `Resume ${queue.paused}.`) : [],
  )

const waits = (
  { canvasName, sink, count }: Queue,
  kind: HeldUp['kind'],
  why: string,
  todo: string,
): HeldUp => ({
  id: `queue:${canvasName}:${sink.id}:${why}`,
  kind,
  canvasName,
  nodeId: sink.id,
  who: count === 1 ? '1 task' : `${count} tasks`,
  what: `${count === 1 ? 'waits' : 'wait'}: ${why}`,
  todo,
})

interface Queue {
  readonly canvasName: string
  readonly doc: CanvasDoc
  readonly sink: CanvasNode
  /** The machine that gives out its tasks, only to agents there; nothing when it is this one, which reaches all. */
  readonly farHost: string | undefined
  /** How many tasks nobody has. */
  readonly count: number
  /** What the operator has to resume first. */
  readonly paused: string | undefined
}

/** With the agents that may take their tasks. */
const playingQueues = (known: Known) =>
  waitingQueues(known)
    .filter(({ paused }) => !paused)
    .map((queue) => ({
      ...queue,
      agents: agentsOn(queue.doc).filter(
        ({ node, surface }) =>
          mayClaim(queue.doc, node, queue.sink) && (!queue.farHost || surface.hostId === queue.farHost),
      ),
    }))

/** The queues with tasks that nobody has: of the Ruvoded Center all, of a Remote its own. */
function waitingQueues({ factory }: Known): readonly Queue[] {
  const { hostId, role } = factory.station
  return [...factory.docs].flatMap(([canvasName, doc]) => {
    const pause = factory.pauseOf(canvasName)
    return doc.nodes.flatMap((sink) => {
      const count = isClaimableTaskSink(sink) ? waitingTasks(factory, sink).length : 0
      const sinkHost = resolveNodeHostId(sink)
      const farHost = sinkHost === hostId ? undefined : sinkHost
      if (count === 0 || (farHost && role === 'remote')) return []
      const paused = pause.playing ? pauseOfQueue(pause, doc, sink.id) : `“${canvasName}”`
      return { canvasName, doc, sink, farHost, count, paused }
    })
  })
}
