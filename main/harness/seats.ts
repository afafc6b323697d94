import { setTimeout as sleep } from 'node:timers/promises'
import type { Channels } from '../../platform/index.ts'
import { IPC_CHANNELS } from '../../shared/ipc/channels.ts'
import type { SeatStateEvent } from '../../shared/ipc/records/terminal.ts'
import { farSeats } from './far-seats.ts'
import { peekFirstTypedMessage, takeFirstTypedMessage } from './first-typed-message.ts'
import { publishManagedPulseReady, setManagedPulseDeliver } from './managed-pulse.ts'
import { ManagedTerminalDrive } from './managed-terminal-drive.ts'
import { assertMacClipboardSafeForPaste } from './mac-clipboard.ts'
import { isFieldGuessed } from './rules/evaluate.ts'
import { seatStateRuntime } from './seat-state-runtime.ts'
import { standsOnScreen } from './stands-on-screen.ts'
import { typedInput } from './typed-input.ts'
import type { Push } from '../ipc/calls.ts'
import { terminalObserverPlane } from '../terminal/index.ts'
import type { TermPlane } from '../terminal/index.ts'

/**
 * A seat that looks idle may be about to open a dialog, and a key that was just pressed may not show yet. For so long
 * nothing may have happened.
 */
const SETTLE_MS = 500
/** A busy tool shows late what was typed, and of some keys nothing. */
const UNSEEN_MS = 5000
/** A long text that is pasted stands in the field later than a key. */
const PASTED_CHARS_PER_MS = 100
const CLIPBOARD_LOOK_MS = 3000

/**
 * Connects the terminals, the states that are read from their screens, and the drive that types prompts into them.
 * Answers the function that writes a prompt into a seat.
 */
