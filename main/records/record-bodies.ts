/*
 * Defines what the body of a command or a fact may contain, and decodes it strictly. Both unions
 * are told apart by operation: an action carries what is needed to ask for a change, and a result
 * carries the outcome. Messages, artifacts and deliveries have one form for both and share their
 * decoders. The decoders also check rules between the fields of one body. Whether a body belongs
 * to the item that its record names is a separate question, answered by itemMatchesAction and
 * itemMatchesResult.
 */
import {
  actorRef,
  artifact,
  boundedWorkId,
  deliveryReceipt,
  installationId,
  message,
  sinkRef,
  task,
  taskState,
} from '../../shared/work/decoders.ts'
import { sameSink } from '../../shared/work/refs.ts'
import { choice, nullable, oneOf, optional, record, rule, text } from '../../shared/work/strict-decoder.ts'
import { isAttentionState } from '../../shared/work/task-states.ts'
import type {
  ActorRef,
  Artifact,
  DeliveryReceipt,
  InstallationId,
  Message,
  SinkRef,
  Task,
  TaskState,
  WorkItemRef,
} from '../../shared/work/types.ts'
import { workRecordId } from './record-ids.ts'
import type { WorkRecordId } from './record-ids.ts'

/** What a command asks for. */
export type WorkAction =
  | { readonly operation: 'task.create'; readonly task: Task }
  /** The message becomes the new brief. */
  | { readonly operation: 'task.describe'; readonly taskId: string; readonly message: Message }
  | {
      /**
       * Names only the task and the wanted state, whereas the result of the same operation holds
       * the whole task.
       */
      readonly operation: 'task.transition'
      readonly taskId: string
      readonly state: TaskState
      readonly message?: Message
    }
  | {
      readonly operation: 'task.claim'
      /** The installation whose queue holds the submitted task. */
      readonly sourceQueueHome: InstallationId
      /** The current fact of the task in that queue. */
      readonly sourcePredecessor: WorkRecordId | null
      /**
       * A full snapshot, unlike the bare id in the other changes to a task. The decoder accepts it
       * only in the state submitted.
       */
      readonly sourceTask: Task
      /**
       * Must equal the sink of the item that the command names, which itemMatchesAction checks.
       */
      readonly sink: SinkRef
      readonly actor: ActorRef
      /** The installation that is to own the task from now on. */
      readonly targetHome: InstallationId
    }
  | { readonly operation: 'request.create'; readonly request: Task; readonly raisedBy: ActorRef }
  | {
      readonly operation: 'request.resolve'
      readonly requestId: string
      /**
       * Required here, although a task or request in general may have no response.
       */
      readonly response: string
      readonly disposition: RequestDisposition
      readonly message?: Message
    }
  | MessageAppend
  | ArtifactPublish
  | DeliveryAccepted

/** What a fact says. For tasks and requests that is the whole item after the change, with its history. */
export type WorkResult =
  | { readonly operation: 'task.create'; readonly task: Task }
  | { readonly operation: 'task.describe'; readonly task: Task }
  | { readonly operation: 'task.transition'; readonly task: Task }
  | {
      /**
       * The task is already in its new state: the decoder wants it working and claimed by the seat
       * in claimedBy.
       */
      readonly operation: 'task.claim'
      readonly task: Task
      readonly claimedBy: ActorRef
      readonly previousHome: InstallationId
    }
  | { readonly operation: 'request.create'; readonly request: Task }
  | { readonly operation: 'request.resolve'; readonly request: Task }
  | MessageAppend
  | ArtifactPublish
  | DeliveryAccepted

/**
 * Taken from the actions but used for results as well, so both unions need the same set of
 * operations. The list in workOperation repeats the names by hand and has to be kept in step.
 */
export type WorkOperation = WorkAction['operation']
/**
 * These are also the two states in which the decoder lets a resolved request end.
 */
export type RequestDisposition = 'completed' | 'rejected'

interface MessageAppend {
  readonly operation: 'message.append'
  readonly message: Message
  /**
   * For mailbox mail the seat is stored with the row. A message in a thread is written without it.
   */
  readonly sentBy: ActorRef
  readonly destination: MessageAppendDestination
}

interface ArtifactPublish {
  readonly operation: 'artifact.publish'
  readonly artifact: Artifact
  readonly publishedBy: ActorRef
}

interface DeliveryAccepted {
  readonly operation: 'delivery.accepted'
  readonly receipt: DeliveryReceipt
}

/** The mailbox of an agent, or the history of a task or request. */
export type MessageAppendDestination =
  | { readonly kind: 'mailbox' }
  | { readonly kind: 'task'; readonly itemId: string }
  | { readonly kind: 'request'; readonly itemId: string }

/**
 * Without the mailbox, itemId is present in every remaining case, so thread code needs no check
 * for it.
 */
