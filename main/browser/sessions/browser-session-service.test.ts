/*
 * Exercises the session service through fixture views whose loads, crashes and endings the tests
 * trigger by hand. A page is opened for an owner, its view is made to finish or fail, and the
 * outcome is read from the returned result, from the pushed session states or from the view
 * itself. Two kinds of owner run through the tests, the operator and agents, because limits,
 * timeouts and visibility differ between them. Session ids change when a page loads another
 * document, so a test that navigates has to fetch the new id before it goes on.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { afterEach, assert, describe, expect, test, vi } from 'vitest'
import { BROWSER_UI_SESSION_OWNER as OPERATOR, type BrowserPageTarget } from '../types.ts'
import { openSessions, pageTarget, succeeded } from './sessions.fixture.ts'

const AGENT = 'agent-1'
type Place = ReturnType<typeof openSessions>

// Several tests fake the timers; left in place, they would stall whatever later waits on real
// time.
afterEach(() => vi.useRealTimers())

/**
 * Brings a page to its loaded state. The view is taken from the end of the list, so this works
 * only for a page the owner does not have open yet: a reused session adds no view, and the load of
 * some other page would be finished instead.
 */
async function openPage(place: Place, nodeId = 'shop', owner = OPERATOR, title = 'Shop') {
  const { sessionId } = await succeeded(place.service.openForOwner(owner, pageTarget(nodeId)))
  await nextTurn()
  const view = place.views.at(-1)!
  view.finishLoad(title)
  return { sessionId, view }
}

