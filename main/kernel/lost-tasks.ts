import { Effect } from 'effect'
import { findNode } from '../../shared/canvas/work-target.ts'
import type { TaskInWork } from '../records/index.ts'
import type { Factory } from './factory.ts'
import type { KernelServices } from './kernel-services.ts'

/** An undo may bring a queue back. */
const UNDO_MS = 60_000

/** Cancels the tasks in work whose queue was deleted: nobody else can end them, and their agents would get no other one. */
export class LostTasks {
  readonly #factory: Factory
  readonly #repository: Pick<KernelServices['repository'], 'cancelLeftBehind'>
  readonly #now: () => number
  /** Since when each is missed. What an earlier run of the application has left is lost for good. */
  #missed: ReadonlyMap<string, number> | undefined

  constructor(
    factory: Factory,
    repository: Pick<KernelServices['repository'], 'cancelLeftBehind'>,
    now = () => performance.now(),
  ) {
    this.#factory = factory
    this.#repository = repository
    this.#now = now
  }

  async cancel(inWork: readonly TaskInWork[]): Promise<void> {
    const { docs, station } = this.#factory
    const now = this.#now()
    const missed = new Map<string, number>()
    for (const { home, sink, taskId } of inWork) {
      const doc = docs.get(sink.canvasName)
      if (home !== station.installationId || (doc && findNode(doc, sink.nodeId))) continue
      const since = this.#missed ? (this.#missed.get(taskId) ?? now) : -Infinity
      missed.set(taskId, since)
      if (now - since < UNDO_MS) continue
      // The queue may be on a canvas that could not be read.
      missed.set(taskId, now)
      const canceled = this.#repository.cancelLeftBehind(sink, taskId)
      await Effect.runPromise(canceled).catch((error: unknown) =>
        console.error(`[kernel] task ${taskId} of a deleted queue could not be canceled:`, error),
      )
    }
    this.#missed = missed
  }
}
