/*
 * Joins a terminal widget to the stream of a pane. Output goes from `attachPane` through
 * `screenOf` to the widget, while keys, composed text, the wheel, pastes and drops are caught on
 * the host element and go to the stream. The listeners here share the widget's signal. Disposing
 * releases the stream before the widget, so nothing is drawn on a widget that is gone.
 */
import type { PageBridge } from '../../app/bridge.ts'
import { copiesSelection, openTerminalWidget } from '../../work/terminal/view/index.ts'
import type { TerminalWidget } from '../../work/terminal/view/index.ts'
import { base64ToUtf8 } from './base64.ts'
import { keyEventToPty } from './pane-keys.ts'
import { attachPane } from './pane-stream.ts'
import type { PaneScreen, PaneStreamOptions } from './pane-stream.ts'
import { takeTransfers } from './pane-transfers.ts'
import { scrollsPane } from './pane-wheel.ts'

interface PaneViewOptions extends Pick<PaneStreamOptions, 'nodeId' | 'onStatus' | 'onPhase'> {
  readonly api: PageBridge | undefined
  readonly onGrid: (grid: string) => void
  readonly onFocus: (hasKeyboard: boolean) => void
}

export interface PaneView {
  readonly focus: () => void
  readonly dispose: () => void
}

/** The pane of a node in a terminal. The widget only draws: the pane gets its keys, and the wheel, from here. */
export function openPaneView(host: HTMLElement, { onGrid, onFocus, ...options }: PaneViewOptions): PaneView {
  const opened = openTerminalWidget(host, {
    onGrid: ({ cols, rows }) => onGrid(`${cols}×${rows}`),
    // `stream` gets its value further down, so this must not be called before `attachPane` has
    // returned.
    resize: (grid) => stream.resize(grid),
    settings: { scrollback: 0, disableStdin: true },
  })
  const { widget, signal } = opened
  // No program hears of clicks, so the mouse goes on selecting text.
  widget.parser.registerCsiHandler({ prefix: '?', final: 'h' }, (modes) => modes.some(isMouseMode))

  const stream = attachPane({ ...options, screen: screenOf(host, opened) })
  const onKey = (event: KeyboardEvent) => {
    // Caught on the way down, so the widget's text field does not see the key as well.
    event.stopPropagation()
    if (copiesSelection(event, widget) || pressesPaste(event)) return
    const text = keyEventToPty(event)
    // The browser's own action stays possible, which dead keys and input methods need to begin a
    // composition.
    if (text === undefined) return
    event.preventDefault()
    stream.input(text)
  }
  host.addEventListener('keydown', onKey, { capture: true, signal })
  // The widget takes no input, but accents and input methods need a text field that does.
  widget.textarea!.readOnly = false
  // Keys pressed during a composition are not sent, so its finished text has to come from here. A
  // cancelled one has empty data and sends nothing.
  host.addEventListener('compositionend', ({ data }) => data && stream.input(data), { signal })
  host.addEventListener('focusin', () => onFocus(true), { signal })
  host.addEventListener('focusout', () => onFocus(false), { signal })
  const onWheel = scrollsPane(widget, { ...stream, signal })
  // The wheel handler may have to stop the page from scrolling, which a passive listener cannot
  // do.
  host.addEventListener('wheel', onWheel, { capture: true, passive: false, signal })
  takeTransfers(host, { stream, onStatus: options.onStatus, signal })

  return {
    focus: () => widget.focus(),
    dispose: () => {
      stream.release()
      opened.dispose()
    },
  }
}

const MOUSE_MODES = [9, 1000, 1001, 1002, 1003]
/**
 * A mode with sub-parameters comes as an array; with several values it becomes NaN and matches
 * nothing.
 */
const isMouseMode = (mode: number | number[]): boolean => MOUSE_MODES.includes(Number(mode))

/** The browser then brings the clipboard. Ctrl+V belongs to the program. */
const pressesPaste = ({ ctrlKey, shiftKey, code }: KeyboardEvent): boolean =>
  ctrlKey && shiftKey && code === 'KeyV'

function screenOf(host: HTMLElement, { widget, output, fitting, replay }: TerminalWidget): PaneScreen {
  // True until something is shown. A remembered picture can therefore neither replace another nor
  // cover what the pane has drawn.
  let isEmpty = true
  return {
    remember: ({ frames, cols = 0, rows = 0 }) => {
      if (!isEmpty || frames.length === 0) return
      isEmpty = false
      // A missing size counts as 0 and leaves the grid alone, as does one below 20×5.
      if (Number.isInteger(cols) && Number.isInteger(rows) && cols >= 20 && rows >= 5)
        widget.resize(cols, rows)
      // Dimmed as long as the picture is an old one; the first `draw` takes this back.
      host.style.opacity = '0.55'
      host.style.transition = 'opacity 160ms ease'
      output.write(frames.map(base64ToUtf8).join(''))
    },
    draw: (bytes, isWhole) => {
      isEmpty = false
      host.style.opacity = ''
      // Has to come before the write, or the new picture would be added to the old one.
      if (isWhole) replay('')
      output.write(bytes)
    },
    fit: async () => {
      // A frame callback runs before that frame is laid out, so the second one finds the layout of
      // the first done and the grid can be measured.
      await nextFrame()
      await nextFrame()
      fitting.apply()
      return { cols: widget.cols, rows: widget.rows }
    },
    settle: () => fitting.settleAndRedraw(),
    room: () => output.room,
  }
}

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve))
