import { EventEmitter } from 'node:events'
import { readFile } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import type { OpenPage } from '../browser/browser.ts'
import { ConnectionLost } from '../browser/connection.ts'
import { CancellableEvent } from '../events.ts'
import type { Schemes } from '../session/schemes.ts'
import type { ConsoleMessage, ContentsEvents, DesktopWindow, LinkRequest, PageContents } from '../types.ts'
import { createCodec } from './codec.ts'
import { offerConnection } from './loopback.ts'
import { viewsInWindow } from '../views/page-scripts.ts'
import type { Connect } from '../views/window-views.ts'
import { BINDING, BRIDGE_WORLD, pageScripts, RECEIVER } from './page-scripts.ts'
import { timeZoneHere } from './time-zone.ts'
import { createTransport, type Transport } from './transport.ts'

const { encode, createDecoder } = createCodec()

const bridgeScripts = new Map<string, string>()

/** Read once: another version may be installed while this one runs, or none be left. */
export async function bridgeScriptAt(path: string): Promise<string> {
  const script = bridgeScripts.get(path) ?? (await readFile(path, 'utf8'))
  bridgeScripts.set(path, script)
  return script
}

const PING_MS = 5_000
/** How many of them a page leaves unanswered until it is reported, and until it is given up. */
const PINGS_MISSED = { unresponsive: 4, hung: 8 }
const ENDED_MS = 1_000
const RECONNECT_MS = 1_000
const TIME_ZONE_MS = 5_000
/** How often a load is asked for when the browser drops it on the way. */
const LOAD_ATTEMPTS = 3

export interface ContentsHost {
  readonly schemes: Schemes
  /** What the page's side of the bridge sends, in its order. */
  received(contents: Contents, message: PageMessage, reply: Reply): void
  /** There is a new document, and none of its scripts has run. */
  committed(contents: Contents): void
  closeRequested(contents: Contents): void
  /** The present document can have connections to this process. */
  reachable(connect: Connect): void
  /** A reload is wanted after the browser itself has ended. */
  reopen(contents: Contents): void
}

export type PageMessage = readonly [kind: string, ...details: never[]]
/** Answers the document that called; does nothing once that is gone. */
export type Reply = (...message: unknown[]) => void

interface Bridge {
  readonly context: string
  readonly contextId: number
  readonly transport: Transport
  loaded: boolean
}

/** One load of the main frame, from its start to its end. */
interface Load {
  readonly id: string
  readonly url: string
  committed: boolean
  finished: boolean
  /** The browser has dropped it, and was asked for it again. */
  dropped?: boolean
}

let lastId = 0

export class Contents extends EventEmitter<ContentsEvents> implements PageContents {
  readonly id = ++lastId
  readonly window: DesktopWindow
  readonly #host: ContentsHost
  readonly #bridgeScript: string | undefined
  #page: OpenPage | undefined
  #destroyed = false
  #url = ''
  /** What is being loaded on request of the application. */
  #wanted: string | undefined
  #attempts = 0
  #bridge: Bridge | undefined
  /** The bridge may come a moment after its document. */
  #onBridge: (() => unknown) | undefined
  #load: Load | undefined
  /** Where the page was last not allowed to go. */
  #refused: string | undefined
  #openHandler: ((request: LinkRequest) => void) | undefined
  #dialogs = 0
  readonly #questions = new Set<AbortController>()
  #missedPings = 0
  #hangs = false

  constructor(window: DesktopWindow, host: ContentsHost, bridgeScript: string | undefined) {
    super()
    this.setMaxListeners(0)
    this.window = window
    this.#host = host
    this.#bridgeScript = bridgeScript
  }

  isDestroyed(): boolean {
    return this.#destroyed
  }

  url(): string {
    return this.#url
  }

