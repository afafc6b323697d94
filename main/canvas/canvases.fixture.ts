/*
 * Opens the canvas service for tests and benchmarks, with a real state engine on a temporary
 * directory and only the work records replaced. The caller runs effects through `run`, and plays
 * the outside world with `changeWork` and `tamper`. It has to end with `discard`, or with `close`
 * if the directory is to be opened again.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { Effect, Layer, ManagedRuntime } from 'effect'
import { givePast } from '../../test/harness/past.ts'
import { StateEngine, makeStateEngineLive } from '../state/state-engine.ts'
import { WorkRepository } from '../records/work-repository.ts'
import type { WorkChangeListener } from '../records/work-repository.ts'
import { CanvasesLive } from './canvases-live.ts'
import { CanvasesService } from './canvases-service.ts'

/** The real service over a real database in a directory of its own. */
export async function openCanvases(home = mkdtempSync('/tmp/cv-')) {
  const workListeners = new Set<WorkChangeListener>()
  // Only the subscription is given, so the tests put work into the tables by SQL instead of
  // through the repository.
  const work = Layer.mock(WorkRepository)({
    subscribeChanges: (listener) => {
      workListeners.add(listener)
      return () => workListeners.delete(listener)
    },
  })
  const path = join(home, 'state', 'orlend.db')
  givePast(path)
  const runtime = ManagedRuntime.make(
    CanvasesLive.pipe(Layer.provide(work), Layer.provideMerge(makeStateEngineLive(path))),
  )
  const service = await runtime.runPromise(CanvasesService)
  return {
    home,
    service,
    run: <A, E>(effect: Effect.Effect<A, E, CanvasesService | StateEngine>) => runtime.runPromise(effect),
    changeWork: (canvasName: string, nodeId: string) => {
      for (const listener of workListeners) listener(canvasName, nodeId)
    },
    /** Through a connection of its own, as someone would who edits the file by hand. */
    tamper: (sql: string) => {
      // Foreign keys are off so that a test can insert rows without their parents or delete rows
      // that others point to.
      const database = new DatabaseSync(path, { enableForeignKeyConstraints: false })
      try {
        return database.prepare(sql).all()
      } finally {
        database.close()
      }
    },
    // Leaves the files where they are, so passing `home` to openCanvases again plays a restart.
    close: () => runtime.dispose(),
    discard: async () => {
      await runtime.dispose()
      rmSync(home, { recursive: true })
    },
  }
}
