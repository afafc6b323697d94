import { Context, Layer } from 'effect'

export type WorkChangeListener = (canvasName: string, nodeId: string) => void

/** The one way to read and change work. */
export class WorkRepository extends Context.Service<
  WorkRepository,
  {
    /** Called after each commit, once for every sink that it touched. Answers a way out. */
    readonly subscribeChanges: (listener: WorkChangeListener) => () => void
  }
>()('@orlend/WorkRepository') {}

/** Nothing changes work yet, so there is nothing to tell. */
export const WorkRepositoryLive = Layer.succeed(WorkRepository)({ subscribeChanges: () => () => {} })
