import { closeSync, constants, fdatasync, openSync, readSync } from 'node:fs'
import type { DatabaseSync, StatementSync } from 'node:sqlite'
import { setTimeout as sleep } from 'node:timers/promises'
import { promisify } from 'node:util'
import { Worker } from 'node:worker_threads'
import { REFUSALS } from '../../shared/canvas/refusals.ts'
import { identityOf, look, names } from './backup-files.ts'
import type { FileIdentity } from './backup-files.ts'

/** The size, the free pages and a counter of changes stand here, so that two states hardly ever begin alike. */
const HEADER_BYTES = 100
/** The number of the log stands here: it gets a new one when it begins anew. */
const LOG_HEADER_BYTES = 32
/** After so many new pages the log is moved into the file. */
const CHECKPOINT_PAGES = 1000
/** A power failure takes back no more than this. */
const FLUSH_AFTER_MS = 1000
/** So much comes together only under constant writing. Then a write does it, and waits for the disk. */
const MOST_LOG_PAGES = 20_000

/**
 * The file under an open database, and the log of writes beside it. The library goes on with what it has open,
 * whatever happens to the file: writes would succeed, and be gone with the next start.
 */
export class DatabaseFile {
  readonly #path: string
  readonly #database: DatabaseSync
  readonly #identity: FileIdentity
  readonly #descriptor: number
  readonly #logDescriptor: number
  readonly #selectLog: StatementSync
  #header: Buffer
  #moves: string
  #checked = false
  #isWritten = false
  #flushing = false
  /** Whether the log is on its way into the file, and how long it was when it last set out. */
  #moving = false
  #movedAt = 0
  /** Stays once it was needed: to start it costs far more than what it does. */
  #mover: Worker | undefined

  constructor(path: string, database: DatabaseSync) {
    // The file of the log is made at the first look into the database.
    database.exec(`PRAGMA wal_autocheckpoint = ${MOST_LOG_PAGES}; PRAGMA user_version`)
    this.#path = path
    this.#database = database
    this.#identity = identityOf(look(path)!)
    this.#descriptor = openSync(path, constants.O_RDONLY | constants.O_NOFOLLOW)
    this.#logDescriptor = openSync(`${path}-wal`, constants.O_RDONLY | constants.O_NOFOLLOW)
    this.#selectLog = database.prepare('PRAGMA wal_checkpoint = NOOP')
    this.#header = this.#readHeader()
    this.#moves = this.#readLog().moves
  }

  /** Call it before every write. It looks once in each turn of the event loop, so that many writes cost one look. */
  assertInPlace(): void {
    if (this.#checked) return
    if (!names(this.#path, this.#identity)) {
      throw new Error(
        `the state database was moved, deleted or replaced; ${REFUSALS['no database']} it is back: ${this.#path}`,
      )
    }
    if (this.isOverwritten()) {
      throw new Error(
        `another program has overwritten the state database; ${REFUSALS['no database']} the next start: ${this.#path}`,
      )
    }
    this.#checked = true
    queueMicrotask(() => {
      this.#checked = false
      this.#tendLog()
      void this.#flushSoon()
    })
  }

  /** Whether the file holds something else than the database that is open. */
  isOverwritten(): boolean {
    if (this.#moving || this.#readHeader().equals(this.#header)) return false
    // Another connection may have moved the log into the file.
    const { moves } = this.#readLog()
    if (moves === this.#moves) return true
    this.#acceptChanges(moves)
    return false
  }

  /** Commits stand in the log, which the system may hold in memory for half a minute. */
  flush(): Promise<void> {
    return promisify(fdatasync)(this.#logDescriptor)
  }

  /** Only after the database: closing any descriptor of a file gives up all locks that the process has on it. */
  close(): void {
    void this.#mover?.terminate()
    closeSync(this.#descriptor)
    closeSync(this.#logDescriptor)
  }

  /** One at a time: on a disk that hangs, one a second would soon keep all file work of this process waiting. */
  async #flushSoon(): Promise<void> {
    this.#isWritten = true
    if (this.#flushing) return
    this.#flushing = true
    while (this.#isWritten) {
      await sleep(FLUSH_AFTER_MS, undefined, { ref: false })
      if (!this.#database.isOpen) return
      this.#isWritten = false
      await this.flush().catch((error: Error) =>
        console.error('[orlend:state] what was written last may not be on the disk:', error.message),
      )
    }
    this.#flushing = false
  }

  #acceptChanges(moves: string): void {
    this.#moves = moves
    this.#header = this.#readHeader()
  }

  /** Moving the log into the file waits for the disk, half a second at times: a thread does it. */
  #tendLog(): void {
    if (this.#moving || !this.#database.isOpen) return
    const { log, moves } = this.#readLog()
    if (moves !== this.#moves) this.#acceptChanges(moves)
    // A log that is wholly in the file begins anew.
    if (log < this.#movedAt) this.#movedAt = 0
    if (log - this.#movedAt < CHECKPOINT_PAGES) return

    this.#movedAt = log
    this.#moving = true
    this.#mover ??= this.#startMover()
    this.#mover.postMessage('move')
  }

  #startMover(): Worker {
    const mover = new Worker(new URL('./checkpoint-worker.ts', import.meta.url), { workerData: this.#path })
    const onMoved = () => {
      this.#moving = false
      if (this.#database.isOpen) this.#acceptChanges(this.#readLog().moves)
    }
    mover.on('message', onMoved)
    // What it cannot do the next one does; writes are safe in the log.
    mover.on('error', () => undefined)
    mover.on('exit', () => {
      this.#mover = undefined
      onMoved()
    })
    mover.unref()
    return mover
  }

  #readHeader(): Buffer {
    return readStart(this.#descriptor, HEADER_BYTES)
  }

  /** How many pages the log has. What `moves` says changes whenever some of them were moved into the file. */
  #readLog(): { readonly log: number; readonly moves: string } {
    const { log, checkpointed } = this.#selectLog.get() as { log: number; checkpointed: number }
    const name = readStart(this.#logDescriptor, LOG_HEADER_BYTES).toString('hex')
    return { log, moves: `${checkpointed} of ${name}` }
  }
}

function readStart(descriptor: number, length: number): Buffer {
  const start = Buffer.alloc(length)
  readSync(descriptor, start, 0, length, 0)
  return start
}
