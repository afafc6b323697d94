/*
 * Drives the listener of endProgramsWithCards with canvases before and after a change, and checks
 * what it asks of a router made of mocks. The first test covers which programs are killed, let go
 * or bound again. The second one runs on fake timers and covers when the output of a deleted card
 * is forgotten.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { CanvasDoc, CanvasNode } from '../../shared/canvas/types.ts'
import type { SessionSummary } from '../../shared/ipc/records/terminal.ts'
import { endProgramsWithCards, KEPT_MS } from './programs-of-cards.ts'

/**
 * The binding id has a space on either side, while the tests expect calls with the bare id, so
 * they also show that it is trimmed.
 */
const card = (id: string, onDelete?: 'detach' | 'kill-session'): CanvasNode => ({
  id,
  type: 'text',
  text: id,
  x: 0,
  y: 0,
  width: 200,
  height: 80,
  devev: { entity: { kind: 'terminal' }, terminal: { bindingId: ` ${id} `, ...(onDelete && { onDelete }) } },
})
const doc = (...nodes: CanvasNode[]): CanvasDoc => ({ nodes, edges: [] })

test('programs end with their own cards, unless these let them go', async () => {
  // The canvas that each session belongs to. Without a canvas a session is detached, and an id
  // that is missing here has no session at all.
  const places: Record<string, string | undefined> = {
    kept: 'plan',
    gone: 'plan',
    freed: 'plan',
    copied: 'other',
    back: undefined,
  }
  const session = (id: string) => ({ canvasName: places[id], nodeId: id, detached: !places[id] })
  const router = {
    get: vi.fn(async (id: string) => (id in places ? (session(id) as SessionSummary) : undefined)),
    kill: vi.fn(async () => true),
    bindCanvas: vi.fn(async () => undefined),
    forget: vi.fn(() => true),
  }
  const changed = endProgramsWithCards(router)
  // Without documents both sides count as empty, so this change asks nothing of the router.
  changed('plan')
  // "gone" is killed and "freed" only loses its canvas. "copied" is left alone because its session
  // belongs to another canvas, and "never ran" because it has none. "back" is new here and
  // detached, so it is bound to this canvas.
  changed('plan', {
    previous: doc(card('kept'), card('gone'), card('freed', 'detach'), card('copied'), card('never ran')),
    next: doc(card('kept'), card('back')),
  })
  await vi.waitFor(() => expect(router.bindCanvas).toHaveBeenCalledTimes(2))
  expect(router.kill.mock.calls).toEqual([['gone', 'local']])
  expect(router.bindCanvas.mock.calls).toEqual([
    ['freed', null, 'local'],
    ['back', { canvasName: 'plan', nodeId: 'back' }, 'local'],
  ])

  // On the machine that runs it, its host has the name that others have for this one.
  const { devev, ...kept } = card('kept')
  changed('plan', { previous: doc({ ...kept, devev: { ...devev, host: 'box' } }) })
  await vi.waitFor(() => expect(router.kill).toHaveBeenLastCalledWith('kept', 'local'))
})

test('what the program of a deleted card has printed is forgotten, unless the card comes back', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const router = {
    get: async () => undefined,
    kill: async () => true,
    bindCanvas: async () => undefined,
    // Its program ends between the first time and the second.
    forget: vi.fn(() => true).mockReturnValueOnce(false),
  }
  const changed = endProgramsWithCards(router)
  changed('plan', { previous: doc(card('gone'), card('back')), next: doc() })
  // The card is back before its time is up, which stops its timer, so forget must not be called
  // for it.
  changed('plan', { previous: doc(), next: doc(card('back')) })
  vi.advanceTimersByTime(KEPT_MS - 1)
  expect(router.forget).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1)
  expect(router.forget.mock.calls).toEqual([['gone', { canvasName: 'plan', nodeId: 'gone' }]])
  // The first call answered false, so the timer went on. The second one answers true and ends it,
  // and the other four periods add no call.
  vi.advanceTimersByTime(5 * KEPT_MS)
  expect(router.forget).toHaveBeenCalledTimes(2)
})