export type ThreadDestination = Exclude<MessageAppendDestination, { kind: 'mailbox' }>

/** All other operations bring a new item into being. */
export const changesExistingItem = (operation: WorkOperation): boolean =>
  operation === 'task.describe' || operation === 'task.transition' || operation === 'request.resolve'

/**
 * Has to name the same operations as WorkOperation; a name that is absent here does not decode.
 */
export const workOperation = oneOf(
  'task.create',
  'task.describe',
  'task.transition',
  'task.claim',
  'request.create',
  'request.resolve',
  'message.append',
  'artifact.publish',
  'delivery.accepted',
)

type DestinationOf<Kind> = Extract<MessageAppendDestination, { kind: Kind }>

/**
 * The kind decides which fields are read: a mailbox needs no id, because the sink of the item
 * already says whose it is.
 */
export const messageAppendDestination = choice<MessageAppendDestination, 'kind'>('kind', {
  mailbox: record<DestinationOf<'mailbox'>>({ kind: oneOf('mailbox') }),
  task: record<DestinationOf<'task'>>({ kind: oneOf('task'), itemId: boundedWorkId }),
  request: record<DestinationOf<'request'>>({ kind: oneOf('request'), itemId: boundedWorkId }),
})

const requestDisposition = oneOf('completed', 'rejected')

/** Commands and facts carry these three in the same form. */
const sameInBoth = {
  'message.append': record<MessageAppend>(
    {
      operation: oneOf('message.append'),
      message,
      sentBy: actorRef,
      destination: messageAppendDestination,
    },
    ({ message, destination }) =>
      rule(
        destination.kind === 'mailbox' || message.taskId === destination.itemId,
        'task/request message destination must equal Message.taskId',
      ),
  ),
  'artifact.publish': record<ArtifactPublish>({
    operation: oneOf('artifact.publish'),
    artifact,
    publishedBy: actorRef,
  }),
  'delivery.accepted': record<DeliveryAccepted>({
    operation: oneOf('delivery.accepted'),
    receipt: deliveryReceipt,
  }),
}

/**
 * Picks one member of the union, so that each decoder is checked against the exact fields of its
 * operation.
 */
type ActionOf<Operation> = Extract<WorkAction, { operation: Operation }>

/**
 * The operation selects the decoder, and the function after the fields checks what no single field
 * can show. A request, for example, must be in an attention state and claimed by the seat that
 * raises it. An operation without such a function is checked field by field only.
 */
export const workAction = choice<WorkAction, 'operation'>('operation', {
  'task.create': record<ActionOf<'task.create'>>({ operation: oneOf('task.create'), task }, ({ task }) =>
    rule(task.state === 'submitted', 'task.create requires a submitted task snapshot'),
  ),
  'task.describe': record<ActionOf<'task.describe'>>({
    operation: oneOf('task.describe'),
    taskId: boundedWorkId,
    message,
  }),
  'task.transition': record<ActionOf<'task.transition'>>({
    operation: oneOf('task.transition'),
    taskId: boundedWorkId,
    state: taskState,
    message: optional(message),
  }),
  'task.claim': record<ActionOf<'task.claim'>>(
    {
      operation: oneOf('task.claim'),
      sourceQueueHome: installationId,
      sourcePredecessor: nullable(workRecordId),
      sourceTask: task,
      sink: sinkRef,
      actor: actorRef,
      targetHome: installationId,
    },
    ({ sourceTask, sourceQueueHome, sourcePredecessor, targetHome }) => {
      // A claim starts from an unclaimed queue entry, so a snapshot in the state working is
      // refused here.
      rule(sourceTask.state === 'submitted', 'task.claim requires a submitted source task snapshot')
      // A claim command moves the task from one home to another. Where both are the same there is
      // nothing to hand over, and the command is refused.
      rule(sourceQueueHome !== targetHome, 'task.claim command must cross authority installations')
      // A null predecessor gives an undefined route and passes. Otherwise both homes must be the
      // source queue: with queue Q, the route Q/Q passes, while T/Q fails although Q decides about
      // the item.
      const route = sourcePredecessor?.route
      rule(
        route === undefined || (route.eventHome === sourceQueueHome && route.entityHome === sourceQueueHome),
        'task.claim source predecessor must belong to the source queue authority lane',
      )
    },
  ),
  'request.create': record<ActionOf<'request.create'>>(
    { operation: oneOf('request.create'), request: task, raisedBy: actorRef },
    ({ request, raisedBy }) =>
      rule(
        isAttentionState(request.state) && request.claimedBy === raisedBy.seatId,
        'request.create requires an attention-state request claimed by its raiser',
      ),
  ),
  'request.resolve': record<ActionOf<'request.resolve'>>({
    operation: oneOf('request.resolve'),
    requestId: boundedWorkId,
    response: text,
    disposition: requestDisposition,
    message: optional(message),
  }),
  ...sameInBoth,
})