describe('opening', () => {
  test('one page for all who ask for it, and another one for each owner', async () => {
    const place = openSessions()
    const { service, views, pushed } = place
    const open = (owner = OPERATOR) => succeeded(service.openForOwner(owner, pageTarget('shop')))
    // Both requests are made before either is answered, so the second has to join an opening
    // already under way. Equal results mean that no second session was made.
    const [first, second] = await Promise.all([open(), open()])
    expect(first).toEqual(second)
    expect(first).toMatchObject({ state: 'loading', attached: false, url: 'https://shop.example.com/' })
    await nextTurn()
    views[0]!.finishLoad('Shop')
    expect(await open()).toMatchObject({ sessionId: first.sessionId, state: 'ready', title: 'Shop' })

    const agents = await open(AGENT)
    // Same node, other owner: the agent gets its own session and view, which is why two views
    // exist from here on.
    expect(agents.sessionId).not.toBe(first.sessionId)
    expect(views).toHaveLength(2)
    expect(views[1]!.options).toEqual({ exactTopLevelOrigin: 'https://shop.example.com' })
    const message = `no session for ${agents.sessionId}`
    // To the operator, the agent's session looks like one that does not exist; the answer does not
    // reveal that somebody else has it.
    expect(service.stateForOwner(OPERATOR, agents.sessionId)).toEqual({
      ok: false,
      code: 'not_found',
      message,
    })
    expect(pushed.map(({ sessionId }) => sessionId)).not.toContain(agents.sessionId)
  })

  test('afresh, when the page has another address on the canvas by now or never came up', async () => {
    const place = openSessions()
    const { service, views, pushed } = place
    const { sessionId } = await openPage(place)
    const moved = { url: 'https://moved.example.com/' }
    const open = (owner = OPERATOR) => service.openForOwner(owner, pageTarget('shop', moved))
    const second = await succeeded(open())
    // The old view is ended, not sent on: it has loaded the first address alone, and a new view
    // loads the moved one.
    expect(views.map(({ isDestroyed, loads }) => [isDestroyed, loads])).toEqual([
      [true, ['https://shop.example.com/']],
      [false, [moved.url]],
    ])
    // The end of the old session is pushed before the start of the new one, so a listener sees
    // them in that order.
    expect(pushed.slice(-2)).toMatchObject([{ sessionId, state: 'destroyed' }, { state: 'loading' }])
    await nextTurn()
    // No document is there, but the load still runs, so asking again gives the same session. Once
    // the load has failed, asking again starts a third view.
    views[1]!.isThere = false
    expect(await succeeded(open())).toMatchObject({ sessionId: second.sessionId })
    views[1]!.failLoad('no such name')
    expect(await succeeded(open())).toMatchObject({ state: 'loading' })
    expect(views).toHaveLength(3)

    // The agent opens the old address first, so the next request with the moved one must replace
    // its page as well.
    const agents = await openPage(place, 'shop', AGENT)
    expect(await succeeded(open(AGENT))).toMatchObject({ url: moved.url })
    expect(agents.view.isDestroyed).toBe(true)
  })

  // Each row changes part of an otherwise good target. The row for another node also carries an
  // address that is not a web page, yet the message is about the ref, so the ref is judged first.
  test.each<[string, Partial<BrowserPageTarget>, object]>([
    ['another machine', { hostId: 'box' }, { message: 'page host is not registered for browser work' }],
    ['a private address', { url: 'http://10.0.0.1/' }, { code: 'forbidden' }],
    ['a name in the address', { url: 'https://me@a.com/' }, { code: 'forbidden' }],
    ['another node', { nodeId: 'b', url: 'file:///' }, { message: expect.stringContaining('canonical ref') }],
    ['a bad profile', { profile: '../work' }, { code: 'invalid' }],
  ])('refuses %s', async (_what, target, refusal) => {
    const { service, views } = openSessions()
    expect(await service.openForOwner(OPERATOR, pageTarget('shop', target))).toMatchObject({
      ok: false,
      ...refusal,
    })
    // A refusal has to come before any view is made.
    expect(views).toEqual([])
  })

  test('the longest unused page makes room, but only for its owner, and never one that shows', async () => {
    const place = openSessions()
    const { service } = place
    const ids = []
    for (const name of ['a', 'b', 'c']) ids.push((await openPage(place, name)).sessionId)
    // Three pages fill the limit. Page a is the oldest but now shows, so when d needs room b is
    // the one to go, which leaves a, c and d.
    service.setBounds(ids[0]!, { x: 0, y: 0, width: 10, height: 10 })
    await openPage(place, 'd')
    const open = await succeeded(service.listForOwner(OPERATOR))
    expect(open.map(({ nodeId }) => nodeId)).toEqual(['a', 'c', 'd'])
    // Only the page that shows counts against the agent's own two.
    for (const name of ['e', 'f']) await openPage(place, name, AGENT)
    // The count would reach four: a, which shows, and the agent's e, f and g.
    expect(await service.openForOwner(AGENT, pageTarget('g'))).toMatchObject({
      code: 'resource_exhausted',
      message: expect.stringContaining('capacity reached (3)'),
    })
  })

  test("agents' pages that have rested for long make room, the longest untouched first, and their agents hear why", async () => {
    const place = openSessions()
    const { service, clock } = place
    const [a, b, c] = ['agent a', 'agent b', 'agent c'] as const
    const first = await openPage(place, 'a', a)
    await openPage(place, 'b', b)
    await openPage(place, 'c', c)
    // Running a script counts as use. Page a was opened first but is now the last one touched, so
    // b is next in line to end.
    await succeeded(service.evalForOwner(a, first.sessionId, '1'))
    const ask = () => service.openForOwner(AGENT, pageTarget('d'))
    expect(await ask()).toMatchObject({ code: 'resource_exhausted' })
    // At fifteen minutes of rest an agent's page may be ended for another agent; just before, the
    // same request was refused.
    clock.now += 15 * 60_000
    await succeeded(ask())
    // Each owner is asked about its own node, with the letter of abc at the owner's position.
    const why = () =>
      [a, b, c].map((owner, index) => service.whyEndedForOwner(owner, pageTarget('abc'[index]!).ref))
    expect(why()).toEqual([undefined, expect.stringContaining('to make room'), undefined])
    // Opening b again clears its reason. The limit is reached once more, and c goes, since a was
    // touched by the script and d has only just been opened.
    await succeeded(service.openForOwner(b, pageTarget('b')))
    expect(why()).toEqual([undefined, undefined, expect.stringContaining('to make room')])
  })

  test('the operator hears before which page will end, and where agents have pages', async () => {
    const place = openSessions()
    const { service, overviews } = place
    const last = () => overviews.at(-1)
    const refs = (...names: string[]) => names.map((name) => pageTarget(name).ref)
    const ids = []
    for (const name of ['a', 'b', 'c']) ids.push((await openPage(place, name)).sessionId)
    // Overviews arrive some time after the change, hence the polling. With three pages open, one
    // more would end a.
    await expect.poll(last).toEqual({ usedByAgents: [], endNext: refs('a') })
    // Once a shows it cannot be chosen, so b moves up as the page to end next.
    service.setBounds(ids[0]!, { x: 0, y: 0, width: 10, height: 10 })
    await openPage(place, 'news', AGENT)
    await expect.poll(last).toEqual({ usedByAgents: refs('news'), endNext: refs('b') })
    expect(await service.overview()).toEqual(last())
    // With c stopped and the agent's page gone, a and b remain. That is below the limit of three,
    // so no page is due to end.
    await service.stopForOwner(OPERATOR, ids[2]!)
    service.destroyOwnerSessions(AGENT)
    await expect.poll(last).toEqual({ usedByAgents: [], endNext: [] })
  })

  test('agents that fill the machine keep the operator from nothing', async () => {
    const place = openSessions({ maxWarmSessions: 32 })
    const { service, views } = place
    const mine = await openPage(place, 'mine')
    const agents = Array.from({ length: 32 }, (_, index) => `agent ${index}`)
    const sessionIds = []
    for (const agent of agents) sessionIds.push((await openPage(place, 'shop', agent)).sessionId)
    for (const [index, agent] of agents.entries()) {
      // View 0 belongs to the operator, so the agent at an index has the view one further on. The
      // scripts do not settle, which keeps all 32 agents' pages busy.
      views[index + 1]!.evaluate = () => new Promise(() => {})
      void service.evalForOwner(agent, sessionIds[index]!, 'for (;;);')
    }
    const refused = { code: 'resource_exhausted' }
    expect(await service.openForOwner(AGENT, pageTarget('shop'))).toMatchObject(refused)
    await openPage(place, 'other')
    // Moving an open page to another document must work at the limit too, without costing the
    // operator that page.
    mine.view.navigate('https://mine.example.com/next')
    expect(mine.view.isDestroyed).toBe(false)
    // One view for mine, 32 for the agents and one for other; the refused agent got none.
    expect(views).toHaveLength(34)
  })

  test('what changes while a page opens calls it off', async () => {
    // Holds back the touching of the profile, so that the three openings are still under way when
    // things change around them.
    const waits = Promise.withResolvers<void>()
    const place = openSessions({ touchProfile: () => waits.promise })
    const { service, views, profileGate } = place
    const cancelled = { code: 'cancelled', message: 'navigation cancelled' }
    const wiped = service.openForOwner(OPERATOR, pageTarget('a', { profile: 'work' }))
    const revoked = service.openForOwner(AGENT, pageTarget('b'))
    // The resolver passed last gives another address than the target, as if the node had been
    // edited during the opening.
    const moved = service.openForOwner(OPERATOR, pageTarget('c'), undefined, async () => ({
      ok: true,
      data: pageTarget('c', { url: 'https://elsewhere.com/' }),
    }))
    const quiet = service.beginProfileQuiescence('work')
    expect(quiet).toMatchObject({ ok: true })
    // A profile can be quiesced by one caller at a time; the second is turned away, not queued.
    expect(service.beginProfileQuiescence('work')).toMatchObject({ code: 'resource_exhausted' })
    service.destroyOwnerSessions(AGENT)
    waits.resolve()
    expect(await wiped).toMatchObject(cancelled)
    expect(await revoked).toMatchObject(cancelled)
    expect(await moved).toMatchObject({ message: expect.stringContaining('changed before') })
    expect(await service.openForOwner(OPERATOR, pageTarget('a', { profile: 'work' }))).toMatchObject({
      message: 'browser profile is unavailable',
    })
    // The openings were called off before they got as far as a view, so there is nothing to clean
    // up.
    expect(views).toEqual([])
    expect(profileGate.disposition('work')).toBe('quiescing')
  })
})

