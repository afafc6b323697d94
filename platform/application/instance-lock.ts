import { accessSync, constants, mkdirSync, rmSync, symlinkSync } from 'node:fs'
import { connect, createServer, type Server, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as sleep } from 'node:timers/promises'
import { noRoom, notWritable } from './folders.ts'

const HAND_OVER_MS = 4_000
/** A browser may have to start for it first. */
const WINDOW_MS = 60_000
const LONGEST_SOCKET_PATH = 100
/** More than any system lets a command line hold. */
const LONGEST_MESSAGE = 8 * 2 ** 20

/**
 * One running instance for each folder. The lock is that of a database file: the system takes it back when the
 * process ends, in whatever way, and asking for it needs no waiting.
 */
export class InstanceLock {
  readonly #folder: string
  readonly #receive: (args: string[]) => Promise<void>
  #lock: DatabaseSync | undefined
  #server: Server | undefined

  /**
   * `receive` gets the arguments of every process that is refused while this one holds the lock. That process is told when
   * it fails, and why.
   */
  constructor(folder: string, receive: (args: string[]) => Promise<void>) {
    this.#folder = folder
    this.#receive = receive
  }

  /** False when another process holds the lock; fails with a sentence for the operator. */
  request(): boolean {
    if (this.#lock) return true
    try {
      mkdirSync(this.#folder, { recursive: true, mode: 0o700 })
      accessSync(this.#folder, constants.W_OK)
    } catch (error) {
      throw notWritable(this.#folder, error)
    }
    const path = join(this.#folder, 'instance.lock')
    let lock: DatabaseSync | undefined
    try {
      lock = new DatabaseSync(path)
      lock.exec('BEGIN EXCLUSIVE')
    } catch (error) {
      lock?.close()
      const { errcode, message } = error as Error & { errcode?: number }
      if (errcode === SQLITE_BUSY) return false
      if (errcode === SQLITE_FULL) throw noRoom(this.#folder)
      throw new Error(`${path} cannot be used (${message}); remove it and start again.`, { cause: error })
    }
    this.#lock = lock
    this.#listen()
    return true
  }

  release(): void {
    if (this.#server) rmSync(join(this.#folder, SOCKET), { force: true })
    this.#server?.close()
    this.#lock?.close()
    this.#server = this.#lock = undefined
  }

  #listen(): void {
    rmSync(join(this.#folder, SOCKET), { force: true })
    const server = createServer({ allowHalfOpen: true }, (connection) => {
      connection.setTimeout(HAND_OVER_MS, () => connection.destroy())
      // The other process need not wait for its answer.
      connection.on('error', () => {})
      argumentsFrom(connection)
        .then((args) => this.#answer(connection, args))
        .catch((error: Error) => console.error('[instance] another start made no sense:', error.message))
    })
    server.on('error', (error) => console.error('[instance] other starts cannot be heard:', error.message))
    withShortPath(this.#folder, (path) => {
      server.listen(path)
      return new Promise((resolve) => server.once('listening', resolve).once('error', resolve))
    }).catch(() => {})
    server.unref()
    this.#server = server
  }

  async #answer(connection: Socket, args: string[]): Promise<void> {
    connection.setTimeout(0)
    connection.write(HEARD)
    const failure = await this.#receive(args).then(
      () => '',
      (error: Error) => error.message,
    )
    connection.end(`${failure}\n`)
  }

  /**
   * Gives the arguments to the holder, which may itself be just starting. Answers what went wrong there, in words that
   * follow the holder's name.
   */
  async handOver(args: readonly string[]): Promise<string | undefined> {
    const message = JSON.stringify(args)
    const deadline = Date.now() + HAND_OVER_MS
    for (let left = HAND_OVER_MS; left > 0; left = deadline - Date.now()) {
      const answer = await withShortPath(this.#folder, (path) => deliver(path, message, left))
      if (answer !== undefined) return failureIn(answer)
      await sleep(50)
    }
    return 'does not answer; end that process and start again.'
  }
}

const SQLITE_BUSY = 5
const SQLITE_FULL = 13
const SOCKET = 'instance.sock'
const HEARD = 'heard\n'

/** A version that says nothing has opened its window, as far as it knows. */
function failureIn(answer: string): string | undefined {
  if (answer === '') return undefined
  const failure = answer.slice(HEARD.length)
  if (failure === '\n') return undefined
  return `opened no window here: ${failure.trim() || 'it has ended meanwhile; start again.'}`
}

async function argumentsFrom(connection: Socket): Promise<string[]> {
  let message = ''
  // It is still to be answered after its end.
  for await (const piece of connection.setEncoding('utf8').iterator({ destroyOnReturn: false })) {
    message += piece
    if (message.length > LONGEST_MESSAGE) throw new Error('it is too long')
  }
  const args = parsed(message)
  if (Array.isArray(args) && args.every((arg) => typeof arg === 'string')) return args
  throw new Error('it is not a list of arguments')
}

function parsed(message: string): unknown {
  try {
    return JSON.parse(message)
  } catch {
    return undefined
  }
}

/** Nothing when nobody takes it. */
function deliver(path: string, message: string, timeoutMs: number): Promise<string | undefined> {
  return new Promise((resolve) => {
    let answer = ''
    const connection = connect(path, () => connection.end(message))
    connection.setTimeout(timeoutMs, () => {
      resolve(answer || undefined)
      connection.destroy()
    })
    connection.once('error', () => resolve(answer || undefined))
    connection.once('close', () => resolve(answer))
    connection.setEncoding('utf8').on('data', (text) => {
      answer += text
      connection.setTimeout(WINDOW_MS)
    })
  })
}

/** Socket addresses hold about 100 bytes; a deeper folder is reached through a link. */
async function withShortPath<Result>(
  folder: string,
  use: (path: string) => Promise<Result>,
): Promise<Result> {
  const path = join(folder, SOCKET)
  if (Buffer.byteLength(path) <= LONGEST_SOCKET_PATH) return use(path)
  const link = join(tmpdir(), `${process.pid}-${Date.now().toString(36)}`)
  symlinkSync(folder, link)
  try {
    return await use(join(link, SOCKET))
  } finally {
    rmSync(link, { force: true })
  }
}
