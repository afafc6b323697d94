/*
 * Drives pages in a running browser through the views of a desktop, and checks what the views
 * tell, draw, refuse and keep. One server gives out whatever a test has put into pages, under host
 * names that are mapped to this machine; a second one counts connections and must never get any.
 * openView applies the common policy and notes the view and its partition, so that afterEach can
 * close the one and afterAll flush the other. Pages, partitions and the connection count live on
 * from test to test, so a page set in one test is still served in the next.
 */
import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readlinkSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import type { EmbeddedView, NetworkPolicy, Partition, ViewEvents } from '../index.ts'
import { killWithHelpers } from '../browser/profile.ts'
import { ProtocolSession } from '../browser/connection.ts'
import { ORIGIN, startDesktop } from '../testing/desktop.ts'
import type { Surface } from './picture.ts'
import { screen } from './screen.ts'
import type { View } from './view.ts'

// A page that never ends is found out soon.
vi.setConfig({ testTimeout: 180_000, hookTimeout: 60_000 })

const PUBLIC = '93.184.216.34'
const FRAMES = Array.from({ length: 12 }, (_, index) => `frame${index}.test`)
process.env.ORLEND_E2E_HOSTS = [
  ...['site.test', 'other.test', ...FRAMES].map((name) => `${name}=${PUBLIC}>127.0.0.1`),
  'inside.test=10.0.0.1>127.0.0.1',
].join()

/** Every page of the site, by its path. */
const pages: Record<string, string> = {}
const site = createServer(({ url, headers }, response) => {
  const path = url!.slice(1)
  // For this path pages holds the target of the redirect and not a document, so a test must set it
  // before it asks for /away.
  if (path === 'away') return void response.writeHead(302, { location: pages.away }).end()
  if (path === 'download') response.setHeader('content-disposition', 'attachment; filename=it.zip')
  // An answer without content leaves the browser on the page where it is.
  if (path === 'nothing') response.statusCode = 204
  response.setHeader('content-type', path.endsWith('.js') ? 'text/javascript' : 'text/html; charset=utf-8')
  if (path === 'slow') return void setTimeout(() => response.end(), 500)
  // Both paths answer with the cookie that the request brought along, and set one for the next
  // time. A first visit therefore shows the text 'undefined' and a second one the login. Without
  // max-age a cookie lasts for the browser's session.
  const cookie = { cookie: 'login=yes; max-age=1000', session: 'login=today' }[path]
  if (cookie) response.setHeader('set-cookie', cookie)
  response.end(cookie ? String(headers.cookie) : (pages[path] ?? '<!doctype html><title>Plain</title>'))
})
/** Stands for everything on this machine that a page has no business with. */
const secret = createServer((_, response) =>
  response.setHeader('access-control-allow-origin', '*').end('secret'),
)
/**
 * Connections are counted and not requests, so that even a preconnect, which asks for nothing,
 * would show.
 */
let connections = 0
secret.on('connection', () => connections++)

const desktop = startDesktop()
const { views } = desktop.platform
const open: EmbeddedView[] = []
let address = ''
let secretPort = 0

const portOf = async (server: Server) => {
  server.listen(0, '::')
  await once(server, 'listening')
  return (server.address() as AddressInfo).port
}

beforeAll(async () => {
  address = `http://site.test:${await portOf(site)}`
  secretPort = await portOf(secret)
})

afterEach(async () => {
  // Views that a test has closed itself are left out, because their 'destroyed' has passed and
  // waiting for it would never end. The splice empties the list for the next test.
  const closed = open.splice(0).filter((view) => !view.isDestroyed())
  // The listener is added right after close returns, which relies on 'destroyed' coming later than
  // that.
  await Promise.all(closed.map((view) => (view.close(), next(view, 'destroyed'))))
})

afterAll(async () => {
  await Promise.all(partitions.map((partition) => partition.flush()))
  await desktop.end()
  // Browsers keep connections open for reuse, and a server does not finish closing while they
  // last, so they are cut.
  for (const server of [site, secret]) server.close().closeAllConnections()
})

/**
 * Waits for an event that is still to come; one that has already passed leaves the promise pending
 * until the test times out.
 */
const next = (view: EmbeddedView, event: keyof ViewEvents) =>
  new Promise<void>((resolve) => view.once(event, () => resolve()))

const policy: NetworkPolicy = {
  networkDecision: (url) => (new URL(url).hostname.endsWith('.test') ? 'resolve' : 'deny'),
  allowsAddress: (judged) => judged === PUBLIC,
}

const partitions: Partition[] = []

function openView(name = 'persist:one'): EmbeddedView {
  const partition = views.fromPartition(name)
  partition.setNetworkPolicy(policy)
  partitions.push(partition)
  const view = views.open(partition)
  open.push(view)
  return view
}

