/*
 * Answers what a page asks of the canvases by running effects of the canvas store through the
 * given `run`. Reads go straight to the store and are shaped for the page, while changes to a
 * canvas pass the authoring gate, so that a quit can hold them back or wait for them. Creating and
 * writing also take a final-write tag, with which they can still get in during a closure. Between
 * reads the last answer is remembered, so that the next one can be sent as a difference.
 */
import { Effect } from 'effect'
import { actorRefResolverFromProjection } from '../../shared/canvas/actor-refs.ts'
import { digestCanvas } from '../../shared/canvas/digest.ts'
import { mergePortfolioInto } from '../../shared/canvas/portfolio-cards.ts'
import { changesBetween } from '../../shared/ipc/changes.ts'
import type { CanvasApi } from '../../shared/ipc/page-api.ts'
import type { CanvasRead } from '../../shared/ipc/records/canvas.ts'
import type { RegionRollup, SnapshotState } from '../../shared/ipc/records/factory.ts'
import type { Run } from '../base/subsystem.ts'
import type { CallsOf } from '../ipc/calls.ts'
import type { SettingsService } from '../state/index.ts'
import { denyUnlessCommandCenterAuthorial } from './authorial-role.ts'
import { runMainAuthoring } from './authoring-gate.ts'
import { CanvasesService } from './canvases-service.ts'
import { pageCanvases } from './page-canvas.ts'
import { runRendererCanvasAuthoring } from './renderer-authoring.ts'

interface Options {
  readonly run: Run<CanvasesService | SettingsService>
  readonly snapshots: {
    readonly current: () => Promise<SnapshotState>
    readonly refresh: () => Promise<SnapshotState>
  }
  readonly regionRollups: (name: string) => Promise<readonly RegionRollup[]>
}

/** The page's operations on canvases. Names, documents and revisions are judged by the canvas store. */
export function canvasCalls({ run, snapshots, regionRollups }: Options): CallsOf<CanvasApi> {
  const canvases = <A, E>(operation: (service: CanvasesService['Service']) => Effect.Effect<A, E>) =>
    run(Effect.flatMap(CanvasesService, operation))
  // The role check comes first in the chain, and its failure ends the effect before the store is
  // touched.
  const authorCanvases = <A, E>(operation: (service: CanvasesService['Service']) => Effect.Effect<A, E>) =>
    run(denyUnlessCommandCenterAuthorial.pipe(Effect.andThen(Effect.flatMap(CanvasesService, operation))))
  const forPage = pageCanvases()
  /** The last canvas that a page was given. */
  let given: (CanvasRead & { readonly answer: number }) | undefined

  return {
    listCanvases: () => canvases(({ list }) => list),
    readCanvas: async (_page, name, known) => {
      const current = await canvases(({ read }) => read(text(name)))
      // With nothing known, `known?.revision` is undefined and matches no revision, so a first
      // read gets the canvas.
      if (current.revision === known?.revision && current.workRevision === known.workRevision)
        return undefined
      const before = given
      given = { ...forPage(current, known?.openList), answer: (before?.answer ?? 0) + 1 }
      // The numbers tell whether the page really has the previous answer. If it holds 2 and the
      // last one given was 3, a difference from 3 would not fit its copy, so the whole canvas is
      // sent.
      return before && before.answer === known?.answer ? { changes: changesBetween(before, given)! } : given
    },

    writeCanvas: ({ id }, name, doc, revision, finalWrite) =>
      runRendererCanvasAuthoring('canvas.write', id, finalWrite, () =>
        authorCanvases(({ write }) => write(text(name), doc, optionalText(revision))),
      ),
    createCanvas: ({ id }, name, finalWrite) =>
      runRendererCanvasAuthoring('canvas.create', id, finalWrite, () =>
        authorCanvases(({ create }) => create(text(name))),
      ),
    // Takes no final-write tag, so during a closure it is refused like other ordinary operations.
    deleteCanvas: (_page, name) =>
      runMainAuthoring('ipc.canvas.delete', () => authorCanvases(({ remove }) => remove(text(name)))),
    restoreCanvas: (_page, name) =>
      runMainAuthoring('ipc.canvas.restore', () => authorCanvases(({ restore }) => restore(text(name)))),

    exportDigest: async (_page, requested) => {
      const { name, doc, actorRefs } = await canvases(({ read }) => read(text(requested)))
      const resolveActorRef = actorRefResolverFromProjection(actorRefs)
      const digest = digestCanvas(name, doc, await snapshots.current(), { resolveActorRef })
      const path = await canvases(({ writeSidecar }) => writeSidecar(name, 'digest.txt', digest))
      return { digest, path }
    },

    generatePortfolio: (_page, name, options) =>
      runMainAuthoring('ipc.canvas.portfolio', async () => {
        // Refreshed inside the admitted operation, so a drain waits for the refresh as well as for
        // the write.
        const known = await snapshots.refresh()
        const all = options?.all === true
        // The canvas is read again after the merge. This result isn't kept in `given`, so the
        // answer number doesn't move.
        return canvases(({ mutate, read }) =>
          mutate(text(name), (doc) => mergePortfolioInto(doc, known, { all })).pipe(
            Effect.andThen(read(text(name))),
            Effect.map((read) => forPage(read)),
          ),
        )
      }),

    regionRollups: (_page, name) => regionRollups(text(name)),
  }
}

function text(value: unknown): string {
  if (typeof value === 'string') return value
  throw new TypeError('a canvas name must be text')
}

function optionalText(value: unknown): string | undefined {
  // Null counts as no revision too; anything else that isn't text is refused rather than
  // converted.
  if (value === undefined || value === null) return undefined
  if (typeof value === 'string') return value
  throw new TypeError('a canvas revision must be text')
}
