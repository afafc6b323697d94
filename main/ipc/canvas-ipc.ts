/*
 * Turns the page's canvas calls into Effects over `CanvasesService` and answers with the promise
 * that `run` makes of them. Arguments arrive as unknown values, so names and revisions pass
 * through small text checks before they reach the service. Writing, creating and deleting go
 * through an authoring gate first and then the command-center check. The digest and the region
 * rollups both begin by reading the canvas, because that read also brings the actor projection
 * from which actor references are resolved.
 */
import { Effect } from 'effect'
import type { Channels } from '../../platform/index.ts'
import { actorRefResolverFromProjection } from '../../shared/canvas/actor-refs.ts'
import { digestCanvas } from '../../shared/canvas/digest.ts'
import { mergePortfolioInto } from '../../shared/canvas/portfolio-cards.ts'
import { deriveRegionRollups } from '../../shared/canvas/region-rollups.ts'
import type { CanvasDoc } from '../../shared/canvas/types.ts'
import { IPC_CHANNELS } from '../../shared/ipc/channels.ts'
import type { SnapshotState } from '../../shared/ipc/records/factory.ts'
import { denyUnlessCommandCenterAuthorial } from '../canvas/authorial-role.ts'
import { runMainAuthoring } from '../canvas/authoring-gate.ts'
import { CanvasesService } from '../canvas/canvases-service.ts'
import type { SettingsService } from '../state/settings-service.ts'
import { runRendererCanvasAuthoring } from './renderer-authoring.ts'

interface Options {
  /** The channels as the trusted page sees them. */
  readonly channels: Pick<Channels, 'handle'>
  readonly run: <A, E>(operation: Effect.Effect<A, E, CanvasesService | SettingsService>) => Promise<A>
  /**
   * `current` serves the digest, while the portfolio asks for `refresh` before it merges.
   */
  readonly snapshots: {
    readonly current: () => Promise<SnapshotState>
    readonly refresh: () => Promise<SnapshotState>
  }
}

/** The page's operations on canvases. Names, documents and revisions are judged by the canvas store. */
export function registerCanvasIpc({ channels, run, snapshots }: Options): void {
  // Callbacks destructure the service, so its members are called without `this` and must not
  // depend on it.
  const canvases = <A, E>(operation: (service: CanvasesService['Service']) => Effect.Effect<A, E>) =>
    run(Effect.flatMap(CanvasesService, operation))
  // The role check comes first in the chain: when it fails, `andThen` does not go on, and the
  // operation is not even built.
  const authorCanvases = <A, E>(operation: (service: CanvasesService['Service']) => Effect.Effect<A, E>) =>
    run(denyUnlessCommandCenterAuthorial.pipe(Effect.andThen(Effect.flatMap(CanvasesService, operation))))

  channels.handle(IPC_CHANNELS.listCanvases, () => canvases(({ list }) => list))
  channels.handle(IPC_CHANNELS.readCanvas, (_event, name) => canvases(({ read }) => read(text(name))))

  channels.handle(IPC_CHANNELS.writeCanvas, ({ sender }, name, doc, revision, finalWrite) =>
    runRendererCanvasAuthoring('ipc.canvas.write', sender.id, finalWrite, 'canvas.write', () =>
      authorCanvases(({ write }) => write(text(name), doc as CanvasDoc, optionalText(revision))),
    ),
  )
  channels.handle(IPC_CHANNELS.createCanvas, ({ sender }, name, finalWrite) =>
    runRendererCanvasAuthoring('ipc.canvas.create', sender.id, finalWrite, 'canvas.create', () =>
      authorCanvases(({ create }) => create(text(name))),
    ),
  )
  channels.handle(IPC_CHANNELS.deleteCanvas, (_event, name) =>
    runMainAuthoring('ipc.canvas.delete', () => authorCanvases(({ remove }) => remove(text(name)))),
  )

  // The name that the read returns, not the one requested, goes into the digest and decides where
  // its sidecar is written.
  channels.handle(IPC_CHANNELS.exportDigest, async (_event, requested) => {
    const { name, doc, actorRefs } = await canvases(({ read }) => read(text(requested)))
    const resolveActorRef = actorRefResolverFromProjection(actorRefs)
    const digest = digestCanvas(name, doc, await snapshots.current(), { resolveActorRef })
    const path = await canvases(({ writeSidecar }) => writeSidecar(name, 'digest.txt', digest))
    return { digest, path }
  })

  channels.handle(IPC_CHANNELS.generatePortfolio, (_event, name, options) =>
    runMainAuthoring('ipc.canvas.portfolio', async () => {
      // The snapshot must be at hand before `mutate`, since the merge callback is synchronous and
      // cannot wait for it.
      const known = await snapshots.refresh()
      // Just the literal `true` counts: missing options, `null`, 1 or 'true' all give false.
      const all = (options as { all?: unknown } | undefined)?.all === true
      // The read after the merge makes the answer the canvas as it then stands, rather than
      // whatever `mutate` yields.
      return canvases(({ mutate, read }) =>
        mutate(text(name), (doc) => mergePortfolioInto(doc, known, { all })).pipe(
          Effect.andThen(read(text(name))),
        ),
      )
    }),
  )

  channels.handle(IPC_CHANNELS.regionRollups, async (_event, requested) => {
    const { name, doc, actorRefs } = await canvases(({ read }) => read(text(requested)))
    const resolveActorRef = actorRefResolverFromProjection(actorRefs)
    return deriveRegionRollups({ doc, canvasName: name, resolveActorRef })
  })
}

/**
 * Mostly called inside an Effect callback, where a throw ends the Effect as a defect, so the page
 * sees a rejected call.
 */
function text(value: unknown): string {
  if (typeof value === 'string') return value
  throw new TypeError('a canvas name must be text')
}

/**
 * `null` and `undefined` both mean that no revision was given. An empty string is text and is
 * passed on unchanged.
 */
function optionalText(value: unknown): string | undefined {
  if (value === undefined || value === null) return undefined
  if (typeof value === 'string') return value
  throw new TypeError('a canvas revision must be text')
}