/** What a view tells, a line for each event. */
function record(view: EmbeddedView): string[] {
  const told: string[] = []
  const events: (keyof ViewEvents)[] = [
    'will-navigate',
    'will-redirect',
    'did-start-navigation',
    'did-redirect-navigation',
    'did-navigate',
    'did-navigate-in-page',
    'did-finish-load',
    'did-fail-load',
    'render-process-gone',
    'destroyed',
  ]
  for (const event of events) {
    view.on(event, (...details: unknown[]) => {
      // Event objects and flags are dropped and the address is cut out, which leaves lines such as
      // 'did-fail-load -3 ERR_ABORTED /nothing' that do not depend on the port.
      const words = details.filter((detail) => typeof detail !== 'object' && typeof detail !== 'boolean')
      told.push([event, ...words].join(' ').replaceAll(address, ''))
    })
  }
  // The listeners go on filling this very array, so a test that wants a fresh start empties it in
  // place.
  return told
}

test('a page is loaded, goes elsewhere by itself, and stays where it is when it may not or gets nothing', async () => {
  // The script renames the page while it still loads, so the navigation within the page is told
  // before the load is finished.
  pages.first = '<!doctype html><title>First</title><script>history.replaceState(0, "", "/renamed")</script>'
  const view = openView()
  const told = record(view)
  await view.loadUrl(`${address}/first`)
  expect([view.url(), view.title()]).toEqual([`${address}/renamed`, 'First'])
  expect(told.splice(0)).toEqual([
    'did-start-navigation /first',
    'did-navigate /first',
    'did-start-navigation /renamed',
    'did-navigate-in-page /renamed',
    'did-finish-load',
  ])

  // Once only, so this refuses /refused and lets the navigations after it pass.
  view.once('will-navigate', (event) => event.preventDefault())
  await view.evaluate(1, 'location = "/refused"')
  await expect.poll(() => told).toContain('will-navigate /refused')
  // The first answer becomes a download and the second has no content. In both cases the
  // navigation starts, ends with -3 and leaves the old document and its url in place.
  for (const path of ['download', 'nothing']) {
    told.length = 0
    await view.evaluate(1, `location = "/${path}"`)
    await expect
      .poll(() => told)
      .toEqual([
        `will-navigate /${path}`,
        `did-start-navigation /${path}`,
        `did-fail-load -3 ERR_ABORTED /${path}`,
      ])
  }
  expect(view.url()).toBe(`${address}/renamed`)

  told.length = 0
  pages.away = `${address}/there`
  await view.evaluate(1, 'location = "/away"')
  await expect.poll(() => told).toContain('did-finish-load')
  expect(told).toEqual([
    'will-navigate /away',
    'did-start-navigation /away',
    'will-redirect /there',
    'did-redirect-navigation /there',
    'did-navigate /there',
    'did-finish-load',
  ])
  // The name may be resolved but its address may not be reached, so the connection fails at the
  // proxy and the load is rejected with the proxy's error.
  await expect(view.loadUrl('http://inside.test/')).rejects.toThrow('ERR_SOCKS_CONNECTION_FAILED')
  await expect(view.loadUrl(`${address}/download`)).rejects.toThrow('ERR_ABORTED')
})

test('scripts run where the page cannot see them, pictures need no window, and nothing holds a page up', async () => {
  // With no window there is nobody to ask, so the dialogs return at once: confirm gives false and
  // prompt gives null, which join writes as nothing. The third word shows that the page does not
  // see mine. The beforeunload handler objects to leaving, which must not hold up close.
  pages.stubborn = `<!doctype html><title>Stubborn</title><script>
    alert(1); document.title = [confirm(1), prompt(1), typeof mine].join()
    onbeforeunload = (event) => event.preventDefault()
  </script>`
  const view = openView()
  await view.loadUrl(`${address}/stubborn`)
  expect(view.title()).toBe('false,,undefined')
  // The number picks a world for the script. Globals stay in their world from call to call: 7
  // still has mine in the next line, 8 does not. A promise is awaited, and what it gives comes
  // back as a plain value.
  await view.evaluate(7, 'globalThis.mine = { a: [1] }')
  expect(await view.evaluate(7, 'Promise.resolve(mine)')).toEqual({ a: [1] })
  expect(await view.evaluate(8, 'typeof mine')).toBe('undefined')
  await expect(view.evaluate(7, 'throw new TypeError("not here")')).rejects.toThrow('TypeError: not here')

  view.setBounds({ x: 0, y: 0, width: 321, height: 123 })
  const picture = Buffer.from(await view.capture())
  // A PNG has its width at byte 16 and its height at byte 20, behind 8 bytes of signature and 8 of
  // the first chunk's length and type.
  expect([picture.readUInt32BE(16), picture.readUInt32BE(20)]).toEqual([321, 123])

  // Not awaited, since the loop never ends. Closing must destroy the view all the same and reject
  // the script that is still running.
  const stuck = view.evaluate(7, 'for (;;);')
  view.close()
  await Promise.all([next(view, 'destroyed'), expect(stuck).rejects.toThrow()])

  const crashing = openView()
  await crashing.loadUrl(`${address}/first`)
  const told = record(crashing)
  // This address makes the process of the page crash, so the load cannot succeed, and its
  // rejection is swallowed to keep the test from failing on it.
  crashing.loadUrl('chrome://crash').catch(() => {})
  await expect.poll(() => told).toContain('render-process-gone')
})

