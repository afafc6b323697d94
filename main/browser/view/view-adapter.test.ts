/*
 * Drives real views of a started desktop against a small local HTTP server and checks what they
 * tell their listeners. The server's paths each stand for a way a load can go: hang, redirect,
 * download, empty answer, strict policy. Views are made by openView, which writes their events as
 * short lines into told, while visits records the requests that reached the server. Port and
 * addresses are known only after beforeAll, and the views must be gone before the desktop ends.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startDesktop } from '../../../platform/testing/desktop.ts'
import type { BrowserViewEvents, BrowserViewHandle, BrowserViewOptions } from '../types.ts'
import { makeShellBrowserViewAttachmentTarget } from './attachment-target.ts'
import { makeBrowserExactOriginGrant } from './origins.ts'

const PUBLIC = '93.184.216.34'
// Set ahead of startDesktop below. Each entry ties a site name to a public address and to the
// loopback address on which this test's server listens.
process.env.ORLEND_E2E_HOSTS = ['site-one.org', 'site-two.org']
  .map((name) => `${name}=${PUBLIC}>127.0.0.1`)
  .join()

const pages: Record<string, string> = {
  plain: '<title>Plain</title><input id=field>',
  rewrites: '<title>Rewrites</title><script>history.replaceState(0, "", "/rewritten")</script>',
  hurries: '<title>Hurries</title><script>location = "/plain"</script><img src="/slow">',
  stops: '<title>Stops</title><img src="/never"><script>setTimeout(stop, 100)</script>',
  hangs: '<title>Hangs</title><iframe src="/never"></iframe><script src="/never"></script>',
  strict: '<title>Strict</title>',
}
const visits: string[] = []
const site = createServer(({ url, headers }, response) => {
  const path = url!.slice(1)
  // The icon is a request the browser makes of its own accord, so it is left out of the record.
  if (path !== 'favicon.ico') visits.push(`${headers.host!.split(':')[0]}/${path}`)
  // Left without an answer, so whatever waits for it stays unfinished until it is stopped or
  // closed.
  if (path === 'never') return
  if (path === 'slow') return void setTimeout(() => response.end(), 1000)
  if (path === 'zip') response.setHeader('content-disposition', 'attachment; filename=it.zip')
  // An answer without content makes the browser keep the page it has.
  if (path === 'empty') response.statusCode = 204
  if (path === 'strict') {
    // This policy forbids eval to the page's own scripts, so it shows whether executeScript
    // depends on the page's permission.
    response.setHeader('content-security-policy', "default-src 'none'; require-trusted-types-for 'script'")
  }
  if (path === 'away' || path === 'inwards') {
    response.statusCode = 302
    // For these two paths pages holds an address to go to rather than markup; it has to be filled
    // in before the request.
    response.setHeader('location', pages[path]!)
  }
  response.setHeader('content-type', 'text/html; charset=utf-8')
  response.end(`<!doctype html>${pages[path] ?? ''}`)
})
let port = 0
let address = ''
let other = ''

const desktop = startDesktop()
const target = makeShellBrowserViewAttachmentTarget(desktop.platform.views)
const open: BrowserViewHandle[] = []

beforeAll(async () => {
  // Port 0 lets the system pick a free one, which can be read only once the server listens.
  site.listen(0, '127.0.0.1')
  await once(site, 'listening')
  port = (site.address() as AddressInfo).port
  address = `http://site-one.org:${port}`
  other = `http://site-two.org:${port}`
  pages.away = `${other}/plain`
})

// Their browser ends with the last of them.
afterAll(async () => {
  // All are told to close before any is waited for, so they close side by side.
  await Promise.all(open.map((view) => (view.destroy(), view.whenDestroyed())))
  await desktop.end()
  // Requests for /never are still open and would otherwise hold the server back from closing.
  site.close().closeAllConnections()
})

/** A view whose sessions are numbered by its navigations, and what it tells of them. */
function openView(options?: BrowserViewOptions, partition = 'pages of this test') {
  const told: string[] = []
  // Addresses on the first site shrink to their path; those on the second stay whole, so the two
  // remain apart. A missing title leaves an empty word at the end.
  const tell = (...words: unknown[]) => void told.push(words.join(' ').replaceAll(address, ''))
  let generation = 0
  const events: BrowserViewEvents = {
    onNavigationStart({ url, isSameDocument, expectedSessionId }) {
      // Moves within a document keep the current number.
      if (isSameDocument) return `s${generation}`
      // Requested loads count too, though their given name wins. After a load asked for as s1, the
      // first one the page starts itself is s2, which is why the tests number their calls in step.
      generation++
      tell('start', expectedSessionId ?? `s${generation}`, url)
      return expectedSessionId ?? `s${generation}`
    },
    onNavigationUrl: (id, url) => tell('url', id, url),
    onLoadOk: (id, title) => tell('ok', id, title),
    onLoadFail: (id, message) => tell('fail', id, message),
    onUnexpectedTermination: () => tell('gone'),
  }
  const view = target.adapter(partition, events, options)
  open.push(view)
  return { view, told }
}

