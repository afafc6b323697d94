import { writeSync } from 'node:fs'
import type { Pty } from './pty.ts'

const PAUSE_MS = 5

/**
 * What is typed, on its way into a terminal. A program that does not read takes a few thousand characters and no more.
 * The library would wait for it, and the whole application with it; here the rest waits alone.
 */
export class TerminalInput {
  readonly #terminal: Pick<Pty, 'fd' | '_socket'>
  readonly #onError: (error: Error) => void
  #waiting: Buffer[] = []
  #pause: NodeJS.Timeout | undefined

  constructor(terminal: Pick<Pty, 'fd' | '_socket'>, onError: (error: Error) => void) {
    this.#terminal = terminal
    this.#onError = onError
  }

  write(text: string): void {
    this.#waiting.push(Buffer.from(text))
    if (!this.#pause) this.#send()
  }

  /** Forgets what the program has not taken. */
  end(): void {
    clearTimeout(this.#pause)
    this.#waiting = []
  }

  #send(): void {
    // A program may let go of its terminal and run on. The descriptor may then be another terminal's.
    if (this.#terminal._socket.destroyed) this.end()
    while (this.#waiting.length > 0) {
      const next = this.#waiting[0]!
      const taken = this.#offer(next)
      if (taken < next.length) {
        this.#waiting[0] = next.subarray(taken)
        this.#pause = setTimeout(() => this.#goOn(), PAUSE_MS)
        return
      }
      this.#waiting.shift()
    }
  }

  #goOn(): void {
    this.#pause = undefined
    try {
      this.#send()
    } catch (error) {
      this.#onError(error as Error)
    }
  }

  /** Answers how many bytes the terminal has taken. */
  #offer(bytes: Buffer): number {
    try {
      return writeSync(this.#terminal.fd, bytes)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EAGAIN') return 0
      this.end()
      throw error
    }
  }
}