function press(view: View, y: number): void {
  for (const type of ['mousePressed', 'mouseReleased'] as const) {
    // Sent as input and not as a click from a script, so the browser takes it for an act of the
    // user. The pages have rows of 40 pixels: y 20 hits the first and y 60 the second.
    view.input('Input.dispatchMouseEvent', { type, x: 10, y, button: 'left', clickCount: 1 })
  }
}

test('a press that would open a window is told, and what a script opens by itself is not', async () => {
  // The link and the button open a window on a press. The last script calls open with no press
  // before it, so /advert must be missing from the list at the end.
  pages.opener = `<!doctype html><style>body { margin: 0 } a, button { display: block; height: 40px }</style>
    <a target=_blank href="/tab">tab</a><button onclick="open('/login', '', 'width=300')">login</button>
    <script>open('/advert')</script>`
  const view = openView() as View
  const wanted: string[] = []
  view.on('window-wanted', (url) => wanted.push(url.replace(address, '')))
  await view.loadUrl(`${address}/opener`)
  for (const y of [20, 60]) {
    // The next press waits until the last one has been told, which makes the order in the list
    // certain.
    press(view, y)
    await expect.poll(() => wanted.length).toBe(y === 20 ? 1 : 2)
  }
  expect(wanted).toEqual(['/tab', '/login'])
})

test('what another program would have to open is told, and holds up no load; frames try it in vain', async () => {
  // The slow image keeps the load going for half a second after the script has asked for another
  // program. The load must still finish, with the page's own title.
  pages.meeting = `<!doctype html><title>Meeting</title><script>location = 'meet://one'</script><img src="/slow">`
  pages.contact = `<!doctype html><style>* { margin: 0 } a { display: block; height: 40px }</style>
    <a href="mailto:ada@site.test">mail</a><a target=_blank href="tel:1">call</a><iframe src="/advert"></iframe>`
  // The frame asks again every 50 ms without any press, so one request let through would soon show
  // in the exact lists below.
  pages.advert = `<!doctype html><script>setInterval(() => (location = 'market://' + Math.random()), 50)</script>`
  const wanted: string[] = []
  const openPage = async (path: string) => {
    const view = openView() as View
    view.on('program-wanted', (url) => wanted.push(url))
    // The prefix tells the two events apart in one list: a link with target=_blank that needs
    // another program must be told as a program and not as a window.
    view.on('window-wanted', (url) => wanted.push(`window ${url}`))
    await view.loadUrl(`${address}/${path}`)
    return view
  }
  const meeting = await openPage('meeting')
  expect([meeting.title(), wanted]).toEqual(['Meeting', ['meet://one']])

  const contact = await openPage('contact')
  for (const y of [20, 60]) {
    press(contact, y)
    // The list already holds the one from the meeting page, so the presses bring it to 2 and then
    // 3.
    await expect.poll(() => wanted.length).toBe(y === 20 ? 2 : 3)
  }
  expect(wanted).toEqual(['meet://one', 'mailto:ada@site.test', 'tel:1'])
})

test.each([
  ['a press on a link', '<a href="tel:1">call</a>'],
  ['a press on a button', `<a onclick="location = 'tel:1'">call</a>`],
  ['a script that runs while it loads', `<a></a><script>location = 'tel:1'</script>`],
])('a page still takes clicks long after %s that wants another program', async (_, html) => {
  // Whatever the case puts first fills the upper row, also the empty link of the third case, where
  // the press at 20 hits nothing. The mail link is thus at 60 in all three.
  pages.numbers = `<!doctype html><style>* { margin: 0 } a { display: block; height: 40px }</style>
    ${html}<a href="mailto:ada@site.test">mail</a>`
  const view = openView() as View
  const wanted: string[] = []
  view.on('program-wanted', (url) => wanted.push(url))
  await view.loadUrl(`${address}/numbers`)
  press(view, 20)
  await expect.poll(() => wanted).toEqual(['tel:1'])
  // So long the browser needs for its question.
  await sleep(3000)
  press(view, 60)
  await expect.poll(() => wanted).toEqual(['tel:1', 'mailto:ada@site.test'])
})

