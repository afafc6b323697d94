import { ulid } from 'ulid'
import { actorDeliverySurfaceOf } from '../../shared/canvas/delivery-surface.ts'
import { roleOfNode } from '../../shared/canvas/kinds.ts'
import { cardTitle } from '../../shared/canvas/node-title.ts'
import { composeRegionExecutionContext } from '../../shared/canvas/region-context.ts'
import { groupMembers, isGroup } from '../../shared/canvas/regions.ts'
import { agentsReachedFrom, isNodeEligibleOnStation } from '../../shared/canvas/station-hosts.ts'
import type { CanvasDoc, CanvasNode } from '../../shared/canvas/types.ts'
import type { PulseOutlook, PulseRecord } from '../../shared/ipc/records/factory.ts'
import { MainAuthoringRefused, runMainAuthoring } from '../canvas/index.ts'
import { findHostById } from '../hosts/index.ts'
import { type Factory, namespacedKey } from './factory.ts'

export const PULSE_KINDS = ['watcher', 'timer', 'manual'] as const
export type PulseKind = (typeof PULSE_KINDS)[number]

/** Agents that are woken more often only lose their thread. */
const MIN_LIVE_PULSE_SPACING_MS = 5 * 60_000
/** A timer of five minutes keeps its beat, but each of its pulses arrives a little late: it must not cost the next one. */
const LATENESS_MS = 60_000
const PULSE_LOG_DISPLAY_CAP = 200
/** An agent hears it again with every pulse. */
const MOST_PURPOSE_CHARS = 4000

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
  /** There will be somebody, as after a pause. */
  readonly isLater?: boolean
}

const nobody = (why: string): Audience => ({ targets: [], missed: [why] })
const nobodyYet = (why: string): Audience => ({ ...nobody(why), isLater: true })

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
  /** Called when there is something new to store. */
  readonly onChange?: () => void
}

/** Among the stored pulses: nobody has heard it yet. */
const WAITING_ID = 'waiting'

/** Wakes the agents of a region: at most every five minutes, only while it is armed, and never over their work. */
export class Pulses {
  readonly #options: Options
  #log: readonly PulseRecord[] = []
  /** What timers and watchers have fired and nobody has heard yet, in its order. One pulse of each is enough. */
  readonly #waiting = new Map<string, PulseRequest>()
  /** Requests whose waiting is in the log already. */
  readonly #noted = new WeakSet<PulseRequest>()
  /** Requests whose turn has come while all their agents worked. */
  readonly #called = new WeakSet<PulseRequest>()
  /** When something was last heard, by region, by agent, and of those that were called in a region. */
  readonly #heardAt = new Map<string, number>()
  /** Regions in which what waits is being delivered, and whether to begin again after it. */
  readonly #delivering = new Map<string, boolean>()

  constructor(options: Options) {
    this.#options = options
  }

  /** Oldest first. */
  get log(): readonly PulseRecord[] {
    return this.#log
  }

  /** For the next start. The watchers come last, where there is always room: a timer fires again by itself. */
  get waiting(): readonly PulseRecord[] {
    const requests = [...this.#waiting.values()].toSorted(
      (a, b) => Number(a.kind === 'watcher') - Number(b.kind === 'watcher'),
    )
    return requests.map((request) => ({
      ...recordOf(request, { reached: [], missed: [] }, Date.now()),
      id: WAITING_ID,
    }))
  }

  /** What waited when the application ended. */
  restore(stored: readonly PulseRecord[]): void {
    for (const { id, canvasName, sourceNodeId, regionId, kind, summary } of stored) {
      const request = { canvasName, sourceNodeId, regionId, kind: kind as PulseKind, summary }
      const key = keyOf(request)
      if (id === WAITING_ID && key !== undefined) this.#waiting.set(key, request)
    }
  }

