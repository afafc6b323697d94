import { isDeepStrictEqual } from 'node:util'
import { Context, Data, Effect, Layer, Semaphore } from 'effect'
import { PAUSED_CANVAS, PLAYING_CANVAS } from '../../shared/canvas/factory-pause.ts'
import type { NodeRef } from '../../shared/canvas/types.ts'
import type { PauseScope, PauseState } from '../../shared/ipc/records/factory.ts'
import { Subscribers } from '../base/subscribers.ts'
import { readProjectedPause } from '../canvas/index.ts'
import { StateEngine } from '../state/index.ts'
import {
  forgetCanvas,
  stateForCanvas,
  loadPauseStates,
  storeHeld,
  storeMemberPaused,
  storePlaying,
} from './pause-storage.ts'

export class PauseStateError extends Data.TaggedError('PauseStateError')<{ readonly message: string }> {}

/** Says which agents may act. Everyone asks here: who starts agents, who gives them work, who types into their seats. */
export class PausePlane extends Context.Service<
  PausePlane,
  {
    /**
     * From memory. A canvas that nobody has played yet is paused. A Remote does as the Ruvoded Center does, and may hold
     * back more, never less.
     */
    readonly stateFor: (canvasName: string) => PauseState
    /** Nobody has played or paused anything of a new canvas, whatever was done with an older one of its name. */
    readonly forget: (canvasName: string) => Effect.Effect<void>
    /** On a Remote: the Ruvoded Center may have played or paused something. */
    readonly follow: Effect.Effect<void>
    readonly setPlaying: (canvasName: string, playing: boolean) => Effect.Effect<PauseState, PauseStateError>
    readonly setScopePaused: (
      canvasName: string,
      scope: PauseScope,
      paused: boolean,
    ) => Effect.Effect<PauseState, PauseStateError>
    /** Keeps nodes at rest while they are being deleted, also on the Remotes. Answers how to let go of them. */
    readonly rest: (nodes: readonly NodeRef[]) => () => void
    /**
     * Notes that an agent was told to wait for its operator, or that it works again. It has ended its turn by then, and
     * somebody has to tell it when it may go on.
     */
    readonly markHeldBack: (seat: NodeRef, isHeldBack: boolean) => void
    readonly isHeldBack: (seat: NodeRef) => boolean
    /** Hears the name of each canvas whose state has changed. Answers a way out. */
    readonly subscribe: (listener: (canvasName: string) => void) => () => void
  }
>()('orlend/PausePlane') {}

export const PausePlaneLive = Layer.effect(PausePlane)(
  Effect.gen(function* () {
    const state = yield* StateEngine
    const subscribers = new Subscribers<string>('[pause] change listener failed:')
    const heldBack = new Set<string>()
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

    const resting = new Set<readonly NodeRef[]>()
    const stateFor = (canvasName: string): PauseState => {
      const state = lastingState(canvasName)
      if (resting.size === 0) return state
      const nodes = [...resting].flat().filter((node) => node.canvasName === canvasName)
      return bothOf(state, { ...PLAYING_CANVAS, pausedNodes: nodes.map(({ nodeId }) => nodeId) })
    }
    const lastingState = (canvasName: string): PauseState => {
      const own = canvases.get(canvasName)
      if (fault || !center) return own ?? PAUSED_CANVAS
      const centers = center.get(canvasName) ?? PLAYING_CANVAS
      return own ? bothOf(centers, own) : centers
    }

    const change = Effect.fnUntraced(function* (canvasName: string, scope: PauseScope, paused: boolean) {
      if (fault) return yield* fault
      const what = scope.kind === 'canvas' ? 'playing' : 'member-paused'
      const stored = yield* state
        .transaction(`factory-pause.set-${what}`, (db) => {
          if (center) storeHeld(db, canvasName, scope, paused)
          else if (scope.kind === 'canvas') storePlaying(db, canvasName, !paused)
          else storeMemberPaused(db, canvasName, scope, paused)
          return stateForCanvas(db, canvasName)
        })
        .pipe(Effect.mapError(({ message }) => notSaved(message)))
      if (stored) canvases.set(canvasName, stored)
      else canvases.delete(canvasName)
      subscribers.tell(canvasName)
      const next = stateFor(canvasName)
      if (center && !paused && isPausedIn(next, scope)) return yield* heldByCenter
      return next
    }, lock.withPermit)

    const forget = Effect.fnUntraced(function* (canvasName: string) {
      // A Remote gets its canvases anew now and then: what its operator holds back there stays so.
      if (center || !canvases.delete(canvasName)) return
      subscribers.tell(canvasName)
      yield* state
        .transaction('factory-pause.forget', (db) => forgetCanvas(db, canvasName))
        .pipe(
          lock.withPermit,
          Effect.catch(({ message }) =>
            Effect.sync(() => console.error(`[pause] old state of a new canvas not removed: ${message}`)),
          ),
        )
    })

    const follow = state.read('factory-pause.follow', readProjectedPause).pipe(
      Effect.map((next) => {
        const before = center
        center = next
        for (const name of new Set([...(before ?? []), ...(next ?? [])].map(([name]) => name))) {
          const isSame = isDeepStrictEqual(before?.get(name), next?.get(name))
          if (!isSame) subscribers.tell(name)
        }
      }),
      Effect.catch(({ message }) =>
        Effect.sync(() => console.error(`[pause] play of the Ruvoded Center unreadable: ${message}`)),
      ),
    )

    return {
      stateFor,
      forget,
      follow,
      setPlaying: (canvasName, playing) => change(canvasName, { kind: 'canvas' }, !playing),
      setScopePaused: change,
      rest: (nodes) => {
        const tell = () =>
          new Set(nodes.map(({ canvasName }) => canvasName)).forEach(subscribers.tell, subscribers)
        resting.add(nodes)
        tell()
        return () => {
          if (resting.delete(nodes)) tell()
        }
      },
      markHeldBack: (seat, isHeldBack) => {
        if (isHeldBack) heldBack.add(keyOf(seat))
        else heldBack.delete(keyOf(seat))
      },
      isHeldBack: (seat) => heldBack.has(keyOf(seat)),
      subscribe: (listener) => subscribers.add(listener),
    }
  }),
)

const keyOf = ({ canvasName, nodeId }: NodeRef): string => `${canvasName}\0${nodeId}`

/** What rests in either rests. */
const bothOf = (a: PauseState, b: PauseState): PauseState => ({
  playing: a.playing && b.playing,
  everPlayed: a.everPlayed,
  pausedNodes: [...new Set([...a.pausedNodes, ...b.pausedNodes])],
  pausedRegions: [...new Set([...a.pausedRegions, ...b.pausedRegions])],
})

function isPausedIn({ playing, pausedNodes, pausedRegions }: PauseState, scope: PauseScope): boolean {
  if (scope.kind === 'canvas') return !playing
  return (scope.kind === 'node' ? pausedNodes : pausedRegions).includes(scope.id)
}

const heldByCenter = new PauseStateError({
  message: 'The Ruvoded Center has paused this, and only it can play it again.',
})

const notSaved = (why: string) =>
  new PauseStateError({ message: `pause not saved (${why}) — nothing changed` })
