/*
 * Runs windows against a real browser and checks what the platform reports about loading, closing,
 * crashes, permissions and the console. A test puts HTML into `pages` under a name, opens a window
 * and loads that name below `ORIGIN`; `desktop.userAt` then finds the same page for acting as its
 * user or looking inside. Most of the tests share one desktop, so its handlers and pages outlive a
 * test while its windows do not. Since events arrive from another process, expectations are mostly
 * polled, and listeners have to be in place before the step that sets them off.
 */
import { EventEmitter, once } from 'node:events'
import { createServer as createHttpServer } from 'node:http'
import { type AddressInfo, createServer } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, afterEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import type { ContentsEvents, DesktopWindow } from './index.ts'
import { Contents } from './page/contents.ts'
import { next, ORIGIN, startDesktop } from './testing/desktop.ts'

const desktop = startDesktop()
const { pages, platform } = desktop
// `destroy` emits no 'close', so a listener that holds a window back cannot keep it open into the
// next test.
afterEach(() => {
  for (const window of platform.windows()) window.destroy()
})
afterAll(() => desktop.end())

const NAVIGATION = [
  'will-navigate',
  'did-start-loading',
  'did-start-navigation',
  'will-redirect',
  'did-navigate',
  'did-finish-load',
  'did-fail-load',
  'did-stop-loading',
] satisfies (keyof ContentsEvents)[]

/**
 * Hears only what comes after the call. Tests that want nothing of the first load call it once
 * that load has stopped.
 */
function record({ contents }: DesktopWindow): string[] {
  const seen: string[] = []
  for (const name of NAVIGATION) contents.on(name, () => seen.push(name))
  return seen
}

/**
 * The steps of a load that the program asks for. One that the page starts itself has
 * 'will-navigate' before them.
 */
const LOAD = [
  'did-start-loading',
  'did-start-navigation',
  'did-navigate',
  'did-finish-load',
  'did-stop-loading',
]

describe('navigation', () => {
  test('tells its steps in order, the calls of the page after the commit', async () => {
    pages.early = '<script>desktop.send("early")</script>'
    const window = desktop.open()
    const seen = record(window)
    platform.channels.on('early', ({ sender }) => seen.push(`call from ${sender.url()}`))
    await window.loadUrl(`${ORIGIN}/early`)
    await expect.poll(() => seen).toHaveLength(6)
    // The first three steps end with 'did-navigate'. The page's call has to come after it, so that
    // `sender.url()` already names the new page, and here comes before the load is finished.
    expect(seen).toEqual([...LOAD.slice(0, 3), `call from ${ORIGIN}/early`, ...LOAD.slice(3)])
  })

  test('of the page’s own can be refused, and nothing more follows', async () => {
    pages.links = '<a href="two">two</a>'
    pages.two = 'two'
    const window = desktop.open()
    // Both are awaited because 'did-stop-loading' may still be outstanding when `loadUrl` is done,
    // and would end up in the record below.
    await Promise.all([next(window.contents, 'did-stop-loading'), window.loadUrl(`${ORIGIN}/links`)])
    const seen = record(window)
    // Registered after `record`, so the event's name is noted before its address. With `once` only
    // the first click is refused, and the second one goes through.
    window.contents.once('will-navigate', (event, url) => {
      seen.push(url)
      event.preventDefault()
    })
    const page = await desktop.userAt('/links')
    await page.click('a', { noWaitAfter: true })
    await expect.poll(() => seen).toHaveLength(2)
    // The poll ends as soon as there are two entries. Only waiting on can show that no third one
    // follows.
    await sleep(500)
    expect(seen).toEqual(['will-navigate', `${ORIGIN}/two`])
    expect(window.contents.url()).toBe(`${ORIGIN}/links`)

    await page.click('a')
    // The first two entries belong to the refused click.
    await expect.poll(() => seen.slice(2)).toEqual(['will-navigate', ...LOAD])
    expect(window.contents.url()).toBe(`${ORIGIN}/two`)
  })

  test('to where nobody answers fails', async () => {
    const window = desktop.open()
    const seen = record(window)
    await expect(window.loadUrl('http://127.0.0.1:9/')).rejects.toThrow(/did not load/)
    await expect.poll(() => seen.slice(-2)).toEqual(['did-fail-load', 'did-stop-loading'])
    expect(seen).not.toContain('did-navigate')
    await expect(window.loadUrl('no address')).rejects.toThrow(/did not load/)

    const early = desktop.open()
    const load = early.loadUrl(`${ORIGIN}/early`)
    // The window goes while it is still opening. The pending load has to fail then, not hang.
    early.destroy()
    await expect(load).rejects.toThrow(/the window is gone/)
  })
})

