/*
 * Finds out which live terminal a canvas node stands for, and starts, shows and ends native ones.
 * A node is first resolved to a binding; herdr bindings stop there, since the session and surface
 * functions work on native ones alone. Opening goes through `ensureTerminalRunning`, which reuses
 * a live session or creates one, and then records the node in `terminal$`. Sessions are remembered
 * by binding id and open surfaces by node id, so closing a surface leaves its session untouched.
 */
import { createStore } from 'zustand/vanilla'
import { actorDeliverySurfaceOf } from '../../shared/canvas/delivery-surface.ts'
import { kindOf } from '../../shared/canvas/kinds.ts'
import { resolveHerdrOnDelete, resolveTerminalOnDelete } from '../../shared/canvas/on-delete.ts'
import { DEFAULT_STATION_HOST_ID } from '../../shared/canvas/station-hosts.ts'
import type { CanvasNode, DevevHerdr, DevevTerminalLaunch, HarnessId } from '../../shared/canvas/types.ts'
import type { SessionSummary } from '../../shared/ipc/records/terminal.ts'
import { getOrlendApi } from './bridge.ts'
import { storedCanvases } from './canvas/saves.ts'
import { flushPendingCanvasSave } from './canvas/saving.ts'
import { messageOf } from './canvas/values.ts'
import { state$ } from './state.ts'
import type { Zone } from './workbench.ts'

/** The live terminal that a node stands for. */
export type TerminalBinding = HerdrBinding | NativeBinding

export interface HerdrBinding {
  readonly kind: 'herdr'
  readonly hostId: string
  readonly herdr: DevevHerdr
  readonly onDelete: 'detach' | 'kill-pane'
}

export interface NativeBinding {
  readonly kind: 'native'
  readonly hostId: string
  readonly bindingId: string
  readonly onDelete: 'detach' | 'kill-session'
  readonly launch?: DevevTerminalLaunch
  readonly label?: string
  /** Only on a managed agent, with `agentKey`. */
  readonly harness?: HarnessId
  readonly agentKey?: string
}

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

/**
 * The first two ask for different kinds of node, so at most one of them answers. Whatever they
 * pass over, a herdr node without a terminal id included, is left to `agentBinding`.
 */
export function resolveTerminalBinding(node: CanvasNode): TerminalBinding | undefined {
  return herdrBinding(node) ?? rawTerminalBinding(node) ?? agentBinding(node)
}

/** A herdr node without a terminal id is not bound yet. */
export function herdrBinding(node: CanvasNode): HerdrBinding | undefined {
  const herdr = node.devev?.herdr
  if (kindOf(node) !== 'herdr' || !herdr?.terminalId?.trim()) return undefined
  // The host comes from the herdr record, then from the node, then from the default. A host of
  // blanks counts as missing at each step.
  return {
    kind: 'herdr',
    hostId: herdr.host?.trim() || hostOfNode(node),
    herdr,
    onDelete: resolveHerdrOnDelete(herdr),
  }
}

export function rawTerminalBinding(node: CanvasNode): NativeBinding | undefined {
  const terminal = node.devev?.terminal
  const bindingId = terminal?.bindingId?.trim()
  // The id is trimmed before this check, so one made of blanks leaves the node unbound.
  if (kindOf(node) !== 'terminal' || !bindingId) return undefined
  return {
    kind: 'native',
    hostId: hostOfNode(node),
    bindingId,
    onDelete: resolveTerminalOnDelete(terminal),
    launch: terminal?.launch,
    label: terminal?.label,
  }
}

function agentBinding(node: CanvasNode): NativeBinding | undefined {
  // Host, binding id and launch come from the delivery surface, while the label and the rule for
  // deletion come from the node's own terminal record, which may be absent.
  const surface = actorDeliverySurfaceOf(node)
  if (!surface) return undefined
  const { hostId, bindingId, launch, harness, agentKey } = surface
  const terminal = node.devev?.terminal
  return {
    kind: 'native',
    hostId,
    bindingId,
    onDelete: resolveTerminalOnDelete(terminal),
    launch,
    label: terminal?.label,
    harness,
    agentKey,
  }
}

