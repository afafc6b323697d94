import { setTimeout as sleep } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import { Browser, type OpenPage } from '../browser/browser.ts'
import { closePage } from '../browser/close-page.ts'
import { type BrowserName, NAME_PAGE, nameInWindow } from './browser-name.ts'
import { screen } from './screen.ts'

const SWITCHES = [
  // Otherwise the browser dials its own machine directly, and asks for the addresses of names before it needs them.
  '--proxy-bypass-list=<-loopback>',
  '--host-resolver-rules=MAP * ~NOTFOUND , EXCLUDE 127.0.0.1',
  '--use-fake-ui-for-media-stream=deny',
  '--autoplay-policy=document-user-activation-required',
  // It brings former pages back without a request, so that nobody could say whether a page may go there.
  '--disable-back-forward-cache',
  // It makes a line for its log of all that pages write to their consoles, and all pages wait for a long one.
  '--log-level=2',
]

/** Whoever stops a page hears after five that it did not end. */
const HUNG_SECONDS = 4
/** What passes must not end the pages that somebody uses. */
const HUNG_IN_USE_SECONDS = 15

const REFUSED = 2
const PREFERENCES = {
  profile: {
    // Their choosers would wait for ever, out of sight.
    default_content_setting_values: {
      bluetooth_guard: REFUSED,
      file_system_read_guard: REFUSED,
      file_system_write_guard: REFUSED,
      hid_guard: REFUSED,
      serial_guard: REFUSED,
      usb_guard: REFUSED,
    },
  },
  // The only traffic that would pass by the proxy.
  webrtc: { ip_handling_policy: 'disable_non_proxied_udp' },
}

/** A page may keep its browser from ending by itself, and would go on unseen for ever. */
const running = new Set<Browser>()
process.once('exit', () => {
  for (const browser of running) browser.kill()
})

/** A view, as its browser knows it. */
export interface PageHolder {
  /** Whether a request for a document may leave. */
  allows(request: Protocol.Fetch.RequestPausedEvent): boolean
  crashed(): void
  gone(): void
}

/** A hidden browser for web pages. They open no others, save no files and get no permissions. */
export class PageBrowser {
  readonly #browser: Browser
  #name: Promise<BrowserName> | undefined
  #next: Promise<OpenPage | undefined> | undefined
  readonly #views = new Map<string, PageHolder>()
  /** Those that are being closed. */
  readonly #closing = new Set<string>()
  /** Frames inside the pages; the frame of a page itself has the page's name. */
  readonly #frames = new Map<string, PageHolder>()
  /** Pages that other pages have opened; each is closed, and until then asks for nothing. */
  readonly #unwanted = new Set<string>()
  readonly #blank = `about:blank#${crypto.randomUUID()}`

  static async start(profile: string, proxy: string): Promise<PageBrowser> {
    const browser = await Browser.start({
      profile,
      hidden: true,
      tested: false,
      switches: [...SWITCHES, `--proxy-server=${proxy}`, `--force-device-scale-factor=${screen.scale}`],
      preferences: PREFERENCES,
      // With the certificates of its user it would ask which one to show to a site.
      environment: process.platform === 'linux' ? { HOME: profile } : {},
    })
    const pages = new PageBrowser(browser)
    await pages.#prepare()
    pages.#name = nameInWindow(browser)
    pages.#name.catch(() => {})
    pages.openNext()
    return pages
  }

  private constructor(browser: Browser) {
    this.#browser = browser
    running.add(browser)
    void browser.ended.then(() => {
      running.delete(browser)
      for (const view of this.#views.values()) view.gone()
    })
  }

  get ended(): Promise<void> {
    return this.#browser.ended
  }

  /**
   * One page waits for the next view, which then opens in half the time. The browser also needs it: with its last window
   * it forgets the logins that last for a session.
   */
  openNext(): void {
    this.#next ??= this.#openBlank().catch(() => undefined)
  }

  #openBlank(browserContextId?: string): Promise<OpenPage> {
    return this.#browser.openPage({ address: this.#blank, width: 1280, height: 800, browserContextId })
  }

  /** Under which every frame is to appear. */
  get name(): Promise<BrowserName> {
    return this.#name!
  }

  get session(): Browser['session'] {
    return this.#browser.session
  }

