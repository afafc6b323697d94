import type { AppTerminalIo } from '../process/index.ts'

/** Of all sessions together; a text may take two bytes for each. */
const MAX_UNSHOWN_CHARS = 64 * 1024 * 1024
/** A terminal with less unshown output than this is never held up because of others. */
const FAIR_CHARS = 1024 * 1024

let unshownOfAll = 0

/**
 * To work out a screen takes longer than to print. Up to a limit the output waits for its screen; beyond it the
 * program waits, or one that prints without end would take all memory.
 */
export class OutputBrake {
  readonly #io: Pick<AppTerminalIo, 'holdOutput' | 'pidForDiagnostics'>
  readonly #limit: number
  readonly #unshown: { readonly seq: number; readonly chars: number }[] = []
  #unshownChars = 0
  #isOn = false

  constructor(io: Pick<AppTerminalIo, 'holdOutput' | 'pidForDiagnostics'>, limit = MAX_UNSHOWN_CHARS) {
    this.#io = io
    this.#limit = limit
  }

  printed(seq: number, chars: number): void {
    this.#unshown.push({ seq, chars })
    this.#unshownChars += chars
    unshownOfAll += chars
    if (this.#isOn || unshownOfAll <= this.#limit || this.#unshownChars < FAIR_CHARS) return
    this.#isOn = true
    this.#io.holdOutput(true)
  }

  /** The screen holds everything up to this output. */
  shown(seq: number): void {
    while (this.#unshown.length > 0 && this.#unshown[0]!.seq <= seq) {
      const { chars } = this.#unshown.shift()!
      this.#unshownChars -= chars
      unshownOfAll -= chars
    }
    // With little of its own waiting it goes on, whatever the others do: nobody calls it when they are done.
    const mayGoOn = unshownOfAll <= this.#limit || this.#unshownChars < FAIR_CHARS
    if (mayGoOn || !isAlive(this.#io.pidForDiagnostics)) this.release()
  }

  release(): void {
    if (this.#isOn) this.#io.holdOutput(false)
    this.#isOn = false
  }

  /** The screen is not computed any more. */
  forget(): void {
    unshownOfAll -= this.#unshownChars
    this.#unshownChars = 0
    this.#unshown.length = 0
  }
}

/** The last words of a program that has ended are lost unless they are read soon. */
function isAlive(pid: number | undefined): boolean {
  try {
    return pid !== undefined && process.kill(pid, 0)
  } catch {
    return false
  }
}
