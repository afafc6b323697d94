/*
 * Draws a terminal's card and keeps what it says current. A node without a native binding gets one
 * dim line, and one that cannot be used from this station shows the reason. For the others a hook
 * asks the host and writes the answer to the terminal store, from which the card reads it back
 * together with the agent's seat. Whether the host answered at all is kept by the card itself.
 */
import { SquareTerminal } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { ComponentProps, ReactNode } from 'react'
import { useStore } from 'zustand'
import { runsElsewhere } from '../../../shared/canvas/station-hosts.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import type { SeatState } from '../../../shared/ipc/records/terminal.ts'
import { agentSeat$, harnessFromSeatState, subscribeAgentSeatState } from './agent-seats.ts'
import type { AgentSeatStateEvent } from './agent-seats.ts'
import { getOrlendApi } from '../../app/bridge.ts'
import { useIsConnected } from '../../app/machines.ts'
import { usePageState } from '../../app/state.ts'
import { resolveTerminalBinding } from '../../app/document/terminal-binding.ts'
import type { NativeBinding } from '../../app/document/terminal-binding.ts'
import { isLive, rememberTerminalSession, terminal$ } from './terminals.ts'
import { Chip, StatusDot } from '../../ui/captions.tsx'
import { launchSummary } from '../../ui/card-helpers.ts'
import { oneLine } from '../../../shared/one-line.ts'
import { CardLine } from '../../cards/card-body.tsx'
import css from './terminal-card.module.css'

const POLL_MS = 2500
/**
 * A host that failed to answer is asked one sixth as often.
 */
const UNREACHABLE_POLL_MS = 15_000

export function TerminalCard({ node }: { node: CanvasNode }) {
  const binding = resolveTerminalBinding(node)
  // Stands before the early returns, since hooks must run in the same order on each render. The
  // hooks that need a binding are in BoundTerminal for that reason.
  const elsewhere = usePageState(({ settings }) => binding && runsElsewhere(binding.hostId, settings.station))
  if (binding?.kind !== 'native') return <CardLine dim>unbound terminal</CardLine>
  if (elsewhere) {
    return (
      <Face node={node} binding={binding} tip={elsewhere} dot={{ tone: 'dim' }}>
        <CardLine dim lines={2}>
          {elsewhere}
        </CardLine>
      </Face>
    )
  }
  return <BoundTerminal node={node} binding={binding} />
}

function BoundTerminal({ node, binding }: { node: CanvasNode; binding: NativeBinding }) {
  const { bindingId, hostId } = binding
  const session = useStore(terminal$, ({ sessionByBindingId }) => sessionByBindingId[bindingId])
  /** A machine that does not answer takes its time. */
  const hasAnswer = useStore(terminal$, ({ sessionByBindingId }) => bindingId in sessionByBindingId)
  const seat = useStore(agentSeat$, ({ byBindingId }) => byBindingId[bindingId])
  const isKnownToRun = isLive(session)
  const isInReach = useTerminalSession(bindingId, hostId, isKnownToRun)
  // The record outlives a failed call, so a session last seen running does not count as running
  // while its host is silent.
  const running = isInReach && isKnownToRun

  const word = seat && harnessFromSeatState(seat.state)
  // Before the first answer this is false and drops out of the line. Once the host has answered
  // that there is no session, it is 'stopped'.
  const ofSession = session?.status ?? (hasAnswer && 'stopped')
  const known = word === 'attention' ? 'needs input' : word === 'working' ? 'working' : ofSession
  const status = isInReach ? known : 'out of reach'
  // An agent in need of input on `local` gives 'local · needs input · attention'; without a seat a
  // running session gives 'local · running'.
  const line = [hostId, status, word !== 'idle' && word !== 'unknown' && word].filter(Boolean).join(' · ')
  return (
    <Face
      node={node}
      binding={binding}
      seat={seat}
      tip="double-click to open"
      dot={isInReach ? seatDot(seat?.state, running) : OUT_OF_REACH_DOT}
    >
      <CardLine dim>{line}</CardLine>
    </Face>
  )
}

interface FaceProps {
  node: CanvasNode
  binding: NativeBinding
  seat?: AgentSeatStateEvent
  tip: string
  dot: ComponentProps<typeof StatusDot>
  children: ReactNode
}

function Face({ node, binding: { label, launch }, seat, tip, dot, children }: FaceProps) {
  return (
    <div className={css.card} data-tooltip={tip} data-seat={seat?.state}>
      <div className={css.row}>
        <span className={css.tile}>
          <SquareTerminal />
        </span>
        <div className={css.name}>
          <strong>{oneLine(label || (node.type === 'text' && node.text) || 'terminal')}</strong>
          <small>{oneLine(launchSummary(launch))}</small>
        </div>
        {seat?.state === 'attention' && (
          <Chip tone="amber" title={seat.reason || 'needs operator input'}>
            !
          </Chip>
        )}
        <StatusDot {...dot} />
      </div>
      {children}
    </div>
  )
}

/**
 * The agent's state goes before the session's: attention is amber even while the session runs.
 * Other states leave the choice to `running`.
 */
export function seatDot(state: SeatState | undefined, running: boolean) {
  if (state === 'attention') return { tone: 'amber', pulse: true, title: 'needs operator input' } as const
  if (state === 'working') return { tone: 'cyan', pulse: true, title: 'working' } as const
  if (running) return { tone: 'green', pulse: true, title: 'running' } as const
  return { tone: 'dim', pulse: false, title: 'stopped' } as const
}

const OUT_OF_REACH_DOT = { tone: 'dim', pulse: false, title: 'its host does not answer' } as const

/**
 * Keeps the page's record of the session fresh while a card shows it. A failure leaves the last one, and is the answer
 * until its host answers again.
 */
function useTerminalSession(bindingId: string, hostId: string, running: boolean): boolean {
  // True until a call has failed, so a new card does not call its host silent while the first
  // answer is on its way.
  const [isInReach, setIsInReach] = useState(true)
  const isConnected = useIsConnected(hostId)
  useEffect(() => {
    const api = getOrlendApi()
    let current = true
    const refresh = async () => {
      const answer = await api?.terminalGet?.(bindingId, hostId).catch(() => 'failed' as const)
      // The effect may have been cleaned up during the call, and a late answer must not set the
      // state for what the card shows now.
      if (!current) return
      setIsInReach(answer !== 'failed')
      if (answer !== 'failed') rememberTerminalSession(bindingId, answer ?? undefined)
    }
    subscribeAgentSeatState()
    void refresh()
    const unsubscribe = api?.onTerminalEvent?.((event) => {
      // No further output comes here then.
      if (event.type === 'output') return false
      if (event.bindingId === bindingId) void refresh()
    })
    // A change of reach runs the effect again, which asks at once and then keeps the other pause.
    // A host that answers, with no live session, gets no timer: its events and a change of
    // connection bring the next refresh.
    const pause = isInReach ? POLL_MS : UNREACHABLE_POLL_MS
    const timer = running || !isInReach ? setInterval(refresh, pause) : undefined
    return () => {
      current = false
      unsubscribe?.()
      clearInterval(timer)
    }
  }, [bindingId, hostId, running, isInReach, isConnected])
  return isInReach
}
