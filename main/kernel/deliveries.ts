import { setTimeout as sleep } from 'node:timers/promises'
import { Effect } from 'effect'
import { actorDeliverySurfaceOf } from '../../shared/canvas/delivery-surface.ts'
import type { CanvasDoc, CanvasNode } from '../../shared/canvas/types.ts'
import { findNode } from '../../shared/canvas/work-target.ts'
import { answeredSeat, answerPrompt, isEscalated } from '../../shared/work/answers.ts'
import { makeItemRef } from '../../shared/work/refs.ts'
import { claimedByOf, isAttentionState } from '../../shared/work/task-states.ts'
import type { ActorRef, ActorSeatId, Message, SinkRef, Task, WorkItemRef } from '../../shared/work/types.ts'
import { MainAuthoringRefused, runMainAuthoring } from '../canvas/index.ts'
import { noteDelivery } from '../work/index.ts'
import { boardOf, claimPrompt, isClaimableTaskSink, managedTaskDeliveryId } from './claims.ts'
import type { Factory } from './factory.ts'
import type { KernelServices } from './kernel-services.ts'
import type { SeatHomes } from './seat-homes.ts'
import type { Outages } from './outages.ts'

type Services = Pick<KernelServices, 'canvases' | 'kernelState' | 'pause' | 'repository' | 'seats' | 'work'>

/** A seat of this station that may be told something now. */
interface Listener {
  readonly actor: ActorRef
  readonly bindingId: string
  readonly run: string
}

interface Told {
  readonly deliveryId: string
  /** The run of the seat's program that was told last. */
  readonly run: string
  /** How many runs in a row were told. */
  readonly runs: number
}

/** So long the others wait for an agent that is slow to take what it is told. */
const PATIENCE_MS = 1000
/** A program that ends over and over on one task needs its operator. */
const MOST_RUNS = 3
const GIVEN_UP = `The program of this agent has ended ${MOST_RUNS} times in a row while it had this task. Look at its terminal. What you answer here is typed to the agent, and it tries again.`

/** Tells the agents of this station what the operator has answered them, and which task they have. */
export class Deliveries {
  readonly #factory: Factory
  readonly #services: Services
  readonly #homes: SeatHomes
  readonly #outages: Outages
  /** What has its receipt, by seat. */
  readonly #accepted = new Map<ActorSeatId, Set<string>>()
  /** Answers that were typed, but have no receipt yet: not to be typed again. */
  readonly #typed = new Set<string>()
  /** The task that each seat was told of since the start. What was typed before that start, nobody remembers. */
  readonly #told = new Map<ActorSeatId, Told>()

  /** Agents to whom something is being typed. */
  readonly #busy = new Set<ActorSeatId>()
  /** Where each agent has asked what it cannot go on without. */
  #questions: ReadonlyMap<ActorSeatId, SinkRef> = new Map()

  constructor(factory: Factory, services: Services, homes: SeatHomes, outages: Outages) {
    this.#factory = factory
    this.#services = services
    this.#homes = homes
    this.#outages = outages
  }

