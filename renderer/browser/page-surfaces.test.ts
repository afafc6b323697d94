/*
 * Drives the page surface functions against the real dock, session and canvas stores, with the
 * bridge to the main process replaced by an object that holds just the calls a case needs. Opening
 * or stopping a page goes through the bridge, and the tests then read the surfaces, payloads and
 * messages left in `dock$`. Before each test the bridge, the sessions and the dock are emptied.
 * The canvas in `state$` is not, so a test that depends on cards sets them itself.
 */
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import type { CanvasNode } from '../../shared/canvas/types.ts'
import type { BrowserSessionInfo } from '../../shared/ipc/records/browser.ts'
import type { CanvasSummary } from '../../shared/ipc/records/canvas.ts'
import { replaceOrlendApi } from '../app/bridge.ts'
import { closeWorkbenchSurface, dock$ } from '../app/dock.ts'
import { listSubsystems } from '../app/subsystem-parts.ts'
import { state$ } from '../app/state.ts'
import { initialWorkbenchState } from '../app/workbench.ts'
import { browser$, browserSessionIdForRef, cacheBrowserSession } from './browser-sessions.ts'
import {
  closeWithCards,
  forgetWithAddresses,
  openDockBrowser,
  reconcileDockFromLiveSessions,
  stopDockBrowser,
} from './page-surfaces.ts'
import { webPages } from './subsystem.tsx'

const REF = 'orlend://canvas/factory?node=page-1'
const payload = { nodeId: 'page-1', browser: { profile: 'personal' }, url: 'http://a.test' }
const session = (sessionId: string, ref = REF) =>
  ({
    ref,
    sessionId,
    attached: true,
    nodeId: 'page-1',
    profile: 'personal',
    url: 'http://a.test',
  }) as BrowserSessionInfo

// Closing a browser surface reaches `close` of `webPages` through this registration.
// `browserClose` is called there and not in the functions under test.
listSubsystems([webPages])
beforeEach(() => {
  replaceOrlendApi({})
  browser$.setState({ sessionByRef: {} })
  dock$.setState({ registry: initialWorkbenchState(), browserByRef: {}, stopErrorByRef: {} })
})

test('a late event of a page that was replaced does not bring it back', () => {
  const ref = `${REF}-x`
  // Caching s0 to s33 replaces 33 sessions, s0 to s32. With 32 remembered, s1 to s32 are refused
  // and s0 has dropped out, so it is accepted again at the end.
  for (let i = 0; i < 34; i++) expect(cacheBrowserSession(session(`s${i}`, ref))).toBe(true)
  expect(cacheBrowserSession(session('s32', ref))).toBe(false)
  expect(cacheBrowserSession(session('s1', ref))).toBe(false)
  // Only the last 32 are remembered.
  expect(cacheBrowserSession(session('s0', ref))).toBe(true)
})

test('closing a page surface only detaches the page', async () => {
  // A spy, because the session id it receives is what shows that the right page was detached.
  const browserClose = vi.fn(async () => ({ ok: true as const, data: session('s1') }))
  replaceOrlendApi({ browserOpen: async () => ({ ok: true, data: session('s1') }), browserClose })
  await openDockBrowser('http://a.test', payload)
  // A plain address is no canonical ref, so the call returns before it touches the dock.
  expect(dock$.getState().registry.surfaces).toEqual([])
  await openDockBrowser(REF, payload)
  expect(dock$.getState().browserByRef[REF]).toBe(payload)

  // The payload goes together with the surface, and the session is named by the id that
  // `browserOpen` answered.
  closeWorkbenchSurface(REF)
  expect(browserClose).toHaveBeenCalledWith('s1')
  expect(dock$.getState()).toMatchObject({ browserByRef: {}, registry: { surfaces: [] } })
})

test('a page that ends with its card, or its whole canvas, leaves no surface', async () => {
  replaceOrlendApi({ browserOpen: async () => ({ ok: true, data: session('s1') }) })
  // The same card id on another canvas: the two refs differ by canvas name alone.
  const other = 'orlend://canvas/other?node=page-1'
  const cards = [{ id: 'page-1' } as CanvasNode]
  const surfaces = () => dock$.getState().registry.surfaces.map(({ id }) => id)
  const canvases = [{ name: 'factory' }, { name: 'other' }] as CanvasSummary[]
  state$.setState({ canvasName: 'factory', doc: { nodes: cards, edges: [] }, canvases })
  // The stores outlive the test, so the subscriptions have to end with it.
  onTestFinished(closeWithCards())
  for (const ref of [REF, other]) {
    await openDockBrowser(ref, payload)
    // The session is marked as ended under its own ref, which makes the surface a candidate for
    // closing. Both stay for now, since the card of one and the canvas of the other still exist.
    cacheBrowserSession({ ...session(ref, ref), state: 'destroyed' })
  }
  expect(surfaces()).toEqual([REF, other])
  // Taking `other` off the list closes its surface although no doc of that canvas was ever loaded.
  state$.setState({ canvases: canvases.slice(0, 1) })
  expect(surfaces()).toEqual([REF])
  state$.setState({ doc: { nodes: [], edges: [] } })
  expect(surfaces()).toEqual([])
})

test('a page that cannot open here says so on its card and leaves no empty surface', async () => {
  // The one code that closes the surface again. The message is kept under the ref, where the card
  // can show it.
  const refusal = { ok: false, code: 'unsupported_capability', message: 'no browser here' } as const
  replaceOrlendApi({ browserOpen: async () => refusal })
  await openDockBrowser(REF, payload)
  expect(dock$.getState()).toMatchObject({
    registry: { surfaces: [] },
    stopErrorByRef: { [REF]: 'no browser here' },
  })
})