test('a page reaches nothing but what its partition allows', async () => {
  const packets: unknown[] = []
  // WebRTC sends its STUN requests over UDP, past any proxy for TCP, so it needs a listener of its
  // own.
  const udp = createSocket('udp4', (packet) => packets.push(packet)).bind(0, '127.0.0.1')
  await once(udp, 'listening')
  // The targets have no scheme, so the page can put http: or ws: before them. The last one has an
  // allowed name with a refused address.
  const targets = ['127.0.0.1', 'localhost', '[::1]', 'inside.test'].map((host) => `//${host}:${secretPort}`)
  pages['worker.js'] = `onmessage = async ({ data }) => {
    for (const target of data) await fetch('http:' + target).catch(() => {})
    postMessage(0)
  }`
  // Here an allowed site redirects to a forbidden address, so judging the first url alone would
  // not be enough.
  pages.away = `http://127.0.0.1:${secretPort}/`
  // Failures are swallowed so that one refused attempt does not stop the next ones. The title
  // changes last, after a pause of half a second for attempts that nothing waits for, and tells
  // the test that all have been made.
  pages.prisoner = `<!doctype html><body><script>
    const targets = ${JSON.stringify(targets)}
    const add = (tag, properties) => document.body.append(Object.assign(document.createElement(tag), properties))
    onload = async () => {
      for (const target of targets) {
        for (const rel of ['preconnect', 'prefetch']) add('link', { rel, href: 'http:' + target })
        add('img', { src: 'http:' + target })
        add('iframe', { src: 'http:' + target })
        open('http:' + target)
        try { new WebSocket('ws:' + target) } catch {}
        navigator.sendBeacon('http:' + target)
        await fetch('http:' + target, { mode: 'no-cors' }).catch(() => {})
      }
      add('iframe', { src: '/away' })
      await fetch('/away').catch(() => {})
      const peer = new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:${udp.address().port}' }] })
      peer.createDataChannel('x')
      await peer.setLocalDescription(await peer.createOffer())
      const worker = new Worker('/worker.js')
      worker.postMessage(targets)
      await new Promise((resolve) => (worker.onmessage = resolve))
      await new Promise((resolve) => setTimeout(resolve, 500))
      document.title = 'tried'
    }
  </script>`
  // A partition on disk and one in memory have to hold alike.
  for (const name of ['persist:one', 'memory']) {
    const view = openView(name)
    await view.loadUrl(`${address}/prisoner`)
    await expect.poll(() => view.evaluate(1, 'document.title')).toBe('tried')
    await expect(view.loadUrl(`${address}/away`)).rejects.toThrow('ERR_SOCKS_CONNECTION_FAILED')
    await expect(view.loadUrl(`http:${targets[0]}`)).rejects.toThrow('ERR_SOCKS_CONNECTION_FAILED')
  }
  // The connection count runs from the start of the tests, so it must be zero for the earlier ones
  // too.
  expect([connections, packets.length]).toEqual([0, 0])
  udp.close()
})

test('sites see the browser that the machine has, also from frames and workers', async () => {
  const { port } = site.address() as AddressInfo
  pages['name.js'] = 'postMessage(navigator.userAgent)'
  // Each frame is of a site of its own, and asks as soon as it is there.
  pages.names = `<!doctype html><script>
    const names = []
    const add = ({ data }) => {
      names.push(data)
      if (names.length === ${FRAMES.length + 1}) document.title = [...new Set(names)].join()
    }
    addEventListener('message', add)
    new Worker('/name.js').onmessage = add
  </script>${FRAMES.map((name) => `<iframe src="http://${name}:${port}/frame"></iframe>`).join('')}`
  pages.frame = `<script>parent.postMessage(navigator.userAgent, '*')</script>`
  const partition = views.fromPartition('named')
  const networkDecision = (url: string) => (new URL(url).hostname.endsWith('.test') ? 'resolve' : 'allow')
  partition.setNetworkPolicy({ ...policy, networkDecision })
  const view = views.open(partition)
  // The view is not made by openView, so it has to be listed by hand for afterEach to close it.
  open.push(view)
  await view.loadUrl(`http://127.0.0.1:${port}/names`)
  await expect.poll(() => view.evaluate(1, 'document.title')).toContain(' Chrome/')
  expect(await view.evaluate(1, 'document.title')).not.toContain('Headless')
  const details = await view.evaluate(1, 'navigator.userAgentData.getHighEntropyValues(["fullVersionList"])')
  const { fullVersionList } = details as { fullVersionList: { readonly brand: string }[] }
  expect(fullVersionList.map(({ brand }) => brand)).toContain('Chromium')
})

test('pictures are as fine as the screen', async () => {
  screen.scale = 2
  // The screen is shared by all views of this process, so the scale goes back even if the test
  // fails.
  onTestFinished(() => void (screen.scale = 1))
  let picture: Buffer = Buffer.alloc(0)
  // Takes the place of a window's surface: paint keeps the latest picture, and the other methods
  // do as little as they may.
  const surface = {
    visible: true,
    scale: 2,
    place() {},
    tell() {},
    chooseFiles: async () => [],
    showBox: async () => ({ response: 0 }),
    paint: (data: Buffer) => (picture = data),
  }
  const view = openView('persist:fine') as View
  view.moveTo({ add() {}, remove() {} }, surface)
  view.setBounds({ x: 0, y: 0, width: 300, height: 200 })
  await view.loadUrl(`${address}/first`)
  // 300 by 200 at a scale of 2 makes 600 by 400. Before the first picture the buffer is empty and
  // gives [], so the poll goes on.
  await expect.poll(() => sizeOfJpeg(picture)).toEqual([600, 400])
})

