import type { Application, Channels, DesktopWindow, LinkRequest, Platform } from '../../../platform/index.ts'
import type { BrowserHost } from '../../base/subsystem.ts'
import type { QuitArbiter } from '../quit/arbiter.ts'
import type { SignalQuitState } from '../quit/signal-state.ts'
import type { Teardown } from '../quit/teardown.ts'
import { inPlainWords } from '../../base/plain-words.ts'
import type { CanvasFlushes } from './canvas-flush.ts'
import { BACKGROUND, openBlankWindow } from './blank-window.ts'
import { saveBeforeClose } from './close-guard.ts'
import {
  createCrashRecovery,
  createRendererSurfaceRecovery,
  MAX_RECOVERIES,
  RECOVERY_WINDOW_MS,
} from './crash-recovery.ts'
import { FAILURE_PAGE_URL } from './failure-page.ts'
import { deliverNodeRefs, type NodeRefIngress } from './node-refs.ts'
import { trustPage } from './page-trust.ts'
import type { TrustedRendererOrigin } from './trusted-origin.ts'

/** How a load ends that is stopped: after its page has come, or before. */
const STOPPED = /(it was stopped|ERR_ABORTED)$/
const LOADS = 40
const AGAIN_MS = 250

interface Options {
  readonly platform: Pick<Platform, 'openWindow' | 'windows'> & {
    readonly app: Pick<Application, 'isPackaged' | 'quit' | 'relaunch'>
    readonly channels: Pick<Channels, 'on' | 'removeListener'>
  }
  readonly bridgeScript: string
  readonly origin: () => TrustedRendererOrigin | undefined
  readonly surfaceTimeoutMs: number
  /** In automated runs windows stay out of sight and take no focus. */
  readonly isolateFocus: boolean
  readonly arbiter: Pick<
    QuitArbiter,
    'preparing' | 'committed' | 'rendererGateQuiesced' | 'forgetRendererGateAfterProcessLoss'
  >
  readonly signalState: Pick<SignalQuitState, 'rendererQuiesced' | 'forgetRendererGateAfterProcessLoss'>
  readonly teardown: Pick<Teardown, 'shutdownAdmissionClosed' | 'exitAfterDetach' | 'disposed'>
  readonly flushes: CanvasFlushes
  readonly nodeRefs: NodeRefIngress
  /** The services run: there are canvases to save and browser views to show. */
  readonly productStarted: () => boolean
  /** Work is under way that would end with this process. */
  readonly programsRun: () => boolean
  /** Ends the application, and tells the operator why. */
  readonly exitWithReason: (status: number, reason: string, error: unknown) => Promise<void>
  readonly browserHost?: BrowserHost
  /** In the operator's own browser. */
  readonly openLink: (window: DesktopWindow, request: LinkRequest) => Promise<void>
}

