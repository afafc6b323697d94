/*
 * Checks what a pause plane answers, whom it tells and what it leaves in the database. Most tests
 * open the plane on a real state in a temporary home, and open a second one on the same state to
 * see what was stored and not just remembered. The last one gives it an engine whose reads fail.
 */
import { join } from 'node:path'
import { Effect, Layer, ManagedRuntime } from 'effect'
import { expect, onTestFinished, test, vi } from 'vitest'
import { PAUSED_CANVAS } from '../../shared/canvas/factory-pause.ts'
import { openTemporaryState, tamper, temporaryHome } from '../state/home.fixture.ts'
import { makeStateEngineLive, StateEngine, StateEngineError } from '../state/state-engine.ts'
import type { CanvasesService } from '../canvas/canvases-service.ts'
import { openFactory } from '../work/factory.fixture.ts'
import { PausePlane, PausePlaneLive } from './pause-plane.ts'
import { pause } from './subsystem.ts'

/**
 * `everPlayed` stays true when the canvas is paused again, so a paused canvas that was played
 * differs from a new one.
 */
const PLAYING = { ...PAUSED_CANVAS, playing: true, everPlayed: true }

/**
 * `changed` collects the names in the order they are told. `close` lets a test end this plane
 * before it opens the same file again.
 */
async function openPlane(state: Layer.Layer<StateEngine, unknown>) {
  const runtime = ManagedRuntime.make(PausePlaneLive.pipe(Layer.provide(state)))
  onTestFinished(() => runtime.dispose())
  const plane = await runtime.runPromise(PausePlane)
  const changed: string[] = []
  plane.subscribe((name) => changed.push(name))
  return { plane, changed, close: () => runtime.dispose() }
}

test('what the operator plays and pauses is told, and stands after a restart', async () => {
  const path = join(temporaryHome(), 'orlend.db')
  const { plane, changed, close } = await openPlane(makeStateEngineLive(path))
  const { setPlaying, setScopePaused, stateFor } = plane
  expect(await Effect.runPromise(setPlaying('new', false))).toEqual(PAUSED_CANVAS)
  expect(await Effect.runPromise(setScopePaused('main', { kind: 'node', id: 'a' }, true))).toEqual({
    ...PAUSED_CANVAS,
    pausedNodes: ['a'],
  })
  await Effect.runPromise(setScopePaused('main', { kind: 'region', id: 'r' }, true))
  await Effect.runPromise(setScopePaused('main', { kind: 'canvas' }, false))
  await Effect.runPromise(setScopePaused('main', { kind: 'node', id: 'never paused' }, false))
  expect(stateFor('main')).toEqual({ ...PLAYING, pausedNodes: ['a'], pausedRegions: ['r'] })
  await Effect.runPromise(setScopePaused('main', { kind: 'node', id: 'a' }, false))
  await Effect.runPromise(setPlaying('main', false))
  // Six for `main`: two pauses, the play, the release of a node that was never paused, the release
  // of `a` and the last pause. A change without effect is told too.
  expect(changed).toEqual(['new', ...Array(6).fill('main')])
  await close()

  const again = await openPlane(makeStateEngineLive(path))
  expect(again.plane.stateFor('main')).toEqual({ ...PLAYING, playing: false, pausedRegions: ['r'] })
  await again.close()
  tamper(path, (database) => {
    // Pausing `new`, which was never played, has left no row.
    expect(database.prepare('SELECT canvas_name AS name FROM factory_pause_canvases').all()).toEqual([
      { name: 'main' },
    ])
  })
})

test('a new canvas has never played, also when one of its name was played and deleted', async () => {
  const { canvases, run, state, close } = await openFactory(temporaryHome())
  onTestFinished(close)
  const { plane } = await openPlane(Layer.succeed(StateEngine)(state))
  const { start } = pause.open({
    run: (operation: Effect.Effect<unknown, unknown, CanvasesService | PausePlane>) =>
      run(operation.pipe(Effect.provideService(PausePlane, plane))),
    push: () => {},
  } as never)
  await start![0]!.run()
  await run(plane.setPlaying('factory', true))
  // A changed canvas is not a new one, so its state has to survive this.
  await run(canvases.mutate('factory', (doc) => ({ ...doc, nodes: doc.nodes.slice(1) })))
  expect(plane.stateFor('factory')).toEqual(PLAYING)

  await run(canvases.create('other'))
  await run(canvases.remove('factory'))
  await run(canvases.create('factory'))
  expect(plane.stateFor('factory')).toEqual(PAUSED_CANVAS)
  // Changes are stored under the same lock as the removal of the old state. Once this one is
  // through, so is the removal, and the next plane reads the database after it.
  await run(plane.setPlaying('other', true))
  const { plane: next } = await openPlane(Layer.succeed(StateEngine)(state))
  expect(next.stateFor('factory')).toEqual(PAUSED_CANVAS)
})

test('a change that cannot be stored changes nothing', async () => {
  const { plane, changed } = await openPlane(makeStateEngineLive(join(temporaryHome(), 'orlend.db')))
  // `flip` makes the failure the result, so the test fails if the change succeeds.
  const { message } = await Effect.runPromise(Effect.flip(plane.setPlaying('NOT A NAME', true)))
  expect(message).toMatch(/^pause not saved \(CHECK constraint failed.*\) — nothing changed$/s)
  expect([plane.stateFor('NOT A NAME'), changed]).toEqual([PAUSED_CANVAS, []])
})

test('a state that cannot be read pauses everything, and refuses changes', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => log.mockRestore())
  const { engine } = openTemporaryState()
  const unreadable = Effect.fail(new StateEngineError({ operation: 'o', message: 'disk', cause: undefined }))
  // Only `read` is replaced. The change is refused because of the failed load, before it gets to a
  // transaction.
  const { plane } = await openPlane(Layer.succeed(StateEngine)({ ...engine, read: () => unreadable }))
  expect(plane.stateFor('main')).toEqual(PAUSED_CANVAS)
  const { message } = await Effect.runPromise(Effect.flip(plane.setPlaying('main', true)))
  expect(message).toBe('pause state unreadable: disk')
  expect(log).toHaveBeenCalledWith(
    '[pause] pause state unreadable: disk — every canvas reads paused; writes refused',
  )
})
