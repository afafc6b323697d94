import type { Terminal } from '@xterm/xterm'

/**
 * Text from elsewhere, as the program may get it. One that holds the end of a paste would leave it, and what follows
 * would count as typed.
 */
export const withoutControls = (text: string): string => text.replace(/(?![\t\n\r])\p{Cc}/gu, '')

/** Takes what the operator pastes or drops on the terminal. Keys go to the widget itself. */
export function takeText(host: HTMLElement, widget: Terminal, signal: AbortSignal): void {
  const options = { capture: true, signal }
  // Neither the widget nor its hidden text field gets the event: a long text in there stops the page.
  const take = (event: Event, data: DataTransfer | null) => {
    event.preventDefault()
    event.stopPropagation()
    const text = withoutControls(data?.getData('text/plain') ?? '')
    if (text) widget.paste(text)
  }
  host.addEventListener('paste', (event) => take(event, event.clipboardData), options)

  const bringsText = ({ dataTransfer }: DragEvent) =>
    dataTransfer?.types.includes('text/plain') && !dataTransfer.types.includes('Files')
  host.addEventListener('dragover', (event) => bringsText(event) && event.preventDefault(), options)
  const onDrop = (event: DragEvent) => {
    if (!bringsText(event)) return
    take(event, event.dataTransfer)
    widget.focus()
  }
  host.addEventListener('drop', onDrop, options)
}
