import { EventEmitter } from 'node:events'
import type { Protocol } from 'devtools-protocol'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'
import type { OpenPage } from '../browser/browser.ts'
import type { ProtocolSession } from '../browser/connection.ts'
import { isForProgram, Navigation } from './navigation.ts'
import type { PageBrowser, PageHolder } from './page-browser.ts'
import { inPage } from './page-scripts.ts'
import type { PagePartition } from './partition.ts'
import { Picture, type Surface } from './picture.ts'
import { type Question, Questions } from './questions.ts'
import type { ContentView, EmbeddedView, ViewBounds, ViewEvents } from './types.ts'

const OWN_WORLD = 'views'
const BINDING = 'tellViews'
/** As much as anybody reads; a page may give itself one of megabytes. */
const TITLE = '`${document.title}`.slice(0, 5000)'

/** The browser notes some 3 KB for each request that it tells of, until the page goes elsewhere: some ask for days. */
const FORGET_MS = 10 * 60_000

interface Opened {
  readonly browser: PageBrowser
  readonly page: OpenPage
  readonly navigation: Navigation
}

export class View extends EventEmitter<ViewEvents> implements EmbeddedView, PageHolder {
  readonly partition: PagePartition
  readonly #opened: Promise<Opened>
  #navigation: Navigation | undefined
  #picture: Picture | undefined
  readonly #questions = new Questions()
  #holder: ContentView | undefined
  #surface: Surface | undefined
  #bounds: ViewBounds = { x: 0, y: 0, width: 1280, height: 800 }
  #closing = false
  #destroyed = false

  constructor(partition: PagePartition) {
    super()
    this.partition = partition
    this.#opened = this.#open()
    this.#opened.catch(() => this.gone())
  }

