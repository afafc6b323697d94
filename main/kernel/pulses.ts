import { ulid } from 'ulid'
import { actorDeliverySurfaceOf } from '../../shared/canvas/delivery-surface.ts'
import { roleOfNode } from '../../shared/canvas/kinds.ts'
import { composeRegionExecutionContext } from '../../shared/canvas/region-context.ts'
import { groupMembers, isGroup } from '../../shared/canvas/regions.ts'
import { agentKeysForExecutableSource, isNodeEligibleOnStation } from '../../shared/canvas/station-hosts.ts'
import type { CanvasDoc, CanvasNode } from '../../shared/canvas/types.ts'
import type { PulseRecord } from '../../shared/ipc/records/factory.ts'
import { type Factory, factoryKey } from './factory.ts'

export const PULSE_KINDS = ['watcher', 'timer', 'manual'] as const
export type PulseKind = (typeof PULSE_KINDS)[number]

/** Agents that are woken more often only lose their thread. */
const MIN_LIVE_PULSE_SPACING_MS = 5 * 60_000
const PULSE_LOG_DISPLAY_CAP = 200

export interface PulseRequest {
  readonly canvasName: string
  /** The watcher or timer; for a manual pulse the region. */
  readonly sourceNodeId: string
  readonly kind: PulseKind
  /** The region in which the source lay when it fired. */
  readonly regionId?: string
  readonly summary: string
  readonly forceDry?: boolean
}

interface Target {
  readonly key: string
  readonly bindingId: string
}

interface Options {
  readonly factory: Factory
  /** Types the text into a seat that is free now. Answers whether it did. */
  readonly send: (bindingId: string, text: string) => Promise<boolean>
  readonly onLiveWatcherPulse: (canvasName: string, nodeId: string, at: number) => void
  readonly now?: () => number
}

/** Wakes the agents of a region: at most every five minutes, only while it is armed, and never over their work. */
export class Pulses {
  readonly #options: Options
  readonly #now: () => number
  #log: readonly PulseRecord[] = []
  /** Scheduled pulses that no seat could take yet. */
  readonly #waiting = new Map<string, PulseRequest>()
  readonly #queue: PulseRequest[] = []
  /** The scheduled pulses that are in the queue or being delivered. */
  readonly #queued = new Set<string>()
  #isDraining = false

  constructor(options: Options) {
    this.#options = options
    this.#now = options.now ?? Date.now
  }

  /** Oldest first. */
  get log(): readonly PulseRecord[] {
    return this.#log
  }

