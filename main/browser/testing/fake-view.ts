import type {
  BrowserBounds,
  BrowserEvalEnvelope,
  BrowserViewAdapter,
  BrowserViewEvents,
  BrowserViewHandle,
  BrowserViewOptions,
} from '../types.ts'

/** Views without a browser. The test says what their pages do, the newest view being the last of `views`. */
export function fakeViews(): { readonly adapter: BrowserViewAdapter; readonly views: FakeView[] } {
  const views: FakeView[] = []
  return {
    views,
    adapter(partition, events, options) {
      const view = new FakeView(partition, events, options)
      views.push(view)
      return view
    },
  }
}

export class FakeView implements BrowserViewHandle {
  readonly partition: string
  readonly options: BrowserViewOptions
  readonly #events: BrowserViewEvents
  readonly #destroyed = Promise.withResolvers<void>()
  #loadEnded = () => {}
  #current: string | undefined

  readonly loads: string[] = []
  /** Where it shows; nothing while it is detached. */
  shownAt: BrowserBounds | undefined
  isDestroyed = false
  /** False: it shows only why there is no page. */
  isThere = true
  /** False: its server has not answered yet. */
  hasAnswer = true
  /** False: the page's process takes its time, until `end` is called. */
  endsAtOnce = true
  evaluate: (code: string) => Promise<BrowserEvalEnvelope> = async () => ({
    __orlendEval: 1,
    status: 'ok',
    json: 'null',
  })
  capture: () => Promise<Uint8Array> = async () => new Uint8Array([1])

  constructor(partition: string, events: BrowserViewEvents, options: BrowserViewOptions = {}) {
    this.partition = partition
    this.#events = events
    this.options = options
  }

  // What the page does.

  /** The page goes to another document by itself: a link, a script. */
  navigate(url: string): void {
    this.#start(url)
  }

  navigateInPlace(url: string): void {
    if (this.#current !== undefined) this.#events.onNavigationUrl(this.#current, url)
  }

  finishLoad(title?: string): void {
    if (this.#current !== undefined) this.#events.onLoadOk(this.#current, title)
    this.#loadEnded()
  }

  failLoad(message: string): void {
    if (this.#current !== undefined) this.#events.onLoadFail(this.#current, message)
    this.#loadEnded()
  }

  wantWindow(url: string): void {
    this.#events.onWindowWanted?.(url)
  }

  wantProgram(url: string): void {
    this.#events.onNotOpened?.(url)
  }

  crash(): void {
    this.#events.onUnexpectedTermination()
  }

  end(): void {
    this.#destroyed.resolve()
  }

  // What is asked of the view.

  loadUrl(url: string, expectedSessionId: string): Promise<void> {
    this.loads.push(url)
    const { promise, resolve } = Promise.withResolvers<void>()
    this.#loadEnded = resolve
    setImmediate(() => !this.isDestroyed && this.#start(url, expectedSessionId))
    return promise
  }

  setTopLevelOriginGuard(origin: string): void {
    Object.assign(this.options, { exactTopLevelOrigin: origin })
  }

  attach(bounds: BrowserBounds): void {
    this.shownAt = bounds
  }

  setBounds(bounds: BrowserBounds): void {
    if (this.shownAt) this.shownAt = bounds
  }

  detach(): void {
    this.shownAt = undefined
  }

  hasPage(): boolean {
    return this.isThere
  }

  hasArrived(): boolean {
    return this.hasAnswer
  }

  stopLoading(): void {
    this.#loadEnded()
  }

  destroy(): void {
    this.isDestroyed = true
    this.#loadEnded()
    if (this.endsAtOnce) this.end()
  }

  whenDestroyed(): Promise<void> {
    return this.#destroyed.promise
  }

  executeScript(code: string): Promise<BrowserEvalEnvelope> {
    return this.evaluate(code)
  }

  capturePagePng(): Promise<Uint8Array> {
    return this.capture()
  }

  #start(url: string, expectedSessionId?: string): void {
    const start = {
      url,
      isSameDocument: false,
      ...(expectedSessionId !== undefined && { expectedSessionId }),
    }
    this.#current = this.#events.onNavigationStart(start)
  }
}
