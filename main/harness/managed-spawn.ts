import { existsSync } from 'node:fs'
import { actorDeliverySurfaceOf } from '../../shared/canvas/delivery-surface.ts'
import { regionFolderOf } from '../../shared/canvas/region-defaults.ts'
import type { CanvasDoc, CanvasNode, DevevTerminalLaunch, HarnessId } from '../../shared/canvas/types.ts'
import type { ConnectedTarget } from '../../shared/harness/injection.ts'
import { resolveManagedLaunchPlan } from '../../shared/harness/launch.ts'
import type { ManagedLaunchPlan } from '../../shared/harness/launch.ts'
import { isHarnessId, templateFor } from '../../shared/harness/templates.ts'
import type { SessionStatus } from '../../shared/ipc/records/terminal.ts'
import type { ActorRef } from '../../shared/work/types.ts'
import { fromHome } from '../base/from-home.ts'
import { deriveActorSeatId } from '../canvas/index.ts'
import { TerminalAdmitError } from '../terminal/index.ts'
import type { AgentSeatOpenInput } from '../terminal/index.ts'

export interface ManagedSpawnInput {
  readonly harness: string
  readonly doc?: CanvasDoc
  readonly nodeId?: string
  /** What the canvas holds for the node; the operator's choices are read back out of it. */
  readonly documentLaunch?: DevevTerminalLaunch
  readonly agentKey?: string
  readonly sessionId?: string
  readonly resume?: boolean
  readonly profile?: string
  readonly model?: string
  readonly effort?: string
  readonly permissionMode?: string
  readonly cwd?: string
}

/** This station, and the seat that it knows for the node. */
export interface SeatRuntimeAuthority {
  readonly actor: ActorRef
  readonly installationId: string
  readonly hostId: string
}

/** The part of the terminal host that starting a seat takes. */
export interface SeatHost {
  readonly get: (bindingId: string) => { readonly status: SessionStatus } | undefined
  readonly createAgentSeat: (input: AgentSeatOpenInput) => unknown
}

/** Starts the seat of a node unless it runs already. False when it belongs to another station or cannot start. */
export function ensureManagedSeatRunning(
  canvasName: string,
  doc: CanvasDoc,
  node: CanvasNode,
  authority: SeatRuntimeAuthority,
  host: SeatHost,
): boolean {
  const surface = actorDeliverySurfaceOf(node)
  if (!surface || !isManagedSeatRuntimeLocal(canvasName, node, authority)) return false
  const { bindingId, hostId, harness, agentKey, launch } = surface
  const status = host.get(bindingId)?.status
  if (status === 'running' || status === 'starting') return true
  try {
    const label = node.devev?.terminal?.label
    const seat = { bindingId, hostId, launch, canvasName, nodeId: node.id, label, harness, agentKey }
    host.createAgentSeat(seatInputFor(seat, doc))
    return true
  } catch (error) {
    // While the application ends, no terminal opens any more. That is no failure of the seat.
    if (error instanceof TerminalAdmitError) return false
    console.error(`[term] ensureManagedSeatRunning failed for ${bindingId}:`, error)
    return false
  }
}

/**
 * What a seat is started with, whoever starts it. Its launch was written when the node was made, and the canvas may
 * have changed since.
 */
export function seatInputFor(seat: AgentSeatOpenInput, doc: CanvasDoc | undefined): AgentSeatOpenInput {
  const { harness, agentKey } = seat
  const nodeId = seat.nodeId?.trim()
  if (!doc || !nodeId) return seat
  const node = nodeById(doc, nodeId)
  const own = seat.launch?.cwd
  // An agent whose own folder is gone starts in that of its region.
  const cwd = own && existsSync(fromHome(own)) ? own : ((node && regionFolderOf(doc, node)) ?? own)
  const launch = seat.launch && cwd ? { ...seat.launch, cwd } : seat.launch
  try {
    const planned = launchForManagedSpawn({
      doc,
      nodeId,
      harness,
      documentLaunch: launch,
      agentKey,
      cwd,
    })
    const firstTypedMessage = planned.plan?.firstTypedMessage
    return { ...seat, launch: planned.launch ?? launch, ...(firstTypedMessage && { firstTypedMessage }) }
  } catch (error) {
    console.error('[term] managed spawn replan failed; using document launch:', error)
    return seat
  }
}

export function isManagedSeatRuntimeLocal(
  canvasName: string,
  node: CanvasNode,
  { actor, installationId, hostId }: SeatRuntimeAuthority,
): boolean {
  const surface = actorDeliverySurfaceOf(node)
  return (
    surface !== undefined &&
    actor.canvasName === canvasName &&
    actor.nodeId === node.id &&
    surface.hostId === hostId &&
    deriveActorSeatId(installationId, surface.bindingId) === actor.seatId
  )
}

/**
 * The stored launch is used as it is only for an agent without work and without a session. Otherwise the command
 * line is made anew, so that the agent hears of the neighbours that it has now.
 */
export function launchForManagedSpawn(input: ManagedSpawnInput): {
  readonly launch?: DevevTerminalLaunch
  readonly plan?: ManagedLaunchPlan
} {
  const { doc, nodeId, documentLaunch } = input
  const stored = doc && nodeId ? nodeById(doc, nodeId)?.devev?.terminal?.sessionId?.trim() : undefined
  const given = input.sessionId?.trim()
  const sessionId = given || stored
  const resume = given ? input.resume : (input.resume ?? Boolean(stored))
  const plan = planManagedSpawn({ ...input, sessionId, resume })
  if (!plan) return { launch: documentLaunch }
  const launch = plan.injection.inject || sessionId ? plan.launch : (documentLaunch ?? plan.launch)
  return { launch, plan }
}

