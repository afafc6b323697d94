/*
 * Listens on the host element for paste, dragover and drop, and hands what arrives to the stream.
 * Both paste and drop go through `sendImage`, whose answer tells whether there was a picture; a
 * paste without one falls back to its text. Failures end as a status text, and aborting the signal
 * removes the listeners.
 */
import { messageOf } from '../../../shared/message-of.ts'
import { confirmDestructive } from '../../app/document/questions.ts'
import { withoutControls } from '../../work/terminal/index.ts'
import { extractHerdrClipboardImage } from './clipboard-image.ts'
import type { PaneStream } from './pane-stream.ts'

interface Options {
  readonly stream: Pick<PaneStream, 'isOpen' | 'input' | 'pasteImage'>
  readonly onStatus: (status: string) => void
  readonly signal: AbortSignal
  readonly ask?: (question: string) => Promise<boolean>
}

const MANY_LINES = 'Paste text with line breaks?\nThe program in the pane may run each line at once.'

/** Takes what is pasted and dropped: text as it is, and pictures as the path of a file on the pane's host. */
export function takeTransfers(
  host: HTMLElement,
  { stream, onStatus, signal, ask = confirmDestructive }: Options,
): void {
  // Capturing lets these listeners run before those of elements inside the host, which `take` then
  // keeps from handling the same event.
  const options = { capture: true, signal }
  const take = (event: Event) => {
    event.preventDefault()
    event.stopPropagation()
  }

  const onPaste = async (event: ClipboardEvent) => {
    take(event)
    // Read before the first `await`, because the browser gives out clipboard data just while the
    // event is being dispatched.
    const text = withoutControls(event.clipboardData?.getData('text/plain') ?? '')
    // A picture goes before text that comes with it, even if sending the picture fails.
    const hadImage = await sendImage(event.clipboardData, 'paste')
    // Nobody tells here whether the program knows a paste from typing.
    if (!hadImage && text && (!/[\r\n]/.test(text) || (await ask(MANY_LINES)))) stream.input(text)
  }
  host.addEventListener('paste', (event) => void onPaste(event), options)

  const onDragOver = (event: DragEvent) => {
    if (!event.dataTransfer?.types.includes('Files')) return
    // Without this the browser would not allow the drop.
    event.preventDefault()
    event.dataTransfer.dropEffect = 'copy'
  }
  host.addEventListener('dragover', onDragOver, options)

  const onDrop = async (event: DragEvent) => {
    // Taken even when the stream is not open, or the browser might open the dropped file in place
    // of the page.
    take(event)
    if (!stream.isOpen()) return onStatus('image drop dropped · stream not ready')
    if (!(await sendImage(event.dataTransfer, 'drop'))) onStatus('drop ignored · not an image')
  }
  host.addEventListener('drop', (event) => void onDrop(event), options)

  /** False when there is no picture. */
  async function sendImage(data: DataTransfer | null, how: 'paste' | 'drop'): Promise<boolean> {
    const failed = (why: string) => onStatus(`image ${how} failed: ${why}`)
    try {
      const image = await extractHerdrClipboardImage(data)
      if (!image) return false
      if ('error' in image) failed(image.error)
      else if (!stream.isOpen()) onStatus(`image ${how} dropped · stream not ready`)
      else {
        onStatus(`pasting image (${image.byteLength} B)…`)
        // The argument is awaited first, so this status appears after the host has answered; a
        // rejection goes to the `catch` below.
        onStatus(`image path pasted · ${await stream.pasteImage(image)}`)
      }
    } catch (cause) {
      failed(messageOf(cause))
    }
    // True after a failure as well: there was a picture, so a paste must not send its text
    // instead.
    return true
  }
}
