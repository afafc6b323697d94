/*
 * Turns the state of other machines into entries for the list of held-up work. Two of the searches
 * run only where the station's role is command-center, and compare each canvas with what the
 * remotes report: agents and waiting tasks on a machine out of reach, and machines that still play
 * a canvas paused here. The third lists the undecided machines that are enrolled, whatever the
 * role. Nothing is kept between calls; the ids are built from the machine, so an entry keeps its
 * identity from one look to the next.
 */
import { resolveNodeHostId } from '../../../shared/canvas/station-hosts.ts'
import type { HeldUp } from '../../../shared/ipc/records/factory.ts'
import { findHostById } from '../../hosts/index.ts'
import { agentsOn, waitingTasks } from './canvas-work.ts'
import type { Known } from './known.ts'

const UNKNOWN = ['is not enrolled', 'Enrol it in the fleet, or place them elsewhere.'] as const
const SILENT = ['does not answer', 'See the fleet for the reason.'] as const
const UNUSABLE = [
  'answers, but cannot be used as it is',
  'Test its link in the fleet, which says what to do.',
] as const
/** A rented machine is a host only while it runs. */
const STOPPED = ['is stopped', 'Resume it under “Box” in the fleet.'] as const

/** Machines that cannot be reached while agents or tasks are there. */
export function silentMachines({ factory, remotes }: Known): readonly HeldUp[] {
  const { role, hostId: own, homes } = factory.station
  if (role !== 'command-center') return []
  const isAway = (hostId: string) => {
    const home = homes.get(hostId)
    // A machine without a home counts as away too, so that it is named as not enrolled. This
    // station itself is never away.
    return hostId !== own && (home === undefined || !remotes.isLive(hostId, home))
  }
  const stuck = [...factory.docs].flatMap(([canvasName, doc]) => {
    // A paused canvas has nothing to wait for here; machinesUnpaused looks at those.
    if (!factory.plays(canvasName)) return []
    const agents = agentsOn(doc).map(({ node, name, surface: { hostId } }) => ({
      nodeId: node.id,
      name,
      hostId,
    }))
    const queues = doc.nodes
      .filter((node) => waitingTasks(factory, node).length > 0)
      .map((node) => ({ nodeId: node.id, name: 'its tasks', hostId: resolveNodeHostId(node) }))
    return [...agents, ...queues].map((one) => ({ ...one, canvasName }))
  })
  // One entry for each machine, however much is stuck there: two agents and one queue give “does
  // not answer: <first agent> and 2 more cannot go on”.
  const away = Map.groupBy(
    stuck.filter(({ hostId }) => isAway(hostId)),
    ({ hostId }) => hostId,
  )
  // A group exists only once something is in it, so `first` is always there. Its card is the one
  // the entry points to.
  return Array.from(away, ([hostId, [first, ...others]]): HeldUp => {
    const more = others.length > 0 ? ` and ${others.length} more` : ''
    const host = findHostById(hostId)
    const known = remotes.isUnusable(hostId) ? UNUSABLE : host ? SILENT : STOPPED
    // Enrolment decides before all else: without a home, whatever was chosen as `known` is
    // dropped.
    const [how, todo] = homes.has(hostId) ? known : UNKNOWN
    return {
      id: `machine:${hostId}`,
      kind: 'stands',
      canvasName: first!.canvasName,
      nodeId: first!.nodeId,
      who: host?.label ?? hostId,
      what: `${how}: ${first!.name}${more} cannot go on`,
      todo,
    }
  })
}

/** Machines that go on with a canvas which is paused here: they were away then. */
export function machinesUnpaused({ factory, remotes }: Known): readonly HeldUp[] {
  const { role, homes } = factory.station
  if (role !== 'command-center') return []
  return [...factory.docs].flatMap(([canvasName, doc]) => {
    if (factory.plays(canvasName)) return []
    return agentsOn(doc).flatMap(({ node, surface: { hostId } }): HeldUp[] => {
      const [home, host] = [homes.get(hostId), findHostById(hostId)]
      // On a rented machine that is stopped nothing goes on. What an undecided one shows is not what is shown here.
      if (!home || !host || !remotes.plays(home, canvasName) || remotes.undecided().has(hostId)) return []
      // Several agents or paused canvases on one machine give the same id again. HeldUpWork keeps
      // the first, so the entry names only that canvas.
      return [
        {
          id: `unpaused:${hostId}`,
          kind: 'stands',
          canvasName,
          nodeId: node.id,
          who: host.label,
          what: `has not heard that “${canvasName}” is paused: its agents go on there`,
          todo: 'They pause as soon as it answers.',
        },
      ]
    })
  })
}

/** Machines that work with cards which are missing here, since a backup was restored or a canvas is damaged. */
export const undecidedMachines = ({ factory, remotes }: Known): readonly HeldUp[] =>
  Array.from(remotes.undecided())
    .filter(([hostId]) => factory.station.homes.has(hostId))
    .map(([hostId, { agents }]) => ({
      id: `lost-cards:${hostId}`,
      kind: 'asks',
      canvasName: '',
      nodeId: '',
      lostCardsOf: hostId,
      who: findHostById(hostId)?.label ?? hostId,
      ...lossOf(agents),
    }))

const SINCE = 'here, as after a restore'

function lossOf(agents: number | undefined): Pick<HeldUp, 'what' | 'todo'> {
  const todo = 'Nothing ends there until you decide.'
  // Not told is not the same as none: this has to stay apart from 0, which says that no agent is
  // at work there.
  if (agents === undefined) {
    const what = `may have agents at work whose cards are missing ${SINCE}, and does not tell`
    return { what, todo: `${todo} If it does not tell soon, update Orlend there.` }
  }
  if (agents === 0) return { what: `works with cards or edges that are missing ${SINCE}`, todo }
  const who = agents === 1 ? '1 agent at work whose card is' : `${agents} agents at work whose cards are`
  return { what: `has ${who} missing ${SINCE}`, todo }
}
