/**
 * Tracks a quit by signal as a phase and a generation number, both kept in a closure. An attempt
 * opens with begin, whose number must accompany each later transition; a mark method accepts one
 * starting phase and throws on another. A failure either returns the attempt to idle or, once the
 * canvas is durable, pushes it on to forced exit. The order of this array matters, because
 * durability is judged by position in it.
 */
const PHASES = [
  'idle',
  'preparing',
  'terminal-clean',
  'renderer-gate-quiesced',
  'canvas-durable',
  'renderer-quiesced',
  'force-authorized',
  'runtime-detached',
] as const

export type SignalQuitPhase = (typeof PHASES)[number]

/** What a failed attempt means for the process. */
export type SignalQuitDisposition = 'stale' | 'finish' | 'retry' | 'recover'

export type SignalQuitState = ReturnType<typeof createSignalQuitState>

/** How far a quit by signal has come. The process may only be ended by force once the canvas is on disk. */
export function createSignalQuitState() {
  let generation = 0
  let phase: SignalQuitPhase = 'idle'
  let rendererGateQuiesced = false

  // Compares positions: 'renderer-quiesced' is at 5 and 'canvas-durable' at 4, so it counts as
  // durable, while 'terminal-clean' at 2 does not.
  const durable = () => PHASES.indexOf(phase) >= PHASES.indexOf('canvas-durable')
  const forceExitAllowed = () => phase === 'force-authorized' || phase === 'runtime-detached'

  const advance = (from: SignalQuitPhase, next: SignalQuitPhase) => (g: number) => {
    if (g !== generation || phase !== from) {
      throw new Error(`invalid signal quit transition ${phase} -> ${next} for generation ${g}`)
    }
    phase = next
    if (next === 'renderer-gate-quiesced' || next === 'canvas-durable') rendererGateQuiesced = true
  }

  return {
    begin(): number {
      if (phase !== 'idle') throw new Error(`signal quit attempt already active in phase ${phase}`)
      phase = 'preparing'
      return ++generation
    },
    markTerminalClean: advance('preparing', 'terminal-clean'),
    markRendererGateQuiesced: advance('terminal-clean', 'renderer-gate-quiesced'),
    markCanvasDurable: advance('terminal-clean', 'canvas-durable'),
    markRendererQuiesced: advance('canvas-durable', 'renderer-quiesced'),
    authorizeForceExit: advance('renderer-quiesced', 'force-authorized'),
    markRuntimeDetached: advance('force-authorized', 'runtime-detached'),

    fail(g: number): SignalQuitDisposition {
      if (g !== generation || phase === 'idle') return 'stale'
      if (durable()) {
        // Past durability there is no way back to idle: a failure in 'canvas-durable' jumps over
        // 'renderer-quiesced', and 'runtime-detached' is left as it is.
        if (!forceExitAllowed()) phase = 'force-authorized'
        return 'finish'
      }
      phase = 'idle'
      // The flag outlives the attempt, since neither begin nor this reset clears it.
      return rendererGateQuiesced ? 'retry' : 'recover'
    },

    isCurrent: (g: number) => g === generation && phase !== 'idle',
    rendererQuiesced: () => rendererGateQuiesced,
    forceExitAllowed,
    /** The attempt whose flush an ordinary quit may count on instead of asking the page again. */
    reusableDurabilityGeneration: () => (forceExitAllowed() ? generation : undefined),
    forgetRendererGateAfterProcessLoss(): void {
      if (!durable()) rendererGateQuiesced = false
    },
    snapshot: () => ({ generation, phase }),
  }
}
