import { isClaimedState } from './task-states.ts'
import type {
  ActorRef,
  Artifact,
  DeliveryReceipt,
  Message,
  Part,
  SinkRef,
  Task,
  TaskRef,
  WorkItemRef,
  WorkList,
} from './types.ts'
import {
  boundedText,
  choice,
  Fault,
  json,
  list,
  map,
  matching,
  oneOf,
  optional,
  record,
  text,
} from './strict-decoder.ts'
import type { Decoder } from './strict-decoder.ts'

export const WORK_PROTOCOL_MAX_ID_CHARS = 256
export const WORK_PROTOCOL_MAX_CANVAS_NAME_CHARS = 256
export const WORK_PROTOCOL_MAX_NODE_ID_CHARS = 256
export const WORK_PROTOCOL_MAX_TIMESTAMP_CHARS = 64

export const INSTALLATION_ID_PATTERN = /^[A-Za-z0-9][A-Za-z0-9._:-]{0,127}$/
export const ACTOR_SEAT_ID_PATTERN = /^seat_[0-9a-f]{64}$/

export const installationId = matching(INSTALLATION_ID_PATTERN, 'an installation id')
export const actorSeatId = matching(ACTOR_SEAT_ID_PATTERN, '"seat_" and 64 lowercase hex digits')

/** For text with a column of its own: half a surrogate pair would come back from the database as another character. */
export function storedText(longest: number): Decoder<string> {
  const bounded = boundedText(1, longest)
  return (value) => {
    const text = bounded(value)
    if (!text.isWellFormed()) throw new Fault('is not well-formed Unicode')
    return text
  }
}

export const boundedWorkId = storedText(WORK_PROTOCOL_MAX_ID_CHARS)
const workCanvasName = storedText(WORK_PROTOCOL_MAX_CANVAS_NAME_CHARS)
const workNodeId = storedText(WORK_PROTOCOL_MAX_NODE_ID_CHARS)
/** A point in time as text to show, never parsed. */
export const displayTimestamp = storedText(WORK_PROTOCOL_MAX_TIMESTAMP_CHARS)

export const workMetadata = map(json)
const workItemKind = oneOf('task', 'request', 'message', 'artifact', 'delivery')
const messageRole = oneOf('user', 'agent')
export const taskState = oneOf(
  'submitted',
  'working',
  'input-required',
  'completed',
  'canceled',
  'failed',
  'rejected',
  'auth-required',
)

export const sinkRef = record<SinkRef>({ canvasName: workCanvasName, nodeId: workNodeId })

export const actorRef = record<ActorRef>({
  seatId: actorSeatId,
  canvasName: workCanvasName,
  nodeId: workNodeId,
})

export const workItemRef = record<WorkItemRef>({ kind: workItemKind, itemId: boundedWorkId, sink: sinkRef })

const taskRef = record<TaskRef>({ kind: oneOf('task'), itemId: boundedWorkId, sink: sinkRef })

type PartOf<Kind> = Extract<Part, { kind: Kind }>

export const part = choice<Part, 'kind'>('kind', {
  text: record<PartOf<'text'>>({ kind: oneOf('text'), text }),
  url: record<PartOf<'url'>>({ kind: oneOf('url'), url: text, mediaType: optional(text) }),
  data: record<PartOf<'data'>>({ kind: oneOf('data'), data: json }),
  raw: record<PartOf<'raw'>>({ kind: oneOf('raw'), bytesBase64: text, mediaType: optional(text) }),
})

export const message = record<Message>({
  messageId: text,
  role: messageRole,
  parts: list(part),
  taskId: optional(text),
  contextId: optional(text),
  referenceTaskIds: optional(list(text)),
  metadata: optional(workMetadata),
})

/** Tasks and requests alike: what makes an item a request is the sink that holds it. */
export const task = record<Task>(
  {
    id: text,
    state: taskState,
    claimedBy: optional(actorSeatId),
    history: list(message),
    artifactIds: optional(list(text)),
    metadata: optional(workMetadata),
    reason: optional(text),
    response: optional(text),
  },
  ({ state, claimedBy, metadata }) => {
    if (metadata !== undefined && Object.hasOwn(metadata, 'claimedBy')) {
      throw new Fault('metadata.claimedBy is retired; use Task.claimedBy')
    }
    if (state === 'submitted' && claimedBy !== undefined) throw new Fault('submitted tasks must be unclaimed')
    if (isClaimedState(state) && claimedBy === undefined) throw new Fault(`${state} tasks require claimedBy`)
  },
)

export const artifact = record<Artifact>({
  artifactId: text,
  name: optional(text),
  parts: list(part),
  task: optional(taskRef),
  metadata: optional(workMetadata),
})

export const deliveryReceipt = record<DeliveryReceipt>({
  deliveryId: boundedWorkId,
  deliveredItem: workItemRef,
  actor: actorRef,
  acceptedAt: displayTimestamp,
})

export const workTasks = record<WorkList<Task>>({ items: list(task) })
export const workRequests = workTasks
export const workMessages = record<WorkList<Message>>({ items: list(message) })
export const workArtifacts = record<WorkList<Artifact>>({ items: list(artifact) })
