/*
 * Drives the kernel bridge with hand-made snapshots and reads the result from `kernel$`. The fake
 * bridge stores the listener it is given in `push`, so a test delivers a kernel change
 * synchronously and can look at the store on the next line. The bridge is started before each test
 * on the canvas `factory` and stopped after it, because its subscriptions live at module level.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { KernelSnapshot } from '../../shared/ipc/records/factory.ts'
import { replaceOrlendApi } from './bridge.ts'
import {
  armRegion,
  disarmOrphan,
  kernel$,
  orphanName,
  startKernelBridge,
  stopKernelBridge,
} from './kernel.ts'
import { state$ } from './state.ts'

let push: (snapshot: KernelSnapshot) => void
const armCall = vi.fn(async () => ({ ok: true as const }))

const pulse = (id: string, canvasName: string) => ({ id, canvasName }) as KernelSnapshot['pulseLog'][number]
/**
 * A new object tree at each call, so equal content never means equal references. That is what
 * makes the `toBe` checks below prove that old objects were kept.
 */
const snapshot = (detail = 'waits'): KernelSnapshot => ({
  canvases: {
    factory: {
      watchers: { w1: { status: 'pending', detail }, w2: { status: 'satisfied', detail: 'done' } },
      armed: { r1: true },
      nextFire: { t1: 5 },
      execution: {
        phaseByEdgeId: {},
        detailByEdgeId: {},
        blocked: ['n'],
        blockedEdgeIds: [],
        reasonsByNodeId: {},
      },
    },
  },
  pulseLog: [pulse('1', 'factory'), pulse('2', 'research')],
  orphanedArming: ['old::r'],
})

beforeEach(() => {
  replaceOrlendApi({
    getKernelState: async () => snapshot(),
    onKernelChanged: (listener) => {
      push = listener
      return () => undefined
    },
    armRegion: armCall,
  })
  state$.setState({ canvasName: 'factory' })
  startKernelBridge()
})
// Without this the next `startKernelBridge` would return early, and `push` would still point to
// the listener of the test before.
afterEach(stopKernelBridge)

// Identity matters here: the second push must not even replace the state object. The third changes
// only `w1`, so `w2` stays the same object and `executionRev` does not rise.
test('an equal push changes nothing, and a changed watcher leaves the others alone', () => {
  push(snapshot())
  const first = kernel$.getState()
  expect(first).toMatchObject({ armed: { r1: true }, pulseLog: [{ id: '1' }], orphaned: ['old::r'] })
  push(snapshot())
  expect(kernel$.getState()).toBe(first)

  push(snapshot('fires'))
  const next = kernel$.getState()
  expect(next.watchers.w1?.detail).toBe('fires')
  expect(next.watchers.w2).toBe(first.watchers.w2)
  expect(next.executionRev).toBe(first.executionRev)
})

test('an agent that is tried again says when, in the words of the page', () => {
  const triesAt = new Date().setHours(15, 5)
  const scout = { canvasName: 'shop', nodeId: 'a', who: 'Scout', what: 'waits for its service', triesAt }
  push({ ...snapshot(), heldUp: [{ ...scout, id: '1', kind: 'waits', todo: '' }] })
  const { what } = kernel$.getState().heldUp![0]!
  expect(what).toMatch(/^waits for its service, and tries again at (3:05 PM|15:05)$/u)
})

// `executionRev` rises by one because `execution` goes from an object to null. Coming back needs
// no new push: the last snapshot is still held.
test('another canvas shows what the kernel last said of it', () => {
  push(snapshot())
  const { executionRev } = kernel$.getState()
  state$.setState({ canvasName: 'constructor' })
  expect(kernel$.getState()).toMatchObject({ watchers: {}, armed: {}, execution: null, pulseLog: [] })
  expect(kernel$.getState().executionRev).toBe(executionRev + 1)
  state$.setState({ canvasName: 'factory' })
  expect(kernel$.getState().armed).toEqual({ r1: true })
})

// The region has to be armed in the store before the node disappears, hence the push first.
// `old::r` was never seen being deleted, so it gets the general name.
test('an armed region that was deleted keeps its name, also for the next page', () => {
  const kept = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (name: string) => kept.get(name) ?? null,
    setItem: (name: string, text: string) => kept.set(name, text),
  })
  push(snapshot())
  const region = {
    id: 'r1',
    type: 'group',
    label: 'Night shift',
    x: 0,
    y: 0,
    width: 400,
    height: 300,
  } as const
  state$.setState({ doc: { nodes: [region], edges: [] } })
  state$.setState({ doc: { nodes: [], edges: [] } })
  expect(['factory::r1', 'old::r'].map(orphanName)).toEqual(['Night shift', 'a region'])
})

// `old::r::1` gives canvas `old` and region `r::1`.
test('arming names the canvas; an orphan key splits at its first separator', async () => {
  await disarmOrphan('old::r::1')
  expect(armCall).toHaveBeenLastCalledWith('old', 'r::1', false)
  expect(await disarmOrphan('old')).toEqual({ ok: false, error: 'malformed key' })
  state$.setState({ canvasName: '' })
  expect(await armRegion('r1', true)).toEqual({ ok: false, error: 'no canvas is open' })
})