export function wireSeats(plane: TermPlane, messages: Pick<Channels, 'on'>, push: Push) {
  const { host } = plane
  const { machine } = seatStateRuntime
  /** For pages that come up later: an agent may stay in one state for hours. */
  const latest = new Map<string, SeatStateEvent>()
  /** When each seat last changed or was typed into, by a clock that nobody sets. */
  const touchedAt = new Map<string, number>()
  /** What each tool had drawn last when the operator typed there. */
  const drawnBefore = new Map<string, number | undefined>()
  const drawnBy = (bindingId: string) => terminalObserverPlane.get(bindingId)?.seq
  /** The seats to which work is offered in a moment. */
  const offers = new Map<string, NodeJS.Timeout>()
  /** Where somebody has typed what stands in the field, or the tool has drawn it once more. */
  const isRealText = new Set<string>()
  let suspended = false

  const touch = (bindingId: string, text = '') => {
    const shownAt = performance.now() + text.length / PASTED_CHARS_PER_MS
    touchedAt.set(bindingId, Math.max(shownAt, touchedAt.get(bindingId) ?? 0))
  }

  /**
   * Of an emoji that is made of several, tools and terminals count different widths: half of it may stay in a field that
   * is empty for its tool.
   */
  const wipe = (bindingId: string) => {
    if (!seatStateRuntime.fieldOf(bindingId) || isRealText.has(bindingId)) return
    isRealText.add(bindingId)
    void host.redraw(bindingId)
  }

  const isFree = (bindingId: string): boolean => {
    const restMs = drawnBy(bindingId) === drawnBefore.get(bindingId) ? UNSEEN_MS : SETTLE_MS
    return (
      seatStateRuntime.fieldOf(bindingId) === '' &&
      performance.now() - (touchedAt.get(bindingId) ?? -Infinity) >= restMs
    )
  }

  const drive = new ManagedTerminalDrive({
    write: (bindingId, data) => !suspended && host.type(bindingId, data),
    isSeatIdle: isFree,
    fieldOf: (bindingId) => seatStateRuntime.fieldOf(bindingId),
    drawnBy,
    showsText: (bindingId) => !isFieldGuessed(machine.getSlot(bindingId)?.harness),
    isOnScreen: (bindingId, text) =>
      standsOnScreen(terminalObserverPlane.snapshot(bindingId)?.text ?? '', text),
    assertClipboardSafe: assertMacClipboardSafeForPaste,
    onAttention: (bindingId, reason) => {
      const state = machine.getState(bindingId)
      // An agent that works takes after its turn what stands in its field.
      if (!state || (state === 'working' && reason === 'prompt-stalled')) return
      machine.force(bindingId, 'attention', reason)
      // Nothing on its screen tells when it can go on.
      if (reason === 'clipboard-unsafe') {
        void clipboardSettled().then(() => seatStateRuntime.lookAgain(bindingId))
      }
    },
  })

  /** For all seats that wait until something else is on the clipboard. */
  let looking: Promise<void> | undefined
  const clipboardSettled = () =>
    (looking ??= (async () => {
      do await sleep(CLIPBOARD_LOOK_MS, undefined, { ref: false })
      while (!suspended && !(await assertMacClipboardSafeForPaste()))
      looking = undefined
    })())

  /** A pulse for a busy agent is not queued here: the sender tries again when it hears that the seat is ready. */
  const writePulse = async (bindingId: string, text: string) => {
    const isTyped = await drive.writePrompt(bindingId, text, { queueIfBusy: false })
    // Somebody has just pressed a key there, or the last prompt may still stand in the field. No event tells the end of that.
    if (!isTyped && !suspended && !offers.has(bindingId) && seatStateRuntime.fieldOf(bindingId) === '') {
      offerWork(bindingId)
    }
    return isTyped
  }

  const offerFirstMessage = async (bindingId: string) => {
    const message = peekFirstTypedMessage(bindingId)
    const isTyped = message !== undefined && (await writePulse(bindingId, message))
    // A restart may have brought another one.
    if (isTyped && peekFirstTypedMessage(bindingId) === message) takeFirstTypedMessage(bindingId)
  }

  /** By then a turn that has just begun shows. */
  const offerWork = (bindingId: string) => {
    clearTimeout(offers.get(bindingId))
    const offer = async () => {
      offers.delete(bindingId)
      if (suspended) return
      wipe(bindingId)
      // Before anybody else speaks to it.
      await offerFirstMessage(bindingId).catch((error: unknown) =>
        console.error('[seats] first message:', error),
      )
      drive.onSeatIdle(bindingId)
      publishManagedPulseReady({ bindingId })
    }
    offers.set(bindingId, setTimeout(offer, SETTLE_MS + 10).unref())
  }

  const suspend = () => {
    if (suspended) return
    suspended = true
    drive.suspend()
    setManagedPulseDeliver(undefined)
  }

  seatStateRuntime.start()
  plane.bindProductAutomationSuspension({ suspend })
  host.onInput = typedInput((bindingId, text) => {
    touch(bindingId, text)
    drawnBefore.set(bindingId, drawnBy(bindingId))
    isRealText.add(bindingId)
    drive.onOperatorInput(bindingId, text)
  })
  messages.on(IPC_CHANNELS.rendererSurfaceReady, () => {
    for (const event of [...latest.values(), ...farSeats.latest()]) push('agentSeatStateChanged', event)
  })
  farSeats.subscribe((event) => push('agentSeatStateChanged', event))
  seatStateRuntime.subscribe((event) => {
    latest.set(event.bindingId, event)
    touch(event.bindingId)
    push('agentSeatStateChanged', event)
    if (event.state === 'working') isRealText.delete(event.bindingId)
    if (event.state === 'idle') offerWork(event.bindingId)
    else if (event.state === 'working') drive.onTurnStart(event.bindingId)
    else if (event.state === 'gone') drive.onSeatGone(event.bindingId)
    else drive.onQuestion(event.bindingId)
  })
  setManagedPulseDeliver(
    async (bindingId, text) =>
      // The first message, which tells the agent what it is, comes before all others.
      peekFirstTypedMessage(bindingId) === undefined && writePulse(bindingId, text),
  )
  return { writePrompt: (bindingId: string, text: string) => drive.writePrompt(bindingId, text) }
}