test('a load that the browser drops on the way is asked for again', async () => {
  const window = desktop.open()
  await window.opened()
  const page = await desktop.userAt('/?title=Test')
  const session = await page.context().newCDPSession(page)
  // The first request gets no answer and the page is told to stop, which drops the load; the
  // second is answered. `requests` is declared further down, but no request arrives before that
  // line has run.
  const answers = createHttpServer((_, response) => {
    if (++requests === 1) void session.send('Page.stopLoading')
    else response.end('here')
  }).listen(0, '127.0.0.1')
  let requests = 0
  await once(answers, 'listening')
  const seen = record(window)
  await window.loadUrl(`http://127.0.0.1:${(answers.address() as AddressInfo).port}/`)
  expect([requests, await page.textContent('body')]).toEqual([2, 'here'])
  // One set of steps for two requests: the repetition does not show in the events.
  await expect.poll(() => seen).toEqual(LOAD)
  answers.close()
})

test('a window leaves room for its title, also where it should be higher', async () => {
  const small = startDesktop()
  // A desktop of its own, because the screen is set by a switch that has to be there before the
  // window opens.
  small.platform.app.appendSwitch('screen-info', '{900x600}')
  const window = small.open({ width: 800, height: 590, minHeight: 580 })
  small.pages.small = 'small'
  await window.loadUrl(`${ORIGIN}/small`)
  const page = await small.userAt('/small')
  const size = () => page.evaluate('[outerWidth, outerHeight]')
  // Of the screen's 600 in height, 40 are kept for the title, which leaves 560. That limit wins
  // over the wanted 590 and even over the minimum of 580. The width of 800 fits into 900 and
  // stays.
  await expect.poll(size).toEqual([800, 560])
  await small.end()
})

test('a page opens no windows: the handler is told instead', async () => {
  // The paragraph around the last link stops the click from bubbling, so a listener further up
  // that waits for bubbling would miss it. The link must be reported all the same.
  pages.opener =
    '<a id=blank target=_blank href="https://example.org/a">a</a> <a id=plain href="https://example.org/b">b</a>' +
    '<p onclick="event.stopPropagation()"><a id=kept target=_blank href="https://example.org/d">d</a></p>'
  const window = desktop.open()
  await window.loadUrl(`${ORIGIN}/opener`)
  const asked: string[] = []
  // `isPressed` tells a user's click from a script: the call of `window.open` below gives false,
  // the four clicks give true.
  window.contents.setWindowOpenHandler(({ url, isPressed }) => asked.push(`${url} ${isPressed}`))
  const page = await desktop.userAt('/opener')
  expect(await page.evaluate('window.open("https://example.org/c")')).toBeNull()
  await page.click('#blank')
  await page.click('#plain', { modifiers: ['Control'] })
  await page.click('#plain', { button: 'middle' })
  await page.click('#kept')
  await expect
    .poll(() => asked)
    .toEqual(
      ['c false', 'a true', 'b true', 'b true', 'd true'].map((request) => `https://example.org/${request}`),
    )
  // The addresses went to the handler alone; no page in the browser has opened one of them.
  expect(
    page
      .context()
      .pages()
      .filter((open) => open.url().includes('example.org')),
  ).toEqual([])

  // A link that is dropped would open one too.
  const drop = `(() => {
    const dataTransfer = new DataTransfer()
    dataTransfer.setData('text/uri-list', 'https://example.org/e')
    return document.body.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }))
  })()`
  // `dispatchEvent` returns false when a listener has prevented the default of a cancelable event,
  // here the opening of the dropped link.
  expect(await page.evaluate(drop)).toBe(false)
})

