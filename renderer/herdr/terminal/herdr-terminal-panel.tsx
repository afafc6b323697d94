/*
 * Shows one pane in a terminal frame and joins three sources: the pane view, which reports grid,
 * focus, status and phase through callbacks; the store, which holds the connection state; and the
 * document, which gives the title. Recreating the pane changes the binding in the store, the new
 * pane id arrives here as a prop, and the effect replaces the old pane view with a new one.
 */
import { useEffect, useRef, useState } from 'react'
import type { KeyboardEvent } from 'react'
import { useStore } from 'zustand'
import { getOrlendApi } from '../../app/bridge.ts'
import { herdrSurfaceId } from '../../app/dock.ts'
import { nodeById } from '../../app/document/edit.ts'
import { isTextEditing } from '../../app/page-keys.ts'
import { usePageState } from '../../app/state.ts'
import { Button } from '../../ui/button.tsx'
import { isMac } from '../../ui/key-hint.ts'
import { TerminalFrame, TerminalNotice } from '../../work/terminal/view/index.ts'
import { herdr$ } from '../herdr-store.ts'
import type { HerdrPaneView } from '../herdr-store.ts'
import { recreateHerdrPane } from '../pane-actions.ts'
import { usePaneTitle } from '../pane-title.ts'
import { closeHerdrTerminal, focusHerdrTerminal } from '../pane-views.ts'
import type { PanePhase } from './pane-stream.ts'
import { openPaneView } from './pane-view.ts'
import type { PaneView } from './pane-view.ts'

/** One pane of a herdr server, with the keyboard. Closing it only ends the view: the pane keeps running. */
export function HerdrTerminalPanel({ view: { nodeId, herdr, title } }: { view: HerdrPaneView }) {
  const { host: hostId, paneId } = herdr
  const cardTitle = usePaneTitle(usePageState(({ doc }) => nodeById(doc, nodeId)))
  const host = useRef<HTMLDivElement>(null)
  const view = useRef<PaneView>(undefined)
  const [grid, setGrid] = useState('')
  const [status, setStatus] = useState('connecting…')
  const [phase, setPhase] = useState<PanePhase>('opening')
  const [hasKeyboard, setHasKeyboard] = useState(false)
  const connection = useStore(herdr$, ({ connectionByNodeId }) => connectionByNodeId[nodeId]?.state)

  // Depends on the two ids alone. The store replaces the view object also when just the stream id
  // changes, and opening the pane again for that would cut off the running view. The pane id has
  // to be listed although it is not passed on, since a rebound node keeps its own id.
  useEffect(() => {
    const opened = openPaneView(host.current!, {
      api: getOrlendApi(),
      nodeId,
      onGrid: setGrid,
      onFocus: setHasKeyboard,
      onStatus: setStatus,
      onPhase: setPhase,
    })
    // Not when the node got another pane while the operator types elsewhere.
    if (!view.current || !isTextEditing(document.activeElement)) opened.focus()
    // Stays set after the cleanup. That is how the next run knows that it replaces a view and must
    // not take the keyboard from a text field; the first one takes it regardless.
    view.current = opened
    return () => opened.dispose()
  }, [nodeId, paneId])

  const close = () => closeHerdrTerminal(nodeId)
  // Ctrl+W deletes a word in the program.
  const closeByKey = ({ key, metaKey }: KeyboardEvent) => {
    // Lower case makes the key work with Shift or Caps Lock too. The result says whether the key
    // was used here.
    const isPressed = metaKey && key.toLowerCase() === 'w'
    if (isPressed) close()
    return isPressed
  }

  // Says nothing twice: a status equal to the connection state is left out, and so is "connected".
  // With an empty grid and both at "lost", the line reads host · pane · lost.
  const facts = [
    hostId,
    paneId,
    grid,
    status !== connection && status,
    connection !== 'connected' && connection,
  ]
  return (
    <TerminalFrame
      label="Herdr terminal"
      surfaceId={herdrSurfaceId(nodeId)}
      caption={`herdr · ${isMac ? '⌘W / ' : ''}Close detaches (pane keeps running) · Esc goes to the terminal · ${hasKeyboard ? 'focused' : 'click to focus'}`}
      title={cardTitle || title}
      mark={MARKS[phase]}
      status={facts.filter(Boolean).join(' · ')}
      actions={
        connection !== undefined &&
        connection !== 'connected' && (
          <Button onClick={() => void recreateHerdrPane(nodeId, herdr)}>recreate</Button>
        )
      }
      host={host}
      onFocus={() => view.current?.focus()}
      onClick={() => focusHerdrTerminal(nodeId)}
      onClose={close}
      onKey={closeByKey}
    >
      {phase in NOTICES && <TerminalNotice role="status">{NOTICES[phase]}</TerminalNotice>}
    </TerminalFrame>
  )
}

/**
 * Two phases share each of these looks; the notices below tell them apart.
 */
const CONNECTING = { mode: 'wave', tone: 'amber', label: 'connecting' } as const
const CLOSED = { mode: 'static', tone: 'crimson', label: 'closed' } as const
const MARKS = {
  opening: CONNECTING,
  open: { mode: 'static', tone: 'amber', label: 'connected' },
  lost: CONNECTING,
  gone: CLOSED,
  ended: CLOSED,
} as const

/**
 * Phases without an entry, opening and open, show no notice, so the terminal stays uncovered.
 */
const NOTICES: { readonly [Phase in PanePhase]?: string } = {
  lost: 'The pane cannot be reached. This view goes on as soon as its host answers again.',
  gone: 'The pane is gone from its host. Recreate gives this node a new one.',
  ended: 'This view no longer has its pane. Close it and open the pane from its card to go on.',
}
