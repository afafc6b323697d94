/*
 * Turns the state of agents' seats into rows that tell the operator who is held up and what to do
 * about it. Three exported functions walk the canvases of the factory, each for another case: a
 * seat in trouble, a turn that failed with its service, an agent that does not run on its machine.
 * They only read what they are given. The sentences for a trouble depend on its kind and, for a
 * known reason, come from one table.
 */
import type { HeldUp } from '../../../shared/ipc/records/factory.ts'
import {
  ASKS_ABOUT_HOME,
  FAILED_FOR_GOOD,
  FLAGGED,
  NO_MODEL,
  NO_PLAN,
  SERVICE_FAILED,
  SIGNED_OUT,
  UNSENT_TEXT,
} from '../../../shared/harness/seat-reasons.ts'
import { findHostById } from '../../hosts/index.ts'
import type { SeatTrouble } from '../../harness/index.ts'
import { type Agent, agentsOn, seatsWithWork } from './canvas-work.ts'
import type { Known } from './known.ts'

/** Agents that do not start, or stand at something that only the operator can deal with. */
export function agentsInTrouble({ factory, seats }: Known): readonly HeldUp[] {
  return [...factory.docs].flatMap(([canvasName, doc]) =>
    agentsOn(doc).flatMap((agent) => {
      const trouble = seats.troubleOf(agent.surface.bindingId)
      // A question stays on the screen while the agent is paused, so it is told anyway. Trouble
      // with starting counts only for an agent that is to run.
      const isStarted = trouble?.kind === 'needs-operator' || !factory.isPaused(canvasName, agent.node.id)
      if (!trouble || !isStarted) return []
      const kind = trouble.kind === 'needs-operator' ? 'asks' : 'stands'
      const { hostId } = agent.surface
      // Left out for this station's own host, so that the sentence about a folder names no
      // machine.
      const machine = hostId === factory.station.hostId ? undefined : machineName(hostId)
      return { ...placeOf(canvasName, agent), kind, ...sentencesFor(trouble, machine) }
    }),
  )
}

/** Agents whose last turn failed with their service, and who have no task that they would be told again. */
export function agentsCutOff({ factory, seats }: Known): readonly HeldUp[] {
  // An agent that holds a task or a request is left out here, because its held work gets a row of
  // its own; it would be told of twice.
  const busy = seatsWithWork(factory)
  return [...factory.docs].flatMap(([canvasName, doc]) =>
    agentsOn(doc)
      .filter(
        ({ node, surface: { bindingId } }) =>
          seats.reasonOf(bindingId) === SERVICE_FAILED &&
          !busy.has(factory.actors.resolve({ canvasName, nodeId: node.id })?.seatId),
      )
      .map((agent) => ({
        ...placeOf(canvasName, agent),
        kind: 'stands',
        what: 'got no answer from its service',
        todo: 'Tell it again what it was to do.',
      })),
  )
}

/** Agents of other machines that should run there and do not. Only their machine knows why. */
export function agentsNotRunning({ factory, seats, remotes }: Known): readonly HeldUp[] {
  const { role, hostId: own, homes } = factory.station
  // A Remote knows no home but its own, so it cannot judge the others.
  if (role !== 'command-center') return []
  return [...factory.docs].flatMap(([canvasName, doc]) =>
    agentsOn(doc).flatMap((agent) => {
      const { bindingId, hostId } = agent.surface
      // Undefined for an agent of this host and for a host without a known installation; both drop
      // out below.
      const home = hostId === own ? undefined : homes.get(hostId)
      // A seat without a known state counts as not running.
      const isRunning = ['idle', 'working', 'attention'].includes(seats.stateOf(bindingId) ?? '')
      // A machine that is not live, or a pause that is known here, is reason enough not to run, so
      // neither gives a row.
      if (!home || !remotes.isLive(hostId, home) || isRunning || factory.isPaused(canvasName, agent.node.id))
        return []
      return {
        ...placeOf(canvasName, agent),
        kind: 'stands',
        what: `does not run on ${machineName(hostId)}`,
        todo: `${LOOK} It may be paused there, or not come up.`,
      }
    }),
  )
}