test('no key brings up the browser behind a page, unless the page has a use for it', async () => {
  // The listener sits on the window in the capture phase, so it sees the keys of both fields
  // although the paragraph stops bubbling. It reads `defaultPrevented` in a timeout, after the
  // other listeners have had their turn.
  pages.keys = `<input id=plain><p><input id=kept></p><script>
    const seen = []
    document.querySelector('p').onkeydown = (event) => event.stopPropagation()
    addEventListener('keydown', (event) => setTimeout(() => seen.push(event.key + event.defaultPrevented)), true)
  </script>`
  await desktop.open().loadUrl(`${ORIGIN}/keys`)
  const page = await desktop.userAt('/keys')
  const command = process.platform === 'darwin' ? 'Meta' : 'Control'
  for (const field of ['#plain', '#kept']) {
    await page.focus(field)
    await page.keyboard.press('s')
    await page.keyboard.press(`${command}+s`)
    await page.keyboard.press('F3')
  }
  // A plain letter and the modifier by itself keep their effect; the shortcut and F3 lose theirs.
  // The four entries come once for each field.
  const expected = ['sfalse', `${command}false`, 'strue', 'F3true']
  await expect.poll(() => page.evaluate('seen')).toEqual([...expected, ...expected])
})

describe('closing', () => {
  test('by the user can be held back and repeated', async () => {
    pages.kept = 'kept'
    const window = desktop.open()
    await window.loadUrl(`${ORIGIN}/kept`)
    const closes = vi.fn()
    // Only the first attempt is refused. The second listener stays and counts both.
    window.once('close', (event) => event.preventDefault())
    window.on('close', closes)
    const page = await desktop.userAt('/kept')
    // Playwright dismisses dialogs itself when nobody listens. The empty listener leaves them to
    // the platform.
    page.on('dialog', () => {})
    await page.close({ runBeforeUnload: true })
    await expect.poll(() => closes.mock.calls.length).toBe(1)
    // Time for a wrongly continued closing to take effect, since there is no event to wait for
    // when nothing happens.
    await sleep(200)
    expect(window.isDestroyed()).toBe(false)
    expect(await page.evaluate('document.body.textContent')).toBe('kept')

    await page.close({ runBeforeUnload: true })
    await expect.poll(() => window.isDestroyed()).toBe(true)
    await expect.poll(() => page.isClosed()).toBe(true)
    expect(closes).toHaveBeenCalledTimes(2)
  })

  test('a reload is no closing', async () => {
    pages.again = '<button onclick="location.reload()">again</button>'
    const window = desktop.open()
    await Promise.all([next(window.contents, 'did-stop-loading'), window.loadUrl(`${ORIGIN}/again`)])
    const closes = vi.fn()
    window.on('close', closes)
    const seen = record(window)
    window.contents.reload()
    await expect.poll(() => seen).toEqual(LOAD)
    const page = await desktop.userAt('/again')
    await page.click('button', { noWaitAfter: true })
    // The program's reload had no 'will-navigate'; the same reload from within the page does, as
    // the page has started it.
    await expect.poll(() => seen.slice(LOAD.length)).toEqual(['will-navigate', ...LOAD])
    expect(closes).not.toHaveBeenCalled()
  })

  test.each([
    ['a page, and the second is dropped', `${ORIGIN}/again`, ['did-navigate', 'did-finish-load']],
    ['the blank page, behind which the first page hangs', 'blank', ['Page.stopLoading']],
  ])('of two loads in a row the first may come through: %s', async (_, first, expected) => {
    const seen: string[] = []
    const post = (method: string) => method === 'Page.stopLoading' && seen.push(method)
    // Stands in for the browser's session: `send` answers everything with an empty object, and
    // `post` notes only the request to stop loading. Events are emitted by hand, which fixes an
    // order that a real browser produces only by chance.
    const session = Object.assign(new EventEmitter(), { send: async () => ({}), post })
    const host = { schemes: { names: () => [], fromBrowser: (url: string) => url }, committed() {} }
    const contents = new Contents({} as DesktopWindow, host as never, undefined)
    await contents.attach({ id: 'main', session, address: 'blank' } as never)
    for (const event of ['did-navigate', 'did-finish-load'] as const)
      contents.on(event, () => seen.push(event))
    // Both navigations start before either commits, with the keys `first` and `second` as their
    // loader ids. Only the first is then committed. If it is a real page it counts as loaded; if
    // it is the blank page, the sole reaction is 'Page.stopLoading'.
    for (const [loaderId, url] of Object.entries({ first, second: `${ORIGIN}/again` })) {
      session.emit('Page.frameStartedNavigating', {
        frameId: 'main',
        url,
        loaderId,
        navigationType: 'reload',
      })
    }
    session.emit('Page.frameNavigated', { frame: { url: first, loaderId: 'first' } })
    session.emit('Page.loadEventFired')
    expect(seen).toEqual(expected)
  })

  test('destroy takes effect at once, and says when no window is left', async () => {
    pages.last = 'last'
    const window = desktop.open()
    await window.loadUrl(`${ORIGIN}/last`)
    const page = await desktop.userAt('/last')
    // Chromium lets a page ask before it is left only once the user has interacted with it. The
    // click puts the page into that state.
    await page.click('body')
    page.on('dialog', () => {})
    const seen: string[] = []
    window.on('close', () => seen.push('close'))
    window.on('closed', () => seen.push('closed'))
    window.contents.on('destroyed', () => seen.push('destroyed'))
    platform.app.once('window-all-closed', () => seen.push('all'))
    window.destroy()
    // Checked without any wait, so all of this has to happen inside `destroy`. 'close' is missing
    // because nobody is asked, and 'all' comes last, after the window has left the list.
    expect([window.isDestroyed(), platform.windows(), seen]).toEqual([
      true,
      [],
      ['destroyed', 'closed', 'all'],
    ])
    expect(() => window.contents.send('late')).toThrow(/gone/)
    await expect.poll(() => page.isClosed()).toBe(true)
  })
})