const run = async (view: BrowserViewHandle, code: string) => {
  const envelope = await view.executeScript(code)
  // Gives the value itself, or only the status word when there is none, so a test can compare
  // either directly.
  return envelope.status === 'ok' ? (JSON.parse(envelope.json) as unknown) : envelope.status
}

test('a page opens, rewrites its address, goes on by itself, and survives a download and an empty answer', async () => {
  const { view, told } = openView()
  await view.loadUrl(`${address}/rewrites`, 's1')
  // splice empties the same array that the listener writes to; a new array would miss later
  // events.
  expect(told.splice(0)).toEqual([
    'start s1 /rewrites',
    'url s1 /rewrites',
    'url s1 /rewritten',
    'ok s1 Rewrites',
  ])

  await run(view, 'location = "/plain"; 0')
  await expect.poll(() => told).toContain('ok s2 Plain')
  await run(view, 'field.value = "typed"')
  for (const [path, id] of [
    ['zip', 's3'],
    ['empty', 's4'],
  ]) {
    told.length = 0
    await run(view, `location = "/${path}"; 0`)
    await expect.poll(() => told.at(-1)).toContain(`fail ${id}`)
    // The session is led back to /plain before its failure is told, because that page is still on
    // view.
    expect(told.slice(0, -1)).toEqual([`start ${id} /${path}`, `url ${id} /plain`])
  }
  // The typed text shows that the page was kept and not loaded anew.
  expect(await run(view, 'field.value')).toBe('typed')
})

test('a page that hurries on before it is complete is followed', async () => {
  const { view, told } = openView()
  await view.loadUrl(`${address}/hurries`, 's1')
  await expect.poll(() => told).toContain('ok s2 Plain')
  // Session s1 gets neither ok nor fail: the slow picture kept it unfinished until the next load
  // took its place.
  expect(told.filter((line) => !line.startsWith('url'))).toEqual([
    'start s1 /hurries',
    'start s2 /plain',
    'ok s2 Plain',
  ])
})

test('whoever sends a page elsewhere learns it before the answer', async () => {
  const { view, told } = openView()
  await view.loadUrl(`${address}/plain`, 's1')
  // Each piece of code ends in 0, since the undefined that click, submit and back return would
  // come back as unsupported_result.
  for (const [code, path] of [
    ['const link = document.createElement("a"); link.href = "/strict"; link.click(); 0', '/strict'],
    ['const form = document.createElement("form"); document.body.append(form); form.submit(); 0', '/strict?'],
    ['history.back(); 0', '/strict'],
  ] as const) {
    told.length = 0
    expect(await run(view, code)).toBe(0)
    // Read without polling, because the start has to be told by the time executeScript resolves. A
    // form without fields still adds "?", which has to be escaped in the pattern.
    expect(told[0]).toMatch(new RegExp(`^start s\\d+ ${RegExp.escape(path)}$`))
    await expect.poll(() => told.at(-1)).toContain('ok')
  }
})

test('a page that stops its own load is complete, and the way back is a way like any other', async () => {
  const { view, told } = openView()
  await view.loadUrl(`${address}/plain`, 's1')
  await view.loadUrl(`${address}/stops`, 's2')
  expect(told.at(-1)).toBe('ok s2 Stops')
  await run(view, 'history.back(); 0')
  await expect.poll(() => told.at(-1)).toBe('ok s3 Plain')
})

test('a page on which something hangs is there once it is told to stop loading', async () => {
  const { view, told } = openView()
  await view.loadUrl(`${address}/plain`, 's1')
  visits.length = 0
  const loaded = view.loadUrl(`${address}/hangs`, 's2')
  await expect.poll(() => told).toContain('start s2 /hangs')
  // The document counts as arrived although its script and frame never load.
  await expect.poll(() => view.hasArrived()).toBe(true)
  // Waits until the hanging request is really under way, so that stopLoading has something to
  // stop.
  await expect.poll(() => visits).toContain('site-one.org/never')
  view.stopLoading()
  // Stopping lets the pending loadUrl resolve, and the load ends as ok.
  await loaded
  expect(told.at(-1)).toBe('ok s2 Hangs')

  void view.loadUrl(`${address}/never`, 's3')
  await expect.poll(() => told.at(-1)).toBe('start s3 /never')
  // Here the document itself gets no answer, so stopping now would leave no new page to keep.
  expect(view.hasArrived()).toBe(false)
})

test('an address without a page fails with its reason', async () => {
  const { view, told } = openView()
  await view.loadUrl(`${address}/zip`, 's1')
  // loadUrl resolves even when the load fails; the reason comes only through the events.
  await view.loadUrl('http://127.0.0.1:8099/', 's2')
  expect(told.filter((line) => line.startsWith('fail'))).toEqual([
    expect.stringContaining('s1 no new page'),
    expect.stringContaining('s2 ERR_SOCKS_CONNECTION_FAILED'),
  ])
})

