import type { Terminal } from '@xterm/xterm'

/** The widget reads a piece in without a pause, so it must fit well into a frame. Between pieces it may pause. */
const PIECE_CHARS = 4 * 1024
const PIECES_AT_ONCE = 32
/** The widget's next turn. What waits beyond that only fills memory, which costs more time than it saves. */
const ENOUGH_CHARS = PIECES_AT_ONCE * PIECE_CHARS

/** Bytes are UTF-8. */
export type Output = string | Uint8Array

interface Entry {
  readonly output: Output
  readonly done?: () => void
}

/**
 * The way of all output into the widget, in order. The widget throws away what comes faster than it can take,
 * so it gets a few pieces at a time and the rest waits here.
 */
export class OutputFeed {
  readonly #widget: Pick<Terminal, 'write'>
  readonly #onApplied: (chars: number) => void
  readonly #turn = new MessageChannel()
  #waiting: Entry[] = []
  #next = 0
  /** How much of the next entry the widget has already. */
  #taken = 0
  /** Characters that the widget has not got yet. */
  #backlog = 0
  #room: PromiseWithResolvers<void> | undefined
  #busy = false

  /** `onApplied` hears how much the widget has just shown. */
  constructor(widget: Pick<Terminal, 'write'>, onApplied: (chars: number) => void = () => undefined) {
    this.#widget = widget
    this.#onApplied = onApplied
    this.#turn.port1.onmessage = () => this.#writeNext()
  }

  /** Settles when there is room for more; nothing while there is. */
  get room(): Promise<void> | undefined {
    if (this.#backlog > ENOUGH_CHARS) this.#room ??= Promise.withResolvers()
    return this.#room?.promise
  }

  /** `done` runs when the widget has applied the text, before anything that was written later. */
  write(output: Output, done?: () => void): void {
    this.#waiting.push({ output, done })
    this.#backlog += output.length
    if (!this.#busy) this.#writeNext()
  }

  /** Forgets what still waits here. */
  clear(): void {
    this.#waiting = []
    this.#next = 0
    this.#taken = 0
    this.#shrink(this.#backlog)
  }

  stop(): void {
    this.clear()
    this.#turn.port1.close()
  }

  #writeNext(): void {
    this.#busy = this.#next < this.#waiting.length
    for (let left = PIECES_AT_ONCE; this.#next < this.#waiting.length;) {
      const { output, done } = this.#takePiece()
      const isLast = --left === 0 || this.#next === this.#waiting.length
      this.#widget.write(output, () => {
        this.#onApplied(output.length)
        done?.()
        // The widget works on a timer. Timers that start one another run only every 4 ms; a message starts afresh.
        if (isLast) this.#turn.port2.postMessage(null)
      })
      if (isLast) return
    }
  }

  /** Small texts go together, a large one goes in parts. Bytes go alone. */
  #takePiece(): Entry {
    let piece: Output = ''
    let done: (() => void) | undefined
    while (this.#next < this.#waiting.length && piece.length < PIECE_CHARS && !done) {
      const entry = this.#waiting[this.#next]!
      const part: Output = partOf(entry.output, this.#taken, this.#taken + PIECE_CHARS - piece.length)
      if (piece === '') piece = part
      else if (typeof piece === 'string' && typeof part === 'string') piece += part
      else break
      this.#taken += part.length
      if (this.#taken < entry.output.length) break
      done = entry.done
      this.#next++
      this.#taken = 0
    }
    this.#shrink(piece.length)
    if (this.#next > 4096 || this.#next === this.#waiting.length) {
      this.#waiting = this.#waiting.slice(this.#next)
      this.#next = 0
    }
    return { output: piece, done }
  }

  #shrink(chars: number): void {
    this.#backlog -= chars
    if (this.#backlog > ENOUGH_CHARS) return
    this.#room?.resolve()
    this.#room = undefined
  }
}

const partOf = (output: Output, start: number, end: number): Output =>
  typeof output === 'string' ? output.slice(start, end) : output.subarray(start, end)