test('a page that cannot open now says why, and its surface waits for the next try', async () => {
  const refusal = { ok: false, code: 'forbidden', message: 'browser profile is unavailable' } as const
  replaceOrlendApi({ browserOpen: async () => refusal })
  await openDockBrowser(REF, payload)
  expect(dock$.getState()).toMatchObject({
    registry: { focusMru: [REF] },
    stopErrorByRef: { [REF]: refusal.message },
  })
  // A rejected call ends like a refusal: the text of the error becomes the message.
  replaceOrlendApi({ browserOpen: () => Promise.reject(new Error('no answer')) })
  await openDockBrowser(REF, payload)
  expect(dock$.getState().stopErrorByRef[REF]).toBe('no answer')
  // The old message is removed when the next try begins, and a successful answer sets no new one.
  replaceOrlendApi({ browserOpen: async () => ({ ok: true, data: session('s1') }) })
  await openDockBrowser(REF, payload)
  expect(dock$.getState().stopErrorByRef[REF]).toBeUndefined()
})

test('why a page did not open is forgotten once its card has another address', async () => {
  const refusal = { ok: false, code: 'forbidden', message: 'not there' } as const
  replaceOrlendApi({ browserOpen: async () => refusal })
  const show = (url: string, x = 0) =>
    state$.setState({ doc: { nodes: [{ id: 'page-1', type: 'link', url, x } as CanvasNode], edges: [] } })
  show('http://a.test')
  onTestFinished(forgetWithAddresses())
  await openDockBrowser(REF, payload)
  // Moving the card makes a new doc with the same url, so the message stays. Only the change to
  // another url removes it.
  show('http://a.test', 100)
  expect(dock$.getState().stopErrorByRef[REF]).toBe('not there')
  show('http://b.test')
  expect(dock$.getState().stopErrorByRef[REF]).toBeUndefined()
})

describe('stopping a page', () => {
  const notFound = { ok: false, code: 'not_found', message: 'gone' } as const
  // Builds a session list call that answers with the given sessions; without arguments it reports
  // that nothing runs.
  const list =
    (...data: BrowserSessionInfo[]) =>
    async () => ({ ok: true as const, data })
  const stop = async () => ({ ok: true }) as never
  // Name of the case, the bridge while stopping, and the expected message, where undefined means
  // that the stop succeeded.
  const cases: [string, Parameters<typeof replaceOrlendApi>[0], string | undefined][] = [
    ['no call', {}, 'Stop Page is unavailable.'],
    ['stopped', { browserStop: stop }, undefined],
    ['refused', { browserStop: async () => ({ ok: false, code: 'failed', message: 'stuck' }) }, 'stuck'],
    ['thrown', { browserStop: () => Promise.reject(new Error()) }, 'Stop Page failed.'],
    ['gone already', { browserStop: async () => notFound, browserSessionList: list() }, undefined],
    [
      'replaced',
      { browserStop: async () => notFound, browserSessionList: list(session('s2')) },
      'Page runtime changed while stopping; retry Stop Page.',
    ],
    [
      'replaced by a push',
      {
        // The push lands while the stop is still under way. The cache then holds s3 and not s1, so
        // even a successful stop must not close the surface of the newer page.
        browserStop: async () => {
          cacheBrowserSession(session('s3'))
          return stop()
        },
      },
      'Page runtime changed while stopping; retry Stop Page.',
    ],
  ]
  test.each(cases)('%s', async (_, api, failure) => {
    // The bridge is still empty here, so this only shows the surface. The session is put into the
    // store by hand on the next line.
    await openDockBrowser(REF, payload)
    browser$.setState({ sessionByRef: { [REF]: session('s1') } })
    replaceOrlendApi(api)
    expect(await stopDockBrowser(REF)).toBe(failure === undefined)
    expect(dock$.getState().stopErrorByRef[REF]).toBe(failure)
    // Success removes the surface; a failure keeps it so that the message has a place.
    expect(dock$.getState().registry.surfaces).toHaveLength(failure === undefined ? 0 : 1)
  })

  test('an unknown session is looked up first', async () => {
    const browserStop = vi.fn(stop)
    // No session is cached and there is no list call either, so nothing can be learned about the
    // page and the stop gives up before calling `browserStop`.
    replaceOrlendApi({ browserStop })
    expect(await stopDockBrowser(REF)).toBe(false)
    expect(dock$.getState().stopErrorByRef[REF]).toBe('Could not verify whether this page is still running.')
    // Now the list knows s9 for this ref, and that id is what gets stopped.
    replaceOrlendApi({ browserStop, browserSessionList: list(session('s9')) })
    expect(await stopDockBrowser(REF)).toBe(true)
    expect(browserStop).toHaveBeenCalledWith('s9')
  })
})

test('pages that still show get their surfaces back, once', async () => {
  // One page that shows and one that is detached. Only the first may come back as a surface, and
  // the second is not cached either.
  const browserSessionList = vi.fn(async () => ({
    ok: true as const,
    data: [session('s1', `${REF}-a`), { ...session('s2', `${REF}-b`), attached: false }],
  }))
  replaceOrlendApi({ browserSessionList })
  // The flag behind this call lives in the module and is not reset between tests, so a second test
  // that needs a fresh run would get nothing.
  await reconcileDockFromLiveSessions()
  await reconcileDockFromLiveSessions()
  expect(browserSessionList).toHaveBeenCalledTimes(1)
  expect(dock$.getState().registry.focusMru).toEqual([`${REF}-a`])
  expect(browserSessionIdForRef(`${REF}-b`)).toBeUndefined()
})
