import { Effect } from 'effect'
import { actorDeliverySurfaceOf } from '../../shared/canvas/delivery-surface.ts'
import { resolveNodeHostId } from '../../shared/canvas/station-hosts.ts'
import type { CanvasDoc, CanvasNode } from '../../shared/canvas/types.ts'
import { findNode } from '../../shared/canvas/work-target.ts'
import { makeItemRef } from '../../shared/work/refs.ts'
import { claimedByOf } from '../../shared/work/task-states.ts'
import type { ActorRef, InstallationId, Task } from '../../shared/work/types.ts'
import { MainAuthoringRefused, runMainAuthoring } from '../canvas/index.ts'
import { noteDelivery } from '../work/index.ts'
import {
  boardOf,
  busyActorSeatIds,
  claimPrompt,
  type FactoryClaim,
  isClaimableTaskSink,
  managedTaskDeliveryId,
  selectFactoryClaims,
} from './claims.ts'
import type { Factory } from './factory.ts'
import type { KernelServices } from './kernel.ts'

type Services = Pick<KernelServices, 'canvases' | 'work' | 'repository' | 'seats' | 'remotes'>

interface Seat {
  readonly actor: ActorRef
  /** Nothing when no station that is known runs it. */
  readonly home: InstallationId | undefined
}

/** Somebody else was faster, and that is all. */
const EXPECTED_FAILURES = ['claim_contention', 'illegal_transition']

/** Gives open tasks to free agents, and tells each agent once of what it has got. */
export class ClaimRound {
  readonly #factory: Factory
  readonly #services: Services
  /** Deliveries that have their receipt. */
  readonly #delivered = new Set<string>()
  /** Typed, but without a receipt yet: not to be typed again. */
  readonly #typed = new Set<string>()
  /** Which installation owns a task, as long as the task stays the same. */
  readonly #homes = new WeakMap<Task, InstallationId | undefined>()
  readonly #seats = new WeakMap<CanvasNode, Seat>()

  constructor(factory: Factory, services: Services) {
    this.#factory = factory
    this.#services = services
  }

  async claim(): Promise<void> {
    const { docs, station } = this.#factory
    const pending = await Effect.runPromise(this.#services.repository.pendingClaims)
    const reserved = new Set(pending.map(({ sink, taskId }) => JSON.stringify([sink, taskId])))
    const busy = new Set(pending.map(({ seatId }) => seatId))
    for (const doc of docs.values()) for (const seatId of busyActorSeatIds(doc)) busy.add(seatId)

    for (const [canvasName, doc] of Array.from(docs)) {
      if (!this.#factory.plays(canvasName)) continue
      const claims = selectFactoryClaims({
        doc,
        canvasName,
        busy,
        isPaused: (nodeId) => this.#factory.isPaused(canvasName, nodeId),
        freeActor: (node) => this.#readyActor(canvasName, node),
        isOurs: (sink, task) =>
          resolveNodeHostId(sink) === station.hostId &&
          !reserved.has(JSON.stringify([{ canvasName, nodeId: sink.id }, task.id])) &&
          this.#homeOf(canvasName, sink, task) === station.installationId,
      })
      for (const claim of claims) if (await this.#claimTask(claim)) busy.add(claim.actor.seatId)
    }
  }

  async #claimTask({ sink: { canvasName, nodeId }, taskId, actor }: FactoryClaim): Promise<boolean> {
    const result = await Effect.runPromise(
      this.#services.work.workTaskClaim(canvasName, nodeId, taskId, actor),
    )
    if (!result.ok && !EXPECTED_FAILURES.includes(result.code)) {
      console.error(`[kernel] claim tick failed for ${canvasName}/${nodeId}/${taskId}: ${result.message}`)
    }
    return result.ok
  }

  async deliver(): Promise<void> {
    for (const [canvasName, doc] of Array.from(this.#factory.docs)) {
      if (!this.#factory.plays(canvasName)) continue
      for (const sink of doc.nodes.filter(isClaimableTaskSink)) {
        for (const task of boardOf(sink).working) await this.#deliverTask(canvasName, doc, sink, task)
      }
    }
  }

  async #deliverTask(canvasName: string, doc: CanvasDoc, sinkNode: CanvasNode, task: Task): Promise<void> {
    const { canvases, repository, seats } = this.#services
    const seatId = claimedByOf(task)
    const actor = seatId && this.#factory.actors.actorOnCanvas(seatId, canvasName)
    const node = actor && findNode(doc, actor.nodeId)
    const isHere = node && this.#seatOf(canvasName, node)?.home === this.#factory.station.installationId
    if (!isHere || this.#factory.isPaused(canvasName, node.id)) return

    const sink = { canvasName, nodeId: sinkNode.id }
    const deliveryId = managedTaskDeliveryId(sink, task.id, actor.seatId)
    if (this.#delivered.has(deliveryId)) return
    if (await Effect.runPromise(repository.hasAcceptedDelivery(sink, deliveryId))) {
      this.#delivered.add(deliveryId)
      return
    }
    const { bindingId } = actorDeliverySurfaceOf(node)!
    // Typing and noting are one: a quit waits for both, or prevents both.
    const typeAndNote = async () => {
      if (!this.#typed.has(deliveryId)) {
        if (!(await seats.type(bindingId, claimPrompt(task)))) return
        this.#typed.add(deliveryId)
      }
      const kind = this.#factory.station.role === 'remote' ? 'projected-intent' : 'authorial-intent'
      const deliveredItem = makeItemRef('task', task.id, sink)
      await noteDelivery({ canvases, work: repository }, kind, { deliveryId, deliveredItem, actor })
      this.#typed.delete(deliveryId)
      this.#delivered.add(deliveryId)
    }
    await runMainAuthoring('delivery.factory-claim', typeAndNote).catch((error: unknown) => {
      if (!(error instanceof MainAuthoringRefused)) throw error
    })
  }

  /** The seat behind a node, when it can take work now: here, or on a Remote that is connected. */
  #readyActor(canvasName: string, node: CanvasNode): ActorRef | undefined {
    const { actor, home } = this.#seatOf(canvasName, node) ?? {}
    if (home === undefined) return undefined
    const { bindingId, hostId } = actorDeliverySurfaceOf(node)!
    const { seats, remotes } = this.#services
    const isReady =
      home === this.#factory.station.installationId
        ? // A task that an agent was given stays its own, also while the agent does not work.
          seats.canTakeTask(bindingId)
        : remotes.isLive(hostId, home)
    return isReady ? actor : undefined
  }

  /** The seat behind a node, and the installation that runs it. */
  #seatOf(canvasName: string, node: CanvasNode): Seat | undefined {
    const actor = this.#factory.authorityFor(canvasName, node)?.actor
    if (!actor) return undefined
    const known = this.#seats.get(node)
    if (known?.actor === actor) return known
    const { hostId = '' } = actorDeliverySurfaceOf(node) ?? {}
    const installationId = this.#factory.station.homes.get(hostId)
    const runsThere =
      installationId !== undefined &&
      this.#services.seats.isLocal(canvasName, node, { actor, installationId, hostId })
    const seat = { actor, home: runsThere ? installationId : undefined }
    this.#seats.set(node, seat)
    return seat
  }

  #homeOf(canvasName: string, sink: CanvasNode, task: Task): InstallationId | undefined {
    if (!this.#homes.has(task)) {
      const home = this.#services.repository.itemHome('task', canvasName, sink.id, task.id)
      this.#homes.set(task, Effect.runSync(home))
    }
    return this.#homes.get(task)
  }
}
