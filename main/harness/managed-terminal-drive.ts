/** Why a seat needs its operator although its agent did not ask. */
export type DriveAttention =
  | 'not-ready'
  | 'clipboard-unsafe'
  | 'queue-timeout'
  | 'write-failed'
  | 'prompt-stalled'

type Answer = boolean | Promise<boolean>

export interface ManagedTerminalDriveOptions {
  /** Answers true only when the seat's terminal took the text. */
  readonly write: (bindingId: string, data: string) => Answer
  readonly isSeatIdle: (bindingId: string) => boolean
  readonly onAttention?: (bindingId: string, reason: DriveAttention) => void
  /** False forbids to paste now. */
  readonly assertClipboardSafe?: () => Answer
  readonly now?: () => number
  readonly stallTimeoutMs?: number
  readonly idleInterruptGapMs?: number
  readonly queueTimeoutMs?: number
  readonly stallWatch?: boolean
}

export interface WritePromptOptions {
  /** The agent tool is up and reads its input. */
  readonly ready?: boolean
  /** A busy seat gets the prompt after its turn. */
  readonly queueIfBusy?: boolean
  /** A time, by the clock of the drive. */
  readonly readyAfterMs?: number
  readonly queueTimeoutMs?: number
}

export const BRACKETED_PASTE_START = '\x1b[200~'
export const BRACKETED_PASTE_END = '\x1b[201~'
export const CR = '\r'
export const INTERRUPT_BYTE = '\x03'
export const MIN_IDLE_INTERRUPT_GAP_MS = 1000
export const DEFAULT_PROMPT_STALL_MS = 5000
export const DEFAULT_QUEUE_TIMEOUT_MS = 30_000
export const GROK_MIN_POST_SPAWN_MS = 1500
/** A seat that has just become idle may count as busy for a moment longer. */
const SECOND_LOOK_MS = 2500

interface QueuedPrompt {
  readonly text: string
  readonly settle: (written: boolean) => void
  readonly timer: NodeJS.Timeout
}

interface StallWatch {
  readonly timer: NodeJS.Timeout
  readonly isRetry: boolean
  /** The seat has looked idle ever since the prompt was typed. */
  isUnanswered: boolean
}

/** Types prompts into agents' seats as an operator would: one for each turn, and only while the agent waits. */
export class ManagedTerminalDrive {
  readonly #options: Required<Omit<ManagedTerminalDriveOptions, 'onAttention' | 'assertClipboardSafe'>> &
    ManagedTerminalDriveOptions
  readonly #queues = new Map<string, QueuedPrompt[]>()
  readonly #writing = new Set<string>()
  readonly #lastIdleInterruptAt = new Map<string, number>()
  readonly #stallWatches = new Map<string, StallWatch>()
  readonly #readyAfter = new Map<string, number>()
  #suspended = false