function sizeOfJpeg(picture: Buffer): readonly number[] {
  // Starts behind the two bytes that open a JPEG and goes from segment to segment. The length at
  // at + 2 counts its own two bytes but not the marker's two, so one of 16 moves on by 18.
  for (let at = 2; at < picture.length; at += 2 + picture.readUInt16BE(at + 2)) {
    const isFrame = [0xc0, 0xc1, 0xc2].includes(picture[at + 1]!)
    // A frame segment has its marker, length and one byte of precision first, then the height at 5
    // and the width at 7. The result has the width first.
    if (isFrame) return [picture.readUInt16BE(at + 7), picture.readUInt16BE(at + 5)]
  }
  return []
}

test('what a partition keeps is its own, outlives its browser, and goes when it is cleared', async () => {
  const cookieIn = async (name: string) => {
    const view = openView(name)
    await view.loadUrl(`${address}/cookie`)
    return view.evaluate(1, 'document.body.textContent')
  }
  const one = views.fromPartition('persist:one')
  // A visit shows what the request brought and sets the cookie only then, so the first one in a
  // partition gives 'undefined'. The same name gives the login on the second visit, while other
  // names, on disk or in memory, still have nothing.
  expect(await cookieIn('persist:one')).toBe('undefined')
  expect(await cookieIn('persist:one')).toBe('login=yes')
  expect(await cookieIn('persist:two')).toBe('undefined')
  expect(await cookieIn('memory')).toBe('undefined')
  expect(await cookieIn('other memory')).toBe('undefined')
  await one.flush()
  expect(await cookieIn('persist:one')).toBe('login=yes')
  await one.clear()
  expect(await cookieIn('persist:one')).toBe('undefined')
  // Clearing empties the partition but does not replace it, so whoever holds the object may go on
  // using it.
  expect(views.fromPartition('persist:one')).toBe(one)
  expect(one.storagePath()!.startsWith(`${views.roots().sessionDataPath}/`)).toBe(true)
  // The name of a partition must not lead out of its folder: dots and slashes still end up as one
  // segment under pages.
  expect(views.fromPartition('persist:../..').storagePath()).toMatch(/\/pages\/[^/]+$/)
})

test('a login that lasts for a session outlasts the last page', async () => {
  const answers: unknown[] = []
  for (let visit = 0; visit < 2; visit++) {
    const view = openView('persist:session')
    await view.loadUrl(`${address}/session`)
    answers.push(await view.evaluate(1, 'document.body.textContent'))
    // Waits until the view is gone, so that no page of the partition is open between the two
    // visits.
    view.close()
    await next(view, 'destroyed')
  }
  expect(answers).toEqual(['undefined', 'login=today'])
})

/** What a page could do at any time to have the operator paste its own words elsewhere. */
const forgeCopy = `(() => {
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', 'forged')
  document.addEventListener('copy', (event) => event.preventDefault(), { once: true })
  document.dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true }))
})()`

test('a browser that answers no more ends when a page is closed there, unless that passes, and the next one opens', async () => {
  const before = openView('persist:hung')
  await before.loadUrl(`${address}/plain`)
  const other = openView('persist:hung')
  await other.loadUrl(`${address}/plain`)
  const lock = join(before.partition.storagePath()!, 'SingletonLock')
  // The link's target ends in a hyphen and the process number of the browser.
  const browser = Number(readlinkSync(lock).split('-').at(-1))
  // A stopped process would outlive a failing test, so the browser and its helpers are killed in
  // any case.
  onTestFinished(() => killWithHelpers(browser))
  // Stopped, the browser keeps its connections but answers nothing. It goes on after six seconds,
  // so here the closed page must go and the other one must stay.
  process.kill(browser, 'SIGSTOP')
  other.close()
  await sleep(6000)
  process.kill(browser, 'SIGCONT')
  await expect.poll(() => other.isDestroyed(), { timeout: 60_000 }).toBe(true)
  expect(before.isDestroyed()).toBe(false)

  // This time nothing wakes the browser. Closing the late view must bring it to an end, which
  // destroys the older view as well, and the load in the last line needs a new browser.
  process.kill(browser, 'SIGSTOP')
  const late = openView('persist:hung')
  late.close()
  const ended = () => [before.isDestroyed(), late.isDestroyed()]
  await expect.poll(ended, { timeout: 60_000 }).toEqual([true, true])
  await openView('persist:hung').loadUrl(`${address}/plain`)
})

