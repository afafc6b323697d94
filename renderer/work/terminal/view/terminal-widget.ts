import { Unicode11Addon } from '@xterm/addon-unicode11'
import { Terminal } from '@xterm/xterm'
import type { ITerminalInitOnlyOptions, ITerminalOptions } from '@xterm/xterm'
import '@xterm/xterm/css/xterm.css'
import { limitEmulator } from '../../../../shared/terminal/emulator-limits.ts'
import { GridFitting } from '../grid-fitting.ts'
import type { Grid } from '../grid-size.ts'
import { OutputFeed } from '../output-feed.ts'
import { PaintPacing } from '../paint-pacing.ts'
import { linkProvider, openLink } from '../terminal-links.ts'
import {
  ORLEND_TERMINAL_FONT_FAMILY,
  ORLEND_TERMINAL_FONT_SIZE,
  ORLEND_TERMINAL_LINE_HEIGHT,
  ORLEND_TERMINAL_THEME,
} from '../terminal-theme.ts'

/** How every terminal of the page looks, takes in output and fits into its place. Keys and wheel are its owner's. */
export interface TerminalWidget {
  readonly widget: Terminal
  readonly output: OutputFeed
  readonly fitting: GridFitting
  /** For listeners on the host: aborted at the end. */
  readonly signal: AbortSignal
  /** Empties the screen and paints this in its place. */
  replay(text: string): void
  dispose(): void
}

interface WidgetOptions {
  readonly onGrid: (grid: Grid) => void
  /** Tells what runs in the terminal. */
  readonly resize: (grid: Grid) => void
  readonly settings: ITerminalOptions & ITerminalInitOnlyOptions
}

export function openTerminalWidget(
  host: HTMLElement,
  { onGrid, resize, settings }: WidgetOptions,
): TerminalWidget {
  const widget = new Terminal({
    allowProposedApi: true,
    // Otherwise the terminal logs every odd byte when a binary file is printed.
    logLevel: 'off',
    cursorBlink: true,
    // While a program has the mouse, text is selected with Option there, as it is with Shift elsewhere.
    macOptionClickForcesSelection: true,
    fontFamily: ORLEND_TERMINAL_FONT_FAMILY,
    fontSize: ORLEND_TERMINAL_FONT_SIZE,
    lineHeight: ORLEND_TERMINAL_LINE_HEIGHT,
    theme: ORLEND_TERMINAL_THEME,
    linkHandler: { activate: (_, url) => openLink(url) },
    ...settings,
  })
  limitEmulator(widget)
  widget.loadAddon(new Unicode11Addon())
  widget.unicode.activeVersion = '11'
  host.replaceChildren()
  widget.open(host)
  widget.registerLinkProvider(linkProvider(widget))

  const pacing = new PaintPacing(widget)
  const output = new OutputFeed(widget, (chars) => pacing.add(chars))
  const fitting = new GridFitting({ host, widget, onGrid, send: resize })
  const listeners = new AbortController()
  const { signal } = listeners
  host.addEventListener('mousedown', (event) => placeMenu(widget, event), { capture: true, signal })

  return {
    widget,
    output,
    fitting,
    signal,
    replay: (text) => {
      output.clear()
      output.write(`${FULL_RESET}${text}`)
    },
    dispose: () => {
      fitting.stop()
      output.stop()
      pacing.stop()
      listeners.abort()
      widget.dispose()
    },
  }
}

/** In the stream, not at once: the widget may still be busy with output from before. */
const FULL_RESET = '\x1bc'

/**
 * The window has a menu for text fields only. On this event the widget puts its own under the pointer, which is too
 * late when it comes from the system.
 */
function placeMenu(widget: Terminal, { button, clientX, clientY }: MouseEvent): void {
  if (button === 2) widget.element!.dispatchEvent(new MouseEvent('contextmenu', { clientX, clientY }))
}

/** Ctrl+C belongs to the program. On macOS the system's own copy key works without help. */
export function copiesSelection(event: KeyboardEvent, widget: Terminal): boolean {
  if (!event.ctrlKey || !event.shiftKey || event.code !== 'KeyC') return false
  event.preventDefault()
  if (event.type === 'keydown' && widget.hasSelection()) {
    void navigator.clipboard.writeText(widget.getSelection()).catch(() => undefined)
  }
  return true
}
