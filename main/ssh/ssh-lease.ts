import type { Readable } from 'node:stream'
import { finished } from 'node:stream/promises'
import type { AppProcessLease, AppProcessPlane } from '../process/index.ts'
import { within } from '../base/deadlines.ts'
import { SshIoError, SshOutputLimitError } from './failures.ts'
import type { SshOperation } from './failures.ts'

export const SSH_PROCESS_TERM_GRACE_MS = 1500
export const SSH_PROCESS_KILL_GRACE_MS = 1500
export const INPUT_CHUNK_LIMIT_BYTES = 1024 * 1024

export interface Place {
  readonly endpoint: string
  readonly operation: SshOperation
}

/** One running ssh, with the command on its far side. */
export class SshLease {
  /** -1 after a signal. */
  readonly exitCode: Promise<number>
  readonly #child: AppProcessLease
  readonly #plane: AppProcessPlane
  readonly #place: Place
  #ended = false
  #closing: Promise<void> | undefined

  constructor(plane: AppProcessPlane, child: AppProcessLease, place: Place) {
    this.#plane = plane
    this.#child = child
    this.#place = place
    const { promise, resolve, reject } = Promise.withResolvers<number>()
    const lost = () => {
      this.#ended = true
      reject(this.#failed())
    }
    child.io.onExit(({ code }) => {
      this.#ended = true
      resolve(code ?? -1)
    })
    child.io.onClose(lost)
    child.io.onError(() => {
      if (child.io.pidForDiagnostics === undefined) lost()
    })
    promise.catch(() => {})
    this.exitCode = promise
  }

  get isRunning(): boolean {
    return !this.#ended
  }

  /** One reader each. */
  get stdout(): Readable {
    return this.#child.io.stdout
  }

  get stderr(): Readable {
    return this.#child.io.stderr
  }

  /** Comes back when the bytes were handed over: it waits while the far side is behind. */
  write(bytes: Uint8Array): Promise<void> {
    return this.#handOver(bytes, 'SSH input chunk exceeds the 1 MiB write boundary')
  }

  /** For secrets: keeps no copy. */
  async writeSensitive(bytes: Uint8Array): Promise<void> {
    const copy = Buffer.from(bytes)
    const tooLong = 'SSH sensitive input chunk exceeds the 1 MiB write boundary'
    await this.#handOver(copy, tooLong).finally(() => copy.fill(0))
  }

  /** The far side reads the end after everything that was written. */
  async closeInput(): Promise<void> {
    const { stdin } = this.#child.io
    stdin.end()
    await finished(stdin).catch(() => {
      throw this.#failed()
    })
  }

  async #handOver(bytes: Uint8Array, tooLong: string): Promise<void> {
    if (bytes.length > INPUT_CHUNK_LIMIT_BYTES) throw this.#failed(tooLong)
    const { stdin } = this.#child.io
    if (stdin.destroyed || stdin.writableEnded) throw this.#failed('SSH process input is already closed')
    const { promise, resolve, reject } = Promise.withResolvers<void>()
    stdin.write(bytes, (error) => (error ? reject(this.#failed()) : resolve()))
    await promise
  }

  async collect(name: 'stdout' | 'stderr', limitBytes: number): Promise<string> {
    const pieces: Buffer[] = []
    let bytes = 0
    try {
      for await (const piece of this[name] as AsyncIterable<Buffer>) {
        bytes += piece.length
        if (bytes > limitBytes) throw new SshOutputLimitError({ ...this.#place, stream: name, limitBytes })
        pieces.push(piece)
      }
    } catch (error) {
      throw error instanceof SshOutputLimitError ? error : this.#failed()
    }
    return Buffer.concat(pieces).toString()
  }

  /** Ends the program, politely at first. Comes back when it has ended, or after three seconds. */
  close(): Promise<void> {
    return (this.#closing ??= this.#stop())
  }

  async #stop(): Promise<void> {
    const { io } = this.#child
    // A pipe that nobody reads any more would keep the program from closing.
    io.stdout.destroy()
    io.stderr.destroy()
    if (await within(io.closed, this.#ended ? SSH_PROCESS_TERM_GRACE_MS : 0)) return
    this.#plane.terminate(this.#child, 'SSH scope was finalised')
    if (await within(io.closed, SSH_PROCESS_TERM_GRACE_MS)) return
    this.#plane.forceTerminate(this.#child, 'SSH scope exceeded its TERM grace')
    await within(io.closed, SSH_PROCESS_KILL_GRACE_MS)
  }

  #failed(message = 'SSH process I/O failed'): SshIoError {
    return new SshIoError({ ...this.#place, message })
  }
}