describe('going elsewhere', () => {
  test('another document has another id, another place in it has not', async () => {
    const place = openSessions()
    const { service } = place
    const { sessionId, view } = await openPage(place)
    const go = (id: string, path: string) =>
      service.gotoForOwner(OPERATOR, id, `https://shop.example.com/${path}`)
    // A fragment stays within the document, so the id holds and the page remains ready.
    expect(await succeeded(go(sessionId, '#top'))).toMatchObject({ sessionId, state: 'ready' })
    // Another path means another document. The session gets a new id at once, before the load is
    // done, and the old id is no longer found.
    const next = await succeeded(go(sessionId, 'cart'))
    expect(next).toMatchObject({ state: 'loading', url: 'https://shop.example.com/cart' })
    expect(service.stateForOwner(OPERATOR, sessionId)).toMatchObject({ code: 'not_found' })
    // The refusal is returned directly, without a promise. Opened by id, a second move has to wait
    // until the first has ended.
    expect(go(next.sessionId, 'more')).toMatchObject({
      message: 'a top-level navigation is already in flight',
    })
    const loaded = service.awaitNavigationTerminalForOwner(OPERATOR, next.sessionId)
    await nextTurn()
    view.finishLoad('Cart')
    expect(await succeeded(loaded)).toMatchObject({
      sessionId: next.sessionId,
      title: 'Cart',
      state: 'ready',
    })
  })

  test('a place in the page is no load, however often it is asked for; the page without one is', async () => {
    const place = openSessions()
    const { sessionId, view } = await openPage(place)
    // A navigation begins but brings no new document, as with a download, and the page is back at
    // its address. The id has changed all the same, so it is read from the list.
    view.navigate('https://shop.example.com/file.zip')
    view.navigateInPlace('https://shop.example.com/')
    view.failLoad('no new page')
    const [{ sessionId: id }] = await succeeded(place.service.listForOwner(OPERATOR))
    expect(id).not.toBe(sessionId)
    const go = (path: string) =>
      succeeded(place.service.gotoForOwner(OPERATOR, id, `https://shop.example.com/${path}`))
    expect(await go('#top')).toMatchObject({ sessionId: id, state: 'ready' })
    expect(await go('#top')).toMatchObject({ sessionId: id, state: 'ready' })
    // The same address without a fragment is a full load, unlike the two before it, so it gets a
    // new id.
    expect(await go('')).toMatchObject({ sessionId: expect.not.stringMatching(id), state: 'loading' })
  })

  test('what a page wants to open in a window is known until it goes elsewhere', async () => {
    const place = openSessions()
    const { view } = await openPage(place)
    const wanted = async () => {
      const [{ wantsToOpen }] = await succeeded(place.service.listForOwner(OPERATOR))
      return wantsToOpen
    }
    view.wantWindow('https://login.example.com/?a')
    expect(await wanted()).toBe('https://login.example.com/?a')
    // Filled by a script once it is there: all that the operator can open is the page itself.
    view.wantWindow('about:blank')
    expect(await wanted()).toBe('https://shop.example.com/')
    view.navigate('https://shop.example.com/next')
    expect(await wanted()).toBeUndefined()
  })

  test('a link that no page can follow is known until the page goes elsewhere, however often it is tried', async () => {
    // Only these two timer functions are faked. The nextTurn helper rests on setImmediate and
    // still resolves.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const place = openSessions()
    const { view } = await openPage(place)
    // A link that was not opened hides a wanted window here, so seeing the window's address
    // further down proves that the link was cleared.
    const shown = () => {
      const { notOpened, wantsToOpen } = place.pushed.at(-1)!
      return notOpened ?? wantsToOpen
    }
    view.wantWindow('https://login.example.com/')
    const before = place.pushed.length
    for (let attempt = 0; attempt < 100; attempt++) view.wantProgram(`mailto:ada${attempt}@example.com`)
    // A burst is thinned out: the first try is pushed at once, the other 99 are held back, and
    // after a second one more push carries the last of them, number 99.
    expect(place.pushed.length - before).toBe(1)
    expect(shown()).toBe('mailto:ada0@example.com')
    vi.advanceTimersByTime(1000)
    expect(place.pushed.length - before).toBe(2)
    expect(shown()).toBe('mailto:ada99@example.com')
    view.wantProgram('http://127.0.0.1/')
    expect(shown()).toBe('http://127.0.0.1/')
    view.wantWindow('https://login.example.com/')
    expect(shown()).toBe('https://login.example.com/')
    view.wantProgram('zoommtg://join')
    view.navigate('https://shop.example.com/next')
    // A full second later nothing of the old page's links may come back.
    vi.advanceTimersByTime(1000)
    expect(shown()).toBeUndefined()
  })

  test('a page that sends itself on while it loads stays, and those who wait for it follow', async () => {
    const place = openSessions()
    const { service, views } = place
    const { sessionId } = await succeeded(service.openForOwner(AGENT, pageTarget('shop')))
    // Waits on the id from before the page moves on. Two navigations follow, and the answer must
    // still arrive, with the last address and the id that is valid then.
    const loaded = service.awaitNavigationTerminalForOwner(AGENT, sessionId)
    await nextTurn()
    views[0]!.navigate('https://shop.example.com/welcome')
    views[0]!.navigate('https://shop.example.com/home')
    views[0]!.finishLoad('Home')
    const info = await succeeded(loaded)
    expect(info).toMatchObject({ url: 'https://shop.example.com/home', title: 'Home' })
    // The snapshot is asked for with the id from the answer, and its generation is that same id.
    expect(await succeeded(service.authorizationSnapshotForOwner(AGENT, info.sessionId))).toMatchObject({
      generation: info.sessionId,
      origin: 'https://shop.example.com',
      navigationInFlight: false,
    })
  })

  test("an agent's page of which something still loads after half a minute is ready", async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const { service, views } = openSessions()
    const { sessionId } = await succeeded(service.openForOwner(AGENT, pageTarget('b')))
    await nextTurn()
    // When the half minute is up, the service stops the load. The mock lets that stop end in a
    // finished load, so the page becomes ready and is not lost.
    vi.spyOn(views[0]!, 'stopLoading').mockImplementation(views[0]!.finishLoad)
    vi.advanceTimersByTime(30_000)
    expect(service.stateForOwner(AGENT, sessionId)).toMatchObject({ data: { state: 'ready' } })
  })

  test('a load of which nothing comes costs an agent its page; the operator decides himself', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const place = openSessions()
    const { service, views } = place
    const mine = await succeeded(service.openForOwner(OPERATOR, pageTarget('a')))
    const agents = await succeeded(service.openForOwner(AGENT, pageTarget('b')))
    await nextTurn()
    // Nothing has come from the server for either page. That sets this case apart from the slow
    // page above, which is kept.
    for (const view of views) view.hasAnswer = false
    vi.advanceTimersByTime(30_000)
    expect(service.stateForOwner(AGENT, agents.sessionId)).toMatchObject({ code: 'not_found' })
    // An hour on, the operator's page still loads, and it can still become ready afterwards. There
    // is no time limit on his loads.
    vi.advanceTimersByTime(3_600_000)
    expect(service.stateForOwner(OPERATOR, mine.sessionId)).toMatchObject({ data: { state: 'loading' } })
    views[0]!.finishLoad()
    expect(service.stateForOwner(OPERATOR, mine.sessionId)).toMatchObject({ data: { state: 'ready' } })
    expect(views.map(({ isDestroyed }) => isDestroyed)).toEqual([false, true])
  })
})

