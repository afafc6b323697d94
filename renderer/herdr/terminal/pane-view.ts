import { copiesSelection, openTerminalWidget } from '../../work/terminal/terminal-widget.ts'
import type { PageBridge } from '../../app/bridge.ts'
import { messageOf } from '../../app/canvas/values.ts'
import { base64ToUtf8 } from './base64.ts'
import { extractHerdrClipboardImage } from './clipboard-image.ts'
import { keyEventToPty } from './pane-keys.ts'
import { attachPane } from './pane-stream.ts'
import type { PaneScreen, PaneStream, PaneStreamOptions } from './pane-stream.ts'
import { scrollsPane } from './pane-wheel.ts'

interface PaneViewOptions extends Pick<PaneStreamOptions, 'nodeId' | 'onStatus' | 'onPhase'> {
  readonly api: PageBridge | undefined
  readonly onGrid: (grid: string) => void
}

export interface PaneView {
  readonly focus: () => void
  readonly dispose: () => void
}

/** The pane of a node in a terminal. The widget only draws: what is typed goes to the pane's host in its own way. */
export function openPaneView(host: HTMLElement, { api, onGrid, ...options }: PaneViewOptions): PaneView {
  const opened = openTerminalWidget(host, {
    onGrid: ({ cols, rows }) => onGrid(`${cols}×${rows}`),
    resize: (grid) => stream.resize(grid),
    settings: { scrollback: 0, disableStdin: true },
  })
  const { widget, output, fitting, signal } = opened
  // Clicks do not reach the program, so the mouse is there to select text.
  widget.parser.registerCsiHandler({ prefix: '?', final: 'h' }, (modes) => modes.some(isMouseMode))

  const stream = attachPane({ ...options, api, screen: screenOf(host, opened) })
  const listen = { capture: true, signal }
  host.addEventListener('keydown', (event) => takeKey(event, stream, () => copiesSelection(event, widget)), listen)
  takeTransfers(host, stream, options.onStatus, signal)
  const onWheel = scrollsPane(widget, { isOpen: stream.isOpen, scroll: stream.scroll, signal })
  host.addEventListener('wheel', onWheel, { ...listen, passive: false })

  return {
    focus: () => widget.focus(),
    dispose: () => {
      stream.release()
      opened.dispose()
    },
  }
}