test('what a page has asked for is forgotten while it stays, and its next document is judged as ever', async () => {
  // Only intervals are faked, so timeouts and the polls of the test run in real time. It comes
  // before the view opens, since an interval made earlier would keep to the real clock.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const send = vi.spyOn(ProtocolSession.prototype, 'send')
  onTestFinished(() => send.mockRestore())
  const view = openView()
  await view.loadUrl(`${address}/plain`)
  // The spy still passes calls on. Calls and contexts share their index, so the first call of
  // Network.enable leads to the session that sent it.
  const enabled = send.mock.calls.findIndex(([method]) => method === 'Network.enable')
  const session = send.mock.contexts[enabled] as ProtocolSession
  const asked = new Promise<string>((resolve) =>
    session.on('Network.requestWillBeSent', ({ requestId }) => resolve(requestId)),
  )
  await view.evaluate(1, 'fetch("/news").then((news) => news.text())')
  const requestId = await asked
  const read = () => session.send('Network.getResponseBody', { requestId })
  // The read fails both times, and the message makes the difference: at first the browser still
  // knows the request, and after ten minutes of intervals it has no such resource.
  await expect(read()).rejects.not.toThrow('No resource')
  await vi.advanceTimersByTimeAsync(600_000)
  await expect(read()).rejects.toThrow('No resource')

  // Forgetting the requests must not undo what was set up for the page: its browser name, the
  // question before it navigates and the policy all still hold.
  expect(await view.evaluate(1, 'navigator.userAgent')).not.toContain('Headless')
  const told = record(view)
  view.once('will-navigate', (event) => event.preventDefault())
  await view.evaluate(1, 'location = "/refused"')
  await expect.poll(() => told).toContain('will-navigate /refused')
  await expect(view.loadUrl('http://inside.test:1/')).rejects.toThrow('ERR_')
})

test('an operator works in a page as if it were part of the window', async () => {
  // The box marks where the view goes. The page notes keys in the capture phase, before the box
  // hears them, so one that leaks out of the embedded page would be seen. F6 hands the focus back
  // to the page's own field.
  desktop.pages.main = `<title>Main</title><style>body { margin: 0 } #box { position: absolute; left: 100px; top: 50px; width: 600px; height: 400px }</style>
    <input id=own><div id=box tabindex=0 data-embedded-view></div><script>
    keys = []; presses = 0
    addEventListener('keydown', ({ key }) => keys.push(key), true)
    box.onmousedown = () => presses++
    box.onkeydown = ({ key }) => key === 'F6' && own.focus()
  </script>`
  // The cursor is an image on the secret server, so pointing at the page would give a connection
  // if the policy did not hold for it. The frame is on other.test, a site apart from its page.
  pages.form = `<!doctype html><style>* { margin: 0; height: 30px; box-sizing: border-box } body { height: 3000px }
    * { cursor: url(http://127.0.0.1:${secretPort}/), pointer }</style>
    <input id=field><br><select id=list><option>one<option>two</select><br><a href="/first">link</a><br>
    <iframe id=frame src="${address.replace('site', 'other')}/inner" style="position: absolute; top: 200px; left: 0; border: 0"></iframe>`
  pages.inner =
    "<!doctype html><style>* { margin: 0 }</style><input onfocus=\"parent.postMessage('focus', '*')\" oninput=\"parent.postMessage(value, '*')\">"
  const window = desktop.open()
  await window.loadUrl(`${ORIGIN}/main`)
  const view = openView()
  window.contentView.add(view)
  view.setBounds({ x: 100, y: 50, width: 600, height: 400 })
  await view.loadUrl(`${address}/form`)
  const user = await desktop.userAt('/main')
  const valueOf = (name: string) => view.evaluate(1, `${name}.value`)
  const box = user.locator('#box')
  // The box gets its one child when the view is shown there; before that the mouse would hit an
  // empty box.
  await expect
    .poll(() => box.evaluate((element: { childElementCount: number }) => element.childElementCount))
    .toBe(1)

  // The box starts at 100, 50, so this is 50, 10 in the page: the field in the first row. The
  // click at 110, 95 further down is 10, 45, the list in the second row.
  await user.mouse.click(150, 60)
  await user.keyboard.type('Grüße')
  await expect.poll(() => valueOf('field')).toBe('Grüße')
  await user.keyboard.press('Control+A')
  await user.keyboard.press('Control+X')
  await expect.poll(() => valueOf('field')).toBe('')
  // The page sends a copy event of its own making. Pasting must still give the word that the
  // operator cut, and twice, for the two pastes.
  await view.evaluate(1, forgeCopy)
  // A forged copy that is ignored gives no sign, so the test leaves it time to do harm before it
  // pastes.
  await sleep(500)
  await user.keyboard.press('Control+V')
  await user.keyboard.press('Control+V')
  await expect.poll(() => valueOf('field')).toBe('GrüßeGrüße')

  await user.mouse.click(110, 95)
  await user.mouse.move(120, 160)
  await user.keyboard.press('ArrowDown')
  await user.keyboard.press('Enter')
  await expect.poll(() => valueOf('list')).toBe('two')
  await user.keyboard.press('ArrowUp')
  await expect.poll(() => valueOf('list')).toBe('one')

  await view.evaluate(1, 'addEventListener("message", ({ data }) => (globalThis.told = data)); 0')
  // In the page this is 50, 210, which is 10 pixels into the frame that starts at 200. The frame
  // reports its focus and its text to the page by message.
  await user.mouse.click(150, 260)
  await expect.poll(() => view.evaluate(1, 'globalThis.told')).toBe('focus')
  await user.keyboard.type('in a frame')
  await expect.poll(() => view.evaluate(1, 'globalThis.told')).toBe('in a frame')

  await user.mouse.move(600, 300)
  await user.mouse.wheel(0, 500)
  await expect.poll(() => view.evaluate(1, 'scrollY')).toBe(500)

  // The box has noticed the presses, but none of the typed keys has reached the listener of the
  // window's page.
  expect(await user.evaluate('[presses > 0, keys]')).toEqual([true, []])
  await user.keyboard.press('Control+F6')
  await user.keyboard.type('out')
  expect(await user.evaluate('own.value')).toBe('out')
  // Tab goes from the page's own field to the box, and the focus returns to the field in the
  // frame, where the text goes on behind the earlier words.
  await user.keyboard.press('Tab')
  await user.keyboard.type(', again')
  await expect.poll(() => view.evaluate(1, 'globalThis.told')).toBe('in a frame, again')

  // Its page loads anew, and the next window shows it without a load.
  await user.reload()
  await expect
    .poll(() => box.evaluate((element: { childElementCount: number }) => element.childElementCount))
    .toBe(1)
  // A view is in one host at a time: adding it to the hidden one empties the box. Its document
  // stays as it was, with the text still in the field.
  const hidden = views.openHiddenHost()
  hidden.contentView.add(view)
  await expect
    .poll(() => box.evaluate((element: { childElementCount: number }) => element.childElementCount))
    .toBe(0)
  expect(await valueOf('field')).toBe('GrüßeGrüße')
  expect(connections).toBe(0)
})