  async #open(): Promise<Opened> {
    const { browser, ...page } = await this.partition.openPage(this)
    const { session } = page
    const title = async () => String(await this.#evaluateIn(page, OWN_WORLD, TITLE))
    this.#navigation = new Navigation(page, this, title)
    this.#picture = new Picture(session)
    await Promise.all([
      this.#prepare(session, browser, page.id),
      this.#seeRequests(session),
      this.#picture.show(this.#surface, this.#bounds),
    ])
    const forget = () => {
      // The browser would not tell whether a document comes that is just being asked for.
      if (this.#navigation!.isWaiting) return
      session.post('Network.disable')
      this.#seeRequests(session).catch(() => {})
    }
    const forgetting = setInterval(forget, FORGET_MS).unref()
    this.once('destroyed', () => clearInterval(forgetting))
    return { browser, page, navigation: this.#navigation }
  }

  /** From now on; one that a page's own worker answers would not be seen. */
  #seeRequests(session: ProtocolSession): Promise<unknown> {
    return Promise.all([
      session.send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 }),
      session.send('Network.setBypassServiceWorker', { bypass: true }),
    ])
  }

  /** Frames of other sites live in processes of their own, each with a session. */
  async #prepare(session: ProtocolSession, browser: PageBrowser, pageId: string): Promise<void> {
    session.on('Runtime.bindingCalled', ({ payload }) => {
      const [kind, details] = JSON.parse(payload) as ['cursor' | 'copy' | 'program', string]
      if (kind === 'program') this.emit('program-wanted', details)
      else this.#surface?.tell(kind, details)
    })
    // With `Runtime.enable` the browser does this by itself, and also sends all that pages write to their consoles.
    const bind = () => session.post('Runtime.addBinding', { name: BINDING, executionContextName: OWN_WORLD })
    session.on('Page.frameAttached', bind)
    session.on('Page.frameNavigated', bind)
    session.on('Page.javascriptDialogOpening', (question) => void this.#answer(session, question))
    session.on('Page.javascriptDialogClosed', () => this.#questions.callOff())
    session.on('Page.windowOpen', ({ url, userGesture }) => {
      if (userGesture) this.emit(isForProgram(url) ? 'program-wanted' : 'window-wanted', url)
    })
    session.on('Page.frameRequestedNavigation', ({ frameId, url, reason, disposition }) => {
      // Advertisements try such things in their frames, where only a link is worth a word.
      const isMeant = frameId === pageId || reason === 'anchorClick'
      if (isMeant && disposition === 'currentTab' && isForProgram(url)) this.emit('program-wanted', url)
    })
    session.on('Page.fileChooserOpened', ({ mode, backendNodeId }) => {
      this.#giveFiles(session, mode === 'selectMultiple', backendNodeId).catch((error: unknown) => {
        console.error('[platform] a page did not get its files:', error)
      })
    })
    // Before its first request, which the browser's own session reports.
    session.on('Page.frameStartedNavigating', ({ frameId }) => browser.frameOpened(frameId, this))
    session.on('Page.frameDetached', ({ frameId, reason }) => {
      if (reason === 'remove') browser.frameClosed(frameId)
    })
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const attached = browser.sessionOf(sessionId)
      // Workers have the name of their page. They too wait until they are let go.
      if (targetInfo.type !== 'iframe') return attached.post('Runtime.runIfWaitingForDebugger')
      this.#prepare(attached, browser, pageId).catch(() => {
        // The frame has gone again.
      })
    })
    session.on('Target.detachedFromTarget', ({ sessionId }) => browser.sessionOf(sessionId).end())
    await Promise.all([
      browser.name.then((name) =>
        Promise.all([
          session.send('Emulation.setUserAgentOverride', name),
          // A frame waits for its name: its site may ask at once.
          session.send('Runtime.runIfWaitingForDebugger'),
        ]),
      ),
      session.send('Page.enable'),
      // The chooser of a hidden browser is in no picture.
      session.send('Page.setInterceptFileChooserDialog', { enabled: true }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: inPage,
        worldName: OWN_WORLD,
        runImmediately: true,
      }),
      session.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
      }),
    ])
  }

  // ---------------------------------------------------------------------------------------------- navigation

  async loadUrl(url: string): Promise<void> {
    const { browser, navigation } = await this.#opened
    this.#questions.listenAgain()
    await navigation.load(url).finally(() => browser.openNext())
  }

  url(): string {
    return this.#navigation?.url ?? ''
  }

  title(): string {
    return this.#navigation?.title ?? ''
  }

  stop(): void {
    this.#post('Page.stopLoading')
  }

  allows(request: Protocol.Fetch.RequestPausedEvent): boolean {
    return this.#navigation?.allows(request) ?? false
  }

  // ------------------------------------------------------------------------------------------------ contents

  async evaluate(world: number, source: string): Promise<unknown> {
    const { page, navigation } = await this.#opened
    const result = await this.#evaluateIn(page, `world ${world}`, source)
    await navigation.begun()
    return result
  }

  async #evaluateIn({ id, session }: OpenPage, worldName: string, expression: string): Promise<unknown> {
    const { executionContextId: contextId } = await session.send('Page.createIsolatedWorld', {
      frameId: id,
      worldName,
    })
    const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
      expression,
      contextId,
      awaitPromise: true,
      returnByValue: true,
    })
    if (exceptionDetails) throw new Error(messageOf(exceptionDetails))
    return result.value
  }

  async capture(): Promise<Uint8Array> {
    const { page } = await this.#opened
    const { data } = await page.session.send('Page.captureScreenshot', { format: 'png' })
    return Buffer.from(data, 'base64')
  }

  // ------------------------------------------------------------------------------------- place, picture, input

  setBounds({ x, y, width, height }: ViewBounds): void {
    this.#bounds = { x, y, width: Math.max(1, width), height: Math.max(1, height) }
    this.#surface?.place(this.#bounds)
    this.#show()
  }

  moveTo(holder: ContentView, surface?: Surface): void {
    if (this.#destroyed) return
    if (this.#holder !== holder) this.#holder?.remove(this)
    this.#holder = holder
    this.#surface = surface
    surface?.place(this.#bounds)
    this.#show()
  }

  leave(holder: ContentView): void {
    if (this.#holder !== holder) return
    this.#holder = undefined
    this.#surface = undefined
    this.#questions.callOff()
    this.#show()
  }

  #show(): void {
    // Until there is a page the present surface and bounds are the ones that it will open with.
    void this.#picture?.show(this.#surface, this.#bounds).catch(() => {})
  }

  taken(): void {
    this.#picture?.taken()
  }

  async #answer(session: ProtocolSession, question: Question): Promise<void> {
    const showBox = this.#surface?.visible ? this.#surface.showBox : undefined
    const answer = await this.#questions.answer(question, showBox).catch((error: unknown) => {
      console.error('[platform] what a page asks could not be shown:', error)
      return { accept: false }
    })
    session.post('Page.handleJavaScriptDialog', answer)
  }

  /** A page without a window cannot show a file dialog. */
  async #giveFiles(session: ProtocolSession, several: boolean, backendNodeId?: number): Promise<void> {
    if (!this.#surface || backendNodeId === undefined) return
    const { node } = await session.send('DOM.describeNode', { backendNodeId })
    const wantsFolder = node.attributes?.includes('webkitdirectory')
    const files = await this.#surface.chooseFiles(wantsFolder ? 'folder' : several ? 'files' : 'file')
    if (files.length > 0) await session.send('DOM.setFileInputFiles', { files: [...files], backendNodeId })
  }

  focus(): void {
    this.#surface?.tell('focus')
  }

  focused(enabled: boolean): void {
    this.#post('Emulation.setFocusEmulationEnabled', { enabled })
  }

  /** The answers come late, and nobody needs them. */
  input(method: 'Input.dispatchMouseEvent', params: Protocol.Input.DispatchMouseEventRequest): void {
    this.#post(method, params)
  }

  #post<Method extends keyof ProtocolMapping.Commands>(
    method: Method,
    ...params: ProtocolMapping.Commands[Method]['paramsType']
  ): void {
    void this.#opened.then(
      ({ page }) => page.session.post(method, ...params),
      () => {},
    )
  }

  // ----------------------------------------------------------------------------------------------------- end

  close(): void {
    if (this.#closing) return
    this.#closing = true
    this.#holder?.remove(this)
    void this.#opened.then(
      ({ browser, page }) => browser.closePage(page.id),
      () => {},
    )
    // In one that hangs this page may never open.
    void this.partition.endIfHung()
  }

  isDestroyed(): boolean {
    return this.#destroyed
  }

  crashed(): void {
    this.#navigation?.end()
    this.emit('render-process-gone')
  }

  gone(): void {
    if (this.#destroyed) return
    this.#destroyed = true
    this.#holder?.remove(this)
    this.#navigation?.end()
    this.#picture?.end()
    this.partition.closed(this)
    this.emit('destroyed')
  }
}

function messageOf({ text, exception }: Protocol.Runtime.ExceptionDetails): string {
  const thrown = exception?.description ?? (exception?.value === undefined ? text : String(exception.value))
  return thrown.split('\n    at ')[0]!
}
