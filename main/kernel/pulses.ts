import { ulid } from 'ulid'
import { actorDeliverySurfaceOf } from '../../shared/canvas/delivery-surface.ts'
import { roleOfNode } from '../../shared/canvas/kinds.ts'
import { cardTitle } from '../../shared/canvas/node-title.ts'
import { composeRegionExecutionContext } from '../../shared/canvas/region-context.ts'
import { groupMembers, isGroup } from '../../shared/canvas/regions.ts'
import { agentsReachedFrom, isNodeEligibleOnStation } from '../../shared/canvas/station-hosts.ts'
import type { CanvasDoc, CanvasNode } from '../../shared/canvas/types.ts'
import type { PulseOutlook, PulseRecord } from '../../shared/ipc/records/factory.ts'
import { findHostById } from '../hosts/index.ts'
import { type Factory, namespacedKey } from './factory.ts'

export const PULSE_KINDS = ['watcher', 'timer', 'manual'] as const
export type PulseKind = (typeof PULSE_KINDS)[number]

/** Agents that are woken more often only lose their thread. */
const MIN_LIVE_PULSE_SPACING_MS = 5 * 60_000
/** A timer of five minutes keeps its beat, but each of its pulses arrives a little late: it must not cost the next one. */
const LATENESS_MS = 60_000
const PULSE_LOG_DISPLAY_CAP = 200

interface PulseSource {
  readonly canvasName: string
  /** The watcher or timer; for a manual pulse the region. */
  readonly sourceNodeId: string
  readonly kind: PulseKind
  /** The region in which the source lay when it fired. */
  readonly regionId?: string
}

export interface PulseRequest extends PulseSource {
  readonly summary: string
  readonly forceDry?: boolean
}

interface Target {
  /** Many agents of one tool share it. */
  readonly key: string
  readonly bindingId: string
  /** As the operator knows the agent. */
  readonly name: string
}

/** Whom a pulse is for, as things stand now. */
interface Audience {
  readonly targets: readonly Target[]
  /** Why others do not hear it, or nobody does. */
  readonly missed: readonly string[]
}

const nobody = (why: string): Audience => ({ targets: [], missed: [why] })

