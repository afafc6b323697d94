import { execFileSync } from 'node:child_process'
import { mkdtempSync, readlinkSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { chromium, type Browser, type Page } from 'playwright-core'
import { createPlatform, testPort } from '../index.ts'
import type { ContentsEvents, DesktopWindow, PageContents, Platform, WindowOptions } from '../index.ts'

export const ORIGIN = 'app://pages'

const PRIVILEGES = {
  standard: true,
  secure: true,
  supportFetchAPI: true,
  bypassCSP: false,
  allowServiceWorkers: false,
  corsEnabled: false,
  stream: false,
  codeCache: false,
  allowExtensions: false,
}

export interface Desktop {
  readonly platform: Platform
  /** What `app://pages/NAME` serves. */
  readonly pages: Record<string, string>
  open(options?: Partial<WindowOptions>): DesktopWindow
  /** The page that a window shows, in the hands of a user. */
  userAt(address: string): Promise<Page>
  killBrowser(): void
  /** The browser runs on, and can start no more pages. On Linux only. */
  stopNewPages(): void
  end(): Promise<void>
}

/** The real thing with a hidden browser. One for a whole test file: its start takes longest. */
export function startDesktop(): Desktop {
  process.env.ORLEND_E2E = '1'
  const userDataPath = mkdtempSync(join(tmpdir(), 'desktop-'))
  const platform = createPlatform({
    name: 'Test Desktop',
    version: '1.0.0',
    appPath: import.meta.dirname,
    isPackaged: false,
    userDataPath,
  })
  const pages: Record<string, string> = {}
  platform.app.registerPrivilegedScheme('app', PRIVILEGES)
  platform.session.protocol.handle('app', ({ url }) => {
    const page = pages[url.slice(ORIGIN.length + 1)]
    return {
      status: page === undefined ? 404 : 200,
      headers: { 'Content-Type': 'text/html; charset=utf-8' },
      body: Buffer.from(`<!doctype html>${page ?? ''}`),
    }
  })
  // One connection is shared by the calls of userAt. It is forgotten on disconnect, so the next
  // call joins whichever browser runs then.
  let user: Promise<Browser> | undefined
  const connect = async () => {
    const connected = await chromium.connectOverCDP(`http://127.0.0.1:${await testPort(userDataPath)}`)
    return connected.once('disconnected', () => (user = undefined))
  }
  const killBrowser = () => process.kill(browserOf(userDataPath)!, 'SIGKILL')

  return {
    platform,
    pages,
    open: (options) =>
      platform.openWindow({
        width: 800,
        height: 600,
        title: 'Test',
        bridgeScript: join(import.meta.dirname, 'bridge.js'),
        ...options,
      }),
    async userAt(address) {
      // Looks again every 20 ms until a page's address contains the text. There is no limit here;
      // the time limit of the test has to end a vain search.
      for (;;) {
        user ??= connect()
        // The browser may just have ended, and have made room for another one.
        const connected = await user.catch(() => (user = undefined))
        const open = connected?.contexts()[0]?.pages() ?? []
        const page = open.find((one) => one.url().includes(address))
        if (page) return page
        await sleep(20)
      }
    },
    killBrowser,
    stopNewPages() {
      // The equals signs leave out the headings and -ww keeps long command lines whole, so the
      // directory can be found in them.
      const processes = execFileSync('ps', ['-Ao', 'pid=,args=', '-ww'], { encoding: 'utf8' }).split('\n')
      const helpers = processes.filter(
        (line) => line.includes('--type=zygote') && line.includes(userDataPath),
      )
      // parseInt reads the process number at the start of the line and stops at the arguments. New
      // pages are forked from these zygote processes, while pages already open have processes of
      // their own.
      for (const line of helpers) process.kill(Number.parseInt(line), 'SIGKILL')
    },
    async end() {
      for (const window of platform.windows()) window.destroy()
      // Read after the windows are gone and before the directory is, because the process number
      // comes from a link inside it.
      const browser = browserOf(userDataPath)
      if (browser !== undefined) {
        process.kill(browser, 'SIGKILL')
        while (isAlive(browser)) await sleep(20)
        // Its helpers end a moment later.
        await sleep(100)
      }
      rmSync(userDataPath, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
    },
  }
}

/**
 * Listens from the moment of the call, so it must be called before the step that causes the event.
 */
export const next = (contents: PageContents, event: keyof ContentsEvents) =>
  new Promise<void>((resolve) => contents.once(event, () => resolve()))

/** The process of the browser that works in this user-data directory. */
export function browserOf(userDataPath: string): number | undefined {
  try {
    // The lock is a symbolic link whose target is host name and process number: my-host-4711 gives
    // 4711. The last part is taken because a host name may contain hyphens itself.
    return Number(
      readlinkSync(join(userDataPath, 'browser', 'SingletonLock'))
        .split('-')
        .at(-1),
    )
  } catch {
    return undefined
  }
}

export function isAlive(pid: number): boolean {
  try {
    // Signal 0 delivers nothing and merely checks that the process can be signalled. An ended
    // process that its parent has not yet collected still counts as alive.
    return process.kill(pid, 0)
  } catch {
    return false
  }
}
