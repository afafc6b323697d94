/*
 * Finds the live terminal behind a canvas node, along with its host and what its deletion does to
 * it. resolveTerminalBinding asks three finders in turn and takes the first answer; a finder gives
 * undefined for a node that it does not fit. Callers tell the two shapes apart by `kind`, and
 * nativeBinding passes on only the native one.
 */
import { actorDeliverySurfaceOf } from '../../../shared/canvas/delivery-surface.ts'
import { nodeKind } from '../../../shared/canvas/kinds.ts'
import { resolveHerdrOnDelete, resolveTerminalOnDelete } from '../../../shared/canvas/on-delete.ts'
import { DEFAULT_STATION_HOST_ID } from '../../../shared/canvas/station-hosts.ts'
import type { CanvasNode, DevevHerdr, DevevTerminalLaunch, HarnessId } from '../../../shared/canvas/types.ts'

/** The live terminal that a node stands for. */
export type TerminalBinding = HerdrBinding | NativeBinding

interface HerdrBinding {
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

export function resolveTerminalBinding(node: CanvasNode): TerminalBinding | undefined {
  return herdrBinding(node) ?? rawTerminalBinding(node) ?? agentBinding(node)
}

/** A herdr node without a terminal id is not bound yet. */
export function herdrBinding(node: CanvasNode): HerdrBinding | undefined {
  // The host in the herdr record wins over that of the node, and the default comes last.
  const herdr = node.devev?.herdr
  if (nodeKind(node) !== 'herdr' || !herdr?.terminalId?.trim()) return undefined
  return {
    kind: 'herdr',
    hostId: herdr.host?.trim() || hostOfNode(node),
    herdr,
    onDelete: resolveHerdrOnDelete(herdr),
  }
}

export function rawTerminalBinding(node: CanvasNode): NativeBinding | undefined {
  const terminal = node.devev?.terminal
  // A blank id counts as none, and the trimmed one is what callers get.
  const bindingId = terminal?.bindingId?.trim()
  if (nodeKind(node) !== 'terminal' || !bindingId) return undefined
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
  // Host, binding id and launch come from the delivery surface here, not from the node's own
  // fields; only `onDelete` and `label` are read from its terminal.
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

/**
 * `||` instead of `??` lets a blank host fall back to the default as well.
 */
const hostOfNode = (node: CanvasNode): string => node.devev?.host?.trim() || DEFAULT_STATION_HOST_ID

export function nativeBinding(node: CanvasNode): NativeBinding | undefined {
  const binding = resolveTerminalBinding(node)
  return binding?.kind === 'native' ? binding : undefined
}
