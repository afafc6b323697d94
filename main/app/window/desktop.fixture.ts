/*
 * Stands in for the desktop in tests: windows, their page contents and one-way channels, all in
 * memory. A test opens a window, hands it to the code under test, and plays the page by calling
 * `receive` or `navigate`. Events and messages reach their listeners synchronously, and what the
 * code did can be read from `calls`, `sent` and `reloads`.
 */
import { EventEmitter } from 'node:events'
import type {
  Cancellable,
  ChannelListener,
  Channels,
  ContentsEvents,
  DesktopWindow,
  LinkRequest,
  PageContents,
  WindowEvents,
  WindowOptions,
} from '../../../platform/index.ts'

/** Windows and channels for tests, with the parts of a desktop that tests drive by hand. */
export class FakeDesktop {
  readonly windows: FakeWindow[] = []
  /** Of the windows from now on. */
  opening = Promise.resolve()
  readonly #listeners = new Map<string, Set<ChannelListener>>()

  readonly channels: Channels = {
    // Calls that expect an answer are not played here; only one-way messages reach a listener.
    handle: () => {},
    removeHandler: () => {},
    // Listeners are kept in a set, so adding the same one twice still delivers a message once.
    on: (channel, listener) =>
      void this.#listeners.set(channel, (this.#listeners.get(channel) ?? new Set()).add(listener)),
    removeListener: (channel, listener) => void this.#listeners.get(channel)?.delete(listener),
  }

  readonly openWindow = (options?: WindowOptions): FakeWindow => {
    // Ids count from 1 in the order of opening, and the contents share the id of their window.
    const window = new FakeWindow(this.windows.length + 1, options)
    // Taken now, so replacing `opening` later does not change windows that are already open.
    const { opening } = this
    window.opened = () => opening
    this.windows.push(window)
    return window
  }

  /** A one-way message from a page. */
  receive(sender: PageContents, channel: string, payload: unknown): void {
    for (const listener of this.#listeners.get(channel) ?? []) listener({ sender }, payload)
  }

  /**
   * Lets a test see whether listeners were removed again; a channel whose set was emptied counts
   * as 0.
   */
  listenerCount(): number {
    return [...this.#listeners.values()].reduce((sum, { size }) => sum + size, 0)
  }
}

export class FakeWindow extends EventEmitter<WindowEvents> implements DesktopWindow {
  readonly contentView = { add() {}, remove() {} }
  readonly contents: FakeContents
  readonly options: WindowOptions | undefined
  readonly calls: string[] = []
  /**
   * The test settles this to decide when, and whether, a load succeeds.
   */
  loaded = Promise.withResolvers<void>()
  #destroyed = false

  constructor(id: number, options?: WindowOptions) {
    super()
    this.options = options
    this.contents = new FakeContents(id, this)
  }

  loadUrl(url: string): Promise<void> {
    this.calls.push(`load ${url.slice(0, 40)}`)
    return this.loaded.promise
  }

  /**
   * Listeners run within `emit`, so a `preventDefault` is known right after it, provided it was
   * not called later from asynchronous code.
   */
  close(): void {
    const event = cancellable()
    this.emit('close', event)
    if (!event.defaultPrevented) this.destroy()
  }

  destroy(): void {
    if (this.#destroyed) return
    // Set before the event, so a `closed` listener already sees the window as destroyed, and a
    // second call emits nothing.
    this.#destroyed = true
    this.emit('closed')
  }

  isDestroyed = () => this.#destroyed
  opened = () => Promise.resolve()
  isMinimized = () => false
  show = () => void this.calls.push('show')
  focus = () => void this.calls.push('focus')
  restore = () => {}
}

export class FakeContents extends EventEmitter<ContentsEvents> implements PageContents {
  readonly id: number
  readonly window: FakeWindow
  readonly sent: [channel: string, payload: unknown][] = []
  openRequest: (request: LinkRequest) => void = () => {}
  reloads = 0
  address = ''

  constructor(id: number, window: FakeWindow) {
    super()
    this.id = id
    this.window = window
  }

  isDestroyed = () => this.window.isDestroyed()
  url = () => this.address
  reload = () => void this.reloads++
  declineQuestions = () => {}
  setWindowOpenHandler = (handler: typeof this.openRequest) => void (this.openRequest = handler)

  send(channel: string, payload: unknown): void {
    // Lets tests reach the path where a page disappears before it can be asked.
    if (this.isDestroyed()) throw new Error('contents are destroyed')
    this.sent.push([channel, payload])
  }

  /** The payloads of one channel, oldest first. */
  sentOn = (channel: string) => this.sent.filter(([name]) => name === channel).map(([, payload]) => payload)

  /** All that a browser tells about a navigation of the main frame that ends well. */
  navigate(url: string): void {
    this.emit('did-start-loading')
    this.emit('did-start-navigation', url, false, true)
    // Changes between the two events: a listener of `did-start-navigation` still reads the old
    // address, one of `did-navigate` the new.
    this.address = url
    this.emit('did-navigate', url)
    // A `did-navigate` listener may have destroyed the window, and then no finished load is
    // reported.
    if (this.isDestroyed()) return
    this.emit('did-finish-load')
    this.emit('did-stop-loading')
  }
}

export function cancellable(): Cancellable {
  let defaultPrevented = false
  return {
    preventDefault: () => void (defaultPrevented = true),
    // A getter, because a plain property would keep the `false` from the moment of creation.
    get defaultPrevented() {
      return defaultPrevented
    },
  }
}