const hostOfNode = (node: CanvasNode): string => node.devev?.host?.trim() || DEFAULT_STATION_HOST_ID

function nativeBinding(node: CanvasNode): NativeBinding | undefined {
  const binding = resolveTerminalBinding(node)
  return binding?.kind === 'native' ? binding : undefined
}

/**
 * Does nothing for a node without a native binding. Opening a node again replaces the stored node
 * and zone and still raises `openSeq`: two opens from 0 leave one entry and a count of 2.
 */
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

export function withoutKey<Value>(record: ById<Value>, key: string): ById<Value> {
  // Handing back the same object lets observers that compare by identity see no change when there
  // was nothing to remove.
  if (!(key in record)) return record
  const { [key]: _, ...rest } = record
  return rest
}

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
  // A session remembered as live spares the question to the main process and the creation.
  if (isLive(terminal$.getState().sessionByBindingId[bindingId])) return { ok: true }
  // A failed lookup counts as nothing found, and so does a session that is neither running nor
  // starting. Both go on to the creation below.
  const found = await api.terminalGet?.(bindingId, hostId).catch(() => undefined)
  if (found && isLive(found)) {
    rememberTerminalSession(bindingId, found)
    return { ok: true }
  }
  const { canvasName } = state$.getState()
  // An agent is told of the neighbours that it has on the saved canvas. One that was just made has none.
  const isStored = storedCanvases.get(canvasName)?.doc?.nodes.some(({ id }) => id === node.id)
  // The save has to finish before the session is created, or the agent would be told of an older
  // canvas. A failed save does not keep the terminal from starting.
  if (isStored) await flushPendingCanvasSave().catch(() => undefined)
  try {
    // `harness` and `agentKey` are left out altogether when empty, instead of being passed as
    // undefined.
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
    // Remembered before the answer goes back, so `openTerminal` shows the surface with its session
    // already in the store.
    rememberTerminalSession(bindingId, session)
    return { ok: true }
  } catch (cause) {
    return { ok: false, message: messageOf(cause) || 'start failed' }
  }
}

export async function openTerminal(node: CanvasNode, zone: Zone = 'focus'): Promise<void> {
  const started = await ensureTerminalRunning(node)
  if (started.ok) openTerminalSurface(node, zone)
  else console.error('[terminal] open failed', started.message)
}

export async function killTerminal(node: CanvasNode): Promise<void> {
  const binding = nativeBinding(node)
  const api = getOrlendApi()
  if (!binding || !api?.terminalKill) return
  const { bindingId, hostId } = binding
  try {
    await api.terminalKill(bindingId, hostId)
  } catch {
    // The kill did not go through, so the remembered session stays as it was.
    return
  }
  // Asks for the state after the kill instead of assuming it. With no answer the session is
  // remembered as undefined, which lets the next open start a new one.
  const session = await api.terminalGet?.(bindingId, hostId).catch(() => undefined)
  rememberTerminalSession(bindingId, session ?? undefined)
}

/**
 * Undefined is stored under the id and the key stays. `isLive` treats that the same as an id that
 * was never there.
 */
export function rememberTerminalSession(bindingId: string, session: SessionSummary | undefined): void {
  terminal$.setState(({ sessionByBindingId }) => ({
    sessionByBindingId: { ...sessionByBindingId, [bindingId]: session },
  }))
}

/** That run is over. A remembered session counts as running, and the terminal could not be started again. */
export function forgetTerminalSession(bindingId: string, epoch: string): void {
  const remembered = terminal$.getState().sessionByBindingId[bindingId]
  // The epoch tells runs of one binding apart: if run "b" is remembered when the end of run "a" is
  // reported, "b" stays.
  if (remembered?.epoch === epoch) rememberTerminalSession(bindingId, undefined)
}

/**
 * A session that is still starting counts too, so another open does not create a second one for
 * the same binding.
 */
const isLive = (session: SessionSummary | undefined): boolean =>
  session?.status === 'running' || session?.status === 'starting'