test('a page whose process has died comes back with a reload, as the same contents', async () => {
  pages.crash = '<script>desktop.send("alive")</script>'
  const window = desktop.open()
  const alive = vi.fn()
  platform.channels.on('alive', ({ sender }) => alive(sender))
  await window.loadUrl(`${ORIGIN}/crash`)
  const gone = new Promise((resolve) => window.contents.once('render-process-gone', resolve))
  const page = await desktop.userAt('/crash')
  // The navigation ends in the crash, so its failure is expected and ignored.
  page.goto('chrome://crash').catch(() => {})
  expect(await gone).toMatchObject({ reason: expect.any(String), exitCode: expect.any(Number) })
  expect(window.isDestroyed()).toBe(false)
  // Must not throw: the contents outlive their process. Only after `destroy` does sending fail.
  window.contents.send('into the void')
  window.contents.reload()
  // The script calls once for each load, so the second call proves that the reload ran the page
  // again.
  await expect.poll(() => alive.mock.calls).toEqual([[window.contents], [window.contents]])
})

test('a page that dies before it has loaded is still loaded, by a reload', async () => {
  // Accepts connections and never answers. The image therefore keeps the page from finishing its
  // load before it is crashed.
  const silent = createServer().listen(0, '127.0.0.1')
  await once(silent, 'listening')
  pages.dying = `<img src="http://127.0.0.1:${(silent.address() as AddressInfo).port}/">`
  const window = desktop.open()
  const load = window.loadUrl(`${ORIGIN}/dying`)
  window.contents.once('render-process-gone', () => {
    // Replaced before the reload, so that the second attempt has no image to wait for and the
    // original `load` can be fulfilled.
    pages.dying = 'well'
    window.contents.reload()
  })
  const page = await desktop.userAt('/dying')
  const session = await page.context().newCDPSession(page)
  session.send('Page.crash').catch(() => {})
  await load
  expect(window.contents.url()).toBe(`${ORIGIN}/dying`)
  silent.close()
})

test('a browser that has died is started anew by a reload; a window that nobody reloads is closed', async () => {
  pages.phoenix = 'phoenix'
  const kept = desktop.open()
  const left = desktop.open()
  await Promise.all([kept.loadUrl(`${ORIGIN}/phoenix`), left.loadUrl(`${ORIGIN}/phoenix`)])
  // The reload has to be asked for inside the listener: right after the event `browserEnded` looks
  // whether the window is opening again, and destroys one with a destination that is not. `left`
  // has no such listener and goes.
  kept.contents.once('render-process-gone', () => kept.contents.reload())
  const back = next(kept.contents, 'did-finish-load')
  desktop.killBrowser()
  await back
  expect([kept.isDestroyed(), kept.contents.url(), left.isDestroyed()]).toEqual([
    false,
    `${ORIGIN}/phoenix`,
    true,
  ])
})