describe('working in a page', () => {
  test('one thing at a time, and whoever sends the page elsewhere hears where it goes', async () => {
    const place = openSessions()
    const { service } = place
    const { sessionId, view } = await openPage(place, 'shop', AGENT)
    // The view answers with an envelope, and the service parses its json text: the caller gets the
    // array itself, not the string.
    view.evaluate = async () => ({ __orlendEval: 1, status: 'ok', json: '[1,{"a":null}]' })
    expect(await service.evalForOwner(AGENT, sessionId, '1')).toEqual({
      ok: true,
      data: { result: [1, { a: null }] },
    })

    view.evaluate = () => new Promise(() => {})
    const running = service.evalForOwner(AGENT, sessionId, 'for (;;);')
    // The script still runs, so the page is busy; a second piece of work is refused and not
    // queued.
    expect(await service.screenshotForOwner(AGENT, sessionId)).toMatchObject({ code: 'resource_exhausted' })
    view.navigate('https://shop.example.com/next')
    const url = 'https://shop.example.com/next'
    // The script itself will not return. Its caller gets the new address as a successful result
    // instead of waiting for the timeout.
    expect(await succeeded(running)).toMatchObject({ navigated: { url, state: 'loading' } })
    view.finishLoad('Next')
    expect(await succeeded(service.listForOwner(AGENT))).toMatchObject([{ url, state: 'ready' }])

    view.capture = () => new Promise(() => {})
    // The navigation has changed the id, so the one from the opening would not be found.
    const [next] = await succeeded(service.listForOwner(AGENT))
    const picture = service.screenshotForOwner(AGENT, next!.sessionId)
    await nextTurn()
    view.navigate('https://shop.example.com/')
    // A picture has no useful answer once the page has left, so it is cancelled, unlike a script.
    // The page itself lives on.
    expect(await picture).toMatchObject({ code: 'cancelled' })
    expect(view.isDestroyed).toBe(false)
  })

  test('a call that is broken off or takes too long ends the page', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const place = openSessions()
    const { service } = place
    const first = await openPage(place, 'a', AGENT)
    first.view.capture = () => new Promise(() => {})
    const abort = new AbortController()
    const capture = service.screenshotForOwner(AGENT, first.sessionId, abort.signal)
    abort.abort()
    expect(await capture).toMatchObject({ code: 'cancelled', message: 'screenshot cancelled' })

    // The broken-off capture has ended the first page, so opening the same node gives a new view,
    // which openPage then finds at the end of the list.
    const second = await openPage(place, 'a', AGENT)
    second.view.evaluate = () => new Promise(() => {})
    const evaluation = service.evalForOwner(AGENT, second.sessionId, '1')
    // Lets the evaluation get under way before time is moved on.
    await nextTurn()
    vi.advanceTimersByTime(30_000)
    expect(await evaluation).toMatchObject({ code: 'timeout', message: 'eval timed out after 30000ms' })
    // The page whose script ran out of time is gone as well, not just the call.
    expect(await succeeded(service.listForOwner(AGENT))).toEqual([])
  })

  test('a page off the window runs on and comes back', async () => {
    const place = openSessions()
    const { service, pushed } = place
    const { sessionId, view } = await openPage(place)
    const bounds = { x: 1, y: 2, width: 300, height: 200 }
    service.setBounds(sessionId, bounds)
    expect(view.shownAt).toEqual(bounds)
    // Closing takes the page off the window and does not end it: the session is kept as detached,
    // and the same id shows again with new bounds.
    service.closeForOwner(OPERATOR, sessionId)
    expect(view.shownAt).toBeUndefined()
    expect(pushed.at(-1)).toMatchObject({ state: 'detached', attached: false })
    service.setBounds(sessionId, bounds)
    expect(pushed.at(-1)).toMatchObject({ sessionId, state: 'ready', attached: true })
    view.crash()
    expect(pushed.at(-1)).toMatchObject({ state: 'destroyed' })
    // After a crash the session no longer exists, so closing it is refused where closing a shown
    // page succeeds.
    expect(service.closeForOwner(OPERATOR, sessionId)).toMatchObject({ code: 'not_found' })
  })

  test('a page that did not come up, or not yet, says so again when it shows again', async () => {
    const { service, views, pushed } = openSessions()
    const { sessionId } = await succeeded(service.openForOwner(OPERATOR, pageTarget('shop')))
    await nextTurn()
    // Shows the page, takes it away and shows it again, then returns the last pushed state. That
    // state must tell how the load stands, since being attached again does not make a page ready.
    const leaveAndReturn = () => {
      service.setBounds(sessionId, { x: 1, y: 2, width: 300, height: 200 })
      service.closeForOwner(OPERATOR, sessionId)
      service.setBounds(sessionId, { x: 1, y: 2, width: 300, height: 200 })
      return pushed.at(-1)
    }
    expect(leaveAndReturn()).toMatchObject({ state: 'loading', attached: true })
    views[0]!.isThere = false
    views[0]!.failLoad('no such name')
    expect(leaveAndReturn()).toMatchObject({ state: 'failed', lastError: 'no such name', attached: true })
  })
})

