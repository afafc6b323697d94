import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { connect } from 'node:net'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as sleep } from 'node:timers/promises'
import { type Browser, chromium, type Page } from 'playwright-core'
import { testPort } from '../../platform/index.ts'
import type { CanvasDoc } from '../../shared/canvas/types.ts'
import { givePast } from './past.ts'

const root = join(import.meta.dirname, '..', '..')

interface Options {
  /** Starts on the home of an earlier run. Without it the application finds a fresh one. */
  readonly home?: string
  readonly args?: readonly string[]
  readonly env?: Readonly<Record<string, string>>
  /** The program to start in place of the sources, as `npm run package` makes it. */
  readonly program?: string
}

/**
 * Starts the real application with a hidden window.
 *
 *     await using app = await startApplication()
 *     await app.page.getByRole('button', { name: 'Add' }).click()
 */
export async function startApplication(options: Options = {}): Promise<RunningApplication> {
  const app = launch(options)
  try {
    await app.connect()
  } catch (error) {
    await app.stop()
    throw new Error(`The application opened no window:\n${app.log()}`, { cause: error })
  }
  return app
}

/** For runs without a window: a headless start, a refused one. */
export function launch(options: Options = {}): RunningApplication {
  return new RunningApplication(options)
}

/** A test run that is broken off takes its applications along. */
const running = new Set<ChildProcess>()
process.once('exit', () => running.forEach((app) => app.kill('SIGKILL')))

export class RunningApplication implements AsyncDisposable {
  /** Short, since the paths of sockets below it are limited to about 100 characters. */
  readonly home: string
  readonly process: ChildProcess
  readonly exited: Promise<{ readonly code: number | null; readonly signal: string | null }>
  #page: Page | undefined
  #browser: Browser | undefined
  #output = ''
  #complaints = ''
  #ownsHome: boolean

