/** Why a seat needs its operator although its agent did not ask. */
export type DriveAttention = 'clipboard-unsafe' | 'queue-timeout' | 'write-failed' | 'prompt-stalled'

type Answer = boolean | Promise<boolean>

export interface ManagedTerminalDriveOptions {
  /** Answers true only when the seat's terminal took the text. */
  readonly write: (bindingId: string, data: string) => Answer
  /** The agent waits at an empty field. */
  readonly isSeatIdle: (bindingId: string) => boolean
  /** What stands in that field; nothing while something else covers it. */
  readonly fieldOf: (bindingId: string) => string | undefined
  /** Names what the seat's tool has drawn last. */
  readonly drawnBy: (bindingId: string) => number | undefined
  /** Whether the field is sure to show what was typed. */
  readonly showsText?: (bindingId: string) => boolean
  /** Whether this stands anywhere on the screen, as what was sent does for a while. */
  readonly isOnScreen?: (bindingId: string, text: string) => boolean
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
  /** A busy seat gets the prompt after its turn. */
  readonly queueIfBusy?: boolean
  readonly queueTimeoutMs?: number
}

export const BRACKETED_PASTE_START = '\x1b[200~'
export const BRACKETED_PASTE_END = '\x1b[201~'
export const CR = '\r'
export const INTERRUPT_BYTE = '\x03'
export const MIN_IDLE_INTERRUPT_GAP_MS = 1000
export const DEFAULT_PROMPT_STALL_MS = 5000
export const DEFAULT_QUEUE_TIMEOUT_MS = 30_000
/** A busy tool takes its time to show what was typed, once it draws anything. */
const ECHO_TIMEOUT_MS = 10_000
/** On an overloaded machine a tool may stand still for so long, and read what was typed afterwards. */
const STANDSTILL_MS = 120_000
/** What it drew before that may arrive later than the paste went out. */
const ON_ITS_WAY_MS = 500
const ECHO_LOOK_MS = 20

interface QueuedPrompt {
  readonly text: string
  readonly settle: (written: boolean) => void
  readonly timer: NodeJS.Timeout
}

interface PastedPrompt {
  readonly text: string
  /** The operator has typed behind it: what becomes of it is his affair. */
  isHis?: boolean
  isSent?: boolean
  /** What he has typed while something covered the field. */
  answer: string
  /** It was on the screen after that answer, and not lost to the dialog. */
  isSeen?: boolean
}

/** Types prompts into agents' seats as an operator would: one for each turn, and only while the agent waits. */
export class ManagedTerminalDrive {
  readonly #options: Required<Omit<ManagedTerminalDriveOptions, 'onAttention' | 'assertClipboardSafe'>> &
    ManagedTerminalDriveOptions
  readonly #queues = new Map<string, QueuedPrompt[]>()
  readonly #writing = new Map<string, PastedPrompt>()
  readonly #lastIdleInterruptAt = new Map<string, number>()
  /** Prompts whose turn has not begun. */
  readonly #stallWatches = new Map<string, NodeJS.Timeout>()
  /** What each field showed of the last prompt when it was sent, until the operator has written there. */
  readonly #shown = new Map<string, string | undefined>()
  /** Prompts that could not be sent since something covered the field. */
  readonly #left = new Map<string, PastedPrompt>()
  /** Where the operator has begun a line while a prompt was being typed: what shows there is not the prompt. */
  readonly #isHisLine = new Set<string>()
  #suspended = false

