import { setImmediate } from 'node:timers/promises'
import type { CanvasDoc } from '../../shared/canvas/types.ts'
import { isHarnessId } from '../../shared/harness/templates.ts'
import { messageOf } from '../../shared/message-of.ts'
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
import { seatTroubles } from './seat-troubles.ts'
import { toolHelpSettled } from './tool-help.ts'

interface Options {
  /** The canvas as it is now; nothing when it cannot be read. */
  readonly readCanvas: (name: string) => Promise<CanvasDoc | undefined>
  readonly open: (seat: AgentSeatOpenInput) => Promise<SessionSummary>
}

const CAPTURE_TAIL_CHARS = 1024

/** What an agent's seat is besides a terminal: a program, a session of its own, a state, a first message. */
export function createSeatKeeper({ readCanvas, open }: Options): SeatKeeper {
  /** The end of the output: a session id in it may be cut in two by the way it arrives, and it may be the last. */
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
      await toolHelpSettled()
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
      const text = (tails.get(bindingId) ?? '') + output
      tails.set(bindingId, text.slice(-CAPTURE_TAIL_CHARS))
      if (getCapturedSessionId(bindingId) !== undefined) return
      const sessionId = extractSessionIdFromText(text)
      if (sessionId) recordCapturedSessionId(bindingId, sessionId)
    },

    onEnd({ bindingId, epoch, isCurrent, wasStopped, exit, failure }, seat) {
      const state = seatStateRuntime.machine.getSlot(bindingId)
      const neverCameUp = state?.epoch === epoch && !state.hasComeUp
      seatStateRuntime.unbind(bindingId, epoch, 'generation_exited')
      if (!isCurrent) return undefined
      const lastLine = lastLineOf(tails.get(bindingId) ?? '')
      tails.delete(bindingId)
      clearFirstTypedMessage(bindingId)
      clearCapturedSessionId(bindingId)
      // Agent tools refuse to resume a session that they never saw, as at the first start of a new seat.
      const refused = neverCameUp && exit?.code && !exit.signal
      const next = seat && refused ? launchWithNewSession(seat.harness, seat.launch) : undefined
      if (next) return next
      if (failure !== undefined) seatTroubles.couldNotStart(bindingId, messageOf(failure))
      else if (neverCameUp && !wasStopped) {
        seatTroubles.endedAtStart(bindingId, lastLine)
        // Another version may have replaced the tool, and refuse an option that the last one had.
        void toolHelpSettled()
      } else seatTroubles.forget(bindingId)
      return undefined
    },
  }
}

const ESCAPES = /\x1b(?:\[[0-?]*[ -/]*[@-~]|\][^\x07\x1b]*(?:\x07|\x1b\\)|[^[\]])/g

/** What a program printed last, for people. */
const lastLineOf = (output: string): string =>
  output
    .replace(ESCAPES, '')
    .split(/[\r\n]+/)
    .findLast((line) => line.trim() !== '')
    ?.trim() ?? ''
