/*
 * Draws the frame around a terminal: a header with state and buttons, the element the terminal is
 * put into, and whatever the caller adds below. The caller owns the terminal itself; it passes the
 * host ref in, and focus and closing go back to it through callbacks. Keys are caught in the
 * capture phase, before the terminal or a button sees them, so the frame can offer them to the
 * caller and keep the leave key. Changing zone needs no callback, as that button works on dock$ by
 * surface id.
 */
import { useRef } from 'react'
import type { ComponentProps, KeyboardEvent, MouseEvent, ReactNode, RefObject } from 'react'
import { useStore } from 'zustand'
import { dock$, pinWorkbenchSurface, unpinWorkbenchSurface } from '../../../app/dock.ts'
import { surfaceById } from '../../../app/workbench.ts'
import { Button } from '../../../ui/button.tsx'
import { Kbd } from '../../../ui/captions.tsx'
import { isLeaveKey, LEAVE_KEY } from '../../../ui/key-hint.ts'
import { ActivityMark } from '../../../ui/marks/activity-mark.tsx'
import { OverlayHeader } from '../../../ui/overlay-header.tsx'
import css from './terminal-frame.module.css'

interface TerminalFrameProps {
  readonly label: string
  readonly surfaceId: string
  readonly caption: string
  readonly title: string
  readonly mark: Pick<ComponentProps<typeof ActivityMark>, 'mode' | 'tone' | 'label'>
  readonly status: string
  readonly actions?: ReactNode
  /** Where the terminal itself is drawn. */
  readonly host: RefObject<HTMLDivElement | null>
  /** Gives the terminal the keyboard. */
  readonly onFocus: () => void
  /** After a press anywhere in it. */
  readonly onClick?: () => void
  readonly onClose: () => void
  /** Gets every key first, also those of the buttons. True: nobody else gets it. */
  readonly onKey?: (event: KeyboardEvent) => boolean
  /** What the operator has to know, below the terminal. */
  readonly children?: ReactNode
}

/** A terminal with its header. */
export function TerminalFrame(props: TerminalFrameProps) {
  const { label, surfaceId, caption, title, mark, status, actions, host, children } = props
  const closeButton = useRef<HTMLButtonElement>(null)

  const focusTerminal = (event: MouseEvent) => {
    const target = event.target as Element
    // A press inside the host is left to the terminal, and one on a button keeps its normal
    // effect. Anywhere else, such as on the title, the default is stopped, or the browser would
    // move focus to the pressed place and take the keyboard from the terminal again.
    if (host.current!.contains(target) || target.closest('button')) return
    event.preventDefault()
    props.onFocus()
  }

  /** All other keys belong to the program, the one that usually leads on among them. */
  const leaveByKey = (event: KeyboardEvent) => {
    if (!isLeaveKey(event)) return false
    // Only the focus moves. The surface stays open until the button is pressed, for example with
    // Enter.
    closeButton.current!.focus()
    return true
  }

  const takeKey = (event: KeyboardEvent) => {
    // The caller's handler goes first, and the leave key is tried only if it did not take the key.
    // A key that neither takes runs on untouched to the focused element.
    if (!props.onKey?.(event) && !leaveByKey(event)) return
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <section
      className={css.surface}
      aria-label={label}
      onMouseDown={focusTerminal}
      onClick={props.onClick}
      onKeyDownCapture={takeKey}
    >
      <OverlayHeader
        className={css.header}
        eyebrow={<span className={css.caption}>{caption}</span>}
        title={title}
        status={
          <span className={css.status}>
            <ActivityMark size="inline" {...mark} />
            <span>{status}</span>
            <span className={css.leave}>
              <Kbd>{LEAVE_KEY}</Kbd> leaves the terminal
            </span>
          </span>
        }
        actions={
          <>
            <MoveButton id={surfaceId} />
            {actions}
            <Button
              ref={closeButton}
              data-tooltip={`${LEAVE_KEY} leads here from the terminal`}
              onClick={props.onClose}
            >
              Close
            </Button>
          </>
        }
      />
      <div ref={host} className={css.host} />
      {children}
    </section>
  )
}

/** Between the terminal and the end of its frame. */
export function TerminalNotice(props: ComponentProps<'p'>) {
  return <p className={css.notice} {...props} />
}

function MoveButton({ id }: { id: string }) {
  // Undefined when the registry has no surface with this id; then no button is drawn.
  const zone = useStore(dock$, ({ registry }) => surfaceById(registry, id)?.zone)
  if (!zone) return null
  return zone === 'pinned' ? (
    <Button title="Move to focus shell" onClick={() => unpinWorkbenchSurface(id)}>
      Unpin
    </Button>
  ) : (
    <Button title="Pin to side dock" onClick={() => pinWorkbenchSurface(id)}>
      Pin
    </Button>
  )
}