  /** A watcher or timer has fired. */
  fire(canvasName: string, doc: CanvasDoc, sourceNodeId: string, kind: PulseKind, summary: string): void {
    this.#enqueue({
      canvasName,
      sourceNodeId,
      kind,
      regionId: containingRegionId(doc, sourceNodeId),
      summary,
    })
  }

  async deliver(request: PulseRequest): Promise<void> {
    const { factory, onLiveWatcherPulse } = this.#options
    const { canvasName, sourceNodeId, regionId, kind, summary } = request
    const wantsLive =
      this.#isArmed(request) && !request.forceDry && (kind === 'manual' || this.#isCurrent(request))
    const isCooling = wantsLive && this.#isCooling(request)
    const isLive = wantsLive && !isCooling && !factory.isPaused(canvasName, sourceNodeId)
    const doc = factory.docs.get(canvasName)
    const delivered = isLive && doc ? await this.#send(request, doc) : []

    const isPending = delivered.length === 0 && this.#canWait(request)
    const key = keyOf(request)
    if (key !== undefined && isPending) this.#waiting.set(key, request)
    else if (key !== undefined) this.#waiting.delete(key)

    const at = this.#now()
    if (delivered.length > 0 && kind === 'watcher') onLiveWatcherPulse(canvasName, sourceNodeId, at)
    const suffix = isCooling ? ' (cooldown · 5m min spacing)' : isPending ? ' (delivery pending)' : ''
    this.#append({
      id: `pulse-${ulid()}`,
      at,
      sourceNodeId,
      kind,
      summary: summary + suffix,
      delivered,
      dry: delivered.length === 0,
      canvasName,
      ...(regionId !== undefined && { regionId }),
    })
  }

  retryWaiting(): void {
    for (const [key, request] of Array.from(this.#waiting)) {
      if (this.#queued.has(key)) continue
      this.#waiting.delete(key)
      if (this.#canWait(request)) this.#enqueue(request)
    }
  }

  /** For a canvas that is gone. */
  purge(canvasName: string): void {
    for (const [key, request] of this.#waiting)
      if (request.canvasName === canvasName) this.#waiting.delete(key)
    for (let index = this.#queue.length - 1; index >= 0; index--) {
      const request = this.#queue[index]!
      if (request.canvasName !== canvasName) continue
      this.#queue.splice(index, 1)
      this.#queued.delete(keyOf(request) ?? '')
    }
  }

  /** One pulse of a source is enough while it waits. */
  #enqueue(request: PulseRequest): void {
    const key = keyOf(request)!
    if (this.#queued.has(key) || this.#waiting.has(key)) return
    this.#queued.add(key)
    this.#queue.push(request)
    void this.#drain()
  }

  async #drain(): Promise<void> {
    if (this.#isDraining) return
    this.#isDraining = true
    for (let request = this.#queue.shift(); request !== undefined; request = this.#queue.shift()) {
      const key = keyOf(request)!
      try {
        await this.deliver(request)
      } catch (error) {
        console.error(`[kernel] pulse of ${key} failed:`, error)
        if (this.#canWait(request)) this.#waiting.set(key, request)
      }
      this.#queued.delete(key)
    }
    this.#isDraining = false
  }

  async #send(request: PulseRequest, doc: CanvasDoc): Promise<readonly string[]> {
    const targets = this.#targetsOf(request, doc)
    if (targets.length === 0) return []
    const text = this.#textOf(request, doc)
    const delivered: string[] = []
    for (const { key, bindingId } of targets) {
      const isTyped = await this.#options.send(bindingId, text).catch(() => false)
      if (isTyped) delivered.push(key)
    }
    return delivered
  }

  #textOf({ canvasName, regionId, summary }: PulseRequest, doc: CanvasDoc): string {
    const region = doc.nodes.find(({ id }) => id === regionId)
    const paragraphs = [`[pulse] ${summary}`]
    if (region && isGroup(region)) {
      const instruction = region.devev?.region?.instruction
      if (instruction) paragraphs.push(instruction)
      const members = groupMembers(doc).get(region.id)!
      const graph = this.#options.factory.graphOf(canvasName, doc)
      paragraphs.push(composeRegionExecutionContext(doc, region.id, graph, members))
    }
    return paragraphs.join('\n\n')
  }

  /** The agents that are joined to the source; for a region without any, those in it. */
  #targetsOf(request: PulseRequest, doc: CanvasDoc): readonly Target[] {
    const { role } = this.#options.factory.station
    if (role === '') return []
    const linked = this.#linkedTargets(request, doc, role)
    const { kind, regionId } = request
    if (linked.keys > 0 || kind !== 'manual' || regionId === undefined) return linked.targets
    return this.#targetsForKeys(request.canvasName, doc, this.#agentKeysInRegion(doc, regionId))
  }

  #linkedTargets(
    { canvasName, sourceNodeId }: PulseRequest,
    doc: CanvasDoc,
    role: 'command-center' | 'remote',
  ) {
    const keys = agentKeysForExecutableSource(doc, sourceNodeId, role, this.#options.factory.station.hostId)
    return { keys: keys.length, targets: this.#targetsForKeys(canvasName, doc, keys) }
  }

  #agentKeysInRegion(doc: CanvasDoc, regionId: string): readonly string[] {
    const { role, hostId } = this.#options.factory.station
    const members = new Set(groupMembers(doc).get(regionId))
    const keys = doc.nodes
      .filter((node) => members.has(node.id) && isActor(node))
      .flatMap(({ devev }) => devev?.entity?.name || [])
    if (role === 'command-center') return keys
    return keys.filter((key) => isNodeEligibleOnStation(agentsNamed(doc, key)[0]!, hostId))
  }

  #targetsForKeys(canvasName: string, doc: CanvasDoc, keys: readonly string[]): readonly Target[] {
    return keys.flatMap((key) => {
      const agents = agentsNamed(doc, key)
      if (agents.some(({ id }) => this.#options.factory.isPaused(canvasName, id))) return []
      const surface = agents[0] && actorDeliverySurfaceOf(agents[0])
      return surface ? { key, bindingId: surface.bindingId } : []
    })
  }

  #canWait(request: PulseRequest): boolean {
    const { factory } = this.#options
    const { canvasName, sourceNodeId, kind } = request
    const doc = factory.docs.get(canvasName)
    const { role } = factory.station
    return (
      kind !== 'manual' &&
      !request.forceDry &&
      doc !== undefined &&
      role !== '' &&
      this.#isCurrent(request) &&
      this.#isArmed(request) &&
      !factory.isPaused(canvasName, sourceNodeId) &&
      this.#linkedTargets(request, doc, role).targets.length > 0 &&
      !this.#isCooling(request)
    )
  }

  /** The source is still what it was, where it was. */
  #isCurrent({ canvasName, sourceNodeId, kind, regionId }: PulseRequest): boolean {
    const doc = this.#options.factory.docs.get(canvasName)
    const source = doc?.nodes.find(({ id }) => id === sourceNodeId)
    if (doc === undefined || source?.type !== 'text') return false
    const isArmedSource = kind === 'watcher' ? source.devev?.watch : source.devev?.timer
    return isArmedSource !== undefined && containingRegionId(doc, sourceNodeId) === regionId
  }

  #isArmed({ canvasName, regionId }: PulseRequest): boolean {
    return (
      regionId !== undefined && this.#options.factory.armed.get(factoryKey(canvasName, regionId)) === true
    )
  }

  #isCooling({ canvasName, regionId }: PulseRequest): boolean {
    const last = this.#log.findLast(
      (record) => !record.dry && record.canvasName === canvasName && record.regionId === regionId,
    )
    // A clock that was set back would keep the region quiet until it is where it was.
    return last !== undefined && Math.abs(this.#now() - last.at) < MIN_LIVE_PULSE_SPACING_MS
  }

  /** Whatever the spacing depends on stays, however much is logged. */
  #append(record: PulseRecord): void {
    const log = [...this.#log, record]
    const newest = log.length - PULSE_LOG_DISPLAY_CAP
    this.#log = log.filter(({ at }, index) => index >= newest || record.at - at <= MIN_LIVE_PULSE_SPACING_MS)
  }
}

/** Manual pulses are never kept for later. */
const keyOf = ({ canvasName, sourceNodeId, kind }: PulseRequest): string | undefined =>
  kind === 'manual' ? undefined : `${factoryKey(canvasName, sourceNodeId)}::${kind}`

/** The smallest region around a node. */
export function containingRegionId(doc: CanvasDoc, nodeId: string): string | undefined {
  const members = groupMembers(doc)
  const around = doc.nodes.filter((node) => members.get(node.id)?.includes(nodeId))
  const area = ({ width, height }: CanvasNode) => width * height
  return around.toSorted((a, b) => area(a) - area(b))[0]?.id
}

const isActor = (node: CanvasNode): boolean => roleOfNode(node) === 'actor'

const agentsNamed = (doc: CanvasDoc, key: string): readonly CanvasNode[] =>
  doc.nodes.filter((node) => isActor(node) && node.devev?.entity?.name === key)
