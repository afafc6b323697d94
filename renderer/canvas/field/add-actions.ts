import type { TextNode } from '../../../shared/canvas/types.ts'
import { addNode } from '../../app/canvas/document.ts'
import {
  makeArtifactsNode,
  makeFileNode,
  makeGroupNode,
  makeLinkNode,
  makeManagedAgentNode,
  makePageNode,
  makeRequestsNode,
  makeTasksNode,
  makeTextNode,
  resolveAuthoredPageHost,
} from '../../app/canvas/factories.ts'
import type { Point, Size } from '../../app/canvas/placement.ts'
import { resolvePageSpawnDefaults, resolveRegionCwd } from '../../app/canvas/region-defaults.ts'
import { messageOf } from '../../app/canvas/values.ts'
import { state$ } from '../../app/state.ts'
import { openTerminal } from '../../app/terminals.ts'
import type { AgentSpawnChoice } from '../card-contract.ts'
import { parts } from './parts.ts'

const NOTE = { width: 240, height: 100 }
const CARD = { width: 260, height: 110 }
const SINK = { width: 240, height: 120 }
const SCHEDULER = { width: 240, height: 96 }
const REGION = { width: 560, height: 320 }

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

  return {
    create: adding((kind: keyof typeof PLAIN) => {
      const { size, make } = PLAIN[kind]
      const { x, y } = positionFor(size)
      addNode(make(x, y))
    }),
    addAgent: adding((choice: AgentSpawnChoice) => {
      const { x, y } = positionFor(CARD)
      const cwd = resolveRegionCwd(
        state$.getState().doc,
        x + CARD.width / 2,
        y + CARD.height / 2,
        choice.host,
      )
      const node = makeManagedAgentNode(x, y, { ...choice, cwd })
      addNode(node, { edit: false })
      if (choice.host === stationHost()) void openTerminal(node)
    }),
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
    addTerminal: adding(() => {
      window.dispatchEvent(new CustomEvent(NEW_TERMINAL_EVENT, { detail: positionFor(CARD) }))
    }),
    addHerdr: adding(() => {
      if (!parts.openHerdrWizard) throw new Error('herdr panes are not available here.')
      parts.openHerdrWizard(positionFor(CARD))
    }),
    addPage: adding(() => {
      const { x, y } = positionFor(CARD)
      const { doc } = state$.getState()
      const seed = resolvePageSpawnDefaults(doc, x + CARD.width / 2, y + CARD.height / 2)
      const host = resolveAuthoredPageHost(seed?.host, stationHost())
      const browser = seed?.profile ? { profile: seed.profile } : {}
      addNode(makePageNode(x, y, seed?.url ?? makeLinkNode(x, y).url, browser, host))
    }),
  }
}

/** Its detail is the field position of the new terminal's top left corner. */
export const NEW_TERMINAL_EVENT = 'orlend:new-terminal'

export const stationHost = (): string => state$.getState().settings.station.hostId.trim() || 'local'

export function makeWatcherNode(x: number, y: number, host = 'local'): TextNode {
  const devev = { entity: { kind: 'watcher' }, host, watch: { kind: 'glyphs_done' } } as const
  return { ...makeTextNode(x, y), ...SCHEDULER, text: 'watcher', devev }
}

export function makeTimerNode(x: number, y: number, host = 'local'): TextNode {
  const devev = { entity: { kind: 'timer' }, host, timer: { everyMinutes: 30 } }
  return { ...makeTextNode(x, y), ...SCHEDULER, text: 'heartbeat', devev }
}
