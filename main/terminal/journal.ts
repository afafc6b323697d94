import type { JournalEntry } from '../../shared/ipc/records/terminal.ts'

/** Counted over output alone, in UTF-8. */
export const MAX_JOURNAL_BYTES = 512 * 1024

/** The newest part of what a run has printed, for those who attach later. */
export class Journal {
  readonly #entries: JournalEntry[] = []
  #bytes = 0
  #lastOutput = 0
  #isWhole = true

  push(entry: JournalEntry): void {
    this.#entries.push(entry)
    this.#bytes += bytesOf(entry)
    if (entry.type === 'output') this.#lastOutput = entry.seq
    while (this.#bytes > MAX_JOURNAL_BYTES) {
      this.#bytes -= bytesOf(this.#entries.shift()!)
      this.#isWhole = false
    }
  }

  /** The number of the newest output, kept or not. */
  get lastOutput(): number {
    return this.#lastOutput
  }

  /** Nothing has been dropped yet. */
  get isWhole(): boolean {
    return this.#isWhole
  }

  /**
   * A viewer that draws the old output answers what the program asks in it. Those answers would be typed into a
   * program that got its own long ago, so the questions are left out. Output goes together where nothing stands
   * between: a question may be cut in two by the way in which it arrived.
   */
  entries(): readonly JournalEntry[] {
    const entries: JournalEntry[] = []
    for (const entry of this.#entries) {
      const last = entries.at(-1)
      if (entry.type !== 'output' || last?.type !== 'output') entries.push(entry)
      else entries[entries.length - 1] = { ...entry, data: last.data + entry.data }
    }
    return entries.map((entry) =>
      entry.type === 'output' ? { ...entry, data: entry.data.replaceAll(QUESTION, '') } : entry,
    )
  }
}

/** For the kind, state, cursor, modes, size and colours of the terminal. */
const QUESTION =
  /\x1b(?:\[(?:[?>=]?[\d;]*[cn]|>[\d;]*q|\??\d+\$p|\?u|(?:1[1-9]|2[01])t)|\](?:4;\d+|1\d);\?(?:\x07|\x1b\\)|P[+$]q[^\x1b]*\x1b\\)/g

const bytesOf = (entry: JournalEntry): number => (entry.type === 'output' ? Buffer.byteLength(entry.data) : 0)