  constructor(options: ManagedTerminalDriveOptions) {
    this.#options = {
      now: () => performance.now(),
      stallTimeoutMs: DEFAULT_PROMPT_STALL_MS,
      idleInterruptGapMs: MIN_IDLE_INTERRUPT_GAP_MS,
      queueTimeoutMs: DEFAULT_QUEUE_TIMEOUT_MS,
      stallWatch: true,
      showsText: () => true,
      isOnScreen: () => false,
      ...options,
    }
  }

  /** Answers whether the prompt was typed, for a queued one when its turn came. */
  async writePrompt(
    bindingId: string,
    text: string,
    { queueIfBusy = true, queueTimeoutMs }: WritePromptOptions = {},
  ): Promise<boolean> {
    if (this.#suspended) return false
    const left = this.#left.get(bindingId)
    if (left?.text === text && !this.#writing.has(bindingId)) {
      const field = this.#options.fieldOf(bindingId)
      const isThere = !left.isHis && Boolean(field)
      const isSent = wasSent(left, field)
      if (isSent || isThere) this.#left.delete(bindingId)
      if (isSent) return true
      if (isThere) return this.#submit(bindingId)
    }
    if (!queueIfBusy && this.#isTaken(bindingId)) return false

    const isSafe = await this.#isClipboardSafe()
    if (this.#suspended) return false
    if (!isSafe) return this.#fail(bindingId, 'clipboard-unsafe')

    if (!this.#isTaken(bindingId)) return this.#type(bindingId, text)
    return queueIfBusy && this.#enqueue(bindingId, text, queueTimeoutMs ?? this.#options.queueTimeoutMs)
  }

  async interrupt(bindingId: string): Promise<boolean> {
    if (this.#suspended) return false
    const { fieldOf, now, idleInterruptGapMs, write } = this.#options
    const wasIdle = fieldOf(bindingId) !== undefined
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
    void this.#type(bindingId, next.text).then(next.settle)
  }

  onTurnStart(bindingId: string): void {
    this.#endStallWatch(bindingId)
    const left = this.#left.get(bindingId)
    if (left?.isHis) left.isSent = true
  }

  onQuestion(bindingId: string): void {
    this.#endStallWatch(bindingId)
  }

  onSeatGone(bindingId: string): void {
    this.#endStallWatch(bindingId)
    this.#left.delete(bindingId)
  }

  /** For good. Nothing reaches a seat any more, not even the rest of what was under way. */
  suspend(): void {
    if (this.#suspended) return
    this.#suspended = true
    for (const timer of this.#stallWatches.values()) clearTimeout(timer)
    for (const { timer, settle } of [...this.#queues.values()].flat()) {
      clearTimeout(timer)
      settle(false)
    }
    for (const state of [
      this.#queues,
      this.#writing,
      this.#lastIdleInterruptAt,
      this.#stallWatches,
      this.#shown,
      this.#left,
      this.#isHisLine,
    ])
      state.clear()
  }

  /** No caller yet: for a card that shows how many prompts wait. */
  queuedCount(bindingId: string): number {
    return this.#queues.get(bindingId)?.length ?? 0
  }

  /** A seat looks idle for a moment longer after it was given a prompt. */
  #isTaken(bindingId: string): boolean {
    return (
      this.#writing.has(bindingId) ||
      this.#stallWatches.has(bindingId) ||
      !this.#options.isSeatIdle(bindingId)
    )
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

  /** The Return follows only when the agent shows the text: a dialog that opens meanwhile must not get it. */
  async #type(bindingId: string, text: string): Promise<boolean> {
    const [paste] = buildPromptWriteSequence(text)
    const prompt: PastedPrompt = { text, answer: '' }
    this.#writing.set(bindingId, prompt)
    this.#left.delete(bindingId)
    this.#isHisLine.delete(bindingId)
    try {
      const isBlind = !this.#options.showsText(bindingId)
      let shown: string | undefined
      // The field that is still empty has lost the text, as fields do that are drawn before anybody reads them.
      for (let tries = 0; !shown && tries < 2; tries++) {
        if (!(await this.#write(bindingId, paste))) return this.#fail(bindingId, 'write-failed')
        if (isBlind) break
        shown = await this.#echo(bindingId, prompt)
        if (shown === undefined || wasSent(prompt, shown) || this.#isHisLine.has(bindingId)) break
      }
      if (this.#suspended) return false
      if (wasSent(prompt, shown)) return true
      if (this.#isHisLine.has(bindingId)) return false
      // Whoever wants to tell it something tries again. The operator would find nothing there.
      if (shown === '') return false
      if (!shown && !isBlind) {
        this.#left.set(bindingId, prompt)
        return this.#fail(bindingId, 'prompt-stalled')
      }
      return await this.#submit(bindingId, isBlind)
    } finally {
      this.#writing.delete(bindingId)
    }
  }

  async #submit(bindingId: string, isBlind = false): Promise<boolean> {
    this.#shown.set(bindingId, isBlind ? undefined : this.#options.fieldOf(bindingId))
    if (!(await this.#write(bindingId, CR))) return this.#fail(bindingId, 'write-failed')
    if (this.#options.stallWatch) this.#watchStall(bindingId, !isBlind)
    return true
  }

  /** What the field shows, as soon as a text that was just typed is there. */
  async #echo(bindingId: string, prompt: PastedPrompt): Promise<string | undefined> {
    const { now, fieldOf, drawnBy } = this.#options
    const start = now()
    let end = start + STANDSTILL_MS
    let lastDrawn: number | undefined
    let standsStill = true
    let shown = fieldOf(bindingId)
    const isOver = () => this.#suspended || this.#isHisLine.has(bindingId) || wasSent(prompt, shown)
    while (!shown && !isOver() && now() < end) {
      if (now() < start + ON_ITS_WAY_MS) lastDrawn = drawnBy(bindingId)
      else if (standsStill && drawnBy(bindingId) !== lastDrawn) {
        standsStill = false
        end = Math.min(end, now() + ECHO_TIMEOUT_MS)
      }
      await pause(ECHO_LOOK_MS)
      shown = fieldOf(bindingId)
    }
    return shown
  }

  async #write(bindingId: string, data: string): Promise<boolean> {
    try {
      return !this.#suspended && (await this.#options.write(bindingId, data)) && !this.#suspended
    } catch {
      return false
    }
  }

  /** From now on what stands in the field is the operator's. Where it is still empty, a prompt of ours was lost. */
  onOperatorInput(bindingId: string, text: string): void {
    const left = this.#left.get(bindingId)
    const prompt = this.#writing.get(bindingId) ?? left
    const field = prompt && this.#options.fieldOf(bindingId)
    if (prompt && field === undefined) {
      const isAnswered = SENDS_BEHIND.test(prompt.answer)
      prompt.answer += text
      if (!isAnswered && SENDS_BEHIND.test(prompt.answer)) void this.#lookFor(bindingId, prompt)
    }
    if (left && field) left.isHis = true
    if (field === '' && !WRITES_NOTHING.test(text)) {
      this.#isHisLine.add(bindingId)
      if (left && !left.isHis && !wasSent(left, field)) this.#left.delete(bindingId)
    }
    // A tool that stands still shows nothing of it yet, and a Return behind it would send it.
    if (!WRITES_NOTHING.test(text)) this.#shown.delete(bindingId)
    if (this.#stallWatches.has(bindingId)) this.#watchStall(bindingId, false)
  }

  /** What was sent scrolls away when its turn is long. */
  async #lookFor(bindingId: string, prompt: PastedPrompt): Promise<void> {
    const { now, isOnScreen } = this.#options
    const end = now() + ECHO_TIMEOUT_MS
    while (!prompt.isSeen && !this.#suspended && now() < end) {
      await pause(ECHO_LOOK_MS)
      prompt.isSeen = isOnScreen(bindingId, prompt.text)
    }
  }

  /**
   * A prompt that still stands in the field was not taken: right behind an Escape of the operator, a Return only begins a
   * new line. One that is gone was, whether a turn was seen or not.
   */
  #watchStall(bindingId: string, isOurs: boolean, isRetry = false): void {
    const { fieldOf, stallTimeoutMs } = this.#options
    const look = async () => {
      this.#endStallWatch(bindingId)
      const field = fieldOf(bindingId)
      const isUntouched = isOurs || field === this.#shown.get(bindingId)
      if (!isUntouched || !field) return this.onSeatIdle(bindingId)
      if (isRetry) this.#fail(bindingId, 'prompt-stalled')
      else if (await this.#write(bindingId, CR)) this.#watchStall(bindingId, isOurs, true)
    }
    this.#endStallWatch(bindingId)
    this.#stallWatches.set(bindingId, setTimeout(look, stallTimeoutMs).unref())
  }

  #endStallWatch(bindingId: string): void {
    clearTimeout(this.#stallWatches.get(bindingId))
    this.#stallWatches.delete(bindingId)
  }
}

/**
 * An answer to a dialog, perhaps chosen with the arrows, and a Return behind it: that sends what the field held below. A
 * dialog that was open before may have swallowed it.
 */
const SENDS_BEHIND = /^(?:\x1b[[O][A-Z])*[^]\r/

/** Escape and the way to the left. */
const WRITES_NOTHING = /^(?:\x1b(?:[[O]D)?)+$/

const wasSent = ({ isSent, isSeen }: PastedPrompt, field: string | undefined): boolean =>
  isSent === true || (field === '' && isSeen === true)

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms).unref())

/**
 * Right behind a name or a backslash the Return would mean something else: to take the file that the tool suggests, or to
 * begin a new line. The blank keeps them apart.
 */
export function buildPromptWriteSequence(text: string): readonly [paste: string, submit: string] {
  return [`${BRACKETED_PASTE_START}${cleanTypedText(text)} ${BRACKETED_PASTE_END}`, CR]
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
