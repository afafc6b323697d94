type Phase = 'idle' | 'precommit' | 'committed'

export type QuitArbiter = ReturnType<typeof createQuitPreparationArbiter>

/** Keeps an ordinary quit and a quit by signal from both owning the way out. A signal wins until the other has committed. */
export function createQuitPreparationArbiter() {
  let generation = 0
  let normal: Phase = 'idle'
  let signal: Phase = 'idle'
  let rendererGateQuiesced = false

  const normalCurrent = (g: number) => g === generation && normal === 'precommit' && signal !== 'precommit'

  return {
    /** Answers the generation of the new attempt, or nothing when another attempt holds the quit. */
    beginNormal(): number | undefined {
      if (signal === 'precommit' || normal !== 'idle') return undefined
      normal = 'precommit'
      return ++generation
    },
    normalCurrent,
    normalCommitted: (g: number) => g === generation && normal === 'committed',
    commitNormal(g: number): boolean {
      if (!normalCurrent(g)) return false
      normal = 'committed'
      rendererGateQuiesced = true
      return true
    },
    recoverNormal(g: number): void {
      if (g === generation && normal === 'precommit') normal = 'idle'
    },

    claimSignal(): 'claimed' | 'joined-normal' {
      if (signal !== 'idle') throw new Error(`signal already owns quit in phase ${signal}`)
      if (normal === 'committed') {
        signal = 'committed'
        return 'joined-normal'
      }
      signal = 'precommit'
      normal = 'idle'
      generation++
      return 'claimed'
    },
    commitSignal(): void {
      if (signal !== 'precommit') throw new Error(`cannot commit signal quit from phase ${signal}`)
      signal = 'committed'
    },
    recoverSignal(): void {
      if (signal !== 'precommit') throw new Error(`cannot recover signal quit from phase ${signal}`)
      signal = 'idle'
    },
    signalPrecommit: () => signal === 'precommit',
    /** A quit is under way that may still be given up. */
    preparing: () => normal === 'precommit' || signal === 'precommit',

    committed: () => normal === 'committed' || signal === 'committed',

    observeRendererGateQuiesced(): void {
      rendererGateQuiesced = true
    },
    rendererGateQuiesced: () => rendererGateQuiesced,
    /** A page that lost its process starts anew and can be edited again. */
    forgetRendererGateAfterProcessLoss(): void {
      if (normal !== 'committed' && signal !== 'committed') rendererGateQuiesced = false
    },
  }
}
