import { Context, Data, Effect, Layer, Semaphore } from 'effect'
import { PAUSED_CANVAS } from '../../shared/canvas/factory-pause.ts'
import type { PauseScope, PauseState } from '../../shared/ipc/records/factory.ts'
import { Subscribers } from '../app/subscribers.ts'
import { StateEngine } from '../state/state-engine.ts'
import type { StateWriter } from '../state/state-engine.ts'
import { loadPauseState, loadPauseStates, storeMemberPaused, storePlaying } from './pause-storage.ts'

export class PauseStateError extends Data.TaggedError('PauseStateError')<{ readonly message: string }> {}

/** Says which agents may act. Everyone asks here: who starts agents, who gives them work, who types into their seats. */
export class PausePlane extends Context.Service<
  PausePlane,
  {
    /** From memory. A canvas that nobody has played yet is paused. */
    readonly stateFor: (canvasName: string) => PauseState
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
    const canvases = yield* state.read('factory-pause.load-all', loadPauseStates).pipe(
      Effect.catch(({ message }) => {
        fault = new PauseStateError({ message: `pause state unreadable: ${message}` })
        console.error(`[pause] ${fault.message} — every canvas reads paused; writes refused`)
        return Effect.succeed(new Map<string, PauseState>())
      }),
    )

    const change = Effect.fnUntraced(function* (
      operation: string,
      canvasName: string,
      store: (db: StateWriter) => void,
    ) {
      if (fault) return yield* fault
      const next = yield* state
        .transaction(operation, (db) => {
          store(db)
          return loadPauseState(db, canvasName)
        })
        .pipe(Effect.mapError(({ message }) => notSaved(message)))
      canvases.set(canvasName, next)
      subscribers.tell(canvasName)
      return next
    }, lock.withPermit)

    const setPlaying = (canvasName: string, playing: boolean) =>
      change('factory-pause.set-playing', canvasName, (db) => storePlaying(db, canvasName, playing))

    return {
      stateFor: (canvasName) => canvases.get(canvasName) ?? PAUSED_CANVAS,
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
