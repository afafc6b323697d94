import { isDeepStrictEqual } from 'node:util'
import { Context, Data, Effect, Layer, Semaphore } from 'effect'
import { PAUSED_CANVAS, PLAYING_CANVAS } from '../../shared/canvas/factory-pause.ts'
import type { PauseScope, PauseState } from '../../shared/ipc/records/factory.ts'
import { Subscribers } from '../base/subscribers.ts'
import { readProjectedPause } from '../canvas/index.ts'
import { StateEngine } from '../state/index.ts'
import type { StateWriter } from '../state/index.ts'
import {
  loadPauseState,
  loadPauseStates,
  storeMemberPaused,
  storePauseState,
  storePlaying,
} from './pause-storage.ts'

export class PauseStateError extends Data.TaggedError('PauseStateError')<{ readonly message: string }> {}

/** Says which agents may act. Everyone asks here: who starts agents, who gives them work, who types into their seats. */
export class PausePlane extends Context.Service<
  PausePlane,
  {
    /**
     * From memory. A canvas that nobody has played yet is paused; on a Remote it does as the Ruvoded Center does, as long
     * as nobody plays or pauses anything of it there.
     */
    readonly stateFor: (canvasName: string) => PauseState
    /** On a Remote: the Ruvoded Center may have played or paused something. */
    readonly follow: Effect.Effect<void>
    readonly setPlaying: (canvasName: string, playing: boolean) => Effect.Effect<PauseState, PauseStateError>
    readonly setScopePaused: (
      canvasName: string,
      scope: PauseScope,
      paused: boolean,
    ) => Effect.Effect<PauseState, PauseStateError>
    /** Hears the name of each canvas whose state has changed. Answers a way out. */
    readonly subscribe: (listener: (canvasName: string) => void) => () => void
  }
>()('orlend/PausePlane') {}

export const PausePlaneLive = Layer.effect(PausePlane)(
  Effect.gen(function* () {
    const state = yield* StateEngine
    const subscribers = new Subscribers<string>('[pause] change listener failed:')
    const lock = Semaphore.makeUnsafe(1)
    let fault: PauseStateError | undefined
    let center: ReadonlyMap<string, PauseState> | undefined
    const canvases = yield* state
      .read('factory-pause.load-all', (db) => {
        center = readProjectedPause(db)
        return loadPauseStates(db)
      })
      .pipe(
        Effect.catch(({ message }) => {
          fault = new PauseStateError({ message: `pause state unreadable: ${message}` })
          console.error(`[pause] ${fault.message} — every canvas reads paused; writes refused`)
          return Effect.succeed(new Map<string, PauseState>())
        }),
      )

    const followed = (canvasName: string) =>
      fault || !center ? undefined : (center.get(canvasName) ?? PLAYING_CANVAS)

    const change = Effect.fnUntraced(function* (
      operation: string,
      canvasName: string,
      store: (db: StateWriter) => void,
    ) {
      if (fault) return yield* fault
      const next = yield* state
        .transaction(operation, (db) => {
          const before = canvases.has(canvasName) ? undefined : followed(canvasName)
          if (before) storePauseState(db, canvasName, before)
          store(db)
          return loadPauseState(db, canvasName)
        })
        .pipe(Effect.mapError(({ message }) => notSaved(message)))
      canvases.set(canvasName, next)
      subscribers.tell(canvasName)
      return next
    }, lock.withPermit)

    const follow = state.read('factory-pause.follow', readProjectedPause).pipe(
      Effect.map((next) => {
        const before = center
        center = next
        for (const name of new Set([...(before ?? []), ...(next ?? [])].map(([name]) => name))) {
          const isSame = isDeepStrictEqual(before?.get(name), next?.get(name))
          if (!isSame && !canvases.has(name)) subscribers.tell(name)
        }
      }),
      Effect.catch(({ message }) =>
        Effect.sync(() => console.error(`[pause] play of the Ruvoded Center unreadable: ${message}`)),
      ),
    )

    const setPlaying = (canvasName: string, playing: boolean) =>
      change('factory-pause.set-playing', canvasName, (db) => storePlaying(db, canvasName, playing))

    return {
      stateFor: (canvasName) => canvases.get(canvasName) ?? followed(canvasName) ?? PAUSED_CANVAS,
      follow,
      setPlaying,
      setScopePaused: (canvasName, scope, paused) =>
        scope.kind === 'canvas'
          ? setPlaying(canvasName, !paused)
          : change('factory-pause.set-member-paused', canvasName, (db) =>
              storeMemberPaused(db, canvasName, scope, paused),
            ),
      subscribe: (listener) => subscribers.add(listener),
    }
  }),
)

const notSaved = (why: string) =>
  new PauseStateError({ message: `pause not saved (${why}) — nothing changed` })
