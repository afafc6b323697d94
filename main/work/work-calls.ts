/*
 * Carries out the operator's work calls from the page. Every call passes through one wrapper,
 * which takes the authoring gate, refuses on a remote station, runs the operation on the work
 * service and strips the canvas from the answer. Claims and transitions need a look at the
 * canvases first, to find the actor or to see whether the task is waiting for an answer.
 */
import { Effect } from 'effect'
import { actorRefResolverFromProjection } from '../../shared/canvas/actor-refs.ts'
import { findNode } from '../../shared/canvas/work-target.ts'
import type { WorkApi } from '../../shared/ipc/page-api.ts'
import type { WorkCallAnswer, WorkCallResult } from '../../shared/ipc/records/canvas.ts'
import { isAttentionState } from '../../shared/work/task-states.ts'
import type { TaskState } from '../../shared/work/types.ts'
import type { Run } from '../base/subsystem.ts'
import { CanvasesService, runMainAuthoring } from '../canvas/index.ts'
import type { CallsOf } from '../ipc/calls.ts'
import { SettingsService } from '../state/index.ts'
import { WorkService, WorkServiceError } from './work-service.ts'

type Services = CanvasesService | SettingsService | WorkService
/**
 * The two omitted calls are added where the subsystem is opened, from the work endings.
 */
type Calls = Omit<CallsOf<WorkApi>, 'workTasksInWork' | 'workEndTasks'>

/** What the operator does with work. Whatever goes wrong becomes a result, whose message the page shows. */
export function workCalls(run: Run<Services>): Calls {
  // The role check comes before the operation, so on a remote nothing is written. The catch covers
  // a refusal by the gate as well as a failed effect, and gives both the code "invalid". A result
  // that the service itself returns with ok false keeps its own code.
  const author = (
    label: string,
    operation: (work: WorkService['Service']) => Effect.Effect<WorkCallResult, unknown, Services>,
  ): Promise<WorkCallAnswer> =>
    runMainAuthoring(`ipc.work.${label}`, () =>
      run(denyRemoteWork.pipe(Effect.andThen(WorkService.use(operation)), Effect.map(withoutCanvas))),
    ).catch((error: Error) => ({ ok: false, code: 'invalid', message: error.message }))

  return {
    workTaskCreate: (_page, ...task) => author('task-create', (work) => work.workTaskCreate(...task)),
    workTaskDescribe: (_page, ...task) => author('task-describe', (work) => work.workTaskDescribe(...task)),
    // For a waiting task that is moved to "working", the note becomes the answer, and a missing or
    // empty note becomes "Go on.". All other moves keep the note as it is, even when undefined.
    workTaskTransition: (_page, canvas, nodeId, taskId, state, note) =>
      author('task-transition', (work) =>
        // An agent that waits for the operator has ended its turn, and hears of it only by an answer.
        Effect.flatMap(isAwaited(canvas, nodeId, taskId, state), (awaited) =>
          awaited
            ? work.workTaskRespond(canvas, nodeId, taskId, note || 'Go on.', state)
            : work.workTaskTransition(canvas, nodeId, taskId, state, note),
        ),
      ),
    workTaskRespond: (_page, ...answer) => author('task-respond', (work) => work.workTaskRespond(...answer)),
    // The page knows agents by node id, whereas the service takes an actor, so the id is resolved
    // first.
    workTaskClaim: (_page, canvas, nodeId, taskId, agentId) =>
      author('task-claim', (work) =>
        Effect.flatMap(resolveRendererActor(canvas, agentId), (actor) =>
          work.workTaskClaim(canvas, nodeId, taskId, actor),
        ),
      ),
    workRequestResolve: (_page, ...answer) =>
      author('request-resolve', (work) => work.workRequestResolve(...answer)),
  }
}

/** Whether the operator lets a task go on that waits for him. */
const isAwaited = (canvas: string, nodeId: string, taskId: string, state: TaskState) =>
  CanvasesService.use(({ read }) => read(canvas)).pipe(
    Effect.map(({ doc }) => {
      // A missing node or task means "not awaited", and so does a canvas that cannot be read. The
      // ordinary transition then decides, and reports what is wrong.
      const task = findNode(doc, nodeId)?.devev?.tasks?.items.find(({ id }) => id === taskId)
      return state === 'working' && task !== undefined && isAttentionState(task.state)
    }),
    Effect.orElseSucceed(() => false),
  )

/** The page learns of the change as of every other one, and gets no more than what changed. */
function withoutCanvas(result: WorkCallResult): WorkCallAnswer {
  if (!result.ok) return result
  const { doc: _, revision: _r, ...answer } = result
  return answer
}

/**
 * Reads the settings on each call, so a changed role counts from the next call on.
 */
const denyRemoteWork = Effect.gen(function* () {
  const { station } = yield* SettingsService.use(({ get }) => get)
  if (station.role !== 'remote') return
  yield* refuse('Operator work authoring is available only on the Ruvoded Center.')
})

const resolveRendererActor = Effect.fnUntraced(function* (canvasName: string, nodeId: string) {
  const actorRefs = yield* CanvasesService.use(({ activeActorRefs }) => activeActorRefs)
  const actor = actorRefResolverFromProjection(actorRefs)({ canvasName, nodeId })
  const what = 'exactly one compiled actor seat in the current projection'
  // Yielding the error fails the effect, so the claim is not attempted without an actor.
  return actor ?? (yield* refuse(`actor ${JSON.stringify(nodeId)} does not identify ${what}`))
})

const refuse = (message: string) => new WorkServiceError({ code: 'invalid', message })
