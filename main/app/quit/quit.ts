import { inPlainWords } from '../../base/plain-words.ts'
import type { QuitArbiter } from './arbiter.ts'
import type { AuthoringCommit } from './authoring-commit.ts'
import {
  buildQuitConfirmPrompt,
  hasLiveWork,
  type LiveWorkSnapshot,
  QUIT_CONFIRM_ACCEPT_INDEX,
} from './live-work.ts'
import type { SignalQuitState } from './signal-state.ts'
import type { Teardown } from './teardown.ts'

interface Options {
  readonly headless: boolean
  readonly arbiter: QuitArbiter
  readonly signalState: SignalQuitState
  readonly teardown: Teardown
  readonly authoring: AuthoringCommit
  readonly liveWork: () => LiveWorkSnapshot
  readonly confirm: (
    prompt: ReturnType<typeof buildQuitConfirmPrompt>,
  ) => Promise<{ readonly response: number }>
  readonly quitApp: () => void
  /** Quits as well, and has this version start anew. */
  readonly startAgain: () => void
  /** The page has saved and takes no more edits: its window goes without another question. */
  readonly destroyQuiescedRenderer: () => void
  readonly recreateWindowIfEmpty: () => void
  /** The quit was given up: the operator has the window again. Answers whether it has saved what waits. */
  readonly resumeWindow: () => Promise<boolean>
  /** Whether a quit has failed for want of a save. */
  readonly isUnsaved: (error: unknown) => boolean
  /** Whether a failed flush left the page closed to edits. */
  readonly isQuiescedFailure: (error: unknown) => boolean
}