describe('ending pages', () => {
  test('a stop answers when the page is gone, and the same to all who ask', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const place = openSessions()
    const { service } = place
    const { sessionId, view } = await openPage(place)
    view.endsAtOnce = false
    // The second stop joins the first, so both wait for one ending and get the same timeout.
    const stops = [service.stopForOwner(OPERATOR, sessionId), service.stopForOwner(OPERATOR, sessionId)]
    await nextTurn()
    vi.advanceTimersByTime(5000)
    const message = 'browser views did not terminate within 5000ms'
    for (const stop of stops) expect(await stop).toEqual({ ok: false, code: 'timeout', message })

    // The wipe of its profile waits for such a page as well.
    const quiescence = service.beginProfileQuiescence('personal')
    // Narrows the result, so that its data can be read below.
    assert(quiescence.ok)
    view.end()
    // The stop has already removed the session, which leaves 0 to destroy; its view had not ended
    // yet and counts as 1.
    expect(await quiescence.data.completion).toMatchObject({
      ok: true,
      data: { sessionsDestroyed: 0, viewsDestroyed: 1 },
    })
    // Stopping a page that is already gone succeeds and says so, but only for the owner it
    // belonged to. The agent is told that there is no such session.
    const again = await succeeded(service.stopForOwner(OPERATOR, sessionId))
    expect(again).toMatchObject({ sessionId, profile: 'personal', stopped: true, alreadyStopped: true })
    expect(await service.stopForOwner(AGENT, sessionId)).toMatchObject({ code: 'not_found' })
  })

  test('an agent loses one page or all of them, and nobody else does', async () => {
    const place = openSessions({ maxWarmSessions: 9 })
    const { service, views } = place
    await openPage(place, 'a')
    await openPage(place, 'a', AGENT)
    const { sessionId } = await openPage(place, 'b', AGENT)
    await openPage(place, 'c', AGENT)
    // The operator has the same node open. The count of 1 shows that just the agent's page was
    // ended.
    expect(service.destroyOwnerTargetSessions(AGENT, pageTarget('a').ref)).toBe(1)
    expect(service.sessionIdForRefForOwner(AGENT, pageTarget('b').ref)).toBe(sessionId)
    // View 2 is the agent's page b. Its failure must not stop the loop before c is reached: the
    // error comes at the end and counts one failure, and both views are ended.
    views[2]!.whenDestroyed = () => {
      throw new Error('no')
    }
    expect(() => service.destroyOwnerSessions(AGENT)).toThrow(expect.objectContaining({ failureCount: 1 }))
    expect(views.map(({ isDestroyed }) => isDestroyed)).toEqual([false, true, true, true])
  })

  test('a quit ends every page, waits for it, and lets nothing new begin', async () => {
    // With performance faked too, elapsed time read from it moves along with the timers.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
    const place = openSessions()
    const { service } = place
    const { sessionId, view } = await openPage(place)
    // Left in the middle of its load, so the quit has to end one ready and one loading page, two
    // sessions in all.
    await service.openForOwner(OPERATOR, pageTarget('loading'))
    view.endsAtOnce = false
    const first = service.drainUiOnQuit('quit')
    // A second request for the quit gets the very same promise while the first still runs.
    expect(service.drainUiOnQuit('quit')).toBe(first)
    expect(await service.openForOwner(OPERATOR, pageTarget('b'))).toMatchObject({
      message: 'browser runtime is shutting down',
    })
    // The session is given up at once, although its view takes longer to end.
    expect(service.closeForOwner(OPERATOR, sessionId)).toMatchObject({ code: 'not_found' })
    await nextTurn()
    vi.advanceTimersByTime(50_000)
    // The wait is bounded: the quit reports what is still running, here the ending of a view, and
    // does not hang.
    expect(await first).toMatchObject({
      clean: false,
      timedOut: true,
      sessionsDestroyed: 2,
      activeOperations: ['view-destroy'],
    })
    view.end()
    // Asked again after the view has ended, the drain reports the present state, not the earlier
    // timeout.
    expect(await service.drainUiOnQuit('quit')).toMatchObject({ clean: true, activeOperations: [] })
  })
})