// Nothing has been loaded, so the window has no destination yet. In that case `browserEnded` asks
// for the reload itself, and no listener is needed here.
test('a window that waits for its first page outlives its browser', async () => {
  pages.late = 'late'
  const window = desktop.open()
  await window.opened()
  const lost = next(window.contents, 'render-process-gone')
  desktop.killBrowser()
  await lost
  await window.loadUrl(`${ORIGIN}/late`)
  expect(await (await desktop.userAt('/late')).textContent('body')).toBe('late')
})

test('a window whose browser dies while it opens is open once the next browser has it', async () => {
  // Makes sure that a browser is running, so that the kill below hits it while the second window
  // is still opening.
  await desktop.open().opened()
  const window = desktop.open()
  window.contents.once('render-process-gone', () => window.contents.reload())
  desktop.killBrowser()
  // The first attempt may fail with the browser. `opened` then finds that the listener has started
  // another one and waits for that.
  await window.opened()
  expect(window.isDestroyed()).toBe(false)
})

test.runIf(process.platform === 'linux')(
  'a browser that can start no more pages makes room for another one',
  async () => {
    pages.heir = 'heir'
    const window = desktop.open()
    await window.loadUrl(`${ORIGIN}/heir`)
    // Not `once`: a replacement may be lost as well before a page comes up, and each loss needs
    // its own reload.
    window.contents.on('render-process-gone', () => window.contents.reload())
    const page = await desktop.userAt('/heir')
    const back = next(window.contents, 'did-finish-load')
    desktop.stopNewPages()
    // In a sandbox the page has ended with that.
    page.goto('chrome://crash').catch(() => {})
    await back
    expect(await (await desktop.userAt('/heir')).textContent('body')).toBe('heir')
  },
)

test('a page is in the time zone in which the machine is now', async () => {
  // The page keeps sending its date, so a new zone shows without another load.
  pages.clock = '<script>setInterval(() => desktop.send("zone", String(new Date())), 50)</script>'
  let shown = ''
  platform.channels.on('zone', (_, date) => (shown = String(date)))
  // Registered before the variable is changed, so it is restored even if an expectation fails.
  onTestFinished(() => void vi.unstubAllEnvs())
  await desktop.open().loadUrl(`${ORIGIN}/clock`)
  await expect.poll(() => shown).toContain('GMT')
  vi.stubEnv('TZ', 'Asia/Kolkata')
  // This zone is five and a half hours ahead of GMT all year, so the expected text does not depend
  // on the date of the run.
  await expect.poll(() => shown).toContain('GMT+0530')
})

test('a page has only the permissions that both handlers grant', async () => {
  pages.permission = 'p'
  const wanted = 'clipboard-sanitized-write'
  // The check handler grants this and 'midi', the request handler only this. 'midi' thus has one
  // of two consents and ends as denied, like the names that neither handler grants. The page
  // queries the granted one as 'clipboard-write'.
  platform.session.setPermissionCheckHandler(
    (_, permission) => permission === wanted || permission === 'midi',
  )
  platform.session.setPermissionRequestHandler((_, permission, answer) => answer(permission === wanted))
  const window = desktop.open()
  await window.loadUrl(`${ORIGIN}/permission`)
  const page = await desktop.userAt('/permission')
  const states = () =>
    page.evaluate(`Promise.all(['clipboard-write', 'midi', 'notifications', 'geolocation'].map((name) =>
      navigator.permissions.query({ name }).then(({ state }) => state)))`)
  await expect.poll(states).toEqual(['granted', 'denied', 'denied', 'denied'])
})

test('console messages and uncaught errors are reported with their place', async () => {
  // The line break puts the `throw` on the second line, which is where the error has to be
  // reported. The two arguments of the warning arrive as one text, 'careful 1'.
  pages.noise = '<script>console.warn("careful", 1)\nthrow new Error("oops")</script>'
  const window = desktop.open()
  const seen: unknown[] = []
  window.contents.on('console-message', (message) => seen.push(message))
  await window.loadUrl(`${ORIGIN}/noise`)
  const source = `${ORIGIN}/noise`
  await expect
    .poll(() => seen)
    .toMatchObject([
      { level: 'warning', message: 'careful 1', source, line: 1 },
      { level: 'error', message: expect.stringContaining('oops'), source, line: 2 },
    ])
})
