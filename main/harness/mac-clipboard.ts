import { runOwnedFile } from '../process/index.ts'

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
