/*
 * Drives the control server through its real socket, with pages played by fake views, to fix what
 * an agent can do and what the server refuses. `startControl` gives each test its own server,
 * together with handles to redraw the canvas, to step in whenever a page's target is looked up
 * (`hooks.beforeTarget`), and to look at the views that were made. The first group follows an
 * agent through its pages, including what happens when pages or edges change in the middle of a
 * request. The second is about the protocol itself: malformed requests, limits, slow clients and
 * shutdown. Several tests depend on the exact number or order of lookups and views, so a change
 * there can break them without a change in behaviour.
 */
import { once } from 'node:events'
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { request } from 'node:http'
import { connect } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { setTimeout as sleep } from 'node:timers/promises'
import { describe, expect, test } from 'vitest'
import { canvas, edge } from '../../../shared/canvas/fixtures.ts'
import { NEWS, NODES, page, refOf, SHOP } from '../authority/edge-grants.fixture.ts'
import { BROWSER_CONTROL_UNREAD_TIMEOUT_MS } from '../limits.ts'
import { pageTarget, succeeded } from '../sessions/sessions.fixture.ts'
import { startControl } from './control.fixture.ts'

type Control = Awaited<ReturnType<typeof startControl>>

/** The page does it while a script runs in it. */
const duringScript = ({ views }: Control, happen: () => void) => {
  // Works on the newest view, so the page in question must be the last one opened.
  views.at(-1)!.evaluate = () => {
    happen()
    // Never settles. The request can only end through what `happen` did to the page, not through a
    // result of the script.
    return new Promise(() => {})
  }
}

