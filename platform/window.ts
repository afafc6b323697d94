import { EventEmitter } from 'node:events'
import { setImmediate } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import type { Protocol } from 'devtools-protocol'
import type { Browser, OpenPage, PageRequest } from './browser/browser.ts'
import { closePage } from './browser/close-page.ts'
import { CancellableEvent } from './events.ts'
import { Contents, type ContentsHost, isCrash } from './page/contents.ts'
import type { DesktopWindow, WindowEvents, WindowOptions } from './types.ts'
import type { ChooseFiles } from './views/picture.ts'
import type { ShowBox } from './views/questions.ts'
import { WindowViews } from './views/window-views.ts'

/** The window's title is no part of the sizes below, and nothing tells how high the desktop draws it. */
const TITLE_BAR = 40

export interface WindowHost extends Pick<ContentsHost, 'schemes' | 'received' | 'committed'> {
  /** If it has to be started for this, it opens with that page. */
  browser(firstPage: PageRequest): Promise<Browser>
  /** A blank page for a new window, to be seen until the first load is done. */
  blankPage(options: WindowOptions): string
  chooseFiles(window: Window, ...kind: Parameters<ChooseFiles>): ReturnType<ChooseFiles>
  messageBox(window: Window, ...box: Parameters<ShowBox>): ReturnType<ShowBox>
  closed(window: Window): void
}

export class Window extends EventEmitter<WindowEvents> implements DesktopWindow {
  readonly contents: Contents
  readonly contentView: WindowViews
  readonly #options: WindowOptions
  readonly #host: WindowHost
  #browser: Browser | undefined
  #page: OpenPage | undefined
  #opened: Promise<void>
  #destination = ''
  #minimized = false
  #owner: Window | undefined
  /** They come to the front with this window, or nobody would find them behind it. */
  readonly #dialogs = new Set<Window>()

