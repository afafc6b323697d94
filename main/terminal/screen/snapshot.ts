import type { TerminalScreen } from '../../../shared/ipc/records/terminal.ts'

/** The visible rows of a session's terminal, as plain text. */
export interface ScreenSnapshot {
  readonly cols: number
  readonly rows: number
  /** Exactly `rows` texts. */
  readonly lines: readonly string[]
  readonly text: string
  /** Counted from the first of the lines. */
  readonly cursorRow: number
  /** The text of that row, without the suggestion that some programs show in it, and of those below in the same field. */
  readonly cursorLine: string
  readonly signals: ScreenSignals
  /** The last output that the screen shows, by its number in the session's journal. */
  readonly seq: number
  readonly epoch: string
  readonly bindingId: string
}

/** What a program says beside its screen. Each keeps its value until the program sets it again. */
export interface ScreenSignals {
  readonly title: string
  /** Progress reports, for example `4;3`. */
  readonly osc9: string
  readonly modes: { readonly bracketedPaste: boolean; readonly synchronizedOutput: boolean }
}

/** Everything that a session's terminal still holds: the scrolled lines first, then the screen. */
export interface AttachScreen extends TerminalScreen {
  readonly signals: ScreenSignals
}