describe('an agent', () => {
  test('reads its page, sees it in a picture, lets go of it and comes back', async () => {
    const control = await startControl()
    const { open, succeed, send, sessionOn, views, folder } = control
    expect(await sessionOn('shop')).toBeNull()
    const { sessionId } = await open('shop')
    expect(await sessionOn('shop')).toBe(sessionId)
    expect(await succeed('GET /sessions')).toMatchObject([{ sessionId }])
    expect(await succeed('GET /profiles')).toMatchObject([{ id: 'personal' }])

    // The script's value travels as JSON text, hence the quotes within quotes; the agent receives
    // plain Hello.
    views[0]!.evaluate = async () => ({ __orlendEval: 1, status: 'ok', json: '"Hello"' })
    expect(await succeed('POST /eval', { sessionId, code: 'x' })).toEqual({ result: 'Hello' })
    const { path, bytes } = await succeed('POST /screenshot', { sessionId })
    // The mask drops the file type from the mode and leaves the permissions: only the owner may
    // read and write the picture.
    expect([readFileSync(path).length, statSync(path).mode & 0o777]).toEqual([bytes, 0o600])
    expect(path).toMatch(new RegExp(`^${join(folder, 'shots')}/[0-9a-f]{48}\\.png$`))

    await succeed('POST /close', { sessionId })
    // Closing took the session from the lease but did not end it, so the id is refused here, and
    // opening brings back the very same session.
    expect(await send('POST /eval', { sessionId, code: 'x' })).toMatchObject({ status: 403, isLast: false })
    expect(await open('shop')).toMatchObject({ sessionId })
    expect(await succeed('POST /stop', { sessionId })).toMatchObject({ alreadyStopped: false })
    // Stopping can be repeated. The second receipt says that there was nothing left to stop.
    expect(await succeed('POST /stop', { sessionId })).toMatchObject({ alreadyStopped: true })
    // After a stop the page has to be made anew, unlike after a close.
    expect(await open('shop')).not.toMatchObject({ sessionId })
  })

  test('follows links and addresses of the site, and no further', async () => {
    const control = await startControl()
    const { open, succeed, send, sessionOn, views } = control
    const { sessionId } = await open('shop')
    duringScript(control, () => views[0]!.navigate('https://shop.example.com/next'))
    const { navigated } = await succeed('POST /eval', { sessionId, code: 'link.click()' })
    expect(navigated).toMatchObject({ url: 'https://shop.example.com/next' })
    // The link gave the page a new session that the lease has not taken over, so the agent appears
    // to have nothing open until it opens the page.
    expect(await sessionOn('shop')).toBeNull()
    const next = await open('shop')
    expect(next.sessionId).toBe(navigated.sessionId)

    // `next` has more fields than the route takes, and JSON drops the undefined url. The strict
    // reading of bodies must refuse it.
    const cart = await succeed('POST /goto', { ...next, url: undefined }).catch(
      (error: Error) => error.message,
    )
    expect(cart).toContain('request contains unknown or invalid fields')
    const gone = { sessionId: next.sessionId, url: 'https://shop.example.com/cart' }
    const there = await succeed('POST /goto', gone)
    expect(there).toMatchObject({ url: gone.url, state: 'ready' })
    // The agent has the news page as well, but the right to it does not extend to the session of
    // the shop.
    const away = { sessionId: there.sessionId, url: 'https://news.example.com/' }
    expect(await send('POST /goto', away)).toMatchObject({ status: 403, error: { _tag: 'forbidden' } })
    // The followed link is no load of the application, and the forbidden address never reached the
    // view.
    expect(views[0]!.loads).toEqual(['https://shop.example.com/', gone.url])
  })

  test('gets a page afresh that has another address by now, or has gone blank', async () => {
    const { open, succeed, draw, views } = await startControl()
    await open('shop')
    // First another path on the same site, then another site. In both cases the old page must not
    // be handed out under the new address.
    for (const url of ['https://shop.example.com/cart', 'https://store.example.com/']) {
      draw(canvas([page('shop', { url }), ...NODES.filter(({ id }) => id !== 'shop')], [SHOP, NEWS]))
      expect(await open('shop')).toMatchObject({ url, state: 'ready' })
    }
    // The node on the canvas is unchanged this time; only the page itself has left its site.
    views.at(-1)!.navigate('about:blank')
    const { sessionId, url } = await open('shop')
    expect(url).toBe('https://store.example.com/')
    expect(await succeed('POST /eval', { sessionId, code: '1' })).toEqual({ result: null })
    // One view for the first open, one for each of the two new addresses and one after the blank
    // page: four in all, of which only the last still lives.
    expect(views.map(({ isDestroyed }) => isDestroyed)).toEqual([true, true, true, false])
  })

  test('keeps its pages when a link leads nowhere, and when there is no room for one more', async () => {
    const control = await startControl()
    const { open, send, succeed, sessions, views } = control
    const { sessionId } = await open('shop')
    // A download starts like a navigation and then fails, while the old content stays in view.
    duringScript(control, () => {
      views[0]!.navigate('https://shop.example.com/file.zip')
      views[0]!.failLoad('it was a download')
    })
    await succeed('POST /eval', { sessionId, code: 'link.click()' })
    // The page was there before, so opening it reports the failure instead of throwing.
    expect(await open('shop')).toMatchObject({ state: 'failed', lastError: 'it was a download' })

    // Nine pages of other owners and the shop make ten, which leaves no room for the news.
    for (let others = 0; others < 9; others++) {
      await succeeded(sessions.openForOwner(`other ${others}`, pageTarget('bank')))
    }
    expect(await send('POST /open', { ref: refOf('news') })).toMatchObject({ status: 429 })
    // The refusal for lack of room must not have cost the agent the page it had.
    expect(await open('shop')).toMatchObject({ state: 'failed' })
  })

  test('gets a page that goes on as soon as it is there', async () => {
    const { open, sessionOn, views, hooks } = await startControl()
    const url = 'https://shop.example.com/welcome'
    // The canvas is looked at once more when the page has loaded.
    hooks.beforeTarget = async () => {
      // Writing the address into `loads` makes its length 2, so the page is sent on just once
      // although the hook runs at every lookup.
      if (views[0]?.loads.length === 1) views[0].navigate((views[0].loads[1] = url))
    }
    const { sessionId, ...page } = await open('shop')
    // The answer tells where the page came to rest, not the address that was first asked for.
    expect(page).toMatchObject({ url, state: 'ready' })
    expect(await sessionOn('shop')).toBe(sessionId)
  })

  test('has one page however often it asks, and loses it alone when it crashes', async () => {
    const { open, sessionOn, views, hooks } = await startControl()
    // Both requests are under way together and must end up with one session between them.
    const [first, second] = await Promise.all([open('shop'), open('shop')])
    expect([second.sessionId, await sessionOn('shop')]).toEqual([first.sessionId, first.sessionId])

    const { sessionId } = await open('news')
    // Lookups one and two belong to admission and the third to `open` itself, before it reads
    // which session is there. The fourth therefore finds a page that counted as open and crashes
    // it under the agent's hands.
    let looks = 0
    // Both pages are looked up when the agent is let in, and this one before it is opened.
    hooks.beforeTarget = async () => {
      if (++looks === 4) views[0]!.crash()
    }
    await expect(open('shop')).rejects.toThrow()
    hooks.beforeTarget = async () => {}
    expect(await sessionOn('news')).toBe(sessionId)
  })

  test('loses no other page when one does not open', async () => {
    const { open, sessionOn, views, hooks } = await startControl()
    const { sessionId } = await open('news')
    // The news is view 0. View 1 does not exist until the shop is being opened, hence the question
    // mark; from then on the next lookup crashes it.
    hooks.beforeTarget = async () => views[1]?.crash()
    await expect(open('shop')).rejects.toThrow()
    hooks.beforeTarget = async () => {}
    expect(views.map(({ isDestroyed }) => isDestroyed)).toEqual([false, true])
    expect(await sessionOn('news')).toBe(sessionId)
  })

  test('reaches no page without an edge, whatever it knows of it', async () => {
    const { open, send, sessions, views, draw } = await startControl()
    const operators = await succeeded(sessions.openForOwner('orlend-ui', pageTarget('bank')))
    const mine = await open('shop')
    // Opened before the views are counted, so that the count below shows only what the agent's own
    // attempts would add.
    const bank = await sessions.openForOwner('another agent', pageTarget('bank'))
    const before = views.length
    expect(await send('POST /open', { ref: refOf('bank') })).toMatchObject({ status: 403 })
    // One character more makes it another ref: refs are compared exactly.
    expect(await send('POST /open', { ref: `${refOf('shop')}#` })).toMatchObject({ status: 403 })
    // Both ids are real and live, but belong to other owners. The answer is 404 and not 403, so
    // the agent does not even learn that they exist.
    for (const { sessionId } of [operators, await succeeded(bank)]) {
      for (const [route, more] of [
        ['POST /eval', { code: '1' }],
        ['POST /screenshot', {}],
        ['POST /goto', { url: 'https://shop.example.com/' }],
        ['POST /stop', {}],
      ] as const) {
        expect(await send(route, { sessionId, ...more })).toMatchObject({ status: 404 })
      }
    }
    expect(views).toHaveLength(before)

    // Only the edge to the news is left, so the session on the shop that was good a moment ago is
    // refused too.
    draw(canvas(NODES, [NEWS]))
    expect(await send('POST /eval', { ...mine, code: '1' })).toMatchObject({ ok: false })
    expect(await send('POST /open', { ref: refOf('shop') })).toMatchObject({ status: 403 })
    // The one remaining edge starts at bob, so this agent has no page at all and may not even ask
    // for the list.
    draw(canvas(NODES, [edge('bob', 'shop')]))
    expect(await send('GET /pages')).toMatchObject({ status: 403, error: { _tag: 'forbidden' } })
  })

  test('is stopped in the middle of its work when the edge goes', async () => {
    const control = await startControl()
    const { open, send, draw, views, folder } = control
    const { sessionId } = await open('shop')
    const { sessionId: news } = await open('news')
    // The edge to the news goes while a script runs there; the one to the shop stays.
    duringScript(control, () => draw(canvas(NODES, [SHOP])))
    expect(await send('POST /eval', { sessionId: news, code: '1' })).toMatchObject({
      error: { _tag: 'cancelled' },
    })
    // The shop was opened first and is untouched, while the view of the news has been destroyed.
    expect(views.map(({ isDestroyed }) => isDestroyed)).toEqual([false, true])

    // The picture is taken successfully, but by then the right to it is gone. Without the second
    // check it would be written to the folder.
    views[0]!.capture = async () => {
      draw(canvas(NODES, []))
      return new Uint8Array(9)
    }
    expect(await send('POST /screenshot', { sessionId })).toMatchObject({ ok: false })
    expect(readdirSync(join(folder, 'shots'))).toEqual([])
  })
})