/** The one window that the operator works in, and the one that takes its place when it cannot be brought back. */
export function createOperatorWindows(options: Options) {
  const { platform, arbiter, signalState, teardown, flushes, browserHost } = options
  const crashes = createCrashRecovery()
  const surfaceRecovery = createRendererSurfaceRecovery(MAX_RECOVERIES, RECOVERY_WINDOW_MS)
  let admitted = false
  let mainWindow: DesktopWindow | undefined
  let failureWindow: DesktopWindow | undefined
  /** Opened ahead, for the next page of the workspace. */
  let blankWindow: DesktopWindow | undefined
  /** The window is ended on purpose; losing it does not end the application. */
  let replacing = false
  /** A page that is not up yet holds no edits, and hears no request to save them. */
  let pageIsUp = () => false
  let keepOpen = () => {}
  /** A load of ours is under way there, or will be soon, and sees itself to what becomes of it. */
  let loading: DesktopWindow | undefined
  const firstPage = Promise.withResolvers<void>()

  const exit = (status: number, reason: string) => void teardown.exitAfterDetach(status, reason)

  const currentTrustedMainWindow = () => {
    if (mainWindow?.isDestroyed()) mainWindow = undefined
    return mainWindow
  }

  /** The window whose page may hold unsaved edits. */
  const windowToSave = () => (pageIsUp() ? currentTrustedMainWindow() : undefined)

  const present = (window: DesktopWindow) => {
    if (options.isolateFocus) return
    if (window.isMinimized()) window.restore()
    window.show()
    window.focus()
  }

  const quitWhenNoOperatorWindow = () => {
    const stays = currentTrustedMainWindow() !== undefined || replacing
    if (!stays && !signalState.rendererQuiesced() && !arbiter.committed()) platform.app.quit()
  }

  const mayOpen = () =>
    admitted &&
    !teardown.shutdownAdmissionClosed() &&
    !signalState.rendererQuiesced() &&
    !arbiter.rendererGateQuiesced() &&
    !arbiter.committed()

  const openBlank = () => openBlankWindow(platform, options.bridgeScript, !options.isolateFocus)

  /** Answers nothing when no window may open now. */
  const createWindow = (): DesktopWindow | undefined => {
    if (!mayOpen()) return undefined
    const origin = options.origin()
    if (origin === undefined) {
      console.error('[window] trusted renderer authority was not resolved before window construction')
      exit(1, 'trusted-renderer-authority-missing')
      return undefined
    }

    const window = blankWindow === undefined || blankWindow.isDestroyed() ? openBlank() : blankWindow
    blankWindow = undefined
    mainWindow = window
    bindBrowserViews(window)
    keepOpen = saveBeforeClose(window, {
      mayClose: () => windowToSave() === undefined,
      quitPending: arbiter.preparing,
      flush: () => flushes.whenSaved(window),
    })
    window.contents.setWindowOpenHandler((request) => void options.openLink(window, request))
    pageIsUp = trustPage(window, {
      channels: platform.channels,
      origin,
      timeoutMs: options.surfaceTimeoutMs,
      isCurrent: () => mainWindow === window,
      onReady: () => {
        firstPage.resolve()
        surfaceRecovery.succeeded()
        // The operator had the workspace opened again.
        failureWindow?.destroy()
      },
      // The operator had it loaded anew, and stopped that.
      onStopped: () => loading === window || loadSoon(window, origin.initialUrl, LOADS),
      onTimeout: (phase) => recoverRendererSurface(window, phase),
    })
    deliverNodeRefs(window, options.nodeRefs, platform.channels, () => present(window))
    forgetWhenClosed(window)
    registerCrashRecovery(window)
    void load(window, origin.initialUrl)
    return window
  }

  const bindBrowserViews = (window: DesktopWindow) => {
    if (browserHost === undefined || !options.productStarted()) return
    browserHost.bindVisibleWindow(window).catch((error) => {
      console.error('[window] browser views could not be bound:', error)
      window.destroy()
      exit(1, 'browser-composition-host-bind-failure')
    })
  }

  const forgetWhenClosed = (window: DesktopWindow) => {
    const pageId = window.contents.id
    window.once('closed', () => {
      if (browserHost !== undefined && options.productStarted()) {
        browserHost.releaseVisibleWindow(window).catch((error) => {
          console.error('[window] browser views could not be released:', error)
          exit(1, 'browser-composition-host-release-failure')
        })
      }
      flushes.pageClosed(pageId)
      forgetQuiescedPage()
      if (mainWindow === window) mainWindow = undefined
      quitWhenNoOperatorWindow()
    })
  }

  /** The next page can be edited again. */
  const forgetQuiescedPage = () => {
    signalState.forgetRendererGateAfterProcessLoss()
    arbiter.forgetRendererGateAfterProcessLoss()
  }

  const loadSoon = (window: DesktopWindow, url: string, left: number) => {
    loading = window
    setTimeout(() => window.isDestroyed() || void load(window, url, left), AGAIN_MS)
  }

  const load = async (window: DesktopWindow, url: string, left = LOADS): Promise<void> => {
    loading = window
    try {
      await window.loadUrl(url)
      loading = undefined
    } catch (error) {
      // A window that was given up meanwhile has its own way out.
      if (window.isDestroyed()) return
      // An Escape stops a load. Whoever presses it while the window comes up does not mean the application.
      if (left > 1 && STOPPED.test((error as Error).message)) {
        loadSoon(window, url, left - 1)
        return
      }
      loading = undefined
      const page = platform.app.isPackaged ? 'trusted' : 'development'
      console.error(`[window] ${page} renderer load failed`, (error as Error).message)
      // A browser that cannot start again on a busy machine must not end the work of all agents.
      if (options.programsRun()) return giveUp(window)
      whileReplacing(() => window.destroy())
      void options.exitWithReason(1, 'renderer-load-failure', error)
    }
  }

  const registerCrashRecovery = (window: DesktopWindow) => {
    const { contents } = window
    if (!platform.app.isPackaged) {
      contents.on('console-message', ({ level, message, source, line }) => {
        const short = level === 'warning' ? 'warn' : level
        if (short === 'warn' || short === 'error') {
          console.log(`[renderer:${short}] ${message} (${source}:${line})`)
        }
      })
    }
    contents.on('unresponsive', () => console.error('[renderer:unresponsive] renderer hung'))
    contents.on('bridge-script-error', (path, error) =>
      console.error(`[preload:error] ${path}: ${error.message}`),
    )
    contents.on('render-process-gone', ({ reason, exitCode }) => {
      console.error(`[renderer:gone] ${reason} (exitCode ${exitCode})`)
      if (window.isDestroyed() || flushes.hasAcknowledgedQuiesce(contents.id)) return
      if (reason === 'hung') flushes.pageHung(contents.id)
      else flushes.pageCrashed(contents.id)
      forgetQuiescedPage()
      if (reason === 'moved') contents.reload()
      else if (reason !== 'clean-exit') bringBack(window)
    })
  }

  const bringBack = (window: DesktopWindow) => {
    // Should the quit under way fail, the operator needs the page again.
    const next = arbiter.preparing() ? 'reload' : crashes.afterCrash(options.programsRun())
    if (next === 'reload') {
      window.contents.reload()
    } else if (next === 'relaunch') {
      platform.app.relaunch(crashes.counted())
      exit(0, 'renderer-relaunch')
    } else {
      giveUp(window)
    }
  }

  /** The application runs on; its next start by the operator opens the workspace again. */
  const giveUp = (window: DesktopWindow) =>
    whileReplacing(() => {
      createRendererFailureWindow()
      window.destroy()
    })

  /** Ends a window for a reason of ours, so that nothing follows from its end. */
  const whileReplacing = (replace: () => void) => {
    replacing = true
    try {
      replace()
    } finally {
      replacing = false
    }
  }

  const closeAhead = () => whileReplacing(() => blankWindow?.destroy())

  const recoverRendererSurface = (failed: DesktopWindow, phase: 'load' | 'mount') =>
    whileReplacing(() => {
      if (surfaceRecovery.failed(teardown.shutdownAdmissionClosed()) === 'retry') {
        failed.destroy()
        console.error(`[window] retrying trusted renderer after ${phase} timeout`)
        if (createWindow() === undefined) createRendererFailureWindow()
      } else {
        console.error(`[window] renderer recovery unavailable after ${phase} timeout`)
        giveUp(failed)
      }
    })

  const createRendererFailureWindow = (): DesktopWindow => {
    if (failureWindow !== undefined && !failureWindow.isDestroyed()) {
      present(failureWindow)
      return failureWindow
    }
    const window = platform.openWindow({
      width: 640,
      height: 360,
      minWidth: 520,
      minHeight: 300,
      title: 'Orlend Ruvoded recovery',
      backgroundColor: BACKGROUND,
      show: !options.isolateFocus,
    })
    failureWindow = window
    window.on('close', (event) => {
      if (teardown.disposed()) return
      event.preventDefault()
      platform.app.quit()
    })
    window.once('closed', () => {
      if (failureWindow === window) failureWindow = undefined
    })
    window.contents.once('render-process-gone', () => {
      // No browser can show even this. The programs go on, and the operator can start the application again.
      if (options.programsRun()) whileReplacing(() => window.destroy())
    })
    window
      .loadUrl(FAILURE_PAGE_URL)
      .catch((error: Error) => console.error('[window] failure page:', error.message))
    present(window)
    return window
  }

  return {
    /** From now on a window may open. Never called in a process without windows. */
    admit(): void {
      admitted = true
    },
    /** A window takes as long to open as the services to start, which its page waits for. */
    openAhead(): void {
      // The one that has come with the browser.
      const window = platform.windows()[0] ?? openBlank()
      blankWindow = window
      // The next try may find a browser: the login shell knows of more programs than the desktop.
      window.opened().catch(() => blankWindow === window && closeAhead())
    },
    /** There will be no page for it. */
    closeAhead,
    /** Settles once the operator has a page before him. */
    firstPage: firstPage.promise,
    createWindow,
    currentTrustedMainWindow,
    windowToSave,
    recreateWindowIfEmpty(): void {
      if (currentTrustedMainWindow() === undefined) createWindow()
    },
    /** What another start of the application asks for. Fails when no window can open. */
    async presentOrCreate(): Promise<void> {
      const open = currentTrustedMainWindow()
      keepOpen()
      if (open === undefined) crashes.forget()
      else present(open)
      await (open ?? createWindow())?.opened()
    },
    /** After a quit that was given up: the page can be edited again. Answers whether it has saved what waits. */
    async resumeWindow(): Promise<boolean> {
      forgetQuiescedPage()
      if (currentTrustedMainWindow() === undefined) createWindow()
      const window = windowToSave()
      if (window === undefined) return false
      try {
        await flushes.whenSaved(window)
        return true
      } catch (error) {
        if (!window.isDestroyed()) console.error('[canvas] edits are still unsaved:', inPlainWords(error))
        return false
      }
    },
    quitWhenNoOperatorWindow,
    /** The page has saved everything and takes no more edits: its window goes without another question. */
    destroyQuiescedRenderer(): void {
      whileReplacing(() => currentTrustedMainWindow()?.destroy())
      if (currentTrustedMainWindow() !== undefined) {
        throw new Error('trusted renderer did not quiesce synchronously')
      }
    },
  }
}