  send(channel: string, ...args: unknown[]): void {
    if (this.#destroyed) throw new Error('The page is gone.')
    this.#post(this.#bridge, ['push', channel, args])
  }

  reload(): void {
    this.#refused = undefined
    if (!this.#page) {
      if (!this.#destroyed) this.#host.reopen(this)
    } else if (this.#wanted !== undefined) {
      // The page was lost on its way there.
      this.#page.session.post('Page.navigate', { url: this.#host.schemes.toBrowser(this.#wanted) })
    } else {
      this.#page.session.post('Page.reload')
    }
  }

  setWindowOpenHandler(handler: (request: LinkRequest) => void): void {
    this.#openHandler = handler
  }

  wantsWindow(url: string, isPressed: boolean): void {
    this.#openHandler?.({ url: this.#host.schemes.fromBrowser(url), isPressed })
  }

  destroy(): void {
    this.#destroyed = true
    this.declineQuestions()
    this.#forgetPage()
    this.emit('destroyed')
  }

  /** The process behind the page, or the whole browser, has ended. */
  lost(reason: string, exitCode: number, browserToo: boolean): void {
    this.#bridge = undefined
    this.#load = undefined
    this.declineQuestions()
    this.#dialogs = 0
    const hung = this.#hangs
    this.#hangs = false
    this.#missedPings = 0
    if (browserToo) this.#forgetPage()
    this.emit('render-process-gone', { reason: hung ? 'hung' : reason, exitCode })
  }

  #forgetPage(): void {
    this.#page?.session.end()
    this.#page = undefined
    this.#bridge = undefined
  }

  /** Takes over a page that is still blank. */
  async attach(page: OpenPage): Promise<void> {
    const { session } = page
    this.#forgetPage()
    this.#page = page
    this.#watchNavigation(page)
    this.#watchBridge(page)
    this.#watchConsole(page)
    this.#watchResponse(page)
    const scripts = pageScripts(process.platform, this.#host.schemes.names())
    // A page that is lost meanwhile leaves questions unanswered.
    const crash = Promise.withResolvers<never>()
    session.on('Inspector.targetCrashed', () => crash.reject(new Error('Target crashed')))
    // A browser that has lost the helper which starts its pages does not know how they end.
    session.on('Inspector.detached', () => this.lost('killed', 0, false))
    const ready = Promise.all([
      // The first to get what is typed: while the user is asked, nobody else does.
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: scripts.page }),
      // Before everything of the application, or an embedded view would not get its keys.
      this.#addToBridge(viewsInWindow),
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Log.enable'),
      session.send('Runtime.addBinding', { name: BINDING, executionContextName: BRIDGE_WORLD }),
      this.#addToBridge(scripts.bridge),
      this.#bridgeScript && this.#loadBridgeScript(this.#bridgeScript),
    ])
    // The first look takes as long as the browser needs for all that.
    this.#followTimeZone(page)
    await Promise.race([ready, crash.promise])
  }

