import type { JournalEntry, TerminalAttachResult, TermHostEvent } from '../../shared/ipc/records/terminal.ts'

/** More would be no faster, and everything else that the viewer waits for comes after it. */
const MAX_UNDER_WAY = 256 * 1024
const MAX_WAITING = 64 * 1024 * 1024
/** What an event takes besides its text. */
const EVENT_SIZE = 128

interface Options {
  readonly send: (event: TermHostEvent) => void
  /** The session as somebody sees it who attaches now, also when another run has begun. */
  readonly attachAnew: () => Promise<TerminalAttachResult>
  readonly maxWaiting?: number
}

/**
 * The events of one run on their way to a viewer, only as many at a time as it can take. When too many wait, it gets the
 * present screen instead: neither does the program wait for the viewer, nor do they fill the memory.
 */
export class TerminalStream {
  readonly #options: Options
  readonly #underWay: { readonly seq: number; readonly size: number }[] = []
  #underWaySize = 0
  #waiting: TermHostEvent[] = []
  #waitingSize = 0
  /** The first of those that wait, the next one last. */
  #next: TermHostEvent[] = []
  #state: 'flowing' | 'behind' | 'catching up' = 'flowing'
  #isAttaching = false
  #epoch = ''

  constructor(options: Options) {
    this.#options = options
  }

  add(event: TermHostEvent): void {
    this.#epoch = event.epoch
    if (this.#state === 'behind' && event.type === 'output') return
    this.#waiting.push(event)
    this.#waitingSize += sizeOf(event)
    this.#sendNext()
    if (this.#waitingSize > (this.#options.maxWaiting ?? MAX_WAITING)) this.#fallBehind()
  }

  /** The viewer has taken everything up to this output. */
  taken(seq: number): void {
    while (this.#underWay.length > 0 && this.#underWay[0]!.seq <= seq) {
      this.#underWaySize -= this.#underWay.shift()!.size
    }
    if (this.#state === 'behind') void this.#catchUp()
    else this.#sendNext()
  }

  /** An interrupt drops the output that waits, so that the end shows at once. */
  typed(text: string): void {
    if (text === INTERRUPT && this.#state === 'flowing' && this.#waitingSize > MAX_UNDER_WAY)
      this.#fallBehind()
  }

  #sendNext(): void {
    while (this.#state === 'flowing' && this.#underWaySize < MAX_UNDER_WAY) {
      if (this.#next.length === 0) {
        this.#next = this.#waiting.reverse()
        this.#waiting = []
      }
      const event = this.#next.pop()
      if (!event) return
      this.#waitingSize -= sizeOf(event)
      this.#send(event)
    }
  }

  #send(event: TermHostEvent): void {
    if (event.type === 'output') {
      const size = sizeOf(event)
      this.#underWay.push({ seq: event.seq, size })
      this.#underWaySize += size
    }
    this.#options.send(event)
  }

  #fallBehind(): void {
    this.#state = 'behind'
    this.#waiting = [...this.#next.reverse(), ...this.#waiting].filter(({ type }) => type !== 'output')
    this.#next = []
    this.#waitingSize = this.#waiting.reduce((sum, event) => sum + sizeOf(event), 0)
  }

  async #catchUp(): Promise<void> {
    if (this.#isAttaching) return
    this.#isAttaching = true
    let answer: TerminalAttachResult | undefined
    do {
      this.#state = 'catching up'
      answer = await this.#options.attachAnew().catch(() => undefined)
      // So much may have come meanwhile that it fell behind again.
    } while (this.#state !== 'catching up')
    this.#isAttaching = false
    this.#state = 'flowing'
    if (answer?.ok && answer.lease.epoch === this.#epoch) {
      const { lease, screen, journal } = answer
      const { bindingId, epoch } = lease
      const text = screen?.lines.join('\r\n') ?? journal.map(outputOf).join('')
      const seq = screen?.seq ?? journal.at(-1)?.seq ?? 0
      this.#send({ type: 'output', bindingId, epoch, seq, data: `${FULL_RESET}${text}` })
    }
    this.#sendNext()
  }
}

/** What Ctrl+C types. */
const INTERRUPT = '\x03'
const FULL_RESET = '\x1bc'

const sizeOf = (event: TermHostEvent): number =>
  EVENT_SIZE + (event.type === 'output' ? event.data.length : 0)

const outputOf = (entry: JournalEntry): string => (entry.type === 'output' ? entry.data : '')