/**
 * A host that is not found goes by its id.
 */
const machineName = (hostId: string): string => findHostById(hostId)?.label ?? hostId

/**
 * The id rests on the binding of the seat, so an agent has the same one in all three lists.
 */
const placeOf = (canvasName: string, { node, name, surface }: Agent) => ({
  id: `agent:${surface.bindingId}`,
  canvasName,
  nodeId: node.id,
  agentId: node.id,
  who: name,
})

type Sentences = Pick<HeldUp, 'what' | 'todo'>

const LOOK = 'Look at its terminal.'

/** By the reason of the seat's state; any other one is a dialog. */
const NEEDS: { readonly [reason: string]: Sentences } = {
  [ASKS_ABOUT_HOME]: {
    what: 'asks whether it may trust the home folder',
    todo: 'Answer in its terminal. In a region with a folder it would ask only once.',
  },
  [SIGNED_OUT]: { what: 'is signed out', todo: 'Sign it in, in its terminal.' },
  [FAILED_FOR_GOOD]: {
    what: 'gets no answer from its service',
    todo: `${LOOK} Its key or credit may be gone, or its session too long.`,
  },
  [NO_PLAN]: {
    what: 'has no plan for its service',
    todo: 'Upgrade its plan, or sign it in with another account, in its terminal.',
  },
  [NO_MODEL]: {
    what: 'cannot use its model, which does not exist or is closed to you',
    todo: 'Choose another one in its terminal.',
  },
  [FLAGGED]: {
    what: 'was refused by its service, which has flagged what was said',
    todo: 'Tell it in other words, in its terminal.',
  },
  [UNSENT_TEXT]: { what: 'has unsent text in its line', todo: 'Send it or clear it, in its terminal.' },
  stands_still: {
    what: 'shows something that only you can read',
    // Of tools that are a year old not even the field for prompts is known.
    todo: `${LOOK} If it only waits there for a prompt, update its tool.`,
  },
  'prompt-stalled': { what: 'did not take what it was told', todo: LOOK },
  'write-failed': { what: 'did not take what it was told', todo: LOOK },
  'clipboard-unsafe': {
    what: 'cannot be told anything while there is a picture on the clipboard',
    todo: 'Copy some text: the tool would take the picture for what is typed.',
  },
}

function sentencesFor(trouble: SeatTrouble, machine?: string): Sentences {
  switch (trouble.kind) {
    case 'needs-operator': {
      const { reason, question } = trouble
      const asks = question ? `asks: ${question}` : 'asks something on its screen'
      // A known reason wins over the question that came with it. The reason `rule:x`, which the
      // table lacks, with the question `Yes?` gives “asks: Yes?”.
      return NEEDS[reason] ?? { what: asks, todo: 'Answer in its terminal.' }
    }
    case 'ends-at-start': {
      const said = trouble.lastLine ? `: “${trouble.lastLine}”` : ''
      // Three runs with the last line `No network` give “ends at each start: “No network””; a
      // single run gives “ended at its start”.
      const ends = trouble.runs > 1 ? 'ends at each start' : 'ended at its start'
      return { what: `${ends}${said}`, todo: `${LOOK} It is started again by itself.` }
    }
    case 'cannot-start':
      return cannotStart(trouble.why, machine)
  }
}

function cannotStart(why: string, machine?: string): Sentences {
  // Found anywhere in the message: `native: working directory does not exist: /shpo` gives
  // `/shpo`. Without a match `exec` returns null, and the empty list leaves `folder` undefined.
  const [, folder] = /working directory does not exist: (.+)$/.exec(why) ?? []
  if (folder) {
    return {
      what: `cannot start: there is no folder ${folder}${machine ? ` on ${machine}` : ''}`,
      todo: 'Give its region a folder that is there.',
    }
  }
  // Cut only at the very start; any other message is shown as it came.
  const reason = why.replace(/^native PTY backend is unavailable: /, '')
  return { what: `cannot start: ${reason}`, todo: 'Mend that. It is started again by itself.' }
}