/** What became of one try to deliver a pulse. */
interface Outcome {
  readonly reached: readonly Target[]
  /** Why others did not hear it, or nobody did. */
  readonly missed: readonly string[]
  /** Follows its summary in the log. */
  readonly note?: string
  readonly isWaiting?: boolean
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
  /** Requests whose waiting is in the log already. */
  readonly #noted = new WeakSet<PulseRequest>()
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
      regionId: findContainingRegionId(doc, sourceNodeId),
      summary,
    })
  }

  async deliver(request: PulseRequest): Promise<void> {
    const outcome = await this.#try(request)
    this.#keep(request, outcome.isWaiting)
    // It is tried in every cycle: its waiting is logged once.
    if (outcome.isWaiting && this.#noted.has(request)) return
    if (outcome.isWaiting) this.#noted.add(request)
    const record = recordOf(request, outcome, this.#now())
    if (!record.dry && request.kind === 'watcher') {
      this.#options.onLiveWatcherPulse(request.canvasName, request.sourceNodeId, record.at)
    }
    this.#append(record)
  }

  async #try(request: PulseRequest): Promise<Outcome> {
    if (request.forceDry) return { reached: [], missed: [] }
    if (this.#isArmed(request) && this.#isCurrent(request) && this.#isCooling(request)) {
      return { reached: [], missed: ['last pulse under 5m ago'], note: ' (cooldown · 5m min spacing)' }
    }
    const doc = this.#options.factory.docs.get(request.canvasName)
    const { targets, missed } = this.#audienceOf(request, doc)
    const reached = doc && targets.length > 0 ? await this.#send(request, doc, targets) : []
    const busy = targets.filter((target) => !reached.includes(target)).map(({ name }) => name)
    if (reached.length > 0 || !this.#canWait(request)) {
      return { reached, missed: [...missed, ...busy.map((name) => `${name} is busy`)] }
    }
    const waitsFor = busy.map((name) => `waits for ${name}`)
    return { reached, missed: [...missed, ...waitsFor], note: ' (delivery pending)', isWaiting: true }
  }

  /** For the next cycle, or no longer. */
  #keep(request: PulseRequest, isWaiting = false): void {
    const key = keyOf(request)
    if (key === undefined) return
    if (isWaiting) this.#waiting.set(key, request)
    else this.#waiting.delete(key)
  }

  /** Of a timer or watcher; nothing when its next pulse reaches everybody it is meant for. */
  outlookOf(
    canvasName: string,
    doc: CanvasDoc,
    sourceNodeId: string,
    kind: PulseKind,
  ): PulseOutlook | undefined {
    const regionId = findContainingRegionId(doc, sourceNodeId)
    const { targets, missed } = this.#audienceOf({ canvasName, sourceNodeId, kind, regionId }, doc)
    if (missed.length === 0) return undefined
    return { reachesNobody: targets.length === 0, why: inShort(missed) }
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

  async #send(request: PulseRequest, doc: CanvasDoc, targets: readonly Target[]): Promise<readonly Target[]> {
    const text = this.#textOf(request, doc)
    // All at once: one that does not react takes long.
    const isTyped = await Promise.all(
      targets.map(({ bindingId }) => this.#options.send(bindingId, text).catch(() => false)),
    )
    return targets.filter((_, index) => isTyped[index])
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
  #audienceOf(request: PulseSource, doc: CanvasDoc | undefined): Audience {
    const { canvasName, sourceNodeId, kind, regionId } = request
    const { factory } = this.#options
    const { role, hostId } = factory.station
    if (doc === undefined || role === '' || !this.#isCurrent(request))
      return nobody('moved or removed meanwhile')
    if (regionId === undefined) return nobody('not in a region')
    if (!this.#isArmed(request)) return nobody('region not armed')
    if (!factory.plays(canvasName)) return nobody('canvas paused')
    if (factory.isPaused(canvasName, sourceNodeId)) return nobody('paused')
    const linked = agentsReachedFrom(doc, sourceNodeId, role, hostId)
    const isForRegion = linked.length === 0 && kind === 'manual'
    const agents = isForRegion ? this.#agentsInRegion(doc, regionId) : linked
    if (agents.length === 0)
      return nobody(isForRegion ? 'no agent in the region' : whyNobody(doc, sourceNodeId))
    return this.#audienceOfAgents(canvasName, agents)
  }

  #agentsInRegion(doc: CanvasDoc, regionId: string): readonly CanvasNode[] {
    const { role, hostId } = this.#options.factory.station
    const members = new Set(groupMembers(doc).get(regionId))
    return doc.nodes.filter(
      (node) =>
        members.has(node.id) &&
        roleOfNode(node) === 'actor' &&
        node.devev?.entity?.name &&
        (role === 'command-center' || isNodeEligibleOnStation(node, hostId)),
    )
  }

  #audienceOfAgents(canvasName: string, agents: readonly CanvasNode[]): Audience {
    const { factory } = this.#options
    const targets: Target[] = []
    const missed: string[] = []
    for (const node of agents) {
      const name = cardTitle(node)
      const surface = actorDeliverySurfaceOf(node)
      if (factory.isPaused(canvasName, node.id)) missed.push(`${name} is paused`)
      else if (!surface) missed.push(`${name} has no terminal`)
      // Pulses are typed by the station that they come from.
      else if (surface.hostId !== factory.station.hostId) {
        missed.push(`${name} is on ${findHostById(surface.hostId)?.label ?? surface.hostId}`)
      } else targets.push({ name, key: surface.agentKey, bindingId: surface.bindingId })
    }
    return { targets, missed }
  }

  #canWait(request: PulseRequest): boolean {
    const doc = this.#options.factory.docs.get(request.canvasName)
    return (
      request.kind !== 'manual' &&
      !request.forceDry &&
      this.#audienceOf(request, doc).targets.length > 0 &&
      !this.#isCooling(request)
    )
  }

  /** The source is still what it was, where it was. */
  #isCurrent({ canvasName, sourceNodeId, kind, regionId }: PulseSource): boolean {
    if (kind === 'manual') return true
    const doc = this.#options.factory.docs.get(canvasName)
    const source = doc?.nodes.find(({ id }) => id === sourceNodeId)
    if (doc === undefined || source?.type !== 'text') return false
    const isArmedSource = kind === 'watcher' ? source.devev?.watch : source.devev?.timer
    return isArmedSource !== undefined && findContainingRegionId(doc, sourceNodeId) === regionId
  }

  #isArmed({ canvasName, regionId }: PulseSource): boolean {
    return (
      regionId !== undefined && this.#options.factory.armed.get(namespacedKey(canvasName, regionId)) === true
    )
  }

  #isCooling({ canvasName, regionId }: PulseRequest): boolean {
    const last = this.#log.findLast(
      (record) => !record.dry && record.canvasName === canvasName && record.regionId === regionId,
    )
    // A clock that was set back would keep the region quiet until it is where it was.
    return last !== undefined && Math.abs(this.#now() - last.at) < MIN_LIVE_PULSE_SPACING_MS - LATENESS_MS
  }

  /** Whatever the spacing depends on stays, however much is logged. */
  #append(record: PulseRecord): void {
    const log = [...this.#log, record]
    const newest = log.length - PULSE_LOG_DISPLAY_CAP
    this.#log = log.filter(({ at }, index) => index >= newest || record.at - at <= MIN_LIVE_PULSE_SPACING_MS)
  }
}

function recordOf(request: PulseRequest, { reached, missed, note = '' }: Outcome, at: number): PulseRecord {
  const { canvasName, sourceNodeId, regionId, kind, summary } = request
  return {
    id: `pulse-${ulid()}`,
    at,
    sourceNodeId,
    kind,
    summary: summary + note,
    delivered: reached.map(({ key }) => key),
    dry: reached.length === 0,
    ...(missed.length > 0 && { missed: inShort(missed) }),
    canvasName,
    ...(regionId !== undefined && { regionId }),
  }
}

/** Manual pulses are never kept for later. */
const keyOf = ({ canvasName, sourceNodeId, kind }: PulseRequest): string | undefined =>
  kind === 'manual' ? undefined : `${namespacedKey(canvasName, sourceNodeId)}::${kind}`

/** The smallest region around a node. */
export function findContainingRegionId(doc: CanvasDoc, nodeId: string): string | undefined {
  const members = groupMembers(doc)
  const around = doc.nodes.filter((node) => members.get(node.id)?.includes(nodeId))
  const area = ({ width, height }: CanvasNode) => width * height
  return around.toSorted((a, b) => area(a) - area(b))[0]?.id
}

/** A Remote pulses its own agents only. */
const whyNobody = (doc: CanvasDoc, sourceNodeId: string): string =>
  agentsReachedFrom(doc, sourceNodeId, 'command-center', '').length > 0
    ? 'no connected agent is on this machine'
    : 'no agent connected'

const SHOWN_REASONS = 2

const inShort = (reasons: readonly string[]): string => {
  const more = reasons.length - SHOWN_REASONS
  return reasons.slice(0, SHOWN_REASONS).join(', ') + (more > 0 ? ` and ${more} more` : '')
}
