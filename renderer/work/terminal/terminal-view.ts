import { Unicode11Addon } from '@xterm/addon-unicode11'
import { Terminal } from '@xterm/xterm'
import '@xterm/xterm/css/xterm.css'
import { GridFitting } from './grid-fitting.ts'
import type { Grid } from './grid-size.ts'
import { OutputFeed } from './output-feed.ts'
import { PaintPacing } from './paint-pacing.ts'
import { linkProvider, openLink } from './terminal-links.ts'
import { scrollsLines } from './terminal-wheel.ts'
import { takeText } from './text-intake.ts'
import {
  ORLEND_TERMINAL_FONT_FAMILY,
  ORLEND_TERMINAL_FONT_SIZE,
  ORLEND_TERMINAL_LINE_HEIGHT,
  ORLEND_TERMINAL_THEME,
} from './terminal-theme.ts'

const SCROLLBACK_LINES = 10_000

/** What the view talks to while a session is attached. */
export interface ViewedSession {
  readonly input: (text: string) => void
  readonly resize: (grid: Grid) => void
}

export interface TerminalView {
  readonly output: OutputFeed
  readonly fitting: GridFitting
  /** Without one, what is typed goes nowhere. */
  session: ViewedSession | undefined
  /** Empties the screen and paints output that the session wrote before. */
  replay(text: string): void
  focus(): void
  dispose(): void
}

export function openTerminalView(host: HTMLElement, onGrid: (grid: Grid) => void): TerminalView {
  const widget = new Terminal({
    allowProposedApi: true,
    // It would report every odd byte of a binary file that somebody prints.
    logLevel: 'off',
    cursorBlink: true,
    scrollback: SCROLLBACK_LINES,
    fontFamily: ORLEND_TERMINAL_FONT_FAMILY,
    fontSize: ORLEND_TERMINAL_FONT_SIZE,
    lineHeight: ORLEND_TERMINAL_LINE_HEIGHT,
    theme: ORLEND_TERMINAL_THEME,
    linkHandler: { activate: (_, url) => openLink(url) },
  })
  widget.loadAddon(new Unicode11Addon())
  widget.unicode.activeVersion = '11'
  host.replaceChildren()
  widget.open(host)
  widget.registerLinkProvider(linkProvider(widget))
  widget.attachCustomKeyEventHandler(
    (event) => !copiesSelection(event, widget) && !pressesCtrlSlash(event, widget),
  )

  const pacing = new PaintPacing(widget)
  const output = new OutputFeed(widget, (chars) => pacing.add(chars))
  const listeners = new AbortController()
  const { signal } = listeners
  host.addEventListener('wheel', scrollsLines(widget), { capture: true, passive: false, signal })
  takeText(host, widget, signal)

  const view: TerminalView = {
    output,
    fitting: new GridFitting({ host, widget, onGrid, send: (grid) => view.session?.resize(grid) }),
    session: undefined,
    replay: (text) => {
      output.clear()
      output.write(`${FULL_RESET}${text}`)
    },
    focus: () => widget.focus(),
    dispose: () => {
      view.session = undefined
      view.fitting.stop()
      output.stop()
      pacing.stop()
      listeners.abort()
      widget.dispose()
    },
  }
  widget.onData((text) => view.session?.input(text))
  return view
}

/** In the stream, not at once: the widget may still be busy with output from before. */
const FULL_RESET = '\x1bc'

/** Ctrl+C belongs to the program. On macOS the system's own copy key works without help. */
function copiesSelection(event: KeyboardEvent, widget: Terminal): boolean {
  if (!event.ctrlKey || !event.shiftKey || event.code !== 'KeyC') return false
  event.preventDefault()
  if (event.type === 'keydown' && widget.hasSelection()) {
    void navigator.clipboard.writeText(widget.getSelection()).catch(() => undefined)
  }
  return true
}

/** Takes back the last change in shells and editors. The widget knows it only under its other name, Ctrl+_. */
function pressesCtrlSlash(event: KeyboardEvent, widget: Terminal): boolean {
  if (event.key !== '/' || !event.ctrlKey || event.altKey || event.metaKey) return false
  event.preventDefault()
  if (event.type === 'keydown') widget.input('\x1f')
  return true
}
