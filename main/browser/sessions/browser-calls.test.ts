/*
 * Drives the operator's browser calls against the fixture's session service, a small made-up
 * canvas and a mocked message box. The real page target resolver sits in between, so a node id
 * travels through ref, canvas lookup and session service before a view appears. Refusals are
 * compared by code or message, and the mocks show that a refused call stopped early. Each test
 * makes its own set with openCalls, because views, mock calls and a begun shutdown would otherwise
 * carry over.
 */
import { Effect } from 'effect'
import { expect, test, vi } from 'vitest'
import type { PageContents } from '../../../platform/index.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import type { CanvasesService } from '../../canvas/canvases-service.ts'
import { browserCalls } from './browser-calls.ts'
import { makePageTargetResolver } from './page-target.ts'
import { openSessions, pageTarget, succeeded } from './sessions.fixture.ts'

const link = (id: string, devev: CanvasNode['devev']) =>
  ({
    id,
    type: 'link',
    url: `https://${id}.example.com/`,
    x: 0,
    y: 0,
    width: 1,
    height: 1,
    devev,
  }) as CanvasNode
const page = { entity: { kind: 'page' }, browser: { profile: 'personal' } } as const
/**
 * Apart from shop, each entry fails a different check of the resolver: twin is there twice, plain
 * has no page entity, unbound lacks a profile, and note is bound like a page but is a text node.
 */
const nodes = [
  link('shop', page),
  link('twin', page),
  link('twin', page),
  link('plain', {}),
  link('unbound', { entity: { kind: 'page' } }),
  { ...link('note', page), type: 'text', text: '' } as CanvasNode,
]
const canvases = {
  list: Effect.succeed([{ name: 'factory' }]),
  read: () => Effect.succeed({ doc: { nodes, edges: [] } }),
} as unknown as CanvasesService['Service']

function openCalls() {
  // The session service translates this answer: restart_required here comes back as
  // pending_restart in the wipe test.
  const wipeProfile = vi.fn(async () => ({ status: 'restart_required' as const }))
  const place = openSessions({ wipeProfile })
  // Button 1 confirms the wipe, so a test that wants a cancel must override the answer.
  const messageBox = vi.fn(async () => ({ response: 1 }))
  const calls = browserCalls({
    sessions: Promise.resolve(place.service),
    resolveTarget: makePageTargetResolver(canvases),
    dialogs: { messageBox },
  })
  return { ...place, calls, wipeProfile, messageBox }
}
const from = {} as PageContents
const open = (calls: ReturnType<typeof openCalls>['calls'], nodeId: string) =>
  calls.browserOpen(from, { ref: pageTarget(nodeId).ref })

test('a page shows where its surface is, and nowhere while that is out of sight', async () => {
  const { calls, views } = openCalls()
  const { sessionId } = await succeeded(open(calls, 'shop'))
  const place = { x: 3, y: 4, width: 500, height: 300 }
  await succeeded(calls.browserSetBounds(from, sessionId, place))
  expect(views[0]!.shownAt).toEqual(place)
  await succeeded(calls.browserSetBounds(from, sessionId, { x: 0, y: 0, width: 0, height: 0 }))
  expect(views[0]!.shownAt).toBeUndefined()
  // One side differs from zero, so this is not the parked case above and reaches the bounds
  // parser, which refuses it.
  const flat = { x: 0, y: 0, width: 0, height: 10 }
  expect(await calls.browserSetBounds(from, sessionId, flat)).toMatchObject({ code: 'invalid' })
  expect(await calls.browserClose(from, '../x')).toMatchObject({ code: 'invalid' })
})

test.each([
  ['gone', 'not_found', 'page node not found for gone'],
  ['twin', 'invalid', 'page ref resolves to 2 nodes'],
  ['plain', 'invalid', 'node ref does not identify a page'],
  ['unbound', 'invalid', 'page node must bind a valid browser profile'],
  ['note', 'invalid', 'page node must be a link node'],
])('the node "%s" has no page', async (nodeId, code, message) => {
  expect(await open(openCalls().calls, nodeId)).toEqual({ ok: false, code, message })
})

test('a call with an argument too many or too few goes no further', async () => {
  const { calls, service, messageBox } = openCalls()
  const listProfiles = vi.spyOn(service, 'listProfiles')
  const refusal = { ok: false, code: 'invalid', message: 'unexpected arguments' }
  const { ref } = pageTarget('shop')
  const raw = calls as unknown as Record<string, (...args: unknown[]) => unknown>
  // An explicit undefined still counts as an argument, which is why browserSurfaceConfig is
  // refused here.
  for (const [key, ...args] of [
    ['browserProfiles', 1],
    ['browserSurfaceConfig', undefined],
    ['browserOpen', { ref }, {}],
    ['browserClose'],
    ['browserStop', 'a', 'b'],
    ['browserSessionState'],
    ['browserSessionList', 'a'],
    ['browserSetBounds', 'a'],
  ] as const) {
    // The key is compared along with the answer so that a failing row names its call.
    expect([key, await raw[key]!(from, ...args)]).toEqual([key, refusal])
  }
  expect(listProfiles).not.toHaveBeenCalled()
  // The confirmation itself is right; the repeated argument alone causes the refusal, and no
  // question is asked.
  const typed = { profileId: 'work', confirmation: 'work' }
  expect(await raw.browserWipeProfile!(from, typed, typed)).toMatchObject({
    message: 'exact profile confirmation required',
  })
  expect(messageBox).not.toHaveBeenCalled()
})

test('a profile is wiped only after its name was typed and the question answered', async () => {
  const { calls, wipeProfile, messageBox, service } = openCalls()
  const wipe = (confirmation: string) => calls.browserWipeProfile(from, { profileId: 'work', confirmation })
  expect(await wipe('Work')).toMatchObject({ message: 'exact profile confirmation required' })
  expect(messageBox).not.toHaveBeenCalled()
  // Holds for one question; the next wipe gets the default answer 1 again.
  messageBox.mockResolvedValueOnce({ response: 0 })
  expect(await wipe('work')).toMatchObject({ message: 'browser profile wipe cancelled' })
  expect(wipeProfile).not.toHaveBeenCalled()
  expect(await wipe('work')).toMatchObject({ data: { profileId: 'work', recovery: 'pending_restart' } })

  // The quit begins while the question is still open.
  messageBox.mockImplementationOnce(async () => {
    // Admission was open when the question was put and the answer is yes, so only the check after
    // the dialog can stop this wipe.
    service.beginUiShutdown()
    return { response: 1 }
  })
  expect(await wipe('work')).toMatchObject({ message: 'browser UI is shutting down' })
  expect(await open(calls, 'shop')).toMatchObject({ message: 'browser UI is shutting down' })
  // The one call is the confirmed wipe from before the shutdown.
  expect(wipeProfile).toHaveBeenCalledTimes(1)
})
