/*
 * Checks what an agent process gets, keeps and loses of the pages that edges join to it. The tests
 * admit an agent, redraw the canvas or swap a hook, and then look at the effects: the denial, the
 * receipts, the number of active capabilities and whether a view is destroyed. An unchanged secret
 * or owner means that the capability was carried on, not replaced. Where the service looks again
 * only after a pause, seen.reads tells when it has begun to.
 */
import { once } from 'node:events'
import { rmSync } from 'node:fs'
import { connect, createServer, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { describe, expect, test, vi } from 'vitest'
import { agent, canvas, edge, note } from '../../../shared/canvas/fixtures.ts'
import type { CanvasDoc } from '../../../shared/canvas/types.ts'
import { ann, NEWS, NODES, openCanvas, page, refOf, SHOP } from './edge-grants.fixture.ts'

const bob = { agentKey: 'local:bob', canvasName: 'factory', nodeId: 'bob' }

describe('an agent', () => {
  // Client and server both live in this test process, so the peer behind the socket is
  // process.pid. Before the bind that number leads to no principal, and after it to ann with her
  // two pages.
  test('is known by its process, and gets the pages of its edges', async () => {
    const { grants, processes } = openCanvas()
    const path = join(tmpdir(), `grants-${process.pid}.sock`)
    const server = createServer().listen(path)
    await once(server, 'listening')
    const client = connect(path)
    try {
      const [socket] = (await once(server, 'connection')) as [Socket]
      expect(await grants.admitSocket(socket)).toMatchObject({ ok: false, denial: 'process_unbound' })
      processes.bind(process.pid, ann)
      expect(await grants.admitSocket(socket)).toMatchObject({ ok: true, principal: ann, targetCount: 2 })
    } finally {
      client.destroy()
      server.close()
      rmSync(path, { force: true })
    }
  })

  test('that asks twice at once has one capability, so that no page is lost', async () => {
    const { admit, open, registry, sessions } = openCanvas()
    // Both admissions wait side by side but reach the renewal one after the other. The second
    // finds the grant of the first in the shared seat and renews it. If it issued its own,
    // revoking the first would close pages already open.
    const [first, second] = await Promise.all([admit(), admit()])
    expect(second).toEqual(first)
    expect(registry.stats().activeCapabilities).toBe(1)
    const pages = await Promise.all([open('shop'), open('news')])
    for (const { owner, sessionId } of pages) expect(sessions.stateForOwner(owner, sessionId).ok).toBe(true)
  })

  test('keeps its pages while tasks change', async () => {
    const { grants, open, sessions, seen } = openCanvas()
    const { owner, sessionId } = await open('shop')
    const { reads } = seen
    // Without a detail each call only asks for a later look, and the first timer serves all fifty.
    // The answer is empty because nothing has been taken yet.
    for (let times = 0; times < 50; times++) expect(grants.invalidateCanvas('factory')).toEqual([])
    await vi.waitUntil(() => seen.reads > reads)
    // A second timer from the same loop would be due by now as well, so this wait lets an unwanted
    // second read show itself before the count is checked.
    await sleep(10)
    expect(seen.reads).toBe(reads + 1)
    expect(sessions.stateForOwner(owner, sessionId).ok).toBe(true)
    expect(await open('shop')).toMatchObject({ owner, sessionId })
  })

  test('keeps a page that it got while the canvas was looked at', async () => {
    const { grants, draw, open, hooks, seen } = openCanvas(canvas(NODES, [SHOP]))
    await open('shop')
    // seen is copied because its counter goes on rising, and the plain read is kept to be put back
    // later.
    const [{ reads }, { read }] = [{ ...seen }, hooks]
    // The drawing without the news edge is read now, but handed out only when slow resolves, by
    // which time it is out of date.
    const [older, slow] = [await read(), Promise.withResolvers<void>()]
    hooks.read = () => slow.promise.then(() => older)
    grants.invalidateCanvas('factory')
    await vi.waitUntil(() => seen.reads > reads)
    hooks.read = read
    // This counts a change after the pending look has begun, so that look must discard the older
    // drawing. If it were applied, it would take away the news page opened on the next line.
    draw(canvas(NODES, [SHOP, NEWS]))
    const { view } = await open('news')
    slow.resolve()
    await sleep(10)
    expect(view.isDestroyed).toBe(false)
  })

  // The grant service names no time limit when it issues a capability, so neither passing time nor
  // the reaping after a sleep may end this one.
  test('keeps its pages for days, whether it uses them or not', async () => {
    // setImmediate is left out of the list, since open waits for a real turn of the event loop
    // through it.
    vi.useFakeTimers({ toFake: ['Date', 'performance', 'setTimeout', 'clearTimeout'] })
    try {
      const { open, registry } = openCanvas()
      const { sessionId, view } = await open('shop')
      vi.advanceTimersByTime(3 * 24 * 3_600_000)
      // The machine sleeps: its clock goes on, and its timers do not.
      vi.setSystemTime(Date.now() + 30 * 24 * 3_600_000)
      registry.reapAfterResume()
      expect(view.isDestroyed).toBe(false)
      expect((await open('shop')).sessionId).toBe(sessionId)
    } finally {
      vi.useRealTimers()
    }
  })

  test('comes back to a page that moved on, or that had to make room', async () => {
    const { open, sessions } = openCanvas()
    const first = await open('shop')
    await open('news')
    // The node on the canvas still leads to the first address, so opening it again gives a new
    // session. The owner stays the same, as the capability is only rolled over to that session.
    first.view.navigate('https://shop.example.com/cart')
    first.view.finishLoad()
    const moved = await open('shop')
    expect(moved.owner).toBe(first.owner)
    expect(moved.sessionId).not.toBe(first.sessionId)
    // Ends the session without telling the grant service, so the grant still lists the page and
    // the next open can replace the session.
    sessions.destroyOwnerTargetSessions(first.owner, refOf('shop'))
    expect((await open('shop')).sessionId).not.toBe(moved.sessionId)
  })

  test('loses a page with its edge at once, and only that one', async () => {
    const { draw, open, admit, registry, sessions } = openCanvas()
    const [shop, news] = [await open('shop'), await open('news')]
    const { secret } = await admit()
    const under = registry.authorize(secret, { action: 'eval' }, { requestId: crypto.randomUUID() })
    const [{ ref, hostId, profile }, exactOrigins] = [
      { ref: refOf('shop'), hostId: 'local', profile: 'personal' },
      ['https://shop.example.com'],
    ]
    // Ties the running use to shop. When pages are dropped, a use without a target is passed over,
    // so without this line nothing would be aborted.
    under.checkTarget({ ref, hostId, profile, exactOrigins, generation: shop.sessionId })

    // The change is applied before draw returns, so the receipt can be checked without waiting.
    // News has none, because it was kept.
    expect(draw(canvas(NODES, [NEWS]))).toEqual([
      {
        canvasName: 'factory',
        pageRef: ref,
        hostId: 'local',
        callerNodeId: 'ann',
        status: 'confirmed',
        detail: 'revoked 1 session(s) on host local',
      },
    ])
    expect(under.signal.aborted && shop.view.isDestroyed).toBe(true)
    expect(sessions.stateForOwner(news.owner, news.sessionId).ok).toBe(true)
    // The same secret with one target shows that the capability shrank and was not replaced.
    expect(await admit()).toMatchObject({ secret, targetCount: 1 })
    // Admission still succeeds here, as news is left. It is the use of the lease on shop that
    // fails.
    await expect(open('shop')).rejects.toThrow()
  })

  // Each row takes both pages in another way, hence two receipts each time. The last one keeps the
  // edge to shop but lists only msg.send on it, and leaves the edge to news out.
  test.each<[string, CanvasDoc | undefined]>([
    ['the canvas', undefined],
    ['the agent', canvas(NODES.slice(1), [SHOP, NEWS])],
    ['the pages', canvas(NODES.slice(0, 2), [SHOP, NEWS])],
    ['the right to drive them', canvas(NODES, [{ ...SHOP, devev: { ports: ['msg.send'] } }])],
  ])('loses everything with %s', async (_what, next) => {
    const { draw, open, registry } = openCanvas()
    const { view } = await open('shop')
    expect(draw(next)).toHaveLength(2)
    expect(view.isDestroyed).toBe(true)
    expect(registry.stats().activeCapabilities).toBe(0)
  })

  test('loses everything with its process, also while it is being admitted', async () => {
    const { processes, open, grants, hooks, registry } = openCanvas()
    processes.bind(process.pid, ann)
    const { view } = await open('shop')
    // Unbinds in the middle of the page lookup. The seat is marked as over, and the admission must
    // notice that after its awaits, or it would issue a capability that no later unbinding could
    // take back.
    hooks.beforeTarget = async () => processes.unbind(process.pid)
    expect(await grants.admitPrincipal(ann)).toMatchObject({ ok: false, denial: 'not_connected' })
    expect(view.isDestroyed).toBe(true)
    expect(registry.stats().activeCapabilities).toBe(0)
  })

  test('gets nothing that was taken while it asked', async () => {
    const { draw, grants, hooks } = openCanvas()
    // The hook disarms itself first, so only the first attempt is disturbed. The second finds a
    // quiet canvas with news alone and succeeds.
    hooks.beforeTarget = async () => {
      hooks.beforeTarget = async () => {}
      draw(canvas(NODES, [NEWS]))
    }
    expect(await grants.admitPrincipal(ann)).toMatchObject({ ok: true, targetCount: 1 })

    // Now each attempt is disturbed. The drawing is the same every time, but each draw counts as a
    // change, so all three attempts are used up and the request is refused.
    hooks.beforeTarget = async () => void draw(canvas(NODES, [NEWS]))
    expect(await grants.admitPrincipal(ann)).toMatchObject({
      denial: 'not_connected',
      message: 'canvas changed during browser edge admission — retry against the current graph',
    })
  })

  test('keeps the pages that stay as they are when it gets another, and when one leads elsewhere', async () => {
    const { draw, open, admit, registry } = openCanvas()
    const [shop, news] = [await open('shop'), await open('news')]
    const { secret } = await admit()
    const elsewhere = page('shop', { url: 'https://elsewhere.example.com/' })
    const nodes = NODES.map((node) => (node.id === 'shop' ? elsewhere : node))
    // The edge to shop is still there, so the drawing alone takes nothing. Only the next admission
    // compares the whole target, finds another address under the same ref, and closes the old
    // session.
    draw(canvas(nodes, [SHOP, NEWS, edge('ann', 'bank')]))
    expect(await admit()).toMatchObject({ secret, targetCount: 3 })
    expect([shop.view.isDestroyed, news.view.isDestroyed]).toEqual([true, false])

    const lease = registry.authorize(secret, { action: 'open' }, { requestId: crypto.randomUUID() })
    const use = { ref: refOf('shop'), hostId: 'local', profile: 'personal' }
    // No generation is given, because dropping shop also forgot its session; it opens like a page
    // never visited. The old origin is refused, as the new target does not list it.
    expect(() => lease.checkTarget({ ...use, exactOrigins: ['https://elsewhere.example.com'] })).not.toThrow()
    expect(() => lease.checkTarget({ ...use, exactOrigins: ['https://shop.example.com'] })).toThrow()
    expect((await open('bank')).owner).toBe(news.owner)
    expect((await open('news')).sessionId).toBe(news.sessionId)
  })

  test('gets no page whose profile is closed meanwhile', async () => {
    // Only bank has this profile, so closing it touches no page that ann already holds.
    const work = page('bank', {}, 'work')
    const nodes = NODES.map((node) => (node.id === 'bank' ? work : node))
    const { draw, admit, seen, profileGate, registry } = openCanvas(canvas(nodes, [SHOP]))
    await admit()
    draw(canvas(nodes, [SHOP, edge('ann', 'bank')]))
    const station = seen.station
    // The station is asked after the pages have been found and before the capability is renewed,
    // so this getter closes the profile exactly in between. The value is read beforehand, since
    // the getter would otherwise call itself.
    Object.defineProperty(seen, 'station', {
      get: () => {
        profileGate.begin('work')
        return station
      },
    })
    // Ann held shop until now and loses it as well: the renewal fails, the old capability is
    // revoked, and a new one is refused.
    await expect(admit()).rejects.toThrow('could not mint')
    expect(registry.stats().activeCapabilities).toBe(0)
  })

  test('goes on with its other pages when the profile of one is wiped', async () => {
    const nodes = [...NODES.slice(0, 3), page('news', {}, 'work')]
    const { admit, registry, profileGate } = openCanvas(canvas(nodes, [SHOP, NEWS]))
    expect((await admit()).targetCount).toBe(2)
    // The profile is not opened again, so the next admission finds shop as the only page left. The
    // preflight then proves that the secret it handed out works.
    profileGate.begin('work')
    registry.revokeByProfile('work', 'profile_wipe')
    const { secret, targetCount } = await admit()
    expect(targetCount).toBe(1)
    expect(registry.preflight(secret, 'open')).toEqual({ ok: true })
  })

  test('loses everything when its machine may not host pages any more', async () => {
    const { seen, open, grants } = openCanvas()
    const { owner, view } = await open('shop')
    expect((await open('news')).owner).toBe(owner)
    // There is no isUnclear here, so the refusal is final and costs ann both pages.
    seen.station = { ok: false, message: 'this machine is not configured' }
    expect(await grants.admitPrincipal(ann)).toEqual({
      ok: false,
      denial: 'station_not_ready',
      message: 'this machine is not configured',
    })
    expect(view.isDestroyed).toBe(true)
  })

  test('keeps everything while it is not clear whether its machine may host pages', async () => {
    const { seen, open, grants } = openCanvas()
    const { view } = await open('shop')
    // isUnclear makes this a refusal of the one request, and the capability stays.
    seen.station = { ok: false, message: 'unavailable', isUnclear: true }
    expect(await grants.admitPrincipal(ann)).toMatchObject({ denial: 'station_not_ready' })
    expect(view.isDestroyed).toBe(false)
  })
})

test('while nobody can say whose the pages are they stay, and end as soon as it is known', async () => {
  const { grants, open, hooks, seen } = openCanvas()
  const { view } = await open('shop')
  const { read } = hooks
  // From here both ways to the documents fail: the planned look has to plan another, and an
  // admission is denied without touching the grant.
  hooks.read = () => Promise.reject(new Error('disk'))
  const { reads } = seen
  grants.invalidateCanvas('factory')
  await vi.waitUntil(() => seen.reads > reads)
  expect(await grants.admitPrincipal(ann)).toMatchObject({ ok: false, denial: 'canvas_unreadable' })
  expect(view.isDestroyed).toBe(false)
  // The canvas comes back without the edge to shop, but no draw announces it. Only the service's
  // own repeated look can find out.
  hooks.read = async () => (await read()).map(([name]) => [name, canvas(NODES, [NEWS])])
  // The repeated look comes a full second after the failed one, which is as long as waitUntil
  // waits by default, hence the longer timeout.
  await vi.waitUntil(() => view.isDestroyed, { timeout: 5000 })
})

test('an agent without pages hears why from its own canvas, however many there are', async () => {
  const { grants, hooks } = openCanvas()
  const { read } = hooks
  // Bob has no node on this second canvas. The denial must speak of his missing edge on factory,
  // not of a node missing here.
  hooks.read = async () => [...(await read()), ['plan', canvas([])]]
  expect(await grants.admitPrincipal(bob)).toMatchObject({ denial: 'not_connected' })
})

// A row gives who asks, the denial, a pattern for its message and, where needed, a canvas of its
// own. Without one the default canvas is used, on which ann has two pages.
test.each<[string, object, string, RegExp, CanvasDoc?]>([
  ['an agent without an edge', bob, 'not_connected', /^missing edge/],
  ['an agent that is on no canvas', { agentKey: 'local:eve' }, 'not_found', /^no agent node for local:eve/],
  [
    'an agent of another canvas',
    { ...ann, canvasName: 'other' },
    'not_found',
    /^process bound to canvas "other"/,
  ],
  ['a page in the place of an agent', { nodeId: 'shop' }, 'not_found', /./],
  [
    'two nodes for one process',
    { agentKey: 'local:ann' },
    'ambiguous',
    /^multiple nodes/,
    canvas([...NODES, { ...NODES[0]!, id: 'a2' }], [SHOP]),
  ],
  [
    'a note that looks like a page',
    ann,
    'not_connected',
    /^missing edge/,
    canvas([NODES[0]!, note('shop', { entity: { kind: 'page' } })], [SHOP]),
  ],
  [
    'an address that is no web page',
    ann,
    'not_connected',
    /^url not allowed .*: file:/,
    canvas([NODES[0]!, page('shop', { url: 'file:///etc/passwd' })], [SHOP]),
  ],
  [
    'a page on another machine',
    ann,
    'physical_host_mismatch',
    /^connected page/,
    canvas(
      [
        NODES[0]!,
        page('shop', { devev: { host: 'box', entity: { kind: 'page' }, browser: { profile: 'work' } } }),
      ],
      [SHOP],
    ),
  ],
  [
    'an agent on another machine',
    { nodeId: 'far' },
    'physical_host_mismatch',
    /^caller node/,
    canvas([agent('far', { host: 'box' }), page('shop')], [edge('far', 'shop')]),
  ],
])('%s gets nothing', async (_who, principal, denial, message, doc) => {
  const { grants, registry } = openCanvas(doc)
  // The comparison is of the whole answer, so a refusal that also carried a secret or a principal
  // would fail.
  expect(await grants.admitPrincipal(principal)).toEqual({
    ok: false,
    denial,
    message: expect.stringMatching(message),
  })
  expect(registry.stats().activeCapabilities).toBe(0)
})
