import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { DesktopApplication } from './application/application.ts'
import { createLoginItems } from './application/login-items.ts'
import { openExternal } from './application/open-external.ts'
import { watchPower } from './application/power.ts'
import { Browser, debuggingPort, type PageRequest } from './browser/browser.ts'
import { closePage } from './browser/close-page.ts'
import { browserFolder } from './browser/find-browser.ts'
import { ConnectionLost } from './browser/connection.ts'
import { serveFirstPage } from './browser/first-page.ts'
import { openInOwnBrowser } from './browser/own-browser.ts'
import { ChannelRegistrar } from './channels.ts'
import { createMacDialogs } from './dialogs/mac-dialogs.ts'
import { createPageDialogs, dialogPage } from './dialogs/page-dialogs.ts'
import { showPlainMessage } from './dialogs/plain-message.ts'
import { createScriptedDialogs } from './dialogs/scripted-dialogs.ts'
import type { Contents, ContentsHost } from './page/contents.ts'
import { Permissions } from './session/permissions.ts'
import { interceptRequests } from './session/requests.ts'
import { Schemes } from './session/schemes.ts'
import type { Dialogs, MessageBoxOptions, Platform, PlatformOptions, WindowOptions } from './types.ts'
import { createViews } from './views/views.ts'
import { Window, type WindowHost } from './window.ts'

/** As the browser counts its looks. */
const DARK = 2
/** The folder of the browser with our windows. */
const PROFILE = 'browser'
const DIALOG = 'dialog'
/** Until it knows its owner and its text. The browser takes no size from whoever opens a window. */
const FIRST_DIALOG_PLACE = { left: 430, top: 273, right: 910, bottom: 413, maximized: false }

