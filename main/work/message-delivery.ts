import { Effect } from 'effect'
import { actorRefResolverFromProjection } from '../../shared/canvas/actor-refs.ts'
import { actorDeliverySurfaceOf } from '../../shared/canvas/delivery-surface.ts'
import type { ActorDeliverySurface } from '../../shared/canvas/delivery-surface.ts'
import type { CanvasDoc } from '../../shared/canvas/types.ts'
import { findNode } from '../../shared/canvas/work-target.ts'
import { makeItemRef } from '../../shared/work/refs.ts'
import type { Message, SinkRef } from '../../shared/work/types.ts'
import { MainAuthoringRefused, runMainAuthoring } from '../canvas/index.ts'
import type { CanvasesService } from '../canvas/index.ts'
import type { ManagedPulseWriter } from '../harness/index.ts'
import { noteDelivery } from './note-delivery.ts'
import { composeMessageDeliveryPayload } from './typed-mail.ts'
import type { WorkRepositoryShape } from '../records/index.ts'

interface Options {
  readonly canvases: Pick<
    CanvasesService['Service'],
    'liveDocuments' | 'activeActorRefs' | 'activeIntentWitness'
  >
  readonly work: Pick<WorkRepositoryShape, 'nextMail' | 'acceptDelivery'>
  readonly seatPaused: (canvasName: string, doc: CanvasDoc, nodeId: string) => boolean
  readonly type: ManagedPulseWriter
}

/**
 * Types the mail of agents into their seats. A seat takes one message for each of its turns; the others wait until it is
 * free again, until its canvas plays again, or until more mail comes.
 */
export function createMessageDelivery({ canvases, work, seatPaused, type }: Options) {
  const rounds = new Map<string, { again: boolean }>()
  /** The next letter of each inbox, until it is taken. To find it takes long where thousands wait. */
  const waiting = new Map<string, Message>()
  /** Typed, but not noted yet. These are never typed again. */
  const typed = new Set<string>()

  /** One round at a time for an inbox. Whoever asks meanwhile may know more than the round does, and gets another one. */
  const deliver = async (inbox: SinkRef): Promise<void> => {
    const key = `${inbox.canvasName}\0${inbox.nodeId}`
    const running = rounds.get(key)
    if (running) {
      running.again = true
      return
    }
    const round = { again: true }
    rounds.set(key, round)
    try {
      while (round.again) {
        round.again = false
        await deliverPending(inbox, key)
      }
    } catch (error) {
      // What a quit has kept back comes after the next start.
      if (!(error instanceof MainAuthoringRefused)) report(error)
    } finally {
      rounds.delete(key)
    }
  }

  const deliverPending = async (inbox: SinkRef, key: string): Promise<void> => {
    let after: string | undefined
    for (;;) {
      const message = waiting.get(key) ?? (await Effect.runPromise(work.nextMail(inbox, after)))
      if (!message) return
      waiting.set(key, message)
      // Typing and noting are one: a quit waits for both, or prevents both.
      const isTaken = await runMainAuthoring('delivery.message-stamp', () => deliverOne(inbox, message))
      if (!isTaken) return
      waiting.delete(key)
      after = message.messageId
    }
  }

  const deliverOne = async (inbox: SinkRef, message: Message): Promise<boolean> => {
    const seat = await seatOf(inbox)
    if (!seat) return false
    const { messageId } = message
    const key = `${inbox.canvasName}\0${inbox.nodeId}\0${messageId}`
    if (!typed.has(key)) {
      if (seatPaused(inbox.canvasName, seat.doc, inbox.nodeId)) return false
      if (!(await type(seat.bindingId, composeMessageDeliveryPayload(message)))) return false
      typed.add(key)
    }
    const deliveredItem = makeItemRef('message', messageId, inbox)
    const delivery = { deliveryId: messageId, deliveredItem, actor: seat.actor }
    await noteDelivery({ canvases, work }, 'authorial-intent', delivery).then(() => typed.delete(key), report)
    return true
  }

  /** Nothing for an agent that has no seat here: what was typed could not be noted. */
  const seatOf = async (inbox: SinkRef) => {
    const [documents, actorRefs] = await Effect.runPromise(
      Effect.all([canvases.liveDocuments, canvases.activeActorRefs]),
    )
    const doc = documents.find(({ canvasName }) => canvasName === inbox.canvasName)?.doc
    const node = doc && findNode(doc, inbox.nodeId)
    const surface = node && actorDeliverySurfaceOf(node)
    const actor = actorRefResolverFromProjection(actorRefs)(inbox)
    return surface && actor && { doc, actor, bindingId: surface.bindingId }
  }

  const deliverWhere = (isMeant: (canvasName: string, seat: ActorDeliverySurface) => boolean): void => {
    Effect.runPromise(canvases.liveDocuments).then((documents) => {
      for (const { canvasName, doc } of documents) {
        for (const node of doc.nodes) {
          const seat = actorDeliverySurfaceOf(node)
          if (seat && isMeant(canvasName, seat)) void deliver({ canvasName, nodeId: node.id })
        }
      }
    }, report)
  }

  const deliverTo = (bindingId: string) => deliverWhere((_canvas, seat) => seat.bindingId === bindingId)

  return {
    onInboxChanged: (canvasName: string, nodeId: string): void => void deliver({ canvasName, nodeId }),
    onManagedTerminalIdle: deliverTo,
    onTerminalAttached: deliverTo,
    onResumed: (resumed: string) => deliverWhere((canvasName) => canvasName === resumed),
  }
}

const report = (error: unknown) => console.error('[mail] delivery failed:', error)
