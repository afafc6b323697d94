import { mkdirSync, rmSync, symlinkSync } from 'node:fs'
import { connect, createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { text } from 'node:stream/consumers'
import { setTimeout as sleep } from 'node:timers/promises'

const HAND_OVER_MS = 4_000
const LONGEST_SOCKET_PATH = 100

/**
 * One running instance for each folder. The lock is that of a database file: the system takes it back when the
 * process ends, in whatever way, and asking for it needs no waiting.
 */
export class InstanceLock {
  readonly #folder: string
  readonly #receive: (args: string[]) => void
  #lock: DatabaseSync | undefined
  #server: Server | undefined

  /** `receive` gets the arguments of every process that is refused while this one holds the lock. */
  constructor(folder: string, receive: (args: string[]) => void) {
    this.#folder = folder
    this.#receive = receive
  }

  request(): boolean {
    if (this.#lock) return true
    mkdirSync(this.#folder, { recursive: true, mode: 0o700 })
    const lock = new DatabaseSync(join(this.#folder, 'instance.lock'))
    try {
      lock.exec('BEGIN EXCLUSIVE')
    } catch (error) {
      lock.close()
      if ((error as { errcode?: number }).errcode === SQLITE_BUSY) return false
      throw error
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
    const server = createServer((connection) => {
      text(connection)
        .then((message) => this.#receive(argumentsOf(message)))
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

  /** Gives the arguments to the holder, which may itself be just starting. False when it does not take them. */
  async handOver(args: readonly string[]): Promise<boolean> {
    const message = JSON.stringify(args)
    const deadline = Date.now() + HAND_OVER_MS
    for (let left = HAND_OVER_MS; left > 0; left = deadline - Date.now()) {
      if (await withShortPath(this.#folder, (path) => deliver(path, message, left))) return true
      await sleep(50)
    }
    return false
  }
}

const SQLITE_BUSY = 5
const SOCKET = 'instance.sock'

function argumentsOf(message: string): string[] {
  const args: unknown = JSON.parse(message)
  if (Array.isArray(args) && args.every((arg) => typeof arg === 'string')) return args
  throw new Error('not a list of arguments')
}

function deliver(path: string, message: string, timeoutMs: number): Promise<boolean> {
  return new Promise((resolve) => {
    const connection = connect(path, () => connection.end(message))
    connection.setTimeout(timeoutMs, () => {
      resolve(false)
      connection.destroy()
    })
    connection.once('error', () => resolve(false))
    connection.once('close', () => resolve(true))
    connection.resume()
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
