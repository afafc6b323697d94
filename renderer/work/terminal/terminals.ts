import { createStore } from 'zustand/vanilla'
import { runsElsewhere } from '../../../shared/canvas/station-hosts.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import type { SessionSummary } from '../../../shared/ipc/records/terminal.ts'
import { messageOf } from '../../../shared/message-of.ts'
import { getOrlendApi } from '../../app/bridge.ts'
import { nodeTitle } from '../../app/document/node-text.ts'
import { flushPendingCanvasSave } from '../../app/document/saving.ts'
import { nativeBinding } from '../../app/document/terminal-binding.ts'
import { placeOf } from '../../app/machines.ts'
import { state$ } from '../../app/state.ts'
import { withoutKey } from '../../app/without-key.ts'
import { notHere, startFailure } from './terminal-failure.ts'
import type { Zone } from '../../app/workbench.ts'

type ById<Value> = { readonly [id: string]: Value }

export interface TerminalState {
  /** The nodes whose native surface is open, as they were when it opened. */
  readonly openByNodeId: ById<CanvasNode>
  /** Where the next open of a node lands. The dock takes the entry away when it has placed the surface. */
  readonly preferredZoneByNodeId: ById<Zone>
  /** Rises with every open, also when only the zone differs. */
  readonly openSeq: number
  readonly sessionByBindingId: ById<SessionSummary | undefined>
}

export const terminal$ = createStore<TerminalState>()(() => ({
  openByNodeId: {},
  preferredZoneByNodeId: {},
  openSeq: 0,
  sessionByBindingId: {},
}))

export function openTerminalSurface(node: CanvasNode, zone: Zone = 'focus'): void {
  if (!nativeBinding(node)) return
  terminal$.setState(({ openByNodeId, preferredZoneByNodeId, openSeq }) => ({
    openByNodeId: { ...openByNodeId, [node.id]: node },
    preferredZoneByNodeId: { ...preferredZoneByNodeId, [node.id]: zone },
    openSeq: openSeq + 1,
  }))
}

export function closeTerminalSurface(nodeId: string): void {
  terminal$.setState(({ openByNodeId, preferredZoneByNodeId }) => ({
    openByNodeId: withoutKey(openByNodeId, nodeId),
    preferredZoneByNodeId: withoutKey(preferredZoneByNodeId, nodeId),
  }))
}

export const terminalNodeIds = (): string[] => Object.keys(terminal$.getState().openByNodeId)

type EnsureResult = { readonly ok: true } | { readonly ok: false; readonly message: string }

/** Only an operator's open starts a session, never the loading of a canvas. */
export async function ensureTerminalRunning(node: CanvasNode): Promise<EnsureResult> {
  const binding = nativeBinding(node)
  if (!binding) return { ok: false, message: 'unbound terminal' }
  const api = getOrlendApi()
  if (!api?.terminalCreate) {
    return { ok: false, message: 'terminal API unavailable — restart Orlend Ruvoded' }
  }
  const { bindingId, hostId, launch, label, harness, agentKey } = binding
  if (isLive(terminal$.getState().sessionByBindingId[bindingId])) return { ok: true }
  const found = await api.terminalGet?.(bindingId, hostId).catch(() => undefined)
  if (found && isLive(found)) {
    rememberTerminalSession(bindingId, found)
    return { ok: true }
  }
  // The machine that an agent runs on starts it. The view waits for that.
  if (harness && isElsewhere(node)) return { ok: true }
  const { canvasName } = state$.getState()
  // An agent may ask at once who it is and what its neighbours are: the saved canvas answers.
  await flushPendingCanvasSave().catch(() => undefined)
  // No program is started for a card that is gone or was refused: nobody could stop it.
  const isGone = () => canvasName !== '' && state$.getState().canvasName === canvasName && !isShown(node)
  const gone = { ok: false, message: 'its card is not on the canvas' } as const
  if (isGone()) return gone
  try {
    const session = await api.terminalCreate({
      bindingId,
      hostId,
      launch,
      canvasName,
      nodeId: node.id,
      label,
      ...(harness && { harness }),
      ...(agentKey && { agentKey }),
    })
    if (isGone()) {
      await api.terminalKill?.(bindingId, hostId)
      return gone
    }
    rememberTerminalSession(bindingId, session)
    return { ok: true }
  } catch (cause) {
    return { ok: false, message: messageOf(cause) || 'start failed' }
  }
}

const isElsewhere = (node: CanvasNode): boolean => placeOf(state$.getState(), node)?.isHere === false

const isShown = (node: CanvasNode): boolean => state$.getState().doc.nodes.some(({ id }) => id === node.id)

export async function openTerminal(node: CanvasNode, zone: Zone = 'focus'): Promise<void> {
  if (refusesElsewhere(node)) return
  // It takes long to find out that a machine still does not answer. The view says so, and waits for it.
  const isAway = state$
    .getState()
    .machineLinks.some(({ hostId, away }) => away && hostId === nativeBinding(node)?.hostId)
  if (isAway) openTerminalSurface(node, zone)
  const started = await ensureTerminalRunning(node)
  if (isAway) return
  const title = nodeTitle(node)
  if (started.ok) {
    if (state$.getState().error.startsWith(startFailure(title, ''))) state$.setState({ error: '' })
    return openTerminalSurface(node, zone)
  }
  console.error('[terminal] open failed', started.message)
  state$.setState({ error: startFailure(title, started.message) })
}

/** Says where the terminal can be opened, when its machine cannot be reached from here. */
function refusesElsewhere(node: CanvasNode): boolean {
  const hostId = nativeBinding(node)?.hostId
  const elsewhere = hostId && runsElsewhere(hostId, state$.getState().settings.station)
  if (elsewhere) state$.setState({ error: notHere(nodeTitle(node), elsewhere) })
  return Boolean(elsewhere)
}

export async function killTerminal(node: CanvasNode): Promise<void> {
  if (refusesElsewhere(node)) return
  const binding = nativeBinding(node)
  const api = getOrlendApi()
  if (!binding || !api?.terminalKill) return
  const { bindingId, hostId } = binding
  try {
    await api.terminalKill(bindingId, hostId)
  } catch {
    return
  }
  const session = await api.terminalGet?.(bindingId, hostId).catch(() => undefined)
  rememberTerminalSession(bindingId, session ?? undefined)
}

export function rememberTerminalSession(bindingId: string, session: SessionSummary | undefined): void {
  terminal$.setState(({ sessionByBindingId }) => ({
    sessionByBindingId: { ...sessionByBindingId, [bindingId]: session },
  }))
}

/** That run is over. A remembered session counts as running, and the terminal could not be started again. */
export function forgetTerminalSession(bindingId: string, epoch: string): void {
  const remembered = terminal$.getState().sessionByBindingId[bindingId]
  if (remembered?.epoch === epoch) rememberTerminalSession(bindingId, undefined)
}

export const isLive = (session: SessionSummary | undefined): boolean =>
  session?.status === 'running' || session?.status === 'starting'