type ResultOf<Operation> = Extract<WorkResult, { operation: Operation }>

/**
 * Mirrors workAction, but the rules look at the item after the change. A claim thus goes from
 * submitted in the action to working in the result, and a resolved request must be completed or
 * rejected and still have a claimant. Describing and transitioning have no rule on the state.
 */
export const workResult = choice<WorkResult, 'operation'>('operation', {
  'task.create': record<ResultOf<'task.create'>>({ operation: oneOf('task.create'), task }, ({ task }) =>
    rule(task.state === 'submitted', 'task.create result requires a submitted unclaimed task'),
  ),
  'task.describe': record<ResultOf<'task.describe'>>({ operation: oneOf('task.describe'), task }),
  'task.transition': record<ResultOf<'task.transition'>>({ operation: oneOf('task.transition'), task }),
  'task.claim': record<ResultOf<'task.claim'>>(
    { operation: oneOf('task.claim'), task, claimedBy: actorRef, previousHome: installationId },
    ({ task, claimedBy }) =>
      rule(
        task.state === 'working' && task.claimedBy === claimedBy.seatId,
        'task.claim result requires a working task claimed by the exact actor seat',
      ),
  ),
  'request.create': record<ResultOf<'request.create'>>(
    { operation: oneOf('request.create'), request: task },
    ({ request }) =>
      rule(
        isAttentionState(request.state),
        'request.create result requires an attention-state request with a claimant',
      ),
  ),
  'request.resolve': record<ResultOf<'request.resolve'>>(
    { operation: oneOf('request.resolve'), request: task },
    ({ request }) =>
      rule(
        (request.state === 'completed' || request.state === 'rejected') && request.claimedBy !== undefined,
        'request.resolve result requires a completed or rejected request with its original claimant',
      ),
  ),
  ...sameInBoth,
})

/**
 * Guards against a record filed under one item whose body speaks of another. For most actions the
 * kind and the id are all there is to compare, because the body has no sink of its own.
 */
export function itemMatchesAction(item: WorkItemRef, action: WorkAction): boolean {
  switch (action.operation) {
    case 'task.create':
      return names(item, 'task', action.task.id)
    case 'task.describe':
    case 'task.transition':
      return names(item, 'task', action.taskId)
    case 'task.claim':
      // Here the body names a sink too. Without this comparison the record could be filed under
      // one sink while its claim asks for another.
      return names(item, 'task', action.sourceTask.id) && sameSink(item.sink, action.sink)
    case 'request.create':
      return names(item, 'request', action.request.id)
    case 'request.resolve':
      return names(item, 'request', action.requestId)
    // Only the three shared bodies are left at this point. An operation added to the union without
    // a case above arrives here, where the type of matchesNewItem does not provide for it.
    default:
      return matchesNewItem(item, action)
  }
}

/**
 * A claim is compared by kind and id alone, since its result has no sink field as the action does.
 */
export function itemMatchesResult(item: WorkItemRef, result: WorkResult): boolean {
  switch (result.operation) {
    case 'task.create':
    case 'task.describe':
    case 'task.transition':
    case 'task.claim':
      return names(item, 'task', result.task.id)
    case 'request.create':
    case 'request.resolve':
      return names(item, 'request', result.request.id)
    default:
      return matchesNewItem(item, result)
  }
}

/**
 * Serves actions and results alike, because these three bodies are the same in both.
 */
function matchesNewItem(
  item: WorkItemRef,
  body: MessageAppend | ArtifactPublish | DeliveryAccepted,
): boolean {
  switch (body.operation) {
    case 'message.append':
      return names(item, 'message', body.message.messageId)
    case 'artifact.publish': {
      const { artifact, publishedBy } = body
      // The publisher and the linked task must be on the canvas of the item; their nodes may
      // differ. Without a linked task the canvas of the item stands in and passes. With the item
      // and publisher on canvas A and the task on canvas B, the result is false.
      const canvases = [publishedBy.canvasName, artifact.task?.sink.canvasName ?? item.sink.canvasName]
      return (
        names(item, 'artifact', artifact.artifactId) &&
        canvases.every((canvasName) => canvasName === item.sink.canvasName)
      )
    }
    case 'delivery.accepted':
      // Compares the id of the delivery itself, not that of the delivered item, which stands
      // inside the receipt.
      return names(item, 'delivery', body.receipt.deliveryId)
  }
}

/**
 * Does not look at the sink. The kind matters because a task and a request may carry the same id.
 */
const names = (item: WorkItemRef, kind: WorkItemRef['kind'], itemId: string): boolean =>
  item.kind === kind && item.itemId === itemId
