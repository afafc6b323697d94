import type { SeatState } from '../../shared/ipc/records/terminal.ts'
import { runOwnedFile } from '../process/index.ts'
import type { ScreenSnapshot } from '../terminal/index.ts'

export interface ReadinessFacts {
  readonly harness: string
  readonly seatState?: SeatState
  readonly snapshot?: Pick<ScreenSnapshot, 'text' | 'signals'>
}

/** Hermes takes a while before it reads its input, and shows nothing until then. */
export function isManagedTerminalReady({ harness, seatState, snapshot }: ReadinessFacts): boolean {
  if (harness.trim().toLowerCase() !== 'hermes') return true
  if (seatState === 'idle' || seatState === 'working' || seatState === 'attention') return true
  if (!snapshot) return false
  const { signals, text } = snapshot
  return signals.modes.bracketedPaste || signals.title.trim() !== '' || text.trim() !== ''
}

const IMAGE_CLIPBOARD = /PNG|TIFF|JPE?G|GIF|BMP/i
const CLIPBOARD_TIMEOUT_MS = 2000
const CLIPBOARD_OUTPUT_LIMIT_BYTES = 64 * 1024

/**
 * On macOS some agent tools take any paste for the image on the clipboard. When the question fails the paste
 * goes on.
 */
export async function assertMacClipboardSafeForPaste(): Promise<boolean> {
  if (process.platform !== 'darwin') return true
  const result = await runOwnedFile('osascript', ['-e', 'clipboard info'], {
    timeoutMs: CLIPBOARD_TIMEOUT_MS,
    maxBuffer: CLIPBOARD_OUTPUT_LIMIT_BYTES,
  })
  return !result.ok || isTextClipboard(result.stdout)
}

export const isTextClipboard = (description: string): boolean => !IMAGE_CLIPBOARD.test(description)