describe('the server', () => {
  // Columns: what is wrong, route, body, headers, status, message. A body given as text is sent as
  // it stands, which allows broken JSON. The long one is a single byte over the limit of 1048576.
  test.each<[string, string, unknown, { readonly [name: string]: string }, number, string]>([
    ['a wrong token', 'GET /doctor', undefined, { 'x-orlend-token': 'x' }, 401, 'missing or invalid token'],
    ['a query', 'GET /pages?all', undefined, {}, 400, 'invalid request target'],
    ['another method', 'POST /pages', undefined, {}, 404, 'unknown route'],
    [
      'no new request id',
      'GET /pages',
      undefined,
      { 'x-orlend-request-id': 'A'.repeat(32) },
      400,
      'invalid request id',
    ],
    ['half a body', 'POST /open', '{"ref":', {}, 400, 'body is not valid JSON'],
    ['a long body', 'POST /eval', 'x'.repeat(1_048_577), {}, 413, 'request body exceeds 1048576 bytes'],
  ])('refuses %s, and closes the connection', async (_what, route, body, headers, status, message) => {
    const { send } = await startControl()
    // These refusals come before a body has been read and parsed, so the connection cannot be used
    // for another request.
    expect(await send(route, body, headers)).toMatchObject({ status, isLast: true, error: { message } })
  })

  // Here the body arrived whole and is valid JSON, so only the request is refused and the
  // connection stays open. An é takes two bytes in UTF-8: 131073 of them make 262146, just above
  // 262144, although the number of characters is far below.
  test.each<[string, unknown, string]>([
    ['GET /doctor', {}, 'request body is not accepted'],
    ['POST /eval', { sessionId: 's', code: '1', more: 1 }, 'request contains unknown or invalid fields'],
    ['POST /eval', [], 'request contains unknown or invalid fields'],
    ['POST /eval', { sessionId: 's' }, 'code must be a text'],
    ['POST /eval', { sessionId: '-', code: '1' }, 'sessionId must be nonempty bounded ASCII'],
    ['POST /eval', { sessionId: 's', code: 'é'.repeat(131_073) }, 'code exceeds 262144 UTF-8 bytes'],
  ])('refuses %s with %o', async (route, body, message) => {
    const { send } = await startControl()
    const error = { _tag: 'bad_request', message }
    expect(await send(route, body)).toMatchObject({ status: 400, isLast: false, error })
  })

  test('does nothing twice, and bounds what it answers', async () => {
    const { open, send, views } = await startControl()
    const { sessionId } = await open('shop')
    const id = { 'x-orlend-request-id': '0'.repeat(32) }
    const list = async (length: number) => {
      // A list of n zeros takes 2n + 1 bytes, so the bound lies between answers that carry 19993
      // and 19997 bytes of JSON.
      const json = JSON.stringify(Array(length).fill(0))
      views[0]!.evaluate = async () => ({ __orlendEval: 1, status: 'ok', json })
      // Only the calls with length 1 send the fixed request id. The second of them repeats it and
      // must be refused, although all else is the same.
      return send('POST /eval', { sessionId, code: '1' }, length === 1 ? id : {})
    }
    expect(await list(1)).toMatchObject({ status: 200 })
    expect(await list(1)).toMatchObject({ status: 403 })
    expect(await list(9996)).toMatchObject({ status: 200 })
    expect(await list(9998)).toMatchObject({ status: 413, error: { _tag: 'result_too_large' } })
  })

  test('answers what is no request, and waits for nobody who says nothing', async () => {
    const { server } = await startControl()
    const say = async (words: string) => {
      const socket = connect(server.socketPath)
      socket.write(words)
      // Resolves when the server ends the connection; a server that kept it open would let the
      // test hang.
      return text(socket)
    }
    const start = performance.now()
    // Said all at once, so the time measured below is that of the slowest and not the sum.
    const [noise, endless, silence] = await Promise.all([
      say('hello\r\n\r\n'),
      say(`GET /doctor HTTP/1.1\r\nx: ${'x'.repeat(20_000)}\r\n\r\n`),
      say(''),
    ])
    expect(noise).toMatch(/^HTTP\/1\.1 400 Bad Request\r\n[^]*"malformed request"}}$/)
    expect(endless).toMatch(/^HTTP\/1\.1 431 Request Header Fields Too Large\r\n/)
    expect(silence).toMatch(/^HTTP\/1\.1 408 Request Timeout\r\n/)
    expect(performance.now() - start).toBeLessThan(9000)
  })

  test('leaves room for others when one agent takes all it can get', async () => {
    const { server, open, views, folder } = await startControl()
    const { sessionId } = await open('shop')
    const json = JSON.stringify('x'.repeat(1_000_000))
    views[0]!.evaluate = async () => ({ __orlendEval: 1, status: 'ok', json })
    const token = readFileSync(join(folder, 'control.token'), 'utf8').trim()
    // Written by hand, as an ordinary client would read the answers. Counting characters for the
    // length is right because the bodies are plain ASCII.
    const ask = (route: string, body = '') =>
      [
        `${route} HTTP/1.1`,
        'host: localhost',
        `x-orlend-token: ${token}`,
        `x-orlend-request-id: ${crypto.randomUUID()}`,
        `content-length: ${body.length}`,
        '',
        body,
      ].join('\r\n')
    const hold = (words: string) => {
      // Being cut off is expected here, and an unheard error event would bring the test down.
      const socket = connect(server.socketPath).on('error', () => {})
      socket.write(words)
      return { socket, closed: new Promise((resolve) => socket.once('close', resolve)) }
    }

    // Forty silent connections, of which no more than eight may remain. They are destroyed
    // afterwards to make room for the next steps.
    const many = Array.from({ length: 40 }, () => hold(''))
    await expect.poll(() => many.filter(({ socket }) => !socket.destroyed).length).toBeLessThanOrEqual(8)
    for (const { socket } of many) socket.destroy()

    // Two requests in one write: the second arrives while the first is being served, and the
    // connection is dropped before any answer has left.
    const inOneBreath = hold(ask('GET /pages').repeat(2))
    inOneBreath.socket.resume()
    await inOneBreath.closed
    expect(inOneBreath.socket.bytesRead).toBe(0)

    // Nothing reads from this socket until `resume`, so the answer of about a megabyte gets stuck
    // on its way.
    const unread = hold(ask('POST /eval', JSON.stringify({ sessionId, code: '1' })))
    await sleep(2 * BROWSER_CONTROL_UNREAD_TIMEOUT_MS + 2000)
    unread.socket.resume()
    await unread.closed
    // Fewer bytes than the JSON alone prove that the server cut the connection instead of waiting
    // for its reader.
    expect(unread.socket.bytesRead).toBeLessThan(json.length)
  })

  test('waits for nothing more from a tool that has gone', async () => {
    const { server, hooks, folder } = await startControl()
    const [asked, known] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
    // Holds the request in its admission: `asked` tells that it got there, and `known` lets it go
    // on.
    hooks.beforeTarget = () => (asked.resolve(), known.promise)
    const token = readFileSync(join(folder, 'control.token'), 'utf8').trim()
    const headers = { 'x-orlend-token': token, 'x-orlend-request-id': crypto.randomUUID() }
    const tool = request({ socketPath: server.socketPath, path: '/pages', headers }).end()
    tool.on('error', () => {})
    await asked.promise
    tool.destroy()
    // Time for the server to notice that the client has left before the lookup is allowed to
    // finish.
    await sleep(50)
    known.resolve()
    await sleep(50)
    // A clean receipt means that the abandoned request has left nothing behind to wait for.
    expect(await server.drainOnQuit()).toMatchObject({ clean: true })
  })

  test('ends what is under way, takes everything back, and names what does not end', async () => {
    const control = await startControl()
    const { open, send, server, registry } = control
    const { sessionId } = await open('shop')
    const asked = Promise.withResolvers<void>()
    duringScript(control, asked.resolve)
    const running = send('POST /eval', { sessionId, code: 'for (;;);' })
    // The request fails while the test is still waiting for the drain. Without this handler the
    // rejection would count as unhandled; the real check follows below.
    running.catch(() => undefined)
    await asked.promise
    expect(await server.drainOnQuit()).toMatchObject({ clean: true })
    await expect(running).rejects.toThrow()
    expect(registry.stats().activeCapabilities).toBe(0)
    const [error] = await once(connect(server.socketPath), 'error')
    // The socket file itself is gone, not merely deaf.
    expect(error.code).toBe('ENOENT')
  })
})