  /**
   * Tells all agents at once: a program that does not react takes long, and keeps nobody else waiting. An answer comes
   * first, since an agent that gets its task again would ask again.
   */
  async deliver(): Promise<void> {
    const news = new Map<ActorSeatId, (() => Promise<void>)[]>()
    const add = (seatId: ActorSeatId, tell: () => Promise<void>) => {
      if (this.#busy.has(seatId)) return
      const known = news.get(seatId)
      if (known) known.push(tell)
      else news.set(seatId, [tell])
    }
    this.#lookForQuestions()
    const playing = [...this.#factory.docs].filter(([canvasName]) => this.#factory.plays(canvasName))
    for (const [canvasName, doc] of playing) {
      for (const sink of doc.nodes) {
        for (const answer of answersOn(sink)) {
          // After a year nearly all were heard long ago.
          if (this.#accepted.get(answer.seatId)?.has(answer.message.messageId)) continue
          add(answer.seatId, () => this.#tellAnswer(canvasName, doc, sink, answer))
        }
      }
    }
    for (const [canvasName, doc] of playing) {
      for (const sink of doc.nodes.filter(isClaimableTaskSink)) {
        for (const task of boardOf(sink).working) {
          const seatId = claimedByOf(task)
          if (seatId && !this.#questions.has(seatId)) {
            add(seatId, () => this.#tellTask(canvasName, doc, sink, task, seatId))
          }
        }
      }
    }
    const told = Promise.all(Array.from(news, ([seatId, tells]) => this.#tellAll(seatId, tells)))
    await Promise.race([told, sleep(PATIENCE_MS, undefined, { ref: false })])
  }

  async #tellAll(seatId: ActorSeatId, tells: readonly (() => Promise<void>)[]): Promise<void> {
    this.#busy.add(seatId)
    try {
      for (const tell of tells) await tell()
    } catch (error) {
      console.error(`[kernel] ${seatId} could not be told:`, error)
    } finally {
      this.#busy.delete(seatId)
    }
  }

  /** An agent whose question was deleted gets no answer any more: it hears of its task again. */
  #lookForQuestions(): void {
    const { docs } = this.#factory
    const questions = new Map(
      [...docs].flatMap(([canvasName, { nodes }]) =>
        nodes.flatMap((node) =>
          waitingSeats(node).map((seatId) => [seatId, { canvasName, nodeId: node.id }] as const),
        ),
      ),
    )
    for (const [seatId, { canvasName, nodeId }] of this.#questions) {
      const doc = docs.get(canvasName)
      if (!questions.has(seatId) && !(doc && findNode(doc, nodeId))) this.#told.delete(seatId)
    }
    this.#questions = questions
  }

  async #tellAnswer(canvasName: string, doc: CanvasDoc, sinkNode: CanvasNode, answer: Answer): Promise<void> {
    const { seatId, lane, item, message } = answer
    const { messageId } = message
    const accepted = await this.#acceptedBy(seatId)
    const listener = accepted.has(messageId) ? undefined : this.#listenerAt(canvasName, doc, seatId)
    if (!listener) return
    const sink = { canvasName, nodeId: sinkNode.id }
    await this.#author('delivery.answer', async () => {
      if (!this.#typed.has(messageId)) {
        if (!(await this.#type(listener, answerPrompt(lane, item, message)))) return
        this.#typed.add(messageId)
      }
      await this.#note(listener, messageId, makeItemRef('message', messageId, sink))
      this.#typed.delete(messageId)
    })
  }

  async #tellTask(
    canvasName: string,
    doc: CanvasDoc,
    sinkNode: CanvasNode,
    task: Task,
    seatId: ActorSeatId,
  ): Promise<void> {
    const listener = this.#listenerAt(canvasName, doc, seatId)
    if (!listener) return
    const sink = { canvasName, nodeId: sinkNode.id }
    const deliveryId = managedTaskDeliveryId(sink, task.id, seatId)
    const last = this.#told.get(seatId)
    const told = last?.deliveryId === deliveryId ? last : undefined
    const { pause, work } = this.#services
    const isToTellAgain = pause.isHeldBack(listener.actor) || (await this.#isTriedAgain(listener))
    const isTold = told?.run === listener.run && !isToTellAgain
    const accepted = await this.#acceptedBy(seatId)
    if (isTold && accepted.has(deliveryId)) return
    if (!isTold && told && told.run !== listener.run && told.runs >= MOST_RUNS) {
      this.#told.delete(seatId)
      const asked = work.workTaskTransition(canvasName, sinkNode.id, task.id, 'input-required', GIVEN_UP)
      await this.#author('delivery.give-up', () => Effect.runPromise(asked))
      return
    }
    // Typing and noting are one: a quit waits for both, or prevents both.
    await this.#author('delivery.factory-claim', async () => {
      if (!isTold) {
        if (!(await this.#type(listener, claimPrompt(task)))) return
        const runs = told?.run === listener.run ? told.runs : (told?.runs ?? 0) + 1
        this.#told.set(seatId, { deliveryId, run: listener.run, runs })
        pause.markHeldBack(listener.actor, false)
      }
      if (!accepted.has(deliveryId))
        await this.#note(listener, deliveryId, makeItemRef('task', task.id, sink))
    })
  }

  async #isTriedAgain({ bindingId }: Listener): Promise<boolean> {
    if (!this.#outages.isDue(bindingId)) return false
    // Only its agent shows whether a service is back. That the disk is full is known without one.
    const { hasRoom } = this.#services.kernelState
    return this.#outages.of(bindingId)?.of !== 'storage' || Effect.runPromise(hasRoom)
  }

  #listenerAt(canvasName: string, doc: CanvasDoc, seatId: ActorSeatId): Listener | undefined {
    const actor = this.#factory.actors.actorOnCanvas(seatId, canvasName)
    const node = actor && findNode(doc, actor.nodeId)
    // What was to be said after something that took long may be outdated. The next cycle knows.
    const isOutdated = this.#factory.docs.get(canvasName) !== doc
    if (!node || isOutdated || this.#factory.isPaused(canvasName, node.id)) return undefined
    if (this.#homes.of(canvasName, node)?.home !== this.#factory.station.installationId) return undefined
    const { bindingId } = actorDeliverySurfaceOf(node)!
    const run = this.#services.seats.runOf(bindingId)
    return run === undefined ? undefined : { actor, bindingId, run }
  }

  async #type({ bindingId }: Listener, text: string): Promise<boolean> {
    const isTyped = await this.#services.seats.type(bindingId, text)
    if (isTyped) this.#outages.tried(bindingId)
    return isTyped
  }

  async #acceptedBy(seatId: ActorSeatId): Promise<Set<string>> {
    const known = this.#accepted.get(seatId)
    if (known) return known
    const accepted = new Set(await Effect.runPromise(this.#services.repository.deliveriesTo(seatId)))
    this.#accepted.set(seatId, accepted)
    return accepted
  }

  async #note({ actor }: Listener, deliveryId: string, deliveredItem: WorkItemRef): Promise<void> {
    const { canvases, repository } = this.#services
    const kind = this.#factory.station.role === 'remote' ? 'projected-intent' : 'authorial-intent'
    await noteDelivery({ canvases, work: repository }, kind, { deliveryId, deliveredItem, actor })
    this.#accepted.get(actor.seatId)!.add(deliveryId)
  }

  /** What a quit has kept back comes after the next start. */
  async #author(label: string, operation: () => Promise<unknown>): Promise<void> {
    await runMainAuthoring(label, operation).catch((error: unknown) => {
      if (!(error instanceof MainAuthoringRefused)) throw error
    })
  }
}

interface Answer {
  readonly seatId: ActorSeatId
  readonly lane: 'task' | 'request'
  readonly item: Task
  readonly message: Message
}

const NONE: readonly never[] = []
/** Lists of work stay the same object until they change, and so do the items in them. */
const answersIn = new WeakMap<readonly Task[], readonly Answer[]>()

function answersOn({ devev }: CanvasNode): readonly Answer[] {
  const lane = devev?.requests ? 'request' : 'task'
  const items = (devev?.requests ?? devev?.tasks)?.items
  if (!items) return NONE
  const known = answersIn.get(items)
  if (known) return known
  const answers = items.flatMap((item) =>
    item.history.flatMap((message) => {
      const seatId = answeredSeat(message)
      // Another machine can mark what it likes as an answer to anybody, but it has no items of agents elsewhere.
      return seatId === undefined || seatId !== claimedByOf(item)
        ? NONE
        : ({ seatId, lane, item, message } as const)
    }),
  )
  answersIn.set(items, answers)
  return answers
}

/** Those that have asked what they cannot go on without: until the answer, the control socket refuses their work. */
export const waitingSeats = ({ devev }: CanvasNode): readonly ActorSeatId[] =>
  devev?.requests?.items.flatMap((request) =>
    isEscalated(request) && isAttentionState(request.state) ? (claimedByOf(request) ?? NONE) : NONE,
  ) ?? NONE