  /** A watcher or timer has fired. */
  fire(canvasName: string, doc: CanvasDoc, sourceNodeId: string, kind: PulseKind, summary: string): void {
    const regionId = findContainingRegionId(doc, sourceNodeId)
    const request = { canvasName, sourceNodeId, kind, regionId, summary }
    const key = keyOf(request)!
    if (this.#waiting.has(key)) return
    this.#waiting.set(key, request)
    this.#options.onChange?.()
    this.deliverWaiting()
  }

  /** In all regions at once: an agent that does not react holds up a pulse for two minutes. */
  deliverWaiting(): void {
    for (const region of new Set(Array.from(this.#waiting.values(), regionKeyOf))) {
      const isUnderWay = this.#delivering.has(region)
      this.#delivering.set(region, true)
      if (!isUnderWay) void this.#deliverIn(region)
    }
  }

  /** Those that have waited longest come first. */
  async #deliverIn(region: string): Promise<void> {
    while (this.#delivering.get(region)) {
      this.#delivering.set(region, false)
      for (const [key, request] of this.#waiting) {
        if (regionKeyOf(request) !== region) continue
        // A quit waits until it is noted who has heard it, or leaves it for the next start.
        await runMainAuthoring('kernel.pulse', () => this.deliver(request)).catch((error: unknown) => {
          if (!(error instanceof MainAuthoringRefused))
            console.error(`[kernel] pulse of ${key} failed:`, error)
        })
      }
    }
    this.#delivering.delete(region)
  }

  async deliver(request: PulseRequest): Promise<void> {
    const outcome = await this.#try(request)
    const isOver = !outcome.isWaiting && this.#waiting.delete(keyOf(request) ?? '')
    // It is tried in every cycle: its waiting is logged once, and its end only when somebody has heard it.
    const isNew = outcome.reached.length > 0 || !this.#noted.has(request)
    if (outcome.isWaiting) this.#noted.add(request)
    if (isNew) {
      const record = recordOf(request, outcome, Date.now())
      if (!record.dry && request.kind === 'watcher') {
        this.#options.onLiveWatcherPulse(request.canvasName, request.sourceNodeId, record.at)
      }
      this.#append(record)
    }
    if (isNew || isOver) this.#options.onChange?.()
  }

  async #try(request: PulseRequest): Promise<Outcome> {
    if (request.forceDry) return { reached: [], missed: [] }
    const isWaiting = request.kind !== 'manual'
    const doc = this.#options.factory.docs.get(request.canvasName)
    const { targets, missed, isLater } = this.#audienceOf(request, doc)
    if (doc === undefined || targets.length === 0) {
      return { reached: [], missed, ...(isLater && isWaiting && { note: PENDING, isWaiting }) }
    }
    if (this.#isCooling(request, targets)) {
      const why = isWaiting ? 'waits for 5m since the last pulse' : 'last pulse under 5m ago'
      return { reached: [], missed: [why], note: COOLDOWN, isWaiting }
    }
    const reached = await this.#send(request, doc, targets)
    if (reached.length > 0) {
      const heard = [regionKeyOf(request), ...reached.map(({ bindingId }) => bindingId)]
      for (const who of [...heard, ...this.#restingFor(request, reached)]) this.#heardAt.set(who, Date.now())
    }
    const busy = targets.filter((target) => !reached.includes(target)).map(({ name }) => name)
    if (reached.length > 0 || !isWaiting) {
      return { reached, missed: [...missed, ...busy.map((name) => `${name} is busy`)] }
    }
    this.#called.add(request)
    const waitsFor = busy.map((name) => `waits for ${name}`)
    return { reached, missed: [...missed, ...waitsFor], note: PENDING, isWaiting }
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

  /** For a canvas that is gone. */
  purge(canvasName: string): void {
    for (const [key, request] of this.#waiting) {
      if (request.canvasName === canvasName) this.#waiting.delete(key)
    }
  }

  async #send(request: PulseRequest, doc: CanvasDoc, targets: readonly Target[]): Promise<readonly Target[]> {
    const text = this.#textOf(request, doc)
    // All at once: one that does not react takes long.
    const isTyped = await Promise.all(
      targets.map(({ bindingId }) => this.#options.send(bindingId, text).catch(() => false)),
    )
    return targets.filter((_, index) => isTyped[index])
  }

  #textOf({ canvasName, sourceNodeId, regionId, summary }: PulseRequest, doc: CanvasDoc): string {
    const region = doc.nodes.find(({ id }) => id === regionId)
    const paragraphs = [`[pulse] ${summary}`]
    const purpose = purposeOf(doc.nodes.find(({ id }) => id === sourceNodeId))
    if (purpose) paragraphs.push(purpose)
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
    if (doc === undefined || role === '') return nobodyYet('not ready yet')
    if (!this.#isCurrent(request)) return nobody('moved or removed meanwhile')
    if (regionId === undefined) return nobody('not in a region')
    if (!this.#isArmed(request)) return nobody('region not armed')
    if (!factory.plays(canvasName)) return nobodyYet('canvas paused')
    if (factory.isPaused(canvasName, sourceNodeId)) return nobodyYet('paused')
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
    let isLater = false
    for (const node of agents) {
      const name = cardTitle(node)
      const surface = actorDeliverySurfaceOf(node)
      if (factory.isPaused(canvasName, node.id)) {
        missed.push(`${name} is paused`)
        isLater = true
      } else if (!surface) missed.push(`${name} has no terminal`)
      // Pulses are typed by the station that they come from.
      else if (surface.hostId !== factory.station.hostId) {
        missed.push(`${name} is on ${findHostById(surface.hostId)?.label ?? surface.hostId}`)
      } else targets.push({ name, key: surface.agentKey, bindingId: surface.bindingId })
    }
    return { targets, missed, isLater }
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

  /**
   * Who must have had quiet before a pulse. Those whose turn has come before do not wait for the others of their region, only
   * for each other: where many timers are, they would never reach an agent that has a moment between two tasks. After a night
   * all agents start at once, and their pulses still come one by one.
   */
  #restingFor(request: PulseRequest, targets: readonly Target[]): readonly string[] {
    const region = regionKeyOf(request)
    if (!this.#called.has(request)) return [region]
    return [`${region} called`, ...targets.map(({ bindingId }) => bindingId)]
  }

  #isCooling(request: PulseRequest, targets: readonly Target[]): boolean {
    return this.#restingFor(request, targets).some((who) => {
      const last = this.#heardAt.get(who)
      // A clock that was set back would keep them quiet until it is where it was.
      return last !== undefined && Math.abs(Date.now() - last) < MIN_LIVE_PULSE_SPACING_MS - LATENESS_MS
    })
  }

  /** The last minutes stay, however much is logged. */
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

const PENDING = ' (delivery pending)'
const COOLDOWN = ' (cooldown · 5m min spacing)'

const regionKeyOf = ({ canvasName, regionId = '' }: PulseRequest): string =>
  namespacedKey(canvasName, regionId)

/** Manual pulses are never kept for later. */
const keyOf = ({ canvasName, sourceNodeId, kind }: PulseRequest): string | undefined =>
  kind === 'manual' ? undefined : `${namespacedKey(canvasName, sourceNodeId)}::${kind}`

/** What the operator has written on a timer or watcher: why it wakes anybody, and what is to be done then. */
function purposeOf(source: CanvasNode | undefined): string {
  const text = source?.type === 'text' ? source.text.trim() : ''
  return text.length > MOST_PURPOSE_CHARS ? `${text.slice(0, MOST_PURPOSE_CHARS).toWellFormed()}…` : text
}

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
