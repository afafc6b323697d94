/*
 * Shows one terminal session in a frame with its title, status, notices and a kill button. One
 * effect opens the view in the host element and a second one attaches it to the session of the
 * binding; the second uses the view that the first has stored, so their order matters. The
 * attachment reports its status as a word, and this word decides which notice and which action
 * appear. When the session store or the agent seats tell of a new run, the attachment is asked to
 * follow its epoch.
 */
import { useEffect, useRef, useState } from 'react'
import { DEFAULT_STATION_HOST_ID } from '../../../shared/canvas/station-hosts.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { agentSeat$ } from './agent-seats.ts'
import { getOrlendApi } from '../../app/bridge.ts'
import { resolveTerminalBinding } from '../../app/document/terminal-binding.ts'
import { closeWorkbenchSurface, terminalSurfaceId } from '../../app/dock.ts'
import { usePlace } from '../../app/machines.ts'
import { isTextEditing } from '../../app/page-keys.ts'
import { useCardTitle } from '../../app/use-card-title.ts'
import { forgetTerminalSession, rememberTerminalSession, terminal$ } from './terminals.ts'
import { useTwoStep } from '../../cards/two-step.ts'
import { Button } from '../../ui/button.tsx'
import { ATTACHING, attachTerminal, OUT_OF_REACH } from './terminal-attachment.ts'
import { TerminalFrame, TerminalNotice } from './view/terminal-frame.tsx'
import css from './terminal-surface.module.css'
import { openTerminalView } from './terminal-view.ts'
import type { TerminalView } from './terminal-view.ts'

/** One terminal session, with the keyboard. Closing it only ends the view: the session keeps running. */
export function TerminalSurface({ node }: { node: CanvasNode }) {
  const binding = resolveTerminalBinding(node)
  // Hooks cannot be skipped, so a node without a native binding passes through them with an empty
  // id and the default host.
  const { bindingId, hostId } =
    binding?.kind === 'native' ? binding : { bindingId: '', hostId: DEFAULT_STATION_HOST_ID }
  const host = useRef<HTMLDivElement>(null)
  const view = useRef<TerminalView>(undefined)
  // Empty until the view reports a grid. The status line leaves an empty part out: 'control' at
  // first, then 'control · 80×24'.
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
    // Without a bridge, or without this call on it, the answer is undefined; a rejected call
    // becomes false. Both count as a failure, which leaves the status as it is and shows the
    // alert.
    const killed = await getOrlendApi()
      ?.terminalKill?.(bindingId, hostId)
      .catch(() => false)
    setKillFailed(!killed)
    if (!killed) return
    // Does not wait until the exit is reported. The subscription in show ignores the removal,
    // since it follows only a session that is present.
    rememberTerminalSession(bindingId, undefined)
    setStatus('exited')
  }

  const attached = status === 'control'
  const isLost = status === OUT_OF_REACH
  // Attaching and out of reach count as running, because neither says that the program has ended.
  // The caption then still tells that closing detaches, and the advice to start again stays away.
  const runs = attached || isLost || status === ATTACHING
  const place = usePlace(node)
  const title = useCardTitle(node.id)
  /** The machine that it runs on starts it. */
  const isFarAgent = binding?.kind === 'native' && binding.harness !== undefined && place?.isHere === false
  // For an agent on another machine, a status that is neither running nor 'exited' means that its
  // machine has not started it yet.
  const said = isFarAgent && !runs && status !== 'exited' ? 'not started yet' : status
  return (
    <TerminalFrame
      label="Terminal"
      surfaceId={terminalSurfaceId(node.id)}
      caption={`terminal · ${hostId}${runs ? ' · close detaches (session keeps running)' : ''}`}
      title={title || (node.type === 'text' && node.text) || 'terminal'}
      mark={{
        mode: attached ? 'static' : 'wave',
        tone: status === 'exited' ? 'crimson' : 'amber',
        label: said,
      }}
      status={[said, geometry].filter(Boolean).join(' · ')}
      actions={attached && <KillButton onKill={kill} />}
      host={host}
      onFocus={() => view.current?.focus()}
      onClose={() => closeWorkbenchSurface(terminalSurfaceId(node.id))}
    >
      {attached && killFailed && (
        <TerminalNotice role="alert">The program could not be stopped and runs on. Try again.</TerminalNotice>
      )}
      {isLost && (
        <TerminalNotice role="status">
          This terminal cannot be reached, and takes no keys. The view goes on as soon as its host can be used
          again. {place?.why}
        </TerminalNotice>
      )}
      {!runs && isFarAgent && (
        <TerminalNotice role="status">
          {status === 'exited' && 'The program has ended. '}
          This agent starts on {place.machine} by itself, as soon as its canvas plays.
        </TerminalNotice>
      )}
      {!runs && !isFarAgent && (
        <TerminalNotice>
          {status === 'exited' ? 'The program has ended.' : 'This terminal cannot be shown.'} Close this view
          and open the terminal from its card to start again.
        </TerminalNotice>
      )}
    </TerminalFrame>
  )
}

/** Attaches the view to the binding's session, also to the next one when the terminal is started again. */
function show(
  view: TerminalView,
  bindingId: string,
  hostId: string,
  onStatus: (status: string) => void,
): () => void {
  // Cancelling frame 0 does nothing, so the cleanup may run before anything was attached.
  let frame = 0
  // Belongs to one binding. When the binding or its host changes, the effect runs again and the
  // view takes the keyboard once more.
  let isFirst = true
  const attachment = attachTerminal({
    api: getOrlendApi(),
    view,
    bindingId,
    hostId,
    onStatus,
    onAttached: () => {
      // Fits and redraws first, then takes the focus. The handle is kept because the cleanup has
      // to cancel a waiting frame, which would otherwise reach a view that is already disposed.
      frame = requestAnimationFrame(() => {
        view.fitting.settleAndRedraw()
        // Not when it had to start again by itself, while the operator types elsewhere.
        if (isFirst || !isTextEditing(document.activeElement)) view.focus()
        isFirst = false
      })
    },
    // An exit is reported with the epoch of the run that ended, while a missing session is dropped
    // whatever its epoch was.
    onExit: (epoch) => forgetTerminalSession(bindingId, epoch),
    onMissing: () => rememberTerminalSession(bindingId, undefined),
  })
  const stopSessions = terminal$.subscribe((now, before) => {
    const session = now.sessionByBindingId[bindingId]
    // A change of status within one run keeps the epoch and passes by. If the store had epoch e1
    // and now has e2, the attachment follows e2, unless that session has already exited.
    const isNew = session?.epoch !== before.sessionByBindingId[bindingId]?.epoch
    if (session && isNew && session.status !== 'exited') attachment.follow(session.epoch)
  })
  // An agent may also be started again by the application, which then tells of its seat only.
  const stopSeats = agentSeat$.subscribe((now, before) => {
    const seat = now.byBindingId[bindingId]
    // Compares the seat objects and not their epochs, so a new record of the same run calls follow
    // again with an epoch that it may already have.
    if (seat && seat !== before.byBindingId[bindingId] && seat.state !== 'gone') attachment.follow(seat.epoch)
  })
  // The subscriptions end first, so that no change of a store can ask a released attachment to
  // follow a session.
  return () => {
    stopSessions()
    stopSeats()
    cancelAnimationFrame(frame)
    attachment.release()
  }
}

function KillButton({ onKill }: { onKill: () => void }) {
  // The first press only arms the button, and a second one while it is armed calls onKill.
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
