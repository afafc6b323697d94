import { useEffect, useRef, useState } from 'react'
import type { KeyboardEvent, MouseEvent } from 'react'
import { useStore } from 'zustand'
import { DEFAULT_STATION_HOST_ID } from '../../../shared/canvas/station-hosts.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { agentSeat$ } from './agent-seats.ts'
import { getOrlendApi } from '../../app/bridge.ts'
import { resolveTerminalBinding } from '../../app/canvas/terminal-binding.ts'
import {
  closeWorkbenchSurface,
  dock$,
  pinWorkbenchSurface,
  terminalSurfaceId,
  unpinWorkbenchSurface,
} from '../../app/dock.ts'
import { isTextEntry } from '../../app/page-keys.ts'
import { forgetTerminalSession, rememberTerminalSession, terminal$ } from './terminals.ts'
import { surfaceById } from '../../app/workbench.ts'
import { useTwoStep } from '../../canvas/cards/two-step.ts'
import { Button } from '../../ui/button.tsx'
import { ActivityMark } from '../../ui/marks/activity-mark.tsx'
import { OverlayHeader } from '../../ui/overlay-header.tsx'
import { ATTACHING, attachTerminal } from './terminal-attachment.ts'
import css from './terminal-surface.module.css'
import { openTerminalView } from './terminal-view.ts'
import type { TerminalView } from './terminal-view.ts'

/** One terminal session, with the keyboard. Closing it only ends the view: the session keeps running. */
export function TerminalSurface({ node }: { node: CanvasNode }) {
  const binding = resolveTerminalBinding(node)
  const { bindingId, hostId } =
    binding?.kind === 'native' ? binding : { bindingId: '', hostId: DEFAULT_STATION_HOST_ID }
  const host = useRef<HTMLDivElement>(null)
  const view = useRef<TerminalView>(undefined)
  const closeButton = useRef<HTMLButtonElement>(null)
  const [geometry, setGeometry] = useState('')
  const [status, setStatus] = useState(ATTACHING)
  const [killFailed, setKillFailed] = useState(false)

  useEffect(() => {
    const opened = openTerminalView(host.current!, ({ cols, rows }) => setGeometry(`${cols}×${rows}`))
    view.current = opened
    return () => opened.dispose()
  }, [])
  // At once, not when the view is drawn again: it has the keyboard from the start.
  useEffect(() => show(view.current!, bindingId, hostId, setStatus), [bindingId, hostId])

  const kill = async () => {
    const killed = await getOrlendApi()
      ?.terminalKill?.(bindingId, hostId)
      .catch(() => false)
    setKillFailed(!killed)
    if (!killed) return
    rememberTerminalSession(bindingId, undefined)
    setStatus('exited')
  }

  const focusTerminal = (event: MouseEvent) => {
    const target = event.target as Element
    if (host.current!.contains(target) || target.closest('button')) return
    event.preventDefault()
    view.current?.focus()
  }

  /** All other keys belong to the program, the one that usually leads on among them. */
  const leaveByKey = (event: KeyboardEvent) => {
    if (event.key !== 'F6' || !event.ctrlKey) return
    event.preventDefault()
    event.stopPropagation()
    closeButton.current!.focus()
  }

  const attached = status === 'control'
  const runs = attached || status === ATTACHING
  return (
    <section
      className={css.surface}
      aria-label="Terminal"
      onMouseDown={focusTerminal}
      onKeyDownCapture={leaveByKey}
    >
      <OverlayHeader
        className={css.header}
        eyebrow={
          <span className={css.caption}>
            {`terminal · ${hostId}${runs ? ' · close detaches (session keeps running)' : ''}`}
          </span>
        }
        title={(node.type === 'text' && node.text) || 'terminal'}
        status={
          <span className={css.status}>
            <ActivityMark
              mode={attached ? 'static' : 'wave'}
              tone={status === 'exited' ? 'crimson' : 'amber'}
              size="inline"
              label={status}
            />
            {[status, geometry].filter(Boolean).join(' · ')}
          </span>
        }
        actions={
          <>
            <MoveButton id={terminalSurfaceId(node.id)} />
            {attached && <KillButton onKill={kill} />}
            <Button
              ref={closeButton}
              data-tooltip="Ctrl+F6 leads here from the terminal"
              onClick={() => closeWorkbenchSurface(terminalSurfaceId(node.id))}
            >
              Close
            </Button>
          </>
        }
      />
      <div ref={host} className={css.host} />
      {attached && killFailed && (
        <p role="alert" className={css.ended}>
          The program could not be stopped and runs on. Try again.
        </p>
      )}
      {!runs && (
        <p className={css.ended}>
          {status === 'exited' ? 'The program has ended.' : 'This terminal cannot be shown.'} Close this view
          and open the terminal from its card to start again.
        </p>
      )}
    </section>
  )
}

/** Attaches the view to the binding's session, also to the next one when the terminal is started again. */
function show(
  view: TerminalView,
  bindingId: string,
  hostId: string,
  onStatus: (status: string) => void,
): () => void {
  let frame = 0
  let isFirst = true
  const attachment = attachTerminal({
    api: getOrlendApi(),
    view,
    bindingId,
    hostId,
    onStatus,
    onAttached: () => {
      frame = requestAnimationFrame(() => {
        view.fitting.settleAndRedraw()
        // Not when it had to start again by itself, while the operator types elsewhere.
        if (isFirst || !isTextEntry(document.activeElement)) view.focus()
        isFirst = false
      })
    },
    onExit: (epoch) => forgetTerminalSession(bindingId, epoch),
  })
  const stopSessions = terminal$.subscribe((now, before) => {
    const session = now.sessionByBindingId[bindingId]
    const isNew = session?.epoch !== before.sessionByBindingId[bindingId]?.epoch
    if (session && isNew && session.status !== 'exited') attachment.follow(session.epoch)
  })
  // An agent may also be started again by the application, which then tells of its seat only.
  const stopSeats = agentSeat$.subscribe((now, before) => {
    const seat = now.byBindingId[bindingId]
    if (seat && seat !== before.byBindingId[bindingId] && seat.state !== 'gone') attachment.follow(seat.epoch)
  })
  return () => {
    stopSessions()
    stopSeats()
    cancelAnimationFrame(frame)
    attachment.release()
  }
}

function MoveButton({ id }: { id: string }) {
  const pinned = useStore(dock$, ({ registry }) => surfaceById(registry, id)?.zone === 'pinned')
  return pinned ? (
    <Button title="Move to focus shell" onClick={() => unpinWorkbenchSurface(id)}>
      Unpin
    </Button>
  ) : (
    <Button title="Pin to side dock" onClick={() => pinWorkbenchSurface(id)}>
      Pin
    </Button>
  )
}

function KillButton({ onKill }: { onKill: () => void }) {
  const { armed, press } = useTwoStep<'kill'>()
  return (
    <Button
      variant="danger"
      className={armed && css.armed}
      title={armed ? 'click again to kill session' : 'arm kill session (3s)'}
      aria-label={armed ? 'Confirm kill session' : 'Kill session'}
      onClick={() => press('kill', onKill)}
    >
      {armed ? 'Confirm' : 'Kill'}
    </Button>
  )
}
