import { Context, Data } from 'effect'
import type { Effect } from 'effect'
import type { WorkCallResult, WorkErrorCode } from '../../shared/ipc/records/canvas.ts'
import type { ActorRef, Artifact, Message, WorkMetadata, Task, TaskState } from '../../shared/work/types.ts'
import type { CommandStatus } from '../records/index.ts'

export class WorkServiceError extends Data.TaggedError('WorkServiceError')<{
  readonly code: WorkErrorCode
  readonly message: string
}> {}

/**
 * The one way in which the main process changes work, for the operator, for agents and for the kernel. A refusal is a
 * result. An operation fails only when it is handed something that is no work item at all.
 */
export class WorkService extends Context.Service<
  WorkService,
  {
    readonly workTaskCreate: (
      canvas: string,
      nodeId: string,
      brief: string,
      metadata?: WorkMetadata,
      reason?: string,
    ) => Effect.Effect<WorkCallResult<Task>>
    readonly workTaskDescribe: (
      canvas: string,
      nodeId: string,
      taskId: string,
      brief: string,
    ) => Effect.Effect<WorkCallResult<Task>>
    readonly workTaskTransition: (
      canvas: string,
      nodeId: string,
      taskId: string,
      state: TaskState,
      note?: string,
    ) => Effect.Effect<WorkCallResult<Task>>
    readonly workTaskRespond: (
      canvas: string,
      nodeId: string,
      taskId: string,
      responseText: string,
      disposition: TaskState,
      question?: string,
    ) => Effect.Effect<WorkCallResult<Task>>
    readonly workTaskClaim: (
      canvas: string,
      nodeId: string,
      taskId: string,
      actor: ActorRef,
    ) => Effect.Effect<WorkCallResult<Task>>
    /** Without a task id the message goes to the inbox of the node. */
    readonly workMessageAppend: (
      canvas: string,
      nodeId: string,
      taskId: string | null,
      message: Message,
      sentBy: ActorRef,
    ) => Effect.Effect<WorkCallResult<Message>>
    readonly workRequestCreate: (
      canvas: string,
      nodeId: string,
      brief: string,
      metadata: WorkMetadata | undefined,
      raisedBy: ActorRef,
      reason?: string,
    ) => Effect.Effect<WorkCallResult<Task>>
    readonly workRequestResolve: (
      canvas: string,
      nodeId: string,
      requestId: string,
      responseText: string,
      disposition: TaskState,
    ) => Effect.Effect<WorkCallResult<Task>>
    readonly workArtifactPublish: (
      canvas: string,
      nodeId: string,
      artifact: Artifact,
      publishedBy: ActorRef,
    ) => Effect.Effect<WorkCallResult<Artifact>>
    readonly commandStatus: Effect.Effect<CommandStatus, WorkServiceError>
  }
>()('@orlend/WorkService') {}