  sessionOf(id: string): Browser['session'] {
    return this.#browser.sessionOf(id)
  }

  async #prepare(): Promise<void> {
    const { session } = this
    session.on('Target.targetCreated', ({ targetInfo: { targetId, type, url } }) => {
      if (type !== 'page' || url === this.#blank || url === NAME_PAGE) return
      this.#unwanted.add(targetId)
      void closePage(session, targetId)
    })
    session.on('Target.targetCrashed', ({ targetId }) => {
      this.#views.get(targetId)?.crashed()
      void this.#replaceNext(targetId)
    })
    session.on('Target.targetDestroyed', ({ targetId }) => {
      void this.#replaceNext(targetId)
      this.#unwanted.delete(targetId)
      this.#closing.delete(targetId)
      const view = this.#views.get(targetId)
      if (!view) return
      this.#views.delete(targetId)
      for (const [frame, owner] of this.#frames) if (owner === view) this.#frames.delete(frame)
      view.gone()
    })
    session.on('Fetch.requestPaused', (paused) => {
      const { requestId, frameId } = paused
      const view = this.#views.get(frameId) ?? this.#frames.get(frameId)
      const allowed = view ? view.allows(paused) : !this.#unwanted.has(frameId)
      if (allowed) session.post('Fetch.continueRequest', { requestId })
      // A page that may not go elsewhere stays as it is.
      else session.post('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    })
    // The site's own words for those who have no password show in its place.
    session.on('Fetch.authRequired', ({ requestId }) =>
      session.post('Fetch.continueWithAuth', {
        requestId,
        authChallengeResponse: { response: 'CancelAuth' },
      }),
    )
    await Promise.all([
      session.send('Target.setDiscoverTargets', { discover: true }),
      session.send('Fetch.enable', {
        patterns: [{ urlPattern: '*', resourceType: 'Document' }],
        handleAuthRequests: true,
      }),
      this.#refuseFavours(),
    ])
  }

  async #refuseFavours(browserContextId?: string): Promise<void> {
    await Promise.all([
      this.session.send('Browser.grantPermissions', { permissions: [], browserContextId }),
      this.session.send('Browser.setDownloadBehavior', { behavior: 'deny', browserContextId }),
    ])
  }

  async #replaceNext(lostId: string): Promise<void> {
    const next = this.#next
    if ((await next)?.id !== lostId || this.#next !== next) return
    this.#next = undefined
    this.openNext()
  }

  frameOpened(frameId: string, view: PageHolder): void {
    this.#frames.set(frameId, view)
  }

  frameClosed(frameId: string): void {
    this.#frames.delete(frameId)
  }

  /** A room that shares nothing with the others and is never written to the disk. */
  async openRoom(proxyServer: string): Promise<string> {
    const { browserContextId } = await this.session.send('Target.createBrowserContext', {
      proxyServer,
      proxyBypassList: '<-loopback>',
    })
    await this.#refuseFavours(browserContextId)
    return browserContextId
  }

  /** Together with its pages. */
  async closeRoom(browserContextId: string): Promise<void> {
    // A browser that is gone has no rooms.
    await this.session.send('Target.disposeBrowserContext', { browserContextId }).catch(() => {})
  }

  async openPage(view: PageHolder, browserContextId?: string): Promise<OpenPage> {
    const next = browserContextId === undefined ? this.#next : undefined
    if (next) this.#next = undefined
    const page = (await next) ?? (await this.#openBlank(browserContextId))
    this.#views.set(page.id, view)
    return page
  }

  closePage(id: string): void {
    this.#closing.add(id)
    this.openNext()
    void closePage(this.session, id)
  }

  /** One page can keep the browser so busy that none of the others can be used, and none closed. */
  async endIfHung(): Promise<void> {
    let answers = false
    this.session.send('Browser.getVersion').then(
      () => (answers = true),
      () => (answers = true),
    )
    // Second by second: this process may have stood still itself, with the answer waiting for it.
    const isInUse = () => [...this.#views.keys()].some((id) => !this.#closing.has(id))
    for (let waited = 0; waited < (isInUse() ? HUNG_IN_USE_SECONDS : HUNG_SECONDS); waited++) {
      await sleep(1000, undefined, { ref: false })
      if (answers) return
    }
    this.#browser.kill()
  }

  close(): Promise<void> {
    return this.#browser.close()
  }
}
