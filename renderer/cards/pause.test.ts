/*
 * Runs the pause store against a fake bridge, with a fresh set of modules for each test. The tests
 * settle the reads by hand, so they decide whether an answer comes before or after a switch of
 * canvas. They cover shared reads, late answers, news from elsewhere and refused changes.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { PauseChange, PauseState } from '../../shared/ipc/records/factory.ts'

const PLAYING: PauseState = { playing: true, everPlayed: true, pausedNodes: ['a'], pausedRegions: [] }

/**
 * The store and the set of running reads live at module level, so they would leak from one test to
 * the next. Importing after the reset also makes this `state$` the same one that `pause.ts` uses.
 */
async function openPage(bridge: object) {
  vi.resetModules()
  const { replaceOrlendApi } = await import('../app/bridge.ts')
  replaceOrlendApi(bridge)
  const { state$ } = await import('../app/state.ts')
  state$.setState({ canvasName: 'factory' })
  return { state$, ...(await import('./pause.ts')) }
}

let reads: ((state: PauseState | Error) => void)[]
const factoryPauseState = vi.fn(
  () =>
    new Promise<PauseState>((resolve, reject) => {
      // Each call leaves its settler here, in the order of the calls: `reads[0]` answers the first
      // read.
      reads.push((answer) => (answer instanceof Error ? reject(answer) : resolve(answer)))
    }),
)
beforeEach(() => {
  reads = []
  factoryPauseState.mockClear()
})

test('a hundred cards share one read, and a failed one is tried again', async () => {
  const { ensurePauseState, pause$ } = await openPage({ factoryPauseState })
  for (let i = 0; i < 100; i++) ensurePauseState('factory')
  expect(factoryPauseState).toHaveBeenCalledTimes(1)
  reads[0]!(new Error('timed out'))
  // A failed read still stores the canvas name, which shows that the failure has arrived.
  await vi.waitFor(() => expect(pause$.getState().canvasName).toBe('factory'))
  expect(pause$.getState().hydrated).toBe(false)

  // The running read is struck off just after the store changes, so a first ask may still be
  // ignored. Asking again until a second read begins avoids that race.
  await vi.waitFor(() => {
    ensurePauseState('factory')
    expect(reads).toHaveLength(2)
  })
  reads[1]!(PLAYING)
  await vi.waitFor(() => expect(pause$.getState()).toMatchObject({ hydrated: true, state: PLAYING }))
  ensurePauseState('factory')
  expect(reads).toHaveLength(2)
})

test('an answer for a canvas that is no longer open is dropped', async () => {
  const { refreshPauseState, setScopePaused, pause$, state$ } = await openPage({
    factoryPauseState,
    // The canvas changes while the request is under way, so this answer and the pending read both
    // come too late.
    factoryPauseSet: async () => {
      state$.setState({ canvasName: 'other' })
      return { ok: true, state: PLAYING }
    },
  })
  const read = refreshPauseState('factory')
  expect(await setScopePaused({ kind: 'node', id: 'a' }, true)).toBe('')
  reads[0]!(PLAYING)
  await read
  expect(pause$.getState()).toMatchObject({ canvasName: '', state: { playing: false } })
})

test('what somebody else plays or pauses shows on the open canvas', async () => {
  let tell: (change: PauseChange) => void = () => {}
  const { followPauses, pause$ } = await openPage({
    onFactoryPauseChanged: (listener: typeof tell) => {
      tell = listener
      return () => {}
    },
  })
  followPauses()
  tell({ canvasName: 'other', state: PLAYING })
  expect(pause$.getState().hydrated).toBe(false)
  tell({ canvasName: 'factory', state: PLAYING })
  expect(pause$.getState()).toMatchObject({ canvasName: 'factory', hydrated: true, state: PLAYING })
})

test('a refusal is kept beside the state that still holds', async () => {
  const factoryPauseSet = vi
    .fn()
    .mockResolvedValueOnce({ ok: true, state: PLAYING })
    .mockResolvedValueOnce({ ok: false, error: 'pause not saved' })
    .mockRejectedValueOnce(new Error('timed out'))
  const { setScopePaused, pause$, state$ } = await openPage({ factoryPauseSet })
  const change = () => setScopePaused({ kind: 'canvas' }, false)
  // The calls run one after another and use up the three mocked answers in order: accepted,
  // refused, thrown.
  expect([await change(), await change(), await change()]).toEqual(['', 'pause not saved', 'timed out'])
  expect(pause$.getState()).toMatchObject({ state: PLAYING, error: 'timed out' })
  // With no canvas open the function returns before it reaches the bridge, so no fourth answer is
  // needed.
  state$.setState({ canvasName: '' })
  expect(await change()).toBe('no canvas is open')
})