  constructor(options: ManagedTerminalDriveOptions) {
    this.#options = {
      now: () => performance.now(),
      stallTimeoutMs: DEFAULT_PROMPT_STALL_MS,
      idleInterruptGapMs: MIN_IDLE_INTERRUPT_GAP_MS,
      queueTimeoutMs: DEFAULT_QUEUE_TIMEOUT_MS,
      stallWatch: true,
      ...options,
    }
  }

  /** Answers whether the prompt was typed, for a queued one when its turn came. */
  async writePrompt(
    bindingId: string,
    text: string,
    { ready = true, queueIfBusy = true, readyAfterMs, queueTimeoutMs }: WritePromptOptions = {},
  ): Promise<boolean> {
    if (this.#suspended) return false
    if (!ready) return this.#fail(bindingId, 'not-ready')
    if (!queueIfBusy && this.#isTaken(bindingId)) return false

    const wait = (readyAfterMs ?? this.#readyAfter.get(bindingId) ?? 0) - this.#options.now()
    if (wait > 0) {
      if (!queueIfBusy) return false
      await new Promise((resolve) => setTimeout(resolve, wait).unref())
      if (this.#suspended) return false
      this.#readyAfter.delete(bindingId)
    }

    const isSafe = await this.#isClipboardSafe()
    if (this.#suspended) return false
    if (!isSafe) return this.#fail(bindingId, 'clipboard-unsafe')

    if (!this.#isTaken(bindingId)) return this.#executePrompt(bindingId, text)
    return queueIfBusy && this.#enqueue(bindingId, text, queueTimeoutMs ?? this.#options.queueTimeoutMs)
  }

  async interrupt(bindingId: string): Promise<boolean> {
    if (this.#suspended) return false
    const { isSeatIdle, now, idleInterruptGapMs, write } = this.#options
    const wasIdle = isSeatIdle(bindingId)
    const last = this.#lastIdleInterruptAt.get(bindingId)
    if (wasIdle && !canSendIdleInterrupt(last, now(), idleInterruptGapMs)) return false
    const written = await write(bindingId, INTERRUPT_BYTE)
    if (this.#suspended) return false
    if (written && wasIdle) this.#lastIdleInterruptAt.set(bindingId, now())
    return written
  }

  /** One prompt at most: the next one waits for the turn after it. */
  onSeatIdle(bindingId: string): void {
    const queue = this.#queues.get(bindingId)
    if (this.#suspended || !queue || this.#isTaken(bindingId)) return
    const next = queue[0]!
    this.#dequeue(bindingId, next)
    void this.#executePrompt(bindingId, next.text).then(next.settle)
  }

  onTurnStart(bindingId: string): void {
    this.#endStallWatch(bindingId)
  }

  /** It has begun a turn, or shows a dialog. */
  onSeatBusy(bindingId: string): void {
    const watch = this.#stallWatches.get(bindingId)
    if (watch) watch.isUnanswered = false
  }

  /** Some tools lose what is typed right after their start. */
  markSpawned(bindingId: string, minDelayMs = GROK_MIN_POST_SPAWN_MS): void {
    if (this.#suspended) return
    this.#readyAfter.set(bindingId, this.#options.now() + Math.max(0, minDelayMs))
  }

  /** For good. Nothing reaches a seat any more, not even the rest of what was under way. */
  suspend(): void {
    if (this.#suspended) return
    this.#suspended = true
    for (const { timer } of this.#stallWatches.values()) clearTimeout(timer)
    for (const { timer, settle } of [...this.#queues.values()].flat()) {
      clearTimeout(timer)
      settle(false)
    }
    for (const state of [this.#queues, this.#writing, this.#lastIdleInterruptAt]) state.clear()
    for (const state of [this.#stallWatches, this.#readyAfter]) state.clear()
  }

  queuedCount(bindingId: string): number {
    return this.#queues.get(bindingId)?.length ?? 0
  }

  /** A seat looks idle for a moment longer after it was given a prompt. */
  #isTaken(bindingId: string): boolean {
    return this.#stallWatches.get(bindingId)?.isUnanswered || this.#isBusy(bindingId)
  }

  #isBusy(bindingId: string): boolean {
    return this.#writing.has(bindingId) || !this.#options.isSeatIdle(bindingId)
  }

  #fail(bindingId: string, reason: DriveAttention): false {
    this.#options.onAttention?.(bindingId, reason)
    return false
  }

  async #isClipboardSafe(): Promise<boolean> {
    try {
      return (await this.#options.assertClipboardSafe?.()) ?? true
    } catch {
      return false
    }
  }

  #enqueue(bindingId: string, text: string, timeoutMs: number): Promise<boolean> {
    const { promise, resolve } = Promise.withResolvers<boolean>()
    const timer = setTimeout(() => {
      this.#dequeue(bindingId, entry)
      resolve(this.#fail(bindingId, 'queue-timeout'))
    }, timeoutMs).unref()
    const entry: QueuedPrompt = { text, settle: resolve, timer }
    this.#queues.set(bindingId, [...(this.#queues.get(bindingId) ?? []), entry])
    return promise
  }

  #dequeue(bindingId: string, entry: QueuedPrompt): void {
    clearTimeout(entry.timer)
    const rest = this.#queues.get(bindingId)?.filter((other) => other !== entry) ?? []
    if (rest.length > 0) this.#queues.set(bindingId, rest)
    else this.#queues.delete(bindingId)
  }

  async #executePrompt(bindingId: string, text: string): Promise<boolean> {
    const written = await this.#type(bindingId, text)
    if (this.#suspended) return written
    if (!written) return this.#fail(bindingId, 'write-failed')
    if (this.#options.stallWatch) this.#armStallWatch(bindingId, text, false)
    return true
  }

  async #type(bindingId: string, text: string): Promise<boolean> {
    this.#writing.add(bindingId)
    try {
      for (const data of buildPromptWriteSequence(text)) {
        if (this.#suspended || !(await this.#options.write(bindingId, data))) return false
      }
      return true
    } catch {
      return false
    } finally {
      this.#writing.delete(bindingId)
    }
  }

  #armStallWatch(bindingId: string, text: string, isRetry: boolean): void {
    this.#endStallWatch(bindingId)
    const timer = setTimeout(
      () => void this.#onStall(bindingId, text, isRetry),
      this.#options.stallTimeoutMs,
    ).unref()
    this.#stallWatches.set(bindingId, { timer, isRetry, isUnanswered: true })
  }

  /** A seat that stays busy took the prompt or shows a dialog, which a second Return would answer. */
  async #onStall(bindingId: string, text: string, isRetry: boolean): Promise<void> {
    const watch = this.#stallWatches.get(bindingId)
    if (this.#isBusy(bindingId)) {
      await new Promise((resolve) => setTimeout(resolve, SECOND_LOOK_MS).unref())
      if (this.#suspended || this.#stallWatches.get(bindingId) !== watch) return
      if (this.#isBusy(bindingId)) return this.#endStallWatch(bindingId)
    }
    if (isRetry) {
      this.#endStallWatch(bindingId)
      this.#fail(bindingId, 'prompt-stalled')
      return
    }
    const written = await this.#type(bindingId, text)
    // The turn may have started meanwhile.
    if (this.#suspended || this.#stallWatches.get(bindingId) !== watch) return
    if (written) return this.#armStallWatch(bindingId, text, true)
    this.#endStallWatch(bindingId)
    this.#fail(bindingId, 'write-failed')
  }

  #endStallWatch(bindingId: string): void {
    clearTimeout(this.#stallWatches.get(bindingId)?.timer)
    this.#stallWatches.delete(bindingId)
  }
}

/** The Return follows only when the terminal took the text. */
export function buildPromptWriteSequence(text: string): readonly [paste: string, submit: string] {
  return [`${BRACKETED_PASTE_START}${cleanTypedText(text)}${BRACKETED_PASTE_END}`, CR]
}

/**
 * Prompts hold what others wrote, such as the text of a note. An escape sequence in it could end the paste early,
 * and what follows would be taken for keys. Of the control characters only line feeds stay.
 */
const cleanTypedText = (text: string): string => text.replace(/[\x00-\x09\x0b-\x1f\x7f-\x9f]/g, ' ')

/** A second interrupt right after the first one would end an idle agent tool. */
export function canSendIdleInterrupt(
  lastAt: number | undefined,
  now: number,
  gapMs = MIN_IDLE_INTERRUPT_GAP_MS,
): boolean {
  return lastAt === undefined || now - lastAt >= gapMs
}
