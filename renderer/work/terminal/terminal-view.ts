import type { Terminal } from '@xterm/xterm'
import type { Grid } from './grid-size.ts'
import { scrollsLines } from './terminal-wheel.ts'
import { copiesSelection, openTerminalWidget } from './view/terminal-widget.ts'
import type { TerminalWidget } from './view/terminal-widget.ts'
import { takeText } from './text-intake.ts'

const SCROLLBACK_LINES = 10_000

/** What the view talks to while a session is attached. */
export interface ViewedSession {
  readonly input: (text: string) => void
  readonly resize: (grid: Grid) => void
}

export interface TerminalView extends Pick<TerminalWidget, 'output' | 'fitting' | 'replay' | 'dispose'> {
  /** Without one, what is typed goes nowhere. */
  session: ViewedSession | undefined
  focus(): void
}

export function openTerminalView(host: HTMLElement, onGrid: (grid: Grid) => void): TerminalView {
  const opened = openTerminalWidget(host, {
    onGrid,
    resize: (grid) => view.session?.resize(grid),
    settings: { scrollback: SCROLLBACK_LINES },
  })
  const { widget, signal } = opened
  widget.attachCustomKeyEventHandler(
    (event) => !copiesSelection(event, widget) && !pressesCtrlSlash(event, widget),
  )
  host.addEventListener('wheel', scrollsLines(widget), { capture: true, passive: false, signal })
  takeText(host, widget, signal)

  const view: TerminalView = {
    ...opened,
    session: undefined,
    focus: () => widget.focus(),
    dispose: () => {
      view.session = undefined
      opened.dispose()
    },
  }
  widget.onData((text) => view.session?.input(text))
  return view
}

/** Takes back the last change in shells and editors. The widget knows it only under its other name, Ctrl+_. */
function pressesCtrlSlash(event: KeyboardEvent, widget: Terminal): boolean {
  if (event.key !== '/' || !event.ctrlKey || event.altKey || event.metaKey) return false
  event.preventDefault()
  if (event.type === 'keydown') widget.input('\x1f')
  return true
}
