/*
 * Puts two faces on one stream manager: effects that fail with tagged errors, and bound methods
 * that hand back the manager's own results. No state is kept here, so a stream opened through one
 * face can be written to or closed through the other. A caller opens first and passes the stream
 * id it gets to the later calls.
 */
import { Data, Effect, Exit } from 'effect'
import type { HerdrStreamInput, HerdrStreamResult } from '../../shared/ipc/records/herdr.ts'
import { TerminalSpawnError } from '../terminal/index.ts'
import type { HerdrStreamManager } from './stream-manager.ts'

/** Nothing can be written to the terminal, or not any more. */
export class HerdrControlInactiveError extends Data.TaggedError('HerdrControlInactiveError')<{
  readonly message: string
}> {}

export type TerminalSessions = ReturnType<typeof makeTerminalSessions>

/**
 * The terminals that are taken over from herdr, for the rest of the application: as operations with typed failures, and
 * under names with `Product` as plain results for the page.
 */
export function makeTerminalSessions(streams: HerdrStreamManager) {
  // Suspended, so the manager is asked when the effect runs and not when it is built. Running the
  // same effect twice asks for two opens.
  const open = (input: HerdrStreamInput) =>
    Effect.suspend(() => {
      const opened = streams.open(input)
      if (!opened.ok) {
        return Effect.fail(new TerminalSpawnError({ surface: 'herdr-control', message: opened.message }))
      }
      const { streamId, retained } = opened
      return Effect.succeed({ streamId, terminalId: input.terminalId, retained })
    })
  // Drops the manager's answer, so a close has no typed failure and fits as the release step of
  // `openScoped`.
  const close = (streamId: string, reason?: string) => Effect.sync(() => void streams.close(streamId, reason))

  // These are handed out as bare functions, so they need `bind` to keep the manager as `this`.
  const inputBytesProduct = streams.input.bind(streams)
  const inputTextProduct = streams.inputText.bind(streams)
  const resizeProduct = streams.resize.bind(streams)
  const scrollProduct = streams.scroll.bind(streams)
  const pasteImageProduct = streams.pasteImage.bind(streams)

  return {
    open,
    /** The terminal is given back when the scope closes. */
    openScoped: (input: HerdrStreamInput) =>
      Effect.acquireRelease(open(input), ({ streamId }, exit) =>
        close(streamId, Exit.isFailure(exit) ? 'scope_release_failed' : 'scope_release'),
      ),
    inputBytes: operation(inputBytesProduct),
    inputText: operation(inputTextProduct),
    resize: operation(resizeProduct),
    scroll: operation(scrollProduct),
    // Whatever the promise resolves with is passed on as a value and is not turned into a
    // `HerdrControlInactiveError`. A rejection becomes a defect, not a typed failure.
    pasteImage: (...args: Parameters<typeof pasteImageProduct>) =>
      Effect.promise(() => pasteImageProduct(...args)),
    close,

    openProduct: streams.open.bind(streams),
    inputBytesProduct,
    inputTextProduct,
    resizeProduct,
    scrollProduct,
    pasteImageProduct,
    closeProduct: (streamId: string, reason?: string) => streams.close(streamId, reason),

    hold: streams.hold.bind(streams),
    setFrameSink: streams.setSink.bind(streams),
    setOpenHook: streams.setOpenHook.bind(streams),
    activeControlCount: streams.activeControlCount.bind(streams),
    streamIdForTerminal: streams.streamIdForTerminal.bind(streams),
  }
}

/**
 * Turns a write that answers `ok` or `error` into an effect with no value or a typed failure. The
 * arguments are fixed at the call, but the write happens on each run of the effect.
 */
const operation =
  <Args extends readonly unknown[]>(write: (...args: Args) => HerdrStreamResult) =>
  (...args: Args) =>
    Effect.suspend(() => {
      const written = write(...args)
      return written.ok ? Effect.void : Effect.fail(new HerdrControlInactiveError({ message: written.error }))
    })
