import type { Channels } from '../../platform/index.ts'
import { IPC_CHANNELS } from '../../shared/ipc/channels.ts'
import type { SeatStateEvent, SessionStatus } from '../../shared/ipc/records/terminal.ts'
import { farSeats } from './far-seats.ts'
import { peekFirstTypedMessage, takeFirstTypedMessage } from './first-typed-message.ts'
import {
  makeManagedPulseDeliver,
  publishManagedPulseReady,
  scheduleManagedPulseReady,
  setManagedPulseDeliver,
} from './managed-pulse.ts'
import { GROK_MIN_POST_SPAWN_MS, ManagedTerminalDrive } from './managed-terminal-drive.ts'
import { assertMacClipboardSafeForPaste, isManagedTerminalReady } from './managed-terminal-ready.ts'
import { seatStateRuntime } from './seat-state-runtime.ts'
import { unsentLines } from './unsent-lines.ts'
import { terminalObserverPlane } from '../terminal/index.ts'
import type { TermPlane } from '../terminal/index.ts'
import type { Push } from '../ipc/calls.ts'

/**
 * A seat that looks idle may be about to open a dialog, which must not get the prompt. It has to stay idle so long,
 * longer when nothing on its screen says that the agent waits.
 */
const SETTLE_MS = { high: 500, low: 2000 }

/**
 * Connects the terminals, the states that are read from their screens, and the drive that types prompts into them.
 * Answers the function that writes a prompt into a seat.
 */
export function wireSeats(plane: TermPlane, messages: Pick<Channels, 'on'>, push: Push) {
  const { host } = plane
  const { machine } = seatStateRuntime
  /** For pages that come up later: an agent may stay in one state for hours. */
  const latest = new Map<string, SeatStateEvent>()
  /** When each came, by a clock that nobody sets. */
  const cameAt = new Map<string, number>()
  const pulseTimers = new Map<string, { readonly epoch: string; readonly cancel: () => void }>()
  /** Seats whose first message is on its way: one that waits in a queue outlives a restart, and is enough. */
  const offered = new Set<string>()
  let suspended = false

  const isFree = (bindingId: string): boolean => {
    if (unsentLines.isAt(bindingId)) return false
    const event = seatStateRuntime.isSeatIdle(bindingId) ? latest.get(bindingId) : undefined
    return event !== undefined && performance.now() - cameAt.get(bindingId)! >= SETTLE_MS[event.confidence]
  }

  const drive = new ManagedTerminalDrive({
    write: (bindingId, data) => !suspended && host.type(bindingId, data),
    isSeatIdle: isFree,
    assertClipboardSafe: assertMacClipboardSafeForPaste,
    onAttention: (bindingId, reason) => {
      if (machine.getSlot(bindingId)) machine.force(bindingId, 'attention', reason)
    },
  })

  const isReady = (bindingId: string): boolean =>
    !suspended &&
    isManagedTerminalReady({
      harness: machine.getSlot(bindingId)?.harness ?? '',
      seatState: seatStateRuntime.getState(bindingId),
      snapshot: terminalObserverPlane.snapshot(bindingId),
    })

  const writePrompt = (bindingId: string, text: string) =>
    drive.writePrompt(bindingId, text, { ready: isReady(bindingId) })

  const offerFirstMessage = async (bindingId: string) => {
    const message = peekFirstTypedMessage(bindingId)
    if (message === undefined || offered.has(bindingId) || !isReady(bindingId)) return
    // It would wait in the queue, and not for as long as a line may stand there.
    if (unsentLines.isAt(bindingId)) return
    offered.add(bindingId)
    try {
      const isTyped = await writePrompt(bindingId, message)
      // A restart may have brought another one.
      if (isTyped && peekFirstTypedMessage(bindingId) === message) takeFirstTypedMessage(bindingId)
    } finally {
      offered.delete(bindingId)
    }
  }

  /** By then a turn that has just begun shows. */
  const offerWork = (event: SeatStateEvent, settleMs: number) => {
    setTimeout(async () => {
      drive.onSeatIdle(event.bindingId)
      // Before anybody else speaks to it.
      await offerFirstMessage(event.bindingId).catch((error: unknown) =>
        console.error('[seats] first message:', error),
      )
      publishManagedPulseReady(event)
    }, settleMs + 10).unref()
  }

  const cancelPulseTimer = (bindingId: string, epoch?: string) => {
    const timer = pulseTimers.get(bindingId)
    if (timer === undefined || (epoch !== undefined && timer.epoch !== epoch)) return
    timer.cancel()
    pulseTimers.delete(bindingId)
  }

  const onSession = (bindingId: string, epoch: string, status: SessionStatus) => {
    if (status === 'exited') cancelPulseTimer(bindingId, epoch)
    if (status !== 'running') return
    unsentLines.forget(bindingId)
    cancelPulseTimer(bindingId)
    if (machine.getSlot(bindingId)?.harness !== 'grok') return
    // This tool shows its prompt before it reads what is typed.
    drive.markSpawned(bindingId, GROK_MIN_POST_SPAWN_MS)
    const cancel = scheduleManagedPulseReady({ bindingId, epoch }, GROK_MIN_POST_SPAWN_MS, () => {
      if (suspended || pulseTimers.get(bindingId)?.epoch !== epoch) return false
      pulseTimers.delete(bindingId)
      const session = host.get(bindingId)
      return session?.epoch === epoch && session.status === 'running'
    })
    pulseTimers.set(bindingId, { epoch, cancel })
  }

  const suspend = () => {
    if (suspended) return
    suspended = true
    drive.suspend()
    setManagedPulseDeliver(undefined)
    for (const bindingId of pulseTimers.keys()) cancelPulseTimer(bindingId)
  }

  seatStateRuntime.start()
  plane.bindProductAutomationSuspension({ suspend })
  host.onInput = (bindingId, text) => {
    const state = machine.getState(bindingId)
    // A key that answers a dialog begins no line.
    const takesText = state !== undefined && state !== 'attention'
    if (takesText || unsentLines.isAt(bindingId)) unsentLines.onInput(bindingId, text)
  }
  unsentLines.onGone((bindingId) => {
    const event = latest.get(bindingId)
    if (event?.state === 'idle') offerWork(event, SETTLE_MS.low)
  })
  host.subscribe((event) => {
    if (event.type === 'session') onSession(event.bindingId, event.epoch, event.status)
  })
  messages.on(IPC_CHANNELS.rendererSurfaceReady, () => {
    for (const event of [...latest.values(), ...farSeats.latest()]) push('agentSeatStateChanged', event)
  })
  farSeats.subscribe((event) => push('agentSeatStateChanged', event))
  seatStateRuntime.subscribe((event) => {
    latest.set(event.bindingId, event)
    cameAt.set(event.bindingId, performance.now())
    push('agentSeatStateChanged', event)
    if (event.state === 'working') drive.onTurnStart(event.bindingId)
    if (event.state !== 'idle') return drive.onSeatBusy(event.bindingId)
    offerWork(event, SETTLE_MS[event.confidence])
  })
  if (!suspended) setManagedPulseDeliver(makeManagedPulseDeliver(drive.writePrompt.bind(drive), isReady))
  return { writePrompt }
}
