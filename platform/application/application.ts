import { EventEmitter } from 'node:events'
import { homedir } from 'node:os'
import { setTimeout as sleep } from 'node:timers/promises'
import { CancellableEvent } from '../events.ts'
import type {
  Application,
  ApplicationEvents,
  DesktopWindow,
  PlatformOptions,
  SchemePrivileges,
  SecondStart,
} from '../types.ts'
import { userDataFolder } from './folders.ts'
import { InstanceLock } from './instance-lock.ts'
import { startAgainAfterExit, startBesideFinder } from './relaunch.ts'
import { adoptScreen, screenSwitches } from './screen.ts'

/** A link that the system hands over comes as this argument; the launcher that is registered for links adds it. */
const OPEN_URL = '--open-url='
const LEAVE_MS = 5_000
const LOOK_AGAIN_MS = 2_000

export interface Shell {
  windows(): readonly DesktopWindow[]
  registerScheme(scheme: string): void
  closeBrowsers(): Promise<void>
  /** The operator has logged in at another screen: the windows open there. Fails when they cannot, and are back where they were. */
  changeScreen(goBack: () => void): Promise<void>
}

class SecondStartEvent extends CancellableEvent implements SecondStart {
  readonly awaited: Promise<unknown>[] = []

  waitFor(done: Promise<unknown>): void {
    this.awaited.push(done)
  }
}

export class DesktopApplication extends EventEmitter<ApplicationEvents> implements Application {
  readonly arguments = process.argv.slice(2)
  readonly isPackaged: boolean
  readonly version: string
  readonly runtimeVersion = '3.0.0'
  readonly appPath: string
  readonly resourcesPath: string | undefined
  readonly userDataPath: string
  readonly homePath = homedir()
  /** Appended for the browser, each with its dashes. */
  readonly browserSwitches: string[] = []
  readonly #name: string
  readonly #headless: boolean
  readonly #shell: Shell
  readonly #lock: InstanceLock
  readonly #ready = Promise.withResolvers<void>()
  /** Of a refused start: what went wrong with it. */
  #handedOver: Promise<string | undefined> | undefined
  #quit: 'no' | 'asked' | 'closing windows' | 'certain' = 'no'
  /** What the next process finds in its environment and has to open, if there is to be one. */
  #next: Parameters<typeof startAgainAfterExit> | undefined

  constructor(options: PlatformOptions, shell: Shell) {
    super()
    this.#name = options.name
    this.#headless = options.headless ?? false
    this.isPackaged = options.isPackaged
    this.version = options.version
    this.appPath = options.appPath
    this.resourcesPath = options.resourcesPath
    this.userDataPath =
      options.userDataPath ?? this.#switchValue('user-data-dir') ?? userDataFolder(options.name)
    this.#shell = shell
    this.#lock = new InstanceLock(this.userDataPath, (args) => this.#takeOver(args))
    void this.#ready.promise.then(() => this.#openUrls(this.arguments))
    process.once('exit', () => {
      this.#lock.release()
      if (this.#next) startAgainAfterExit(...this.#next)
    })
  }

  async #takeOver(args: string[]): Promise<void> {
    await this.#ready.promise
    const goBack = adoptScreen(args)
    if (goBack) await this.#shell.changeScreen(goBack)
    if (this.#openUrls(args)) return
    const event = new SecondStartEvent()
    this.emit('second-instance', event, args)
    await Promise.all(event.awaited)
  }

  #openUrls(args: readonly string[]): boolean {
    const urls = args.filter((arg) => arg.startsWith(OPEN_URL)).map((arg) => arg.slice(OPEN_URL.length))
    for (const url of urls) this.emit('open-url', new CancellableEvent(), url)
    return urls.length > 0
  }

  #switchValue(name: string): string | undefined {
    const start = `--${name}=`
    return this.arguments.find((arg) => arg.startsWith(start))?.slice(start.length) || undefined
  }

  hasSwitch(name: string): boolean {
    const given = [...this.arguments, ...this.browserSwitches]
    return given.some((arg) => arg === `--${name}` || arg.startsWith(`--${name}=`))
  }

  appendSwitch(name: string, value?: string): void {
    this.browserSwitches.push(value === undefined ? `--${name}` : `--${name}=${value}`)
  }

  registerPrivilegedScheme(scheme: string, privileges: SchemePrivileges): void {
    // Pages of such a scheme are ordinary secure pages of a host of their own, and cannot be made less or more.
    const offered = privileges.standard && privileges.secure && privileges.supportFetchAPI
    if (!offered || privileges.bypassCSP || privileges.allowExtensions) {
      throw new Error(`The scheme ${scheme} asks for privileges that pages do not have here.`)
    }
    this.#shell.registerScheme(scheme)
  }

  whenReady(): Promise<void> {
    setImmediate(this.#ready.resolve)
    return this.#ready.promise
  }

  requestSingleInstanceLock(): boolean {
    if (this.isPackaged && startBesideFinder()) {
      this.#handedOver = Promise.resolve(undefined)
      return false
    }
    if (this.#lock.request()) return true
    this.#handedOver = this.#handOver()
    return false
  }

  /** Another process has the lock, and the browser with the windows. */
  isRefused(): boolean {
    return this.#handedOver !== undefined
  }

  async #handOver(): Promise<string | undefined> {
    if (this.#headless) {
      const failure = `${this.#name} is already running; start it without a window when that has ended.`
      console.error(failure)
      return failure
    }
    const failure = await this.#lock.handOver([...this.arguments, ...screenSwitches()])
    const outcome = failure
      ? `but ${failure}`
      : 'and has taken over this start; to start anew, quit it first.'
    const said = `${this.#name} is already running ${outcome}`
    console.error(said)
    return failure && said
  }

  failedHandOver(): Promise<string | undefined> {
    return this.#handedOver ?? Promise.resolve(undefined)
  }

  async instanceEnded(): Promise<void> {
    while (!this.#lock.request()) await sleep(LOOK_AGAIN_MS)
    this.#lock.release()
  }

  releaseSingleInstanceLock(): void {
    this.#lock.release()
  }

  quit(): void {
    if (this.#quit !== 'no') return
    this.#quit = 'asked'
    setImmediate(() => {
      this.#quit = 'no'
      const event = new CancellableEvent()
      this.emit('before-quit', event)
      if (event.defaultPrevented || !this.#closeWindows()) return
      this.#quit = 'certain'
      this.emit('will-quit')
      void this.#leave()
    })
  }

  #closeWindows(): boolean {
    this.#quit = 'closing windows'
    const kept = this.#shell.windows().find((window) => {
      window.close()
      return !window.isDestroyed()
    })
    this.#quit = 'no'
    return kept === undefined
  }

  /** The browser writes its files, and a refused instance hands over its arguments. */
  async #leave(): Promise<void> {
    await Promise.race([this.#shell.closeBrowsers(), sleep(LEAVE_MS)])
    // A service manager takes 0 for the end of the work, and tries again after a failure.
    process.exit((await this.#handedOver) ? 1 : 0)
  }

  windowClosed(): void {
    if (this.#shell.windows().length === 0 && this.#quit !== 'closing windows') this.emit('window-all-closed')
  }

  exit(status = 0): void {
    process.exit(status)
  }

  relaunch(environment: Readonly<Record<string, string>> = {}, link?: string): void {
    this.#next = [environment, link]
  }
}
