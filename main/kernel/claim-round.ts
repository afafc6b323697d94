import { Effect } from 'effect'
import { actorDeliverySurfaceOf } from '../../shared/canvas/delivery-surface.ts'
import { resolveNodeHostId } from '../../shared/canvas/station-hosts.ts'
import type { CanvasNode } from '../../shared/canvas/types.ts'
import { AWAITS_COMMAND, SERVICE_FAILED } from '../../shared/harness/seat-reasons.ts'
import type { SeatState } from '../../shared/ipc/records/terminal.ts'
import type { ActorRef, InstallationId, Task } from '../../shared/work/types.ts'
import { type FactoryClaimSelection, selectFactoryClaims } from './claims.ts'
import { waitingSeats } from './deliveries.ts'
import type { Factory } from './factory.ts'
import type { KernelServices } from './kernel-services.ts'
import { LostTasks } from './lost-tasks.ts'
import type { SeatHomes } from './seat-homes.ts'

type Services = Pick<KernelServices, 'work' | 'repository' | 'seats' | 'remotes'>

/** Another agent or the operator was faster: no fault. */
const EXPECTED_FAILURES = ['claim_contention', 'illegal_transition']

/** Some Remotes do not tell what their agents do. */
const FREE: readonly (SeatState | undefined)[] = ['idle', undefined]
/**
 * Whether a service that has failed is back shows only when its agent is told something, so that one takes tasks as well. A
 * command that ends calls its agent away from whatever it does by then.
 */
const LAST_CHOICE: readonly (string | undefined)[] = [SERVICE_FAILED, AWAITS_COMMAND]

/** Gives open tasks to free agents. */
export class ClaimRound {
  readonly #factory: Factory
  readonly #services: Services
  /** Which installation owns a task, as long as the task stays the same. */
  readonly #homes = new WeakMap<Task, InstallationId | undefined>()
  readonly #seatHomes: SeatHomes
  readonly #lost: LostTasks

  constructor(factory: Factory, services: Services, seatHomes: SeatHomes) {
    this.#factory = factory
    this.#services = services
    this.#seatHomes = seatHomes
    this.#lost = new LostTasks(factory, services.repository)
  }

  async claim(): Promise<void> {
    const { docs, station } = this.#factory
    const { pendingClaims, tasksInWork } = this.#services.repository
    const [pending, inWork] = await Effect.runPromise(Effect.all([pendingClaims, tasksInWork]))
    const reserved = new Set(pending.map(({ sink, taskId }) => JSON.stringify([sink, taskId])))
    // A task may belong to a queue that is on no canvas any more, and the claim would be refused all the same.
    const busy = new Set([...pending, ...inWork].map(({ seatId }) => seatId))
    // The operator may have ended the task in question. Its agent still waits for his answer.
    for (const { nodes } of docs.values()) for (const seatId of nodes.flatMap(waitingSeats)) busy.add(seatId)
    await this.#lost.cancel(inWork)

    for (const [canvasName, doc] of Array.from(docs)) {
      if (!this.#factory.plays(canvasName)) continue
      const claims = selectFactoryClaims({
        doc,
        canvasName,
        busy,
        isPaused: (nodeId) => this.#factory.isPaused(canvasName, nodeId),
        freeActor: (node) => this.#readyActor(canvasName, node),
        isLastChoice: (node) =>
          LAST_CHOICE.includes(this.#services.seats.reasonOf(actorDeliverySurfaceOf(node)?.bindingId ?? '')),
        isOurs: (sink, task) =>
          resolveNodeHostId(sink) === station.hostId &&
          !reserved.has(JSON.stringify([{ canvasName, nodeId: sink.id }, task.id])) &&
          this.#homeOf(canvasName, sink, task) === station.installationId,
      })
      for (const claim of claims) if (await this.#claimTask(claim)) busy.add(claim.actor.seatId)
    }
  }

  async #claimTask({ sink: { canvasName, nodeId }, taskId, actor }: FactoryClaimSelection): Promise<boolean> {
    const result = await Effect.runPromise(
      this.#services.work.workTaskClaim(canvasName, nodeId, taskId, actor),
    )
    if (!result.ok && !EXPECTED_FAILURES.includes(result.code)) {
      console.error(`[kernel] claim tick failed for ${canvasName}/${nodeId}/${taskId}: ${result.message}`)
    }
    return result.ok
  }

  /** The seat behind a node, when it can take work now: here, or on a Remote that is connected. */
  #readyActor(canvasName: string, node: CanvasNode): ActorRef | undefined {
    const { actor, home } = this.#seatHomes.of(canvasName, node) ?? {}
    if (home === undefined) return undefined
    const { bindingId, hostId } = actorDeliverySurfaceOf(node)!
    const { seats, remotes } = this.#services
    // A task that an agent was given stays its own, also while the agent does not work.
    const isReady =
      home === this.#factory.station.installationId
        ? seats.canTakeTask(bindingId)
        : remotes.isLive(hostId, home) && FREE.includes(seats.stateOf(bindingId, home))
    return isReady ? actor : undefined
  }

  #homeOf(canvasName: string, sink: CanvasNode, task: Task): InstallationId | undefined {
    if (!this.#homes.has(task)) {
      const home = this.#services.repository.itemHome('task', canvasName, sink.id, task.id)
      this.#homes.set(task, Effect.runSync(home))
    }
    return this.#homes.get(task)
  }
}