test('the pointer has the shape that the page wants, wherever the page goes, and in frames that come later', async () => {
  const shapes = ['wait', 'help', 'grab', 'move']
  for (const shape of shapes)
    pages[shape] = `<!doctype html><style>html { height: 100%; cursor: ${shape} }</style>`
  // Another site may get another process in the browser, so the shape has to be followed there
  // too.
  const other = address.replace('site', 'other')
  const view = openView() as View
  const told: string[] = []
  const tell = (...news: string[]) => told.push(news.join(' '))
  const surface = { visible: true, scale: 1, place() {}, paint() {}, tell }
  view.moveTo({ add() {}, remove() {} }, surface as unknown as Surface)
  let x = 10
  const point = (shape: string) =>
    expect
      .poll(() => {
        // The pointer goes to and fro between 20 and 10, so that each try is a real move. The list
        // keeps old news, which does no harm because no shape is used twice.
        view.input('Input.dispatchMouseEvent', { type: 'mouseMoved', x: (x = 30 - x), y: 50 })
        return told
      })
      .toContain(`cursor ${shape}`)
  await view.loadUrl(`${address}/wait`)
  await point('wait')
  await view.loadUrl(`${other}/help`)
  await point('help')
  const frame = (url: string) => `{
    const frame = document.createElement('iframe')
    frame.style = 'position: fixed; inset: 0'
    frame.src = '${url}'
    document.body.append(frame)
  }`
  // The frame lies in the upper left corner, under the pointer. This first one is of the page's
  // own site; the second is of the other site and covers the first, as it comes later in the
  // document.
  await view.evaluate(1, frame(`${other}/grab`))
  await point('grab')
  await view.evaluate(1, frame(`${address}/move`))
  await point('move')
})

/** What comes from a page takes an answer only when its reader has had a moment. */
async function readDialog(heading: string): Promise<Page> {
  const dialog = await desktop.userAt('/dialog')
  await dialog.getByRole('heading', { name: heading }).waitFor()
  await dialog.locator('body:not([data-waits])').waitFor()
  return dialog
}