export function planManagedSpawn(input: ManagedSpawnInput): ManagedLaunchPlan | undefined {
  const { doc, nodeId, documentLaunch, agentKey, resume } = input
  const harness = input.harness.trim()
  if (!isHarnessId(harness)) return undefined
  const sessionId = input.sessionId?.trim()
  const recovered = recoverDocumentLaunchChoices(harness, documentLaunch)
  const ownProfile = harness === 'hermes' ? profileFromAgentKey(agentKey) : undefined
  return resolveManagedLaunchPlan(harness, {
    profile: input.profile ?? recovered.profile ?? ownProfile,
    model: input.model ?? recovered.model,
    effort: input.effort ?? recovered.effort,
    permissionMode: input.permissionMode ?? recovered.permissionMode,
    ...(sessionId && (resume ? { resumeId: sessionId } : { sessionId })),
    cwd: input.cwd ?? documentLaunch?.cwd,
    injection: {
      connected: doc !== undefined && nodeId !== undefined && nodeIsConnectedToWork(doc, nodeId),
      seatRef: nodeId,
      connectedTargets: doc && nodeId ? connectedTargetsForNode(doc, nodeId) : undefined,
    },
  })
}

/**
 * A tool refuses to resume a session that it never saw, as at the first start of a seat whose session id was
 * chosen beforehand. This is the same launch with the id given to a new session; nothing for any other launch.
 */
export function launchWithNewSession(
  harness: string,
  launch: DevevTerminalLaunch | undefined,
): DevevTerminalLaunch | undefined {
  if (!isHarnessId(harness) || !launch?.argv) return undefined
  const { resumeMode, resumeFlag, sessionIdFlag } = templateFor(harness).argvSpec
  if (resumeMode !== 'flag' || !resumeFlag || !sessionIdFlag) return undefined
  const at = launch.argv.indexOf(resumeFlag)
  if (at < 0 || launch.argv.includes(sessionIdFlag)) return undefined
  return { ...launch, argv: launch.argv.with(at, sessionIdFlag) }
}

const WORK_KINDS = ['task', 'tasks', 'requests', 'request', 'artifacts']

export function nodeIsConnectedToWork(doc: CanvasDoc, nodeId: string): boolean {
  return neighboursOf(doc, nodeId).some(({ devev }) => WORK_KINDS.includes(devev?.entity?.kind ?? ''))
}

export function connectedTargetsForNode(doc: CanvasDoc, nodeId: string): readonly ConnectedTarget[] {
  return neighboursOf(doc, nodeId).map((node) => {
    const kind = node.devev?.entity?.kind
    return { id: node.id, ...(kind && { kind }) }
  })
}

function neighboursOf(doc: CanvasDoc, nodeId: string): readonly CanvasNode[] {
  const ids = doc.edges.flatMap(({ fromNode, toNode }) => {
    if (fromNode === nodeId) return [toNode]
    return toNode === nodeId ? [fromNode] : []
  })
  return [...new Set(ids)].map((id) => nodeById(doc, id)).filter((node) => node !== undefined)
}

const nodeById = (doc: CanvasDoc, id: string) => doc.nodes.find((node) => node.id === id)

interface RecoveredChoices {
  readonly profile?: string
  readonly model?: string
  readonly effort?: string
  readonly permissionMode?: string
}

export function recoverDocumentLaunchChoices(
  harness: HarnessId,
  launch: DevevTerminalLaunch | undefined,
): RecoveredChoices {
  if (launch?.kind !== 'harness' || !launch.argv) return {}
  const { argv } = launch
  const spec = templateFor(harness).argvSpec
  const isSwitch = spec.permissionModeFlag === '--yolo'
  const found = {
    profile: valueForFlag(argv, spec.profileFlag),
    model: valueForFlag(argv, spec.modelFlag),
    effort: spec.effortConfigKey
      ? parseEffortConfig(valueForFlag(argv, '-c'), spec.effortConfigKey)
      : valueForFlag(argv, spec.effortFlag),
    permissionMode: isSwitch
      ? argv.includes('--yolo')
        ? 'yolo'
        : undefined
      : valueForFlag(argv, spec.permissionModeFlag),
  }
  return Object.fromEntries(Object.entries(found).filter(([, value]) => value !== undefined))
}

/** The last one that has a value counts, as the tools themselves have it. */
export function valueForFlag(argv: readonly string[], flag: string | undefined): string | undefined {
  if (!flag) return undefined
  for (let at = argv.length - 1; at >= 0; at--) {
    const argument = argv[at]!
    const value =
      argument === flag ? argv[at + 1] : argument.startsWith(`${flag}=`) && argument.slice(flag.length + 1)
    if (value && value.trim()) return value.trim()
  }
  return undefined
}

export function parseEffortConfig(text: string | undefined, key: string): string | undefined {
  if (!text?.startsWith(`${key}=`)) return undefined
  const value = text.slice(key.length + 1)
  return /^"([^"]+)"$/.exec(value)?.[1] ?? (value || undefined)
}

/** An agent key is a host and a profile; the tool's own name stands for its default profile. */
export function profileFromAgentKey(key: string | undefined): string | undefined {
  const profile = key?.includes(':') ? key.slice(key.indexOf(':') + 1).trim() : ''
  return profile && profile !== 'hermes' ? profile : undefined
}

/** No caller yet: for whoever asks which tool a card wants before its agent runs. */
export function harnessFromNode(node: CanvasNode | undefined): string | undefined {
  return node?.devev?.terminal?.harness?.trim() || undefined
}