/** Once for each process, while the main script loads. Starts nothing by itself. */
export function createPlatform(options: PlatformOptions): Platform {
  // A test run keeps its windows off the screen, and lets its driver in.
  const tested = process.env.ORLEND_E2E === '1'
  const hidden = tested && process.env.ORLEND_E2E_SHOW !== '1'
  const ownHost = `${options.name.toLowerCase().replace(/[^a-z0-9]+/g, '-')}.localhost`

  const channels = new ChannelRegistrar()
  const schemes = new Schemes()
  const permissions = new Permissions()
  const windows = new Set<Window>()
  const dialogWindows = new Set<Window>()
  let running: Promise<Browser> | undefined
  /** The operator may change it, also while the browser starts. */
  let screen = 0
  let startedOn = 0
  /** To another screen: the browser is ended on purpose. */
  let moving = false
  /** While it is not known whether a new screen takes our windows. */
  let leaveScreen: ((refusal: unknown) => void) | undefined
  let lastBlankPage = 0

  const app = new DesktopApplication(options, {
    windows: () => [...windows],
    registerScheme: (scheme) => schemes.register(scheme),
    closeBrowsers: async () => {
      await Promise.all([running?.then((browser) => browser.close()).catch(() => {}), views.close()])
    },
    changeScreen: async (goBack) => {
      screen++
      const former = await running?.catch(() => undefined)
      if (former === undefined || startedOn === screen) return
      let refusal: unknown
      leaveScreen = (error) => {
        refusal = error
        goBack()
      }
      moving = true
      await former.close()
      moving = false
      // The windows have asked for it already.
      await running?.catch(() => {})
      leaveScreen = undefined
      if (refusal) throw refusal
    },
  })
  const browserHome = browserFolder(app.userDataPath)
  const views = createViews(browserHome)

  const isOwnPage = (url: string) => new RegExp(`^http://${ownHost}[:/]`).test(url)
  const everyWindow = () => [...windows, ...dialogWindows]

  /** One browser for all windows; the next window starts another one if it has ended. */
  function browser(firstPage?: PageRequest): Promise<Browser> {
    running ??= start(firstPage).catch((error: unknown) => {
      running = undefined
      const leave = leaveScreen
      leaveScreen = undefined
      leave?.(error)
      if (leave || startedOn !== screen) return browser(firstPage)
      throw error
    })
    return running
  }

  /** For what a refused start has to say. In a common folder the other's browser would count as left behind, and be ended. */
  function passingProfile(): string {
    const folder = join(browserHome, `refused-${process.pid}`)
    process.once('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))
    return folder
  }

  async function start(firstPage: PageRequest | undefined): Promise<Browser> {
    startedOn = screen
    // Without it the window opens as every later one does.
    const servedAt = firstPage && (await serveFirstPage(firstPage.address, blankPage).catch(() => undefined))
    const started = await Browser.start({
      profile: app.isRefused() ? passingProfile() : join(browserHome, PROFILE),
      hidden,
      tested,
      ...(servedAt && { firstPage: { request: firstPage, servedAt } }),
      // A hidden browser would have a screen that is smaller than our windows.
      switches: [...(hidden ? ['--screen-info={2560x1440}'] : []), ...app.browserSwitches],
      // A window is seen before it has a page, and would be white until then.
      environment: process.platform === 'linux' ? { GTK_THEME: 'Adwaita:dark' } : {},
      preferences: {
        browser: {
          theme: { color_scheme2: DARK },
          app_window_placement: { [`${ownHost}_/${DIALOG}`]: FIRST_DIALOG_PLACE },
        },
      },
    })
    void started.ended.then(() => {
      running = undefined
      for (const window of everyWindow()) window.browserEnded(moving ? 'moved' : 'crashed')
    })
    const { session } = started
    const owner = (targetId: string) => everyWindow().find((window) => window.owns(targetId))
    session.on('Target.targetDestroyed', ({ targetId }) => {
      if (!moving) owner(targetId)?.destroy()
    })
    session.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
      // No page would ever start here again, whatever asks for one. Another browser takes the windows over.
      if (status === 'failed to launch') started.kill()
      else owner(targetId)?.contents.lost(status, errorCode, false)
    })
    session.on('Target.targetCreated', ({ targetInfo: { targetId, type, url, openerId } }) => {
      // A test program may open pages of its own in a hidden browser.
      if (type !== 'page' || isOwnPage(url) || (hidden && !openerId)) return
      void closePage(session, targetId)
      if (openerId !== undefined) return
      if (process.platform === 'darwin') openInOwnBrowser(url)
      if (windows.size === 0) app.emit('activate')
    })
    await Promise.all([
      interceptRequests(session, {
        schemes,
        ownHost,
        ownPage: (path) => (path === DIALOG ? dialogPage : blankPage(path)),
        contentsOf: (frameId) => owner(frameId)?.contents,
        confirm,
      }),
      session.send('Target.setDiscoverTargets', { discover: true }),
    ])
    return started
  }

  const received: ContentsHost['received'] = (contents, message, reply) => {
    if (message[0] === 'open') contents.wantsWindow(message[1]!, message[2]!)
    else channels.receive(contents, message, reply)
  }

  async function settleDocument(contents: Contents): Promise<void> {
    const url = contents.url()
    const { origin } = new URL(schemes.toBrowser(url))
    const granted = await permissions.grantedTo(contents)
    const session = (await running)?.session
    if (origin === 'null' || !session) return
    const grant = (more: typeof granted = []) =>
      session.send('Browser.grantPermissions', { origin, permissions: [...granted, ...more] })
    if (!schemes.isPrivate(url)) return void (await grant())
    // Browsers that do not know this permission yet refuse them all.
    await grant(['loopbackNetwork']).catch(() => grant())
    await contents.speedUp(origin)
  }

  /** Windows whose path is the same open in the same place. */
  const blankAddress = (path: string, { title, backgroundColor = '' }: WindowOptions) =>
    // The number tells apart windows that open at the same time.
    `http://${ownHost}/${path}?${new URLSearchParams({ title, backgroundColor, number: String(++lastBlankPage) })}`

  const windowHost: Omit<WindowHost, 'closed' | 'received'> = {
    schemes,
    browser,
    blankPage: (wanted) => blankAddress('', wanted),
    async chooseFiles(window, kind) {
      const wanted = { folder: 'a folder', files: 'files', file: 'a file' }[kind]
      const choice = { title: `Choose ${wanted} for the web page`, isUnexpected: true }
      if (kind !== 'folder') {
        return (await dialogs.pickFiles(window, { ...choice, several: kind === 'files' })).paths
      }
      const { paths } = await dialogs.pickFolder(window, choice)
      return paths[0] !== undefined && (await mayHaveAll(window, paths[0])) ? paths : []
    },
    messageBox: (window, { detail = '', ...box }, signal) =>
      dialogs.messageBox(window, { ...box, detail: options.writtenOut?.(detail) ?? detail }, signal),
    committed: (contents) => {
      settleDocument(contents).catch((error: unknown) => {
        if (!(error instanceof ConnectionLost)) console.error('[platform] a new page was not settled:', error)
      })
    },
  }

  function openWindow(windowOptions: WindowOptions): Window {
    // In a hidden browser no window is in sight anyway, and a minimised one would hardly draw its page.
    const window = new Window(hidden ? { ...windowOptions, show: true } : windowOptions, {
      ...windowHost,
      received,
      closed: (closed) => {
        windows.delete(closed)
        app.windowClosed()
      },
    })
    windows.add(window)
    return window
  }

  /** The application neither sees a dialog's window nor counts it. */
  function openDialog(windowOptions: WindowOptions, own: ChannelRegistrar): Window {
    const window = new Window(windowOptions, {
      ...windowHost,
      blankPage: (wanted) => blankAddress(DIALOG, wanted),
      received: (contents, message, reply) => own.receive(contents, message, reply),
      closed: (closed) => void dialogWindows.delete(closed),
    })
    dialogWindows.add(window)
    return window
  }

  /** The dialog opens on the operator's home, and a page that gets a folder has all files below it. */
  async function mayHaveAll(window: Window, folder: string): Promise<boolean> {
    const { response } = await dialogs.messageBox(window, {
      type: 'warning',
      title: options.name,
      message: 'Give the web page all files in this folder, and in those below it?',
      detail: folder,
      buttons: ['Cancel', 'Give all'],
      defaultId: 0,
      cancelId: 0,
      isUnexpected: true,
    })
    return response === 1
  }

  /** Below the question stands what follows from a yes. What ends with it has a line of its own: there Enter means no. */
  async function confirm({ window }: Contents, text: string, signal: AbortSignal): Promise<boolean> {
    const [, message = text, detail = ''] = /^(.*?\?)\s+(.*)$/s.exec(text) ?? []
    const box: MessageBoxOptions = {
      type: 'warning',
      title: options.name,
      message,
      detail,
      buttons: ['Cancel', 'OK'],
      defaultId: text.includes('\n') ? 0 : 1,
      cancelId: 0,
    }
    const { response } = await dialogs.messageBox(window, box, signal)
    return response === 1
  }

  function createDialogs(): Dialogs {
    const answers = process.env.ORLEND_DIALOGS
    if (tested && answers) return createScriptedDialogs(answers)
    if (process.platform === 'darwin' && !hidden) return createMacDialogs()
    const inPages = createPageDialogs(openDialog, `http://${ownHost}/${DIALOG}`)
    const messageBox: Dialogs['messageBox'] = async (owner, options, signal) => {
      try {
        return await inPages.messageBox(owner, options, signal)
      } catch (error) {
        if (hidden || options.buttons.length > 1) throw error
        await showPlainMessage(options)
        return { response: 0 }
      }
    }
    return { ...inPages, messageBox }
  }

  const dialogs = createDialogs()

  return {
    app,
    channels,
    session: {
      protocol: schemes,
      setPermissionCheckHandler: (handler) => (permissions.check = handler),
      setPermissionRequestHandler: (handler) => (permissions.request = handler),
    },
    dialogs,
    views,
    loginItems: createLoginItems(options),
    power: watchPower(),
    openWindow,
    // A failure is reported to the next call that opens a window.
    warmUp: () => void browser().catch(() => {}),
    windows: () => [...windows],
    openExternal,
  }
}

/** What a new window shows until its first page is there. */
function blankPage(path: string): string {
  const query = new URLSearchParams(path.slice(path.indexOf('?')))
  const { title = '', backgroundColor = '' } = Object.fromEntries(query)
  const text = title.replace(/[&<]/g, (sign) => `&#${sign.charCodeAt(0)};`)
  const color = /^#[0-9a-f]+$/i.test(backgroundColor) ? backgroundColor : 'Canvas'
  // Whoever has it reloaded would get it back over the page that is on its way.
  const keep = `onkeydown = (event) => /^(F5|r)$/i.test(event.key) && event.preventDefault()`
  return `<!doctype html><title>${text}</title><link rel="icon" href="data:,"><style>:root { background: ${color} }</style><script>${keep}</script>`
}

/** The port on which a test program reaches the browser of an application that runs with ORLEND_E2E=1. */
export const testPort = (userDataPath: string) => debuggingPort(join(browserFolder(userDataPath), PROFILE))