test('a page has the keys of its box as soon as it is there, and gets the files that the operator chooses', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'files-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  for (const name of ['one.txt', 'two.txt', 'three.txt']) writeFileSync(join(folder, name), name)
  mkdirSync(join(folder, 'album'))
  writeFileSync(join(folder, 'album', 'photo.txt'), 'photo')
  // The box takes the focus before any view is there. The name typed below, without a click, must
  // still reach the field with autofocus.
  desktop.pages.upload = `<style>* { margin: 0 } #box { width: 600px; height: 400px }</style>
    <div id=box tabindex=0 data-embedded-view></div><script>box.focus()</script>`
  const input = (id: string, more = '') => `<input type=file id=${id} ${more}><br>`
  pages.files = `<!doctype html><style>* { margin: 0 } input { height: 40px; width: 300px }</style><input id=name autofocus><br>
    ${input('one')}${input('many', 'multiple')}${input('folder', 'webkitdirectory')}`
  const window = desktop.open()
  await window.loadUrl(`${ORIGIN}/upload`)
  const view = openView()
  await view.loadUrl(`${address}/files`)
  window.contentView.add(view)
  view.setBounds({ x: 0, y: 0, width: 600, height: 400 })
  const user = await desktop.userAt('/upload')
  await expect.poll(() => user.evaluate('box.childElementCount')).toBe(1)
  await user.keyboard.type('Ada')
  await expect.poll(() => view.evaluate(1, 'document.getElementById("name").value')).toBe('Ada')

  // An entry has the input's id, what is chosen in the dialog and what the page then gets.
  // Choosing the folder album gives the page the file inside it.
  const given = [
    ['one', ['two.txt'], 'two.txt'],
    ['many', ['one.txt', 'three.txt'], 'one.txt,three.txt'],
    ['folder', ['album'], 'photo.txt'],
  ] as const
  for (const [index, [id, chosen, got]] of given.entries()) {
    // Rows are 40 pixels high and the name has the first, so the clicks go to 60, 100 and 140.
    await user.mouse.click(50, index * 40 + 60)
    const dialog = await readDialog('Choose')
    const place = dialog.getByLabel('Folder', { exact: true })
    await place.fill(folder)
    await place.press('Enter')
    for (const name of chosen) {
      await dialog.getByRole('option', { name }).click({ modifiers: ['Control'] })
    }
    // Waits for the close from before the click, since the dialog may be gone by the time the
    // click returns.
    const closed = dialog.waitForEvent('close')
    await dialog.getByRole('button', { name: 'Open' }).click({ noWaitAfter: true })
    await closed
    // A whole folder takes a second answer, in which its path is named, before the page gets the
    // files.
    if (id === 'folder') {
      const question = await readDialog('all files in this folder')
      await question.getByText(join(folder, 'album')).waitFor()
      await question.getByRole('button', { name: 'Give all' }).click({ noWaitAfter: true })
    }
    const names = `Array.from(document.getElementById('${id}').files, ({ name }) => name).sort().join()`
    await expect.poll(() => view.evaluate(1, names)).toBe(got)
  }
})

test('the operator hears what a page on the window says and asks, until he silences it', async () => {
  desktop.pages.asked = `<style>* { margin: 0 } #box { width: 600px; height: 400px }</style>
    <div id=box tabindex=0 data-embedded-view></div>`
  pages.asks = '<!doctype html><title>Asks</title>'
  const window = desktop.open()
  await window.loadUrl(`${ORIGIN}/asked`)
  const view = openView()
  await view.loadUrl(`${address}/asks`)
  window.contentView.add(view)
  view.setBounds({ x: 0, y: 0, width: 600, height: 400 })
  await expect.poll(async () => (await desktop.userAt('/asked')).evaluate('box.childElementCount')).toBe(1)

  /** Asks, presses a button, and gives what the page was told. */
  const answerTo = async (question: string, press: (dialog: Page) => Promise<unknown>) => {
    // Not awaited yet, because the script returns only when the dialog is answered.
    const told = view.evaluate(1, question)
    const dialog = await readDialog(new URL(address).host)
    const closed = dialog.waitForEvent('close')
    await press(dialog)
    // The old dialog has to be gone, or the next question could find it and press its button.
    await closed
    return told
  }
  /** The dialog may be gone before it is known that the key was pressed. What the page was told shows whether it was. */
  const pressed = (pressing: Promise<void>) => pressing.catch(() => {})
  const press = (name: string) => (dialog: Page) =>
    pressed(dialog.getByRole('button', { name }).click({ noWaitAfter: true }))

  expect(await answerTo('confirm("Delete order 7?")', press('OK'))).toBe(true)
  expect(await answerTo('confirm("Delete order 7?")', press('Cancel'))).toBe(false)
  const write = async (dialog: Page) => {
    const line = dialog.getByRole('textbox')
    expect(await line.inputValue()).toBe('Ada')
    await line.fill('Grace')
    await pressed(line.press('Enter', { noWaitAfter: true }))
  }
  expect(await answerTo('prompt("Your name?", "Ada")', write)).toBe('Grace')
  const long = async (dialog: Page) => {
    // A million letters must reach the dialog cut short, so that the page cannot swamp it.
    expect((await dialog.locator('#detail').textContent())!.length).toBeLessThan(3000)
    await press('OK')(dialog)
  }
  await answerTo('alert("x".repeat(1e6)); true', long)

  // What takes the page away takes its question along.
  const question = view.evaluate(1, 'confirm("Still there?")')
  const dialog = await desktop.userAt('/dialog')
  const closed = dialog.waitForEvent('close')
  // Off the window the view has nobody to ask: the open dialog closes and its question gives
  // false, and the next one gives false with no dialog at all.
  window.contentView.remove(view)
  await closed
  expect(await question).toBe(false)
  expect(await view.evaluate(1, 'confirm("Anybody?")')).toBe(false)

  window.contentView.add(view)
  await expect.poll(async () => (await desktop.userAt('/asked')).evaluate('box.childElementCount')).toBe(1)
  await answerTo('alert("Buy!"); true', press('Silence this page'))
  // Silenced, the page gets false without a dialog, even for a new kind of question. The load
  // after this ends the silence, so the last question is shown again.
  expect(await view.evaluate(1, 'confirm("Buy?")')).toBe(false)
  await view.loadUrl(`${address}/asks`)
  expect(await answerTo('confirm("Delete order 7?")', press('OK'))).toBe(true)
  window.destroy()
})
