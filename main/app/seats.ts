/*
 * Ties terminal sessions, seat states and the prompt drive together through two subscriptions.
 * Session events from the host manage leases and the delayed readiness pulse; seat state events
 * are broadcast and tell the drive when a turn starts or a seat falls idle. Typing goes through a
 * cached control lease per binding. Suspension is final here: once the shared flag is set, no new
 * lease is taken and no seat counts as ready.
 */
import { IPC_CHANNELS } from '../../shared/ipc/channels.ts'
import type { SeatStateEvent, SessionStatus, TerminalLease } from '../../shared/ipc/records/terminal.ts'
import { peekFirstTypedMessage, takeFirstTypedMessage } from '../harness/first-typed-message.ts'
import {
  makeManagedPulseDeliver,
  scheduleManagedPulseReady,
  setManagedPulseDeliver,
} from '../harness/managed-pulse.ts'
import { GROK_MIN_POST_SPAWN_MS, ManagedTerminalDrive } from '../harness/managed-terminal-drive.ts'
import { assertMacClipboardSafeForPaste, isManagedTerminalReady } from '../harness/managed-terminal-ready.ts'
import { seatStateRuntime } from '../harness/seat-state-runtime.ts'
import { terminalObserverPlane } from '../harness/terminal-observer-plane.ts'
import type { Broadcast } from '../ipc/broadcast.ts'
import type { TermPlane } from '../terminal/term-plane.ts'

/**
 * Connects the terminals, the states that are read from their screens, and the drive that types prompts into them.
 * Answers the function that writes a prompt into a seat.
 */
export function wireSeats(plane: TermPlane, broadcast: Broadcast) {
  const { host } = plane
  const { machine } = seatStateRuntime
  const leases = new Map<string, TerminalLease>()
  // Holds at most one pending pulse per binding; the epoch tells which run of the session it
  // belongs to.
  const pulseTimers = new Map<string, { readonly epoch: string; readonly cancel: () => void }>()
  /** Runs of seats whose first message is on its way: an offer that waits in a queue must not be made twice. */
  const offered = new Set<string>()
  let suspended = false

  /** The drive takes control from whoever types at the moment; a page that wants it back takes it again. */
  const ensureLease = (bindingId: string): TerminalLease | undefined => {
    if (suspended) return undefined
    const known = leases.get(bindingId)
    if (known !== undefined) return known
    const attached = host.attach({ bindingId, mode: 'control', takeover: true }, 'none')
    if (!attached.ok) return undefined
    leases.set(bindingId, attached.lease)
    return attached.lease
  }

  const write = (bindingId: string, data: string): boolean => {
    const lease = ensureLease(bindingId)
    if (lease === undefined) return false
    if (host.write(lease, data)) return true
    // A refused write may mean that the cached lease no longer holds. Dropping it makes
    // ensureLease attach anew, and the data is tried once more; a second refusal is reported as
    // false.
    leases.delete(bindingId)
    const renewed = ensureLease(bindingId)
    return renewed !== undefined && host.write(renewed, data)
  }

  const drive = new ManagedTerminalDrive({
    write,
    isSeatIdle: (bindingId) => seatStateRuntime.isSeatIdle(bindingId),
    assertClipboardSafe: assertMacClipboardSafeForPaste,
    onAttention: (bindingId, reason) => {
      // Only a seat that already has a slot is forced to attention.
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

  const offerFirstMessage = async ({ bindingId, epoch }: SeatStateEvent) => {
    const message = peekFirstTypedMessage(bindingId)
    // The epoch is part of the key, so a delivery still pending for an earlier run does not block
    // the offer to a new run of the same binding.
    const run = `${bindingId} ${epoch}`
    if (message === undefined || offered.has(run) || !isReady(bindingId)) return
    offered.add(run)
    try {
      // The message was only peeked at until now. It is taken once the write has succeeded, so
      // after a false or a throw it is still there for the next idle event.
      if (await writePrompt(bindingId, message)) takeFirstTypedMessage(bindingId)
    } finally {
      offered.delete(run)
    }
  }

  const cancelPulseTimer = (bindingId: string, epoch?: string) => {
    const timer = pulseTimers.get(bindingId)
    // With an epoch, only the timer of that run is cancelled, so a late exit of an old run leaves
    // the pulse of its successor alone. Without one, whatever is pending goes.
    if (timer === undefined || (epoch !== undefined && timer.epoch !== epoch)) return
    timer.cancel()
    pulseTimers.delete(bindingId)
  }

  const onSession = (bindingId: string, epoch: string, status: SessionStatus) => {
    if (status === 'exited') {
      cancelPulseTimer(bindingId, epoch)
      leases.delete(bindingId)
    }
    if (status !== 'running') return
    cancelPulseTimer(bindingId)
    if (machine.getSlot(bindingId)?.harness !== 'grok') return
    // This tool shows its prompt before it reads what is typed.
    drive.markSpawned(bindingId, GROK_MIN_POST_SPAWN_MS)
    const cancel = scheduleManagedPulseReady({ bindingId, epoch }, GROK_MIN_POST_SPAWN_MS, () => {
      // The pulse may fire after a suspension or after another run has replaced this one. It then
      // answers false and leaves the map untouched, because the entry there may belong to the
      // newer run.
      if (suspended || pulseTimers.get(bindingId)?.epoch !== epoch) return false
      pulseTimers.delete(bindingId)
      const session = host.get(bindingId)
      return session?.epoch === epoch && session.status === 'running'
    })
    pulseTimers.set(bindingId, { epoch, cancel })
  }

  const suspend = () => {
    if (suspended) return
    // Set before the leases are released, so that a write arriving during the cleanup cannot
    // attach again through ensureLease.
    suspended = true
    drive.suspend()
    setManagedPulseDeliver(undefined)
    for (const bindingId of pulseTimers.keys()) cancelPulseTimer(bindingId)
    for (const lease of leases.values()) host.release(lease)
    leases.clear()
  }

  seatStateRuntime.start()
  plane.bindProductAutomationSuspension({ suspend })
  host.subscribe((event) => {
    if (event.type === 'session') onSession(event.bindingId, event.epoch, event.status)
  })
  seatStateRuntime.subscribe((event) => {
    broadcast(IPC_CHANNELS.agentSeatStateChanged, event)
    if (event.state === 'working') drive.onTurnStart(event.bindingId)
    if (event.state !== 'idle') return
    // Not awaited, but it runs synchronously up to its first await. A ready first message is
    // therefore handed to the drive before onSeatIdle is called below.
    offerFirstMessage(event).catch((error: unknown) => console.error('[seats] first message:', error))
    drive.onSeatIdle(event.bindingId)
  })
  // suspend may already have been called since it was bound above; installing the deliverer then
  // would undo its clearing.
  if (!suspended) setManagedPulseDeliver(makeManagedPulseDeliver(drive.writePrompt.bind(drive), isReady))
  return { writePrompt }
}