  constructor({ home, args = [], env = {}, program }: Options) {
    this.#ownsHome = home === undefined
    this.home = home ?? mkdtempSync('/tmp/or-')
    if (!args.includes('--orlend-headless')) givePast(join(this.home, '.orlend/state/orlend.db'))
    const command = program ?? process.execPath
    const main = program === undefined ? [join(root, 'main', 'main.ts')] : []
    this.process = spawn(command, [...main, `--user-data-dir=${this.userData}`, ...args], {
      env: {
        ...process.env,
        // They name a service or application of which the tests may be a part, but not this run.
        INVOCATION_ID: undefined,
        XPC_SERVICE_NAME: undefined,
        HOME: this.home,
        SHELL: '/bin/sh',
        ORLEND_E2E: '1',
        ...env,
      },
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    running.add(this.process)
    const record = (text: string) => void (this.#output += text)
    this.process.stdout!.setEncoding('utf8').on('data', record)
    this.process.stderr!.setEncoding('utf8').on('data', (text: string) => {
      this.#complaints += text
      record(text)
    })
    this.exited = new Promise((done) => this.process.on('exit', (code, signal) => done({ code, signal })))
    void this.exited.then(() => running.delete(this.process))
  }

  /** The page of the main window, as a user sees it. */
  get page(): Page {
    if (this.#page === undefined) throw new Error('This run has no window')
    return this.#page
  }

  get userData(): string {
    return join(this.home, 'data')
  }

  /** Everything that the application has printed. */
  log(): string {
    return this.#output
  }

  /** The part of it that reports failures. */
  complaints(): string {
    return this.#complaints
  }

  /** Waits until the log holds a text. */
  async logged(text: string): Promise<void> {
    await until(
      () => this.#output.includes(text),
      () => `the log never said "${text}":\n${this.#output}`,
    )
  }

  /** Sends one line to a control socket of this run and answers the first line that comes back. */
  ask(socket: 'canvas' | 'term' | 'work', request: unknown): Promise<unknown> {
    return ask(join(this.home, '.orlend', socket, 'control.sock'), request)
  }

  /** A canvas as it stands in the database. */
  async canvas(name = 'factory'): Promise<CanvasDoc> {
    const request = { protocol_version: 'orlend-canvas-control/v1', op: 'read', args: { name } }
    const answer = (await this.ask('canvas', request)) as { data?: { doc: CanvasDoc } }
    if (answer.data === undefined) throw new Error(`No canvas ${name}: ${JSON.stringify(answer)}`)
    return answer.data.doc
  }

  /** The database, for somebody beside the application. He waits until it has written. */
  openDatabase(): DatabaseSync {
    return new DatabaseSync(join(this.home, '.orlend/state/orlend.db'), { timeout: PATIENCE_MS })
  }

  /** Finds the page again, also after it lost its process or the window was made anew. */
  async connect(): Promise<Page> {
    // The port of an earlier run may still be written there.
    const reach = async () => chromium.connectOverCDP(`http://127.0.0.1:${await testPort(this.userData)}`)
    const ours = () =>
      this.#browser
        ?.contexts()[0]
        ?.pages()
        .find((page) => page.url().includes('renderer.orlend-app'))
    // A page that is just coming back from a crash stays hidden from whoever connects then.
    await until(
      async () => {
        await this.#browser?.close()
        this.#browser = await reach().catch(() => undefined)
        for (let looks = 0; looks < 40 && this.#browser && !ours(); looks++) await sleep(50)
        return ours() !== undefined
      },
      () => 'no page of the application',
    )
    this.#page = ours()!
    this.#page.setDefaultTimeout(PATIENCE_MS)
    // The application answers its page's questions itself; with a listener Playwright leaves them alone.
    this.#page.on('dialog', () => undefined)
    const { page } = this
    try {
      await page.locator('#root > *').first().waitFor()
    } catch (error) {
      // One that takes too long to come up is replaced.
      if (page.isClosed()) return this.connect()
      throw error
    }
    return page
  }

  /** Closes the window as its user does; the page may object. */
  async closeWindow(): Promise<void> {
    await this.page.close({ runBeforeUnload: true })
  }

  /** Ends the page's process from one moment to the next. */
  async killPage(): Promise<void> {
    const session = await this.#browser!.newBrowserCDPSession()
    const { processInfo } = await session.send('SystemInfo.getProcessInfo')
    for (const { type, id } of processInfo) if (type === 'renderer') kill(id)
  }

  /** The processes that work for this run, with their arguments. */
  processes(): string[] {
    const all = execFileSync('ps', ['-Ao', 'pid=,args=', '-ww'], { encoding: 'utf8' }).split('\n')
    return all.filter((line) => line.includes(`${this.home}/`) && !line.includes('<defunct>'))
  }

  /** Ends the application as a service manager would, and by force when that takes too long. */
  async stop(): Promise<{ readonly code: number | null; readonly signal: string | null }> {
    if (this.process.exitCode === null && this.process.signalCode === null) {
      this.process.kill('SIGTERM')
      const forced = setTimeout(() => this.process.kill('SIGKILL'), PATIENCE_MS)
      await this.exited
      clearTimeout(forced)
    }
    return this.exited
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await this.stop()
    await this.#browser?.close().catch(() => {})
    if (this.#ownsHome) rmSync(this.home, { recursive: true, force: true, maxRetries: 5 })
  }
}

export async function ask(socket: string, request: unknown): Promise<unknown> {
  const connection = connect(socket)
  try {
    connection.write(`${JSON.stringify(request)}\n`)
    let text = ''
    for await (const piece of connection.setEncoding('utf8')) {
      text += piece
      if (text.includes('\n')) break
    }
    return JSON.parse(text.split('\n', 1)[0]!)
  } finally {
    connection.destroy()
  }
}

/** From one moment to the next. It may have ended by itself meanwhile. */
export function kill(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL')
  } catch {
    // It has.
  }
}

/** Long enough for a slow machine that has other things to do. */
const PATIENCE_MS = 60_000

export async function until(holds: () => boolean | Promise<boolean>, otherwise: () => string): Promise<void> {
  const end = performance.now() + PATIENCE_MS
  while (!(await holds())) {
    if (performance.now() > end) throw new Error(otherwise())
    await sleep(25)
  }
}