/** The ordinary quit, with its question, and the quit by signal, without one. */
export function createQuit(options: Options) {
  const { arbiter, signalState, teardown, authoring } = options
  let confirmed = false
  let skipConfirm = false
  /** At most once for each time that the operator asks. */
  let quitsByItself = false
  /** Only a save was in the way, and the quit goes on when it is done. */
  let waitsForSave = false
  let promptGeneration = 0
  let promptOpen = false
  let preparation: { readonly generation: number } | undefined

  const invalidateQuitConfirm = () => {
    promptGeneration++
    promptOpen = false
  }

  const forgetConfirmation = () => {
    confirmed = false
    skipConfirm = false
  }

  const onBeforeQuit = (event: { preventDefault(): void }) => {
    if (teardown.disposed()) return
    event.preventDefault()
    if (arbiter.signalPrecommit() || preparation !== undefined) return

    if (skipConfirm || options.headless || confirmed) {
      const durable = skipConfirm ? signalState.reusableDurabilityGeneration() : undefined
      invalidateQuitConfirm()
      skipConfirm = false
      confirmed = true
      void prepare(durable)
    } else if (!promptOpen) {
      const work = options.liveWork()
      if (hasLiveWork(work)) void ask(work)
      else {
        confirmed = true
        void prepare()
      }
    }
  }

  const ask = async (work: LiveWorkSnapshot) => {
    const generation = promptGeneration
    promptOpen = true
    try {
      const { response } = await options.confirm(buildQuitConfirmPrompt(work))
      if (generation !== promptGeneration) return
      promptOpen = false
      if (response === QUIT_CONFIRM_ACCEPT_INDEX) {
        confirmed = true
        void prepare()
      } else {
        confirmed = false
        options.recreateWindowIfEmpty()
      }
    } catch (error) {
      console.error('[quit] confirm dialog failed:', error instanceof Error ? error.message : error)
      // A signal has taken over: it needs no answer.
      if (generation !== promptGeneration) return
      promptOpen = false
      forgetConfirmation()
      // Without a window nobody could quit again. When none can open either, the application ends.
      options.recreateWindowIfEmpty()
    }
  }

  /** Answers whether the application has come to its last act. */
  const prepare = async (
    durableGeneration?: number,
    lastAct: (allEnded: boolean) => void = options.quitApp,
  ) => {
    if (teardown.disposed() || preparation !== undefined) return false
    const generation = arbiter.beginNormal()
    if (generation === undefined) return false
    const mine = { generation }
    preparation = mine
    try {
      if (await runPreparation(generation, durableGeneration)) {
        const allEnded = await teardown.disposeRuntime()
        teardown.markDisposed()
        lastAct(allEnded)
        return true
      }
      if (preparation === mine) preparation = undefined
    } catch (error) {
      onPreparationFailed(mine, error)
    }
    return false
  }

  const runPreparation = async (generation: number, durableGeneration?: number) => {
    await teardown.requireCleanLocalTerminalShutdown('before-quit')
    if (!arbiter.normalCurrent(generation)) return false
    const durable =
      durableGeneration !== undefined && durableGeneration === signalState.reusableDurabilityGeneration()
    if (!durable) await authoring.commit()
    if (!arbiter.commitNormal(generation)) return false
    options.destroyQuiescedRenderer()
    teardown.detachRuntimeOnQuit('before-quit')
    return true
  }

  const onPreparationFailed = (mine: { readonly generation: number }, error: unknown) => {
    if (arbiter.normalCommitted(mine.generation)) {
      console.error('[quit] committed normal teardown stalled:', error)
      return
    }
    if (options.isQuiescedFailure(error)) arbiter.observeRendererGateQuiesced()
    arbiter.recoverNormal(mine.generation)
    if (arbiter.signalPrecommit()) return
    if (signalState.forceExitAllowed()) {
      console.error('[quit] committed signal teardown stalled; fallback retained:', error)
      return
    }
    if (preparation !== mine) return
    preparation = undefined
    forgetConfirmation()
    void giveUp(error).then((reopened) =>
      console.error(
        reopened ? '[canvas] quit blocked:' : '[canvas] quiesced canvas drain must retry before normal quit:',
        inPlainWords(error),
      ),
    )
  }

  const quitsAgain = () => preparation !== undefined || arbiter.signalPrecommit() || arbiter.committed()

  /** A window that the operator still has must be able to save. Answers whether it is. */
  const giveUp = async (error: unknown) => {
    waitsForSave = !quitsByItself && options.isUnsaved(error)
    quitsByItself = false
    const reopened = await authoring.recover()
    if (reopened && !quitsAgain()) {
      void options.resumeWindow().then((saved) => {
        if (!saved || !waitsForSave || quitsAgain()) return
        waitsForSave = false
        quitsByItself = true
        confirmed = true
        options.quitApp()
      })
    }
    return reopened
  }

  /** Resolves when the process may be asked to quit; fails when the operator's work is not safe yet. */
  const signalTerminationCleanup = async (signal: string) => {
    if (arbiter.claimSignal() === 'joined-normal') return
    let attempt: number
    try {
      attempt = signalState.begin()
    } catch (error) {
      arbiter.recoverSignal()
      throw error
    }
    preparation = undefined
    invalidateQuitConfirm()

    const requireCurrent = () => {
      if (!signalState.isCurrent(attempt)) throw new Error('signal shutdown attempt superseded')
    }
    try {
      await teardown.requireCleanLocalTerminalShutdown(signal)
      signalState.markTerminalClean(attempt)
      await authoring.commit()
      requireCurrent()
      signalState.markCanvasDurable(attempt)
      options.destroyQuiescedRenderer()
      signalState.markRendererQuiesced(attempt)
      signalState.authorizeForceExit(attempt)
      arbiter.commitSignal()
      skipConfirm = true
      teardown.detachRuntimeOnQuit(signal)
      signalState.markRuntimeDetached(attempt)
    } catch (error) {
      await onSignalFailed(signal, attempt, error)
    }
  }

  const onSignalFailed = async (signal: string, attempt: number, error: unknown) => {
    const { phase } = signalState.snapshot()
    if (options.isQuiescedFailure(error) && signalState.isCurrent(attempt) && phase === 'terminal-clean') {
      signalState.markRendererGateQuiesced(attempt)
    }
    const disposition = signalState.fail(attempt)
    if (disposition === 'finish') {
      if (arbiter.signalPrecommit()) arbiter.commitSignal()
      skipConfirm = true
      console.error(`[quit] committed signal teardown stalled (${signal}):`, error)
      return
    }
    if (arbiter.signalPrecommit()) arbiter.recoverSignal()
    if (disposition !== 'stale') {
      forgetConfirmation()
      const what = (await giveUp(error)) ? 'signal attempt blocked' : 'quiesced canvas drain must retry'
      console.error(`[quit] ${what} (${signal}):`, inPlainWords(error))
    }
    throw error
  }

  return {
    onBeforeQuit,
    signalTerminationCleanup,
    forgetConfirmation,
    /** The operator wants the application again, which could not save for a quit yet. */
    stay(): void {
      waitsForSave = false
    },
    /** Asks as a quit does, when programs run. */
    async mayQuit(): Promise<boolean> {
      const work = options.liveWork()
      if (!hasLiveWork(work)) return true
      return (await options.confirm(buildQuitConfirmPrompt(work))).response === QUIT_CONFIRM_ACCEPT_INDEX
    },
    /**
     * Quits without a question. False when the quit was given up: the window stays, but terminals and programs may have
     * ended. When something could not be ended, the act is left out, and this version starts again.
     */
    quitTo(lastAct: () => void): Promise<boolean> {
      invalidateQuitConfirm()
      confirmed = true
      return prepare(undefined, (allEnded) => (allEnded ? lastAct() : options.startAgain()))
    },
  }
}