  constructor(options: WindowOptions, host: WindowHost) {
    super()
    this.#options = options
    this.#host = host
    this.contentView = new WindowViews({
      chooseFiles: (kind) => host.chooseFiles(this, kind),
      showBox: (options, signal) => host.messageBox(this, options, signal),
    })
    this.contents = new Contents(
      this,
      {
        schemes: host.schemes,
        received: (contents, message, reply) => {
          if (message[0] === 'window') this.#changed()
          else if (message[0] === 'focus') for (const dialog of this.#dialogs) dialog.focus()
          else host.received(contents, message, reply)
        },
        committed: host.committed,
        closeRequested: () => this.close(),
        reachable: (connect) => this.contentView.reachable(connect),
        reopen: (contents) => {
          const url = contents.url() || this.#destination
          this.#opened = this.#open()
          if (!url) return void this.#opened.catch(() => {})
          this.loadUrl(url).catch((error: Error) => {
            console.error('[platform] a window could not be brought back:', error.message)
            this.destroy()
          })
        },
      },
      options.bridgeScript,
    )
    this.#opened = this.#open()
    // A failure is reported to the next call that loads something.
    this.#opened.catch(() => {})
  }

  async #open(): Promise<void> {
    const request = { ...this.#options, address: this.#host.blankPage(this.#options) }
    const browser = await this.#host.browser(request)
    const page = await browser.openPage(request)
    if (this.isDestroyed()) {
      void closePage(browser.session, page.id)
      return
    }
    this.#browser = browser
    this.#page = page
    const sized = this.#place(this.#options)
    try {
      await this.contents.attach(page)
    } catch (error) {
      if (!isCrash(error) || this.isDestroyed()) throw error
      // The page crashed before it could show anything.
      this.#page = undefined
      void closePage(browser.session, page.id)
      return this.#open()
    }
    await sized
    if (this.#options.show === false) await this.#setState('minimized')
  }

  async loadUrl(url: string): Promise<void> {
    this.#destination = url
    const opened = this.#opened
    try {
      await opened
    } catch (error) {
      if (await this.#opensAgain(opened)) return
      throw error
    }
    await this.contents.load(url)
  }

  /** Listeners that have heard that the browser is gone may have asked for the page again. */
  async #opensAgain(failed: Promise<void>): Promise<boolean> {
    await setImmediate()
    return this.#opened !== failed
  }

  owns(targetId: string): boolean {
    return this.#page?.id === targetId
  }

  async opened(): Promise<void> {
    const opened = this.#opened
    try {
      await opened
    } catch (error) {
      if (await this.#opensAgain(opened)) return this.opened()
      throw error
    }
  }

  isDestroyed(): boolean {
    return this.contents.isDestroyed()
  }

  close(): void {
    if (this.isDestroyed()) return
    const event = new CancellableEvent()
    this.emit('close', event)
    if (!event.defaultPrevented) this.destroy()
  }

  destroy(): void {
    if (this.isDestroyed()) return
    if (this.#browser && this.#page) void closePage(this.#browser.session, this.#page.id)
    this.contents.destroy()
    this.emit('closed')
    this.#host.closed(this)
  }

  /**
   * The browser has ended. Unless somebody asks for the page again at once, the window has gone with it. One that has no
   * page yet comes back by itself.
   */
  browserEnded(reason: 'crashed' | 'moved'): void {
    this.#browser = undefined
    this.#page = undefined
    const before = this.#opened
    this.contents.lost(reason, 0, true)
    if (this.#opened !== before) return
    if (this.#destination) this.destroy()
    else this.contents.reload()
  }

  show(): void {
    this.restore()
  }

  focus(): void {
    if (this.#page) this.#browser?.session.post('Target.activateTarget', { targetId: this.#page.id })
  }

  restore(): void {
    if (this.#minimized) void this.#setState('normal')
  }

  isMinimized(): boolean {
    return this.#minimized
  }

  stayBefore(owner: DesktopWindow | undefined): void {
    if (!(owner instanceof Window)) return
    this.#owner = owner
    owner.#dialogs.add(this)
    this.once('closed', () => owner.#dialogs.delete(this))
  }

  setHeight(height: number): Promise<void> {
    return this.#place({ width: this.#options.width, height })
  }

  /** In the middle of its owner. Without one it stays where the desktop has put it. */
  async #place({ width, height }: Pick<WindowOptions, 'width' | 'height'>): Promise<void> {
    const over = this.#owner && (await this.#owner.#placeOnScreen())
    await this.#bounds(async (session, windowId, present) => {
      const { left, top } = present
      const bounds = within(await this.#room(), { left, top, width, height })
      if (over && over.windowState !== 'minimized') {
        bounds.left = Math.max(0, Math.round(over.left! + (over.width! - bounds.width!) / 2))
        bounds.top = Math.max(0, Math.round(over.top! + (over.height! - bounds.height!) / 3))
      }
      // It flickers white, also where nothing changes.
      if (isDeepStrictEqual({ ...present, ...bounds }, present)) return
      await session.send('Browser.setWindowBounds', { windowId, bounds })
    })
  }

  /** What the desktop's panels leave free. Nothing when the page is lost before it could say. */
  async #room(): Promise<Room | undefined> {
    const expression =
      '({ left: screen.availLeft, top: screen.availTop, width: screen.availWidth, height: screen.availHeight })'
    const answer = this.#page?.session.send('Runtime.evaluate', { expression, returnByValue: true })
    const lost = Promise.withResolvers<undefined>()
    const giveUp = () => lost.resolve(undefined)
    this.contents.once('render-process-gone', giveUp)
    const told = await Promise.race([answer, lost.promise])
    this.contents.off('render-process-gone', giveUp)
    return told?.result.value
  }

  async #placeOnScreen(): Promise<Protocol.Browser.Bounds | undefined> {
    let found: Protocol.Browser.Bounds | undefined
    await this.#bounds(async (_session, _windowId, bounds) => (found = bounds))
    return found
  }

  async #setState(windowState: 'normal' | 'minimized'): Promise<void> {
    this.#minimized = windowState === 'minimized'
    await this.#bounds((session, windowId) =>
      session.send('Browser.setWindowBounds', { windowId, bounds: { windowState } }),
    )
  }

  /** The page has noticed that the window changed its size or came in or out of sight. */
  #changed(): void {
    const { minWidth = 0, minHeight = 0 } = this.#options
    void this.#bounds(async (session, windowId, bounds) => {
      // What the page saw may be a size that the window no longer has.
      const { width = minWidth, height = minHeight } = bounds
      this.#minimized = bounds.windowState === 'minimized'
      if (bounds.windowState !== 'normal' || (width >= minWidth && height >= minHeight)) return
      const wanted = { width: Math.max(width, minWidth), height: Math.max(height, minHeight) }
      await session.send('Browser.setWindowBounds', {
        windowId,
        bounds: within(await this.#room(), wanted),
      })
    })
  }

  async #bounds(
    change: (
      session: Browser['session'],
      windowId: number,
      bounds: Protocol.Browser.Bounds,
    ) => Promise<unknown>,
  ): Promise<void> {
    const session = this.#browser?.session
    if (!session || !this.#page) return
    try {
      const { windowId, bounds } = await session.send('Browser.getWindowForTarget', {
        targetId: this.#page.id,
      })
      await change(session, windowId, bounds)
    } catch {
      // The window closed meanwhile.
    }
  }
}

interface Room {
  readonly left: number
  readonly top: number
  readonly width: number
  readonly height: number
}

/** The wanted size as far as there is room for it, and the place, if one is given, moved into that room. */
function within(room: Room | undefined, wanted: Protocol.Browser.Bounds): Protocol.Browser.Bounds {
  if (!room?.width) return wanted
  const width = Math.min(wanted.width!, room.width)
  const height = Math.min(wanted.height!, room.height - TITLE_BAR)
  const { left, top } = wanted
  return {
    width,
    height,
    left: left && Math.max(room.left, Math.min(left, room.left + room.width - width)),
    top: top && Math.max(room.top, Math.min(top, room.top + room.height - height)),
  }
}
