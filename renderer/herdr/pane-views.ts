import { runsElsewhere } from '../../shared/canvas/station-hosts.ts'
import type { DevevHerdr } from '../../shared/canvas/types.ts'
import { getOrlendApi } from '../app/bridge.ts'
import type { Point } from '../app/document/placement.ts'
import { resolveHerdrSpawnDefaults } from '../../shared/canvas/region-defaults.ts'
import { state$ } from '../app/state.ts'
import { withoutKey } from '../app/without-key.ts'
import { ensureConnection, herdr$, setConnectionEvent, setHerdrToast } from './herdr-store.ts'
import type { HerdrPaneView, HerdrState } from './herdr-store.ts'
import { syncHerdrWorkbenchSlot } from './herdr-surfaces.ts'
import { markHerdrPaneSeen, releasePendingSeen } from './seen-marks.ts'
import { probeHerdrServiceMap } from './service-map.ts'

// Which views of panes are open, and the wizard that makes new nodes for panes.

export const HERDR_NODE_SIZE = { width: 260, height: 110 }

export const getHerdrTerminal = (nodeId: string): HerdrPaneView | undefined =>
  herdr$.getState().terminals[nodeId]

/** Opens the view of the node's pane, or goes to it. */
export function openHerdrTerminal(nodeId: string, herdr: DevevHerdr, title: string): void {
  const elsewhere = runsElsewhere(herdr.host, state$.getState().settings.station)
  if (elsewhere) return setHerdrToast(`The pane cannot be used here: ${elsewhere}.`)
  const streamId = getHerdrTerminal(nodeId)?.streamId
  setView({ nodeId, herdr, title, ...(streamId && { streamId }) })
  herdr$.setState({ wizardOpen: false, focusedNodeId: nodeId })
  syncHerdrWorkbenchSlot()
  void probeHerdrServiceMap(nodeId, herdr)
  ensureConnection(nodeId)
  setConnectionEvent(nodeId, { type: 'ok' })
  markHerdrPaneSeen(nodeId, herdr)
}

/** Without a node the focused one. The pane goes on running on its host. */
export function closeHerdrTerminal(nodeId = herdr$.getState().focusedNodeId): void {
  const view = nodeId === null ? undefined : getHerdrTerminal(nodeId)
  if (!view) return
  const terminals = withoutKey(herdr$.getState().terminals, view.nodeId)
  const { focusedNodeId } = herdr$.getState()
  herdr$.setState({
    terminals,
    focusedNodeId: focusedNodeId === view.nodeId ? (Object.keys(terminals)[0] ?? null) : focusedNodeId,
  })
  letGo(view)
  syncHerdrWorkbenchSlot()
}

function letGo({ nodeId, herdr, streamId }: HerdrPaneView): void {
  releasePendingSeen(nodeId)
  // The card tells of a server that was started in the view.
  void probeHerdrServiceMap(nodeId, herdr)
  if (streamId)
    void getOrlendApi()
      ?.herdrStreamClose?.(streamId)
      .catch(() => undefined)
}

export function focusHerdrTerminal(nodeId: string): void {
  if (!getHerdrTerminal(nodeId) || herdr$.getState().focusedNodeId === nodeId) return
  herdr$.setState({ focusedNodeId: nodeId })
  syncHerdrWorkbenchSlot()
}

export function setTerminalStreamId(nodeId: string, streamId?: string): void {
  const view = getHerdrTerminal(nodeId)
  if (!view) return
  const { herdr, title } = view
  setView({ nodeId, herdr, title, ...(streamId && { streamId }) })
}

/** An open view shows the node's new pane from now on. */
export function rebindHerdrTerminal(nodeId: string, herdr: DevevHerdr): void {
  const view = getHerdrTerminal(nodeId)
  if (view) setView({ nodeId, title: view.title, herdr })
}

function setView(view: HerdrPaneView): void {
  herdr$.setState(({ terminals }) => ({ terminals: { ...terminals, [view.nodeId]: view } }))
}

export function openHerdrWizard(anchor: Point): void {
  const { width, height } = HERDR_NODE_SIZE
  const { doc } = state$.getState()
  const seed = resolveHerdrSpawnDefaults(doc, anchor.x + width / 2, anchor.y + height / 2)
  showWizard({ wizardAnchor: anchor, wizardSeed: seed ?? null, wizardNodeId: null })
}

/** For a node whose pane is lost: begins where that was, and gives the node another one. */
export function openHerdrWizardFor(nodeId: string, { host, session = null }: DevevHerdr): void {
  showWizard({ wizardSeed: { host, session }, wizardNodeId: nodeId })
}

/** Closes all views: the wizard takes the keyboard. */
function showWizard(opening: Partial<HerdrState>): void {
  const views = Object.values(herdr$.getState().terminals)
  if (views.length > 0) herdr$.setState({ terminals: {}, focusedNodeId: null })
  views.forEach(letGo)
  syncHerdrWorkbenchSlot()
  herdr$.setState(({ wizardEpoch }) => ({ ...opening, wizardEpoch: wizardEpoch + 1, wizardOpen: true }))
}

export function closeHerdrWizard(): void {
  herdr$.setState(({ wizardEpoch }) => ({
    wizardOpen: false,
    wizardSeed: null,
    wizardEpoch: wizardEpoch + 1,
  }))
}

/** What was asked for in an earlier opening of the wizard no longer counts. */
export function isHerdrWizardEpochCurrent(epoch: number): boolean {
  const { wizardOpen, wizardEpoch } = herdr$.getState()
  return wizardOpen && wizardEpoch === epoch
}
