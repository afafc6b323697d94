import { setImmediate } from 'node:timers/promises'
import type { CanvasDoc } from '../../shared/canvas/types.ts'
import { isHarnessId } from '../../shared/harness/templates.ts'
import type { SessionSummary } from '../../shared/ipc/records/terminal.ts'
import type { AgentSeatOpenInput, SeatKeeper } from '../terminal/index.ts'
import {
  clearCapturedSessionId,
  extractSessionIdFromText,
  getCapturedSessionId,
  recordCapturedSessionId,
} from './captured-session-id.ts'
import { armFirstTypedMessage, clearFirstTypedMessage } from './first-typed-message.ts'
import { launchWithNewSession, seatInputFor } from './managed-spawn.ts'
import { seatCommand, seatEnvironment } from './seat-program.ts'
import { seatStateRuntime } from './seat-state-runtime.ts'

interface Options {
  /** The canvas as it is now; nothing when it cannot be read. */
  readonly readCanvas: (name: string) => Promise<CanvasDoc | undefined>
  readonly open: (seat: AgentSeatOpenInput) => Promise<SessionSummary>
}

const CAPTURE_TAIL_CHARS = 1024

/** What an agent's seat is besides a terminal: a program, a session of its own, a state, a first message. */
export function createSeatKeeper({ readCanvas, open }: Options): SeatKeeper {
  /** The end of the output in which a session id was looked for: it may be cut in two by the way it arrives. */
  const tails = new Map<string, string>()
  /** Starting a program holds up everything else. Many that are wanted at once leave room for others in between. */
  let turn: Promise<void> = Promise.resolve()

  return {
    async start(request) {
      const harness = request.harness.trim()
      const agentKey = request.agentKey?.trim()
      if (!isHarnessId(harness)) throw new Error(`terminal ipc: unknown harness template ${harness}`)
      if (!agentKey) throw new Error('terminal ipc: agent seat requires an agent key')
      const canvasName = request.canvasName?.trim()
      const doc = canvasName && request.nodeId?.trim() ? await readCanvas(canvasName) : undefined
      await (turn = turn.then(() => setImmediate()))
      return open(seatInputFor({ ...request, harness, agentKey }, doc))
    },

    programOf: (seat) => ({
      command: seatCommand(seat.harness, seat.launch),
      env: seatEnvironment(seat, seat.launch),
    }),

    onRun({ bindingId, epoch }, { firstTypedMessage }, seat) {
      tails.delete(bindingId)
      if (seat) seatStateRuntime.bindHarness(bindingId, seat.harness, epoch)
      clearFirstTypedMessage(bindingId)
      if (firstTypedMessage) armFirstTypedMessage(bindingId, firstTypedMessage)
    },

    onOutput(bindingId, output) {
      if (getCapturedSessionId(bindingId) !== undefined) return
      const text = (tails.get(bindingId) ?? '') + output
      const sessionId = extractSessionIdFromText(text)
      if (sessionId) recordCapturedSessionId(bindingId, sessionId)
      tails.set(bindingId, text.slice(-CAPTURE_TAIL_CHARS))
    },

    onEnd({ bindingId, epoch, isCurrent, exit }, seat) {
      const state = seatStateRuntime.machine.getSlot(bindingId)
      const neverCameUp = state?.epoch === epoch && !state.hasComeUp
      seatStateRuntime.unbind(bindingId, epoch, 'generation_exited')
      if (!isCurrent) return undefined
      tails.delete(bindingId)
      clearFirstTypedMessage(bindingId)
      clearCapturedSessionId(bindingId)
      // Agent tools refuse to resume a session that they never saw, as at the first start of a new seat.
      const refused = neverCameUp && exit?.code && !exit.signal
      return seat && refused ? launchWithNewSession(seat.harness, seat.launch) : undefined
    },
  }
}