test('an agent’s page stays on its origin, a new window never opens', async () => {
  const { view, told } = openView({ exactTopLevelOrigin: address })
  await view.loadUrl(`${address}/plain`, 's1')
  visits.length = 0
  // Tries a new window on the allowed origin, one on the other site, and a move of the page
  // itself. None may reach the server, as visits shows below.
  await run(
    view,
    `open("/plain?new"); open(${JSON.stringify(other)}); location = ${JSON.stringify(other)}; 0`,
  )
  await view.loadUrl(`${address}/away`, 's2')
  // The first request is on the allowed origin and goes out; its redirect to the second site is
  // what gets stopped.
  expect(told.at(-1)).toBe('fail s2 navigation blocked by browser policy (origin_mismatch)')
  expect(visits).toEqual(['site-one.org/away'])
  expect(await run(view, 'location.pathname')).toBe('/plain')

  // With the guard set to the second site, the same redirect is followed to its page.
  view.setTopLevelOriginGuard(other)
  await view.loadUrl(`${address}/away`, 's3')
  expect(told.at(-1)).toBe('ok s3 Plain')
})

test('a page reaches nothing on this machine or behind it', async () => {
  let connections = 0
  // Counts connections rather than requests, so an attempt that never gets as far as HTTP is
  // noticed too.
  const secret = createServer((_, response) => response.end()).on('connection', () => connections++)
  secret.listen(0, '::')
  await once(secret, 'listening')
  const { view, told } = openView()
  await view.loadUrl(`${address}/plain`, 's1')
  for (const name of ['127.0.0.1', 'localhost', '[::1]', 'inside.org']) {
    const room = `${name}:${(secret.address() as AddressInfo).port}`
    // A frame, a socket and a fetch try from inside the page; the move and the redirect below try
    // with the page itself. The catch turns a refused fetch into a plain 0.
    await run(
      view,
      `document.body.append(Object.assign(document.createElement('iframe'), { src: 'http://${room}' }))
       new WebSocket('ws://${room}')
       fetch('http://${room}', { mode: 'no-cors' }).catch(() => 0)`,
    )
    await run(view, `location = 'http://${room}'; 0`)
    pages.inwards = `http://${room}/`
    await view.loadUrl(`${address}/inwards`, 's2')
    expect(told.at(-1)).toContain('fail s2')
    // Brings back an ordinary page, in whose body the next round puts its frame.
    await view.loadUrl(`${address}/plain`, 's3')
  }
  expect(connections).toBe(0)
  secret.close()
})

test('a page of this machine opens under a grant for its origin alone', async () => {
  const own = `http://127.0.0.1:${port}`
  // Has a partition of its own, apart from the one the other tests share.
  const { view, told } = openView({ exactOriginGrant: makeBrowserExactOriginGrant(own) }, 'granted')
  await view.loadUrl(`${own}/plain`, 's1')
  expect(told.at(-1)).toBe('ok s1 Plain')
  expect(await run(view, `fetch("http://127.0.0.1:${port + 1}").catch(() => "refused")`)).toBe('refused')
})

test('code runs in a page of the strictest kind, at its bounds, and its failures come back', async () => {
  const { view } = openView()
  await view.loadUrl(`${address}/strict`, 's1')
  expect(await run(view, 'globalThis.mine = [document.title]; mine')).toEqual(['Strict'])
  // Globals outlive the call that set them as long as the document stays.
  expect(await run(view, 'mine')).toEqual(['Strict'])
  // An element's prototype is not the plain object's, so it is refused rather than written as an
  // empty record.
  expect(await run(view, 'document.body')).toBe('unsupported_result')
  expect(await run(view, '"x".repeat(1048574)')).toHaveLength(1_048_574)
  expect(await run(view, '"x".repeat(1048575)')).toBe('result_too_large')
  await expect(view.executeScript('throw new TypeError("no")')).rejects.toThrow('no')
})

test('pictures need no window; a page without end can be ended; a crash is told once', async () => {
  const { view, told } = openView()
  await view.loadUrl(`${address}/plain`, 's1')
  view.setBounds({ x: 10.5, y: 0.4, width: 99.5, height: 50 })
  const picture = Buffer.from(await view.capturePagePng())
  // A PNG stores its width at byte 16 and its height at byte 20, both big-endian. The width of
  // 99.5 comes out as 100 whole pixels.
  expect([picture.readUInt32BE(16), picture.readUInt32BE(20)]).toEqual([100, 50])
  const endless = view.executeScript('for (;;);')
  view.destroy()
  // The rejection is awaited together with the closing; were it looked at afterwards, it could
  // meanwhile count as unhandled.
  await Promise.all([view.whenDestroyed(), expect(endless).rejects.toThrow()])
  // An end that was asked for is not an unexpected one.
  expect(told).not.toContain('gone')

  const crashing = openView()
  await crashing.view.loadUrl(`${address}/plain`, 's1')
  // Not awaited, as the test waits for the event of the crash instead.
  void crashing.view.loadUrl('chrome://crash', 's2')
  await expect.poll(() => crashing.told).toContain('gone')
  crashing.view.destroy()
  await crashing.view.whenDestroyed()
  // Counted after destroy, so that closing a crashed view is seen to add no second report.
  expect(crashing.told.filter((line) => line === 'gone')).toHaveLength(1)
})