  #addToBridge(source: string): Promise<unknown> | undefined {
    return this.#page?.session.send('Page.addScriptToEvaluateOnNewDocument', {
      source,
      worldName: BRIDGE_WORLD,
    })
  }

  async #loadBridgeScript(path: string): Promise<void> {
    try {
      const script = await bridgeScriptAt(path)
      const whole = `if (window === window.top) { (() => {\n${script}\n})(); ${BINDING}('') }\n//# sourceURL=${path}`
      await this.#addToBridge(whole)
    } catch (error) {
      if (isLoss(error)) throw error
      if (!this.#destroyed) this.emit('bridge-script-error', path, error as Error)
    }
  }

  /** Fails when the address does not load. A page that is lost meanwhile is still to be loaded: by a reload. */
  load(url: string): Promise<void> {
    this.#refused = undefined
    this.#wanted = url
    this.#attempts = 1
    return new Promise((resolve, reject) => {
      const settle = (error?: string) => {
        this.#wanted = undefined
        this.off('did-finish-load', finished).off('did-fail-load', failed).off('destroyed', destroyed)
        if (error === undefined) resolve()
        else reject(new Error(`${url} did not load: ${error}`))
      }
      const finished = () => settle()
      const failed = (error: string, _url: string, isMainFrame: boolean) => isMainFrame && settle(error)
      const destroyed = () => settle('the window is gone')
      this.on('did-finish-load', finished).on('did-fail-load', failed).on('destroyed', destroyed)
      if (!this.#page) return destroyed()
      const { session } = this.#page
      session.send('Page.navigate', { url: this.#host.schemes.toBrowser(url) }).then(
        // Without a loader it stays in the same document, or never gets as far as the steps above.
        async ({ loaderId, errorText }) => {
          // The page of a window that closes has no loader either. That it is gone becomes known a moment later.
          if (!loaderId && (await this.#answers(session))) settle(errorText)
        },
        (error: Error) => isLoss(error) || settle(error.message),
      )
    })
  }

  // ---------------------------------------------------------------------------------------------- navigation

  #watchNavigation({ id, session, address }: OpenPage): void {
    const { schemes } = this.#host
    let isBlankReloaded = false
    session.on('Page.frameRequestedNavigation', ({ frameId, url, disposition }) => {
      if (frameId !== id || disposition !== 'currentTab') return
      const event = new CancellableEvent()
      this.emit('will-navigate', event, schemes.fromBrowser(url))
      this.#refused = event.defaultPrevented ? url : undefined
      if (event.defaultPrevented) session.post('Page.stopLoading')
    })
    session.on('Page.frameStartedNavigating', ({ frameId, url, loaderId, navigationType }) => {
      if (frameId !== id || /samedocument/i.test(navigationType) || this.refuses(url)) return
      if (url === address) {
        isBlankReloaded ||= /reload/i.test(navigationType)
        return
      }
      const isKnown = this.#load?.dropped
      this.#load = { id: loaderId, url: schemes.fromBrowser(url), committed: false, finished: false }
      if (isKnown) return
      this.emit('did-start-loading')
      this.emit('did-start-navigation', this.#load.url, false, true)
    })
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId || !this.#load) return
      if (frame.loaderId !== this.#load.id) {
        // Of several reloads in a row an earlier one may come through, and the last one is dropped.
        if (schemes.fromBrowser(frame.url) !== this.#load.url) return
        this.#load = { ...this.#load, id: frame.loaderId, finished: false }
      }
      this.#load.committed = true
      isBlankReloaded = false
      // Nobody waits for the answers any more.
      this.declineQuestions()
      if (frame.unreachableUrl) {
        this.#url = frame.url
        this.#fail('it cannot be reached')
        return
      }
      this.#url = schemes.fromBrowser(frame.url + (frame.urlFragment ?? ''))
      // The browser asks before it closes a window only when somebody has ever touched the page.
      session.post('Runtime.evaluate', { expression: '0', userGesture: true })
      session.post('Page.resetNavigationHistory')
      this.emit('did-navigate', this.#url)
      this.#host.committed(this)
    })
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === id) this.#url = schemes.fromBrowser(url)
      this.emit('did-start-navigation', schemes.fromBrowser(url), true, frameId === id)
    })
    session.on('Page.loadEventFired', () => {
      // The page on its way behind the reloaded blank one may hang for good. Once stopped, it is asked for again.
      if (isBlankReloaded && this.#load) session.post('Page.stopLoading')
      if (!this.#load?.committed || this.#load.finished) return
      this.#load.finished = true
      this.emit('did-finish-load')
    })
    session.on('Page.frameStoppedLoading', async ({ frameId }) => {
      const load = this.#load
      if (frameId !== id || !load) return
      // Also a process that has just died stops loading. That it is gone becomes known a moment later.
      if (!load.finished && !(await this.#answers(session))) return
      if (this.#load !== load || this.#asksAgain(load)) return
      this.#fail('it was stopped')
      this.#load = undefined
      this.emit('did-stop-loading')
    })
  }

  /** The end of the page before can take the next one's request with it, although that has begun already. */
  #asksAgain(load: Load): boolean {
    const isOurs = this.#wanted !== undefined && !load.committed && !load.finished
    if (!isOurs || this.#attempts === LOAD_ATTEMPTS) return false
    this.#attempts++
    load.dropped = true
    this.#page?.session.post('Page.navigate', { url: this.#host.schemes.toBrowser(this.#wanted!) })
    return true
  }

  #answers(session: OpenPage['session']): Promise<boolean> {
    return session.send('Runtime.evaluate', { expression: '0' }).then(
      () => true,
      () => false,
    )
  }

  #fail(reason: string): void {
    if (!this.#load || this.#load.finished) return
    this.#load.finished = true
    this.emit('did-fail-load', reason, this.#load.url, true)
  }

  refuses(url: string): boolean {
    return this.#refused === url
  }

  /** Whether a redirect of the main frame may go on. */
  redirects(url: string): boolean {
    const event = new CancellableEvent()
    this.emit('will-redirect', event, this.#host.schemes.fromBrowser(url), false, true)
    return !event.defaultPrevented
  }

  // -------------------------------------------------------------------------------------------------- bridge

  #watchBridge({ id, session }: OpenPage): void {
    session.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.name !== BRIDGE_WORLD || context.auxData.frameId !== id) return
      const receive = createDecoder((message) => {
        const reply: Reply = (...answer) => {
          if (this.#bridge === bridge) this.#post(bridge, answer)
        }
        try {
          this.#host.received(this, message as PageMessage, reply)
        } catch (error) {
          // The messages behind this one belong to others.
          console.error('[platform] a listener failed at a message of the page:', error)
        }
      })
      const bridge: Bridge = {
        context: context.uniqueId,
        contextId: context.id,
        loaded: this.#bridgeScript === undefined,
        transport: createTransport((text) => this.#evaluate(bridge, text), receive),
      }
      this.#bridge = bridge
      void this.#onBridge?.()
      this.#onBridge = undefined
    })
    session.on('Runtime.executionContextsCleared', () => (this.#bridge = undefined))
    session.on('Runtime.bindingCalled', ({ executionContextId, payload }) => {
      const bridge = this.#bridge
      if (executionContextId !== bridge?.contextId) return
      if (payload === '') bridge.loaded = true
      else bridge.transport.arrive(payload)
    })
  }

  #post(bridge: Bridge | undefined, message: unknown[]): void {
    const parts = encode(message)
    for (const part of parts) bridge?.transport.send(part)
  }

  #evaluate({ context }: Bridge, text: string): void {
    this.#page?.session.post('Runtime.evaluate', {
      expression: `${RECEIVER}(${JSON.stringify(text)})`,
      uniqueContextId: context,
      silent: true,
    })
  }

  /**
   * Offers the present document a connection that is many times faster than the protocol. Until it is there, and when
   * it breaks, everything goes on without it.
   */
  async speedUp(origin: string): Promise<void> {
    const bridge = this.#bridge
    if (!bridge) {
      this.#onBridge = () => this.speedUp(origin)
      return
    }
    const tryAgain = () => {
      bridge.transport.useFast()
      setTimeout(() => this.#bridge === bridge && this.speedUp(origin), RECONNECT_MS).unref()
    }
    const address = await offerConnection(origin, (connection) => {
      if (this.#bridge !== bridge) return connection?.close()
      if (!connection) return tryAgain()
      connection.onText = (text) => {
        if (this.#bridge === bridge) bridge.transport.arrive(text)
      }
      connection.onClose = tryAgain
      bridge.transport.useFast((text) => connection.send(inAscii(text)))
    }).catch(tryAgain)
    if (!address || this.#bridge !== bridge) return
    this.#post(bridge, ['connect', address])
    this.#host.reachable(async (accept) => {
      const forViews = await offerConnection(origin, accept)
      this.#page?.session.post('Runtime.evaluate', {
        expression: `showEmbeddedViews(${JSON.stringify(forViews)})`,
        uniqueContextId: bridge.context,
        silent: true,
      })
    })
  }

  // ------------------------------------------------------------------------------------------------- console

  #watchConsole({ session }: OpenPage): void {
    const report = (level: ConsoleMessage['level'], message: string, source = '', line = 0) =>
      this.emit('console-message', { level, message, source: this.#host.schemes.fromBrowser(source), line })

    session.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
      const place = stackTrace?.callFrames[0]
      const text = args.map((arg) => String(arg.value ?? arg.description ?? arg.type)).join(' ')
      report(levelOf(type), text, place?.url, place && place.lineNumber + 1)
    })
    session.on('Log.entryAdded', ({ entry }) => {
      // Our own listener asks whether a window may close; nobody needs to know that it was not let ask.
      if (entry.text.startsWith("Blocked attempt to show a 'beforeunload'")) return
      report(levelOf(entry.level), entry.text, entry.url, entry.lineNumber)
    })
    session.on('Runtime.exceptionThrown', ({ exceptionDetails: details }) => {
      const message = messageOf(details)
      const bridge = this.#bridge
      if (bridge && !bridge.loaded && details.executionContextId === bridge.contextId) {
        this.emit('bridge-script-error', this.#bridgeScript!, new Error(message))
      }
      report('error', message, details.url, details.lineNumber + 1)
    })
  }

  // ------------------------------------------------------------------------------------- hangs and questions

  async whileAsking<Answer>(ask: (signal: AbortSignal) => Promise<Answer>): Promise<Answer> {
    const question = new AbortController()
    this.#questions.add(question)
    try {
      return await ask(question.signal)
    } finally {
      this.#questions.delete(question)
    }
  }

  declineQuestions(): void {
    for (const question of this.#questions) question.abort()
  }

  /** Everything goes on as after a crash, also when the process cannot even be ended. */
  async #endHungPage(session: OpenPage['session']): Promise<void> {
    this.#hangs = true
    session.post('Page.crash')
    await sleep(ENDED_MS)
    if (this.#hangs && !this.#destroyed) this.lost('hung', 0, false)
  }

  /** The browser keeps the time zone in which it was started. */
  #followTimeZone({ session, isFirst }: OpenPage): void {
    let told: string | undefined
    const follow = () => {
      const timezoneId = timeZoneHere()
      if (timezoneId !== told) session.post('Emulation.setTimezoneOverride', { timezoneId })
      told = timezoneId
    }
    const timer = setInterval(() => {
      if (session === this.#page?.session) follow()
      else clearInterval(timer)
    }, TIME_ZONE_MS)
    timer.unref()
    // A browser that has just started knows it, and the first question for it takes long.
    if (!isFirst) follow()
  }

  #watchResponse({ session }: OpenPage): void {
    const answered = () => {
      if (this.#missedPings >= PINGS_MISSED.unresponsive) this.emit('responsive')
      this.#missedPings = 0
    }
    const timer = setInterval(() => {
      if (session !== this.#page?.session) return clearInterval(timer)
      // A page that waits for its user's answer does not hang.
      if (this.#dialogs > 0) return
      session.send('Runtime.evaluate', { expression: '0' }).then(answered, answered)
      this.#missedPings++
      if (this.#missedPings === PINGS_MISSED.unresponsive) this.emit('unresponsive')
      if (this.#missedPings === PINGS_MISSED.hung) void this.#endHungPage(session)
    }, PING_MS)
    timer.unref()

    session.on('Page.javascriptDialogClosed', () => {
      // A page that was lost has taken its questions with it.
      this.#dialogs = Math.max(0, this.#dialogs - 1)
    })
    session.on('Page.javascriptDialogOpening', ({ type, hasBrowserHandler }) => {
      this.#dialogs++
      const answer = (accept: boolean) => session.post('Page.handleJavaScriptDialog', { accept })
      if (type !== 'beforeunload') {
        // A hidden browser shows no questions, so they are answered here, after a moment for test programs.
        if (!hasBrowserHandler) setTimeout(answer, 1_000, false).unref()
        return
      }
      if (this.#load && !this.#load.committed) return answer(true)
      this.#host.closeRequested(this)
      answer(this.#destroyed)
    })
  }
}

/** The answer of a page whose process has ended. */
export const isCrash = (error: unknown) => error instanceof Error && error.message.endsWith('Target crashed')

const isLoss = (error: unknown) => error instanceof ConnectionLost || isCrash(error)

/** One sign beyond ASCII doubles the memory of a whole text in the browser. JSON can do without, if they are few. */
function inAscii(json: string): string {
  const ascii = json.replace(
    /[^\0-\x7f]/g,
    (sign) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`,
  )
  return ascii.length < json.length * 2 ? ascii : json
}

function levelOf(type: string): ConsoleMessage['level'] {
  if (type === 'error' || type === 'assert') return 'error'
  if (type === 'warning') return 'warning'
  return type === 'debug' || type === 'verbose' ? 'debug' : 'info'
}

function messageOf({ text, exception }: Protocol.Runtime.ExceptionDetails): string {
  return exception?.description ?? (exception?.value === undefined ? text : String(exception.value))
}
