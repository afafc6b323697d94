/*
 * Builds the actions behind the add palette. Most ask positionFor for a corner that suits the size
 * of the new node, build the node with a factory and pass it to addNode; terminals, herdr panes
 * and hermes agents are handed to other parts. The wrapper `adding` gives them one outcome: a
 * throw becomes the error in state$ and the palette stays open, otherwise it is dismissed. The
 * document and the station are read when an action runs, not when the actions are made.
 */
import { nodeKind } from '../../../shared/canvas/kinds.ts'
import type { TextNode } from '../../../shared/canvas/types.ts'
import { messageOf } from '../../../shared/message-of.ts'
import { addNode } from '../../app/document/document.ts'
import {
  agentName,
  CARD,
  makeArtifactsNode,
  makeFileNode,
  makeGroupNode,
  makeLinkNode,
  makeManagedAgentNode,
  makePageNode,
  makeRequestsNode,
  makeTasksNode,
  makeTextNode,
  NOTE,
  REGION,
  resolveAuthoredPageHost,
  SINK,
} from '../../app/document/factories.ts'
import { nodeTitle } from '../../app/document/node-text.ts'
import type { Point, Size } from '../../app/document/placement.ts'
import { resolvePageSpawnDefaults, resolveRegionCwd } from '../../../shared/canvas/region-defaults.ts'
import { nodePart } from '../../app/subsystem-parts.ts'
import { addHermesAgents } from './hermes-agents.tsx'
import { state$ } from '../../app/state.ts'
import type { NodeKind } from '../../app/subsystem.ts'
import type { AgentSpawnChoice } from '../../cards/card-contract.ts'

/**
 * Used both to ask for a position and to set the size of the node, so the space found is the space
 * taken.
 */
const SCHEDULER = { width: 240, height: 96 }

/**
 * The kinds that need nothing but a position. `size` only goes to positionFor, while the node gets
 * its measures from `make`, so the two have to agree.
 */
const PLAIN = {
  text: { size: NOTE, make: makeTextNode },
  file: { size: CARD, make: makeFileNode },
  link: { size: CARD, make: makeLinkNode },
  group: { size: REGION, make: makeGroupNode },
}

/** Where the top left corner of a new node of that size goes. */
export type PositionFor = (size: Size) => Point

export type AddActions = ReturnType<typeof makeAddActions>

/** What the palette can add. Each action closes the palette, unless it refuses. */
export function makeAddActions(positionFor: PositionFor, dismiss: () => void) {
  // Only synchronous work decides the outcome: what a started promise does later neither keeps the
  // palette open nor reaches this catch.
  const adding =
    <Arguments extends readonly unknown[]>(add: (...args: Arguments) => void) =>
    (...args: Arguments) => {
      try {
        add(...args)
      } catch (error) {
        return state$.setState({ error: messageOf(error) })
      }
      dismiss()
    }

  const askAndCreate = (kind: NodeKind, plural: string) => {
    // A part need not offer `create`. The throw ends up in the catch of `adding`, so the user
    // reads for example 'terminals are not available here.' with the palette still open.
    const { create } = nodePart(kind)
    if (!create) throw new Error(`${plural} are not available here.`)
    create(positionFor(CARD))
  }

  return {
    create: adding((kind: keyof typeof PLAIN) => {
      const { size, make } = PLAIN[kind]
      const { x, y } = positionFor(size)
      addNode(make(x, y))
    }),
    addAgent: adding((choice: AgentSpawnChoice) => {
      const { x, y } = positionFor(CARD)
      // Asks about the middle of the card and not its corner, so a card across the border of a
      // region is judged by where its middle lies.
      const cwd = resolveRegionCwd(
        state$.getState().doc,
        x + CARD.width / 2,
        y + CARD.height / 2,
        choice.host,
      )
      // `cwd` and `label` come after the spread and so win over fields of those names in the
      // choice.
      const node = makeManagedAgentNode(x, y, { ...choice, cwd, label: freeName(choice) })
      addNode(node, { edit: false })
      // Opened only when the agent runs on this station, and only after the node is in the
      // document.
      if (choice.host === stationHost()) nodePart('agent').open?.(node)
    }),
    addHermesAgents: adding(() => void addHermesAgents()),
    addWatcher: adding(() => {
      const { x, y } = positionFor(SCHEDULER)
      addNode(makeWatcherNode(x, y, stationHost()), { edit: false })
    }),
    addTimer: adding(() => {
      const { x, y } = positionFor(SCHEDULER)
      addNode(makeTimerNode(x, y, stationHost()), { edit: false })
    }),
    addTasks: adding(() => {
      const { x, y } = positionFor(SINK)
      addNode(makeTasksNode(x, y, stationHost()), { edit: false })
    }),
    addRequests: adding(() => {
      const { x, y } = positionFor(SINK)
      addNode(makeRequestsNode(x, y), { edit: false })
    }),
    addArtifacts: adding(() => {
      const { x, y } = positionFor(SINK)
      addNode(makeArtifactsNode(x, y), { edit: false })
    }),
    addTerminal: adding(() => askAndCreate('terminal', 'terminals')),
    addHerdr: adding(() => askAndCreate('herdr', 'herdr panes')),
    addPage: adding(() => {
      const { x, y } = positionFor(CARD)
      const { doc } = state$.getState()
      // The seed may be absent or partial. Without a profile the browser settings stay empty, and
      // without a url the page gets the one that a fresh link node starts with.
      const seed = resolvePageSpawnDefaults(doc, x + CARD.width / 2, y + CARD.height / 2)
      const host = resolveAuthoredPageHost(seed?.host, stationHost())
      const browser = seed?.profile ? { profile: seed.profile } : {}
      addNode(makePageNode(x, y, seed?.url ?? makeLinkNode(x, y).url, browser, host))
    }),
  }
}

/**
 * Trimmed before the test, so an id of nothing but spaces also gives 'local'.
 */
export const stationHost = (): string => state$.getState().settings.station.hostId.trim() || 'local'

/** No agent of this canvas has it yet. */
function freeName(choice: AgentSpawnChoice): string {
  // Counts up from 1 to the first name that is free, so gaps are filled: with the names for 1 and
  // 3 taken, the result is the one for 2. The loop relies on agentName giving different names for
  // different numbers.
  const agents = state$.getState().doc.nodes.filter((node) => nodeKind(node) === 'agent')
  const taken = agents.map(nodeTitle)
  let number = 1
  while (taken.includes(agentName(choice, number))) number++
  return agentName(choice, number)
}

function makeWatcherNode(x: number, y: number, host: string): TextNode {
  // All but the agent that is watched: the operator picks it.
  const watch = { kind: 'stat_threshold', source: 'hermes', stat: 'running', op: 'eq', value: 1 } as const
  const devev = { entity: { kind: 'watcher' }, host, watch }
  // The order of the spreads matters: SCHEDULER replaces the size of the text node, and the fields
  // after it replace its text and data.
  return { ...makeTextNode(x, y), ...SCHEDULER, text: 'watcher', devev }
}

function makeTimerNode(x: number, y: number, host: string): TextNode {
  // In minutes; the timer card shows this start value as 'every 30m'.
  const devev = { entity: { kind: 'timer' }, host, timer: { everyMinutes: 30 } }
  return { ...makeTextNode(x, y), ...SCHEDULER, text: 'heartbeat', devev }
}
