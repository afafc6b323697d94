/*
 * Gives work operations a context to run in without a database or a terminal. Reads come from one
 * fixed canvas, changes are recorded in `calls` and answered at once, and seat blocks are kept in
 * a map. A change does not find its way back into the canvas, so a later read shows the same tasks
 * as before. The caller gets the context with both records, and can choose the canvas, the active
 * seats and the answer.
 */
import { Effect } from 'effect'
import { agent, canvas, edge, inbox, note, queue, seatOf, task } from '../../shared/canvas/fixtures.ts'
import type { WorkCallResult } from '../../shared/ipc/records/canvas.ts'
import { makeTextParts } from '../../shared/work/messages.ts'
import type { SinkRef } from '../../shared/work/types.ts'
import { CanvasesService } from '../canvas/canvases-service.ts'
import type { SeatBlock, WorkOperationContext } from './control-operations.ts'
import { WorkRepository } from '../records/work-repository.ts'
import { WorkService } from './work-service.ts'

/**
 * Has no parts, whereas `readMail` below gives the same id with the text "whole". So it shows
 * whether a letter came from the canvas or was read in full.
 */
const letter = (id: string) => ({ messageId: id, role: 'user', parts: [] }) as const
const mailbox = { messages: { items: [letter('m1')] } }

/** Agent "w1" with a queue, requests, artifacts and a colleague, all connected; "far" is not. */
export const board = canvas(
  [
    agent('w1', { terminal: { bindingId: 'b1', harness: 'claude' } }),
    agent('w2', mailbox),
    queue('todo', [
      task('open', 'submitted'),
      task('mine', 'working', 'w1'),
      task('theirs', 'working', 'w2'),
    ]),
    inbox('ask', [task('question', 'input-required', 'w1')]),
    note('results', { entity: { kind: 'artifacts' } }),
    queue('far'),
  ],
  [
    edge('w1', 'w2', { ports: ['msg.list', 'msg.send'] }),
    ...['todo', 'ask', 'results'].map((id) => edge('w1', id)),
  ],
)

export const factory = 'factory'
/**
 * The one active seat unless a caller names others; "w2" is on the board, but not among them.
 */
const me = seatOf('w1')

type Calls = (readonly [operation: string, ...args: unknown[]])[]

/** Services that hold one canvas and only write down what they are asked to change. */
export function openControlServices({
  actorRefs = [me],
  doc = board,
  answer = (_operation: string, item: unknown): WorkCallResult<any> => ({
    ok: true,
    data: item,
    doc: board,
    revision: 'r',
    disposition: 'applied',
  }),
} = {}) {
  const calls: Calls = []
  const blocks = new Map<string, SeatBlock>()
  const change =
    (operation: string, itemOf: (...args: any[]) => unknown) =>
    (...args: unknown[]) =>
      Effect.sync(() => {
        // Recorded when the effect runs, not when it is made, and before the answer, so that a
        // refused change is in the list too.
        calls.push([operation, ...args])
        return answer(operation, itemOf(...args))
      })
  // Holds just what is listed here. The cast hides that from the compiler, so an operation that
  // needs another method must have it added.
  const work = {
    workTaskClaim: change('workTaskClaim', (_canvas, _node, id) => task(id, 'working', 'w1')),
    workTaskTransition: change('workTaskTransition', (_canvas, _node, id, state) => task(id, state, 'w1')),
    workMessageAppend: change('workMessageAppend', (_canvas, _node, _task, message) => message),
    workRequestCreate: change('workRequestCreate', () => task('r1', 'input-required', 'w1')),
    workArtifactPublish: change('workArtifactPublish', (_canvas, _node, artifact) => artifact),
    commandStatus: Effect.succeed({ counts: { pending: 0, applied: 0, rejected: 0 } }),
  } as unknown as WorkService['Service']
  const canvases = {
    liveDocuments: Effect.succeed([{ canvasName: factory, doc }]),
    // Takes no notice of the name asked for: whichever canvas is read, it is this one.
    read: () => Effect.succeed({ name: factory, doc, actorRefs, revision: 'r', workRevision: '0' }),
  } as unknown as CanvasesService['Service']

  const repository = {
    readMail: (_sink: SinkRef, id: string) =>
      Effect.succeed({ ...letter(id), parts: makeTextParts('whole') }),
  } as unknown as WorkRepository['Service']

  const context: WorkOperationContext = {
    version: '1.2.3',
    // Provides the three services and no more; an effect that fails rejects the promise.
    run: (operation) =>
      Effect.runPromise(
        operation.pipe(
          Effect.provideService(CanvasesService, canvases),
          Effect.provideService(WorkService, work),
          Effect.provideService(WorkRepository, repository),
        ),
      ),
    gates: {
      seatPaused: () => false,
      markHeldBack: () => {},
      markStored: () => {},
      // Found by the node alone, whatever the canvas, so a test with two canvases would need
      // another key.
      liveSeatBlock: (_canvas, nodeId) => blocks.get(nodeId),
      markSeatBlocked: (block) => {
        // A later block of the same node takes the place of the earlier one.
        blocks.set(block.nodeId, block)
        return block
      },
      stopDirectiveFromBlock: ({ requestId }) => ({ message: `wait for ${requestId}`, next_step: 'wait' }),
    },
  }
  // The map itself, not a copy: a test can put a block in before it runs an operation.
  return { context, calls, blocks }
}
