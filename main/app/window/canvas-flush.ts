import { randomUUID } from 'node:crypto'
import type { Channels, DesktopWindow } from '../../../platform/index.ts'
import { IPC_CHANNELS } from '../../../shared/ipc/channels.ts'
import { exactRecord } from '../../../shared/ipc/exact-record.ts'
import { isTrustedMainWebContents } from '../../ipc/trusted-sender.ts'

const CANVAS_FLUSH_TIMEOUT_MS = 45_000

class CanvasFlushError extends Error {
  readonly _tag = 'CanvasFlushError'
}

class CanvasFlushTimeout extends CanvasFlushError {}

export class CanvasQuiesceAndFlushError extends CanvasFlushError {
  override readonly name = 'CanvasQuiesceAndFlushError'
  /** The page takes no more edits, although it could not save. */
  readonly quiesced: boolean

  constructor(message: string, quiesced: boolean) {
    super(message)
    this.quiesced = quiesced
  }
}

interface Options {
  readonly channels: Channels
  readonly gate: FinalWriteGate
  readonly onPageQuiesced: () => void
}

/** Lets the page's last writes through while everything else is refused. */
interface FinalWriteGate {
  mintFinalWritePermit(epoch: number, binding: { senderId: number; requestId: string }): unknown
  revokeFinalWritePermit(epoch: number, binding: { senderId: number; requestId: string }): unknown
}

interface Exchange {
  readonly requestId: string
  readonly outcome: Promise<void>
  quiesced: boolean
  /** Ends the exchange, with success unless an error is given. */
  readonly end: (error?: Error) => void
}

export type CanvasFlushes = ReturnType<typeof createCanvasFlushes>

/** Only the page knows its unsaved edits. These requests make it save them, and wait until it has. */
export function createCanvasFlushes({ channels, gate, onPageQuiesced }: Options) {
  const flushes = new Map<number, Exchange>()
  const quiesces = new Map<number, Exchange>()
  /** Pages that saved everything and take no more edits. */
  const acknowledged = new Set<number>()

  const listen = (channel: string, answer: (pageId: number, payload: unknown) => void) =>
    channels.on(channel, ({ sender }, payload) => {
      if (isTrustedMainWebContents(sender)) answer(sender.id, payload)
    })

  listen(IPC_CHANNELS.canvasFlushComplete, (pageId, payload) => {
    const reply = exactRecord(payload, 'requestId', 'ok')
    const flush = flushes.get(pageId)
    if (flush === undefined || reply?.requestId !== flush.requestId || typeof reply.ok !== 'boolean') return
    flush.end(
      reply.ok ? undefined : new CanvasFlushError('renderer rejected close because canvas save failed'),
    )
  })

  listen(IPC_CHANNELS.canvasQuiesceAndFlushStarted, (pageId, payload) => {
    const quiesce = quiesces.get(pageId)
    if (quiesce === undefined || exactRecord(payload, 'requestId')?.requestId !== quiesce.requestId) return
    quiesce.quiesced = true
    onPageQuiesced()
  })

  listen(IPC_CHANNELS.canvasQuiesceAndFlushComplete, (pageId, payload) => {
    const reply = exactRecord(payload, 'requestId', 'ok', 'quiesced')
    const quiesce = quiesces.get(pageId)
    if (quiesce === undefined || reply?.requestId !== quiesce.requestId) return
    if (typeof reply.ok !== 'boolean' || typeof reply.quiesced !== 'boolean') return
    const quiesced = quiesce.quiesced || reply.quiesced
    if (quiesced) onPageQuiesced()
    if (reply.ok && quiesced) {
      acknowledged.add(pageId)
      quiesce.end()
    } else {
      const message = 'renderer rejected quit because canvas save failed'
      quiesce.end(new CanvasQuiesceAndFlushError(message, quiesced))
    }
  })

  const rejectPendingCanvasQuiesce = (pageId: number, message: string, quiesced: boolean) => {
    const quiesce = quiesces.get(pageId)
    quiesce?.end(new CanvasQuiesceAndFlushError(message, quiesced))
    return quiesce !== undefined
  }

  const requestCanvasFlush = (window: DesktopWindow): Promise<void> => {
    if (isGone(window)) return Promise.resolve()
    const { contents } = window
    const pending = flushes.get(contents.id)
    if (pending !== undefined) return pending.outcome
    // The page takes edits again from here on.
    acknowledged.delete(contents.id)

    const flush = begin(flushes, contents.id, () => new CanvasFlushTimeout('renderer canvas flush timed out'))
    try {
      contents.declineQuestions()
      contents.send(IPC_CHANNELS.canvasFlushRequested, { requestId: flush.requestId })
    } catch (error) {
      flush.end(asError(error))
    }
    return flush.outcome
  }

  return {
    requestCanvasFlush,

    /** The page may wait for room on the disk. It says so when its operator goes on working. */
    async whenSaved(window: DesktopWindow): Promise<void> {
      for (;;) {
        try {
          return await requestCanvasFlush(window)
        } catch (error) {
          if (!(error instanceof CanvasFlushTimeout)) throw error
        }
      }
    },

    /** With the epoch of a closed authoring gate, the page may make its last writes until this settles. */
    requestCanvasQuiesceAndFlush(window: DesktopWindow, finalWriteEpoch?: number): Promise<void> {
      if (isGone(window)) {
        const message = 'renderer unavailable before canvas quiesce request'
        return Promise.reject(new CanvasQuiesceAndFlushError(message, false))
      }
      const { contents } = window
      const pending = quiesces.get(contents.id)
      if (pending !== undefined) return pending.outcome

      const revokePermit = ({ requestId }: Exchange) => {
        if (finalWriteEpoch === undefined) return
        try {
          gate.revokeFinalWritePermit(finalWriteEpoch, { senderId: contents.id, requestId })
        } catch {
          // It was never minted, or went with its epoch.
        }
      }
      const quiesce = begin(
        quiesces,
        contents.id,
        ({ quiesced }) => new CanvasQuiesceAndFlushError('renderer canvas quiesce timed out', quiesced),
        revokePermit,
      )
      const { requestId } = quiesce
      try {
        if (finalWriteEpoch !== undefined) {
          gate.mintFinalWritePermit(finalWriteEpoch, { senderId: contents.id, requestId })
        }
        contents.declineQuestions()
        contents.send(IPC_CHANNELS.canvasQuiesceAndFlushRequested, { requestId })
      } catch (error) {
        quiesce.end(new CanvasQuiesceAndFlushError(asError(error).message, false))
      }
      return quiesce.outcome
    },

    /** What the page had not saved is gone with its process. */
    pageCrashed(pageId: number): void {
      flushes.get(pageId)?.end(new CanvasFlushError('renderer crashed before canvas flush completed'))
      rejectPendingCanvasQuiesce(pageId, 'renderer crashed before canvas quiesce acknowledgement', false)
    },
    /** A quit does not wait for a page that hangs, nor for the next one, which could hang as well. */
    pageHung(pageId: number): void {
      flushes.get(pageId)?.end()
      quiesces.get(pageId)?.end()
    },
    /** Whether the page saved everything for a quit. */
    hasAcknowledgedQuiesce: (pageId: number) => acknowledged.has(pageId),
    pageClosed(pageId: number): void {
      flushes.get(pageId)?.end(new CanvasFlushError('renderer closed before canvas flush completed'))
      rejectPendingCanvasQuiesce(pageId, 'renderer closed before canvas quiesce completed', false)
      acknowledged.delete(pageId)
    },
  }
}

/** `onEnd` has run before anybody who waits for the outcome goes on. */
function begin(
  exchanges: Map<number, Exchange>,
  pageId: number,
  timedOut: (exchange: Exchange) => Error,
  onEnd?: (exchange: Exchange) => void,
): Exchange {
  const { promise, resolve, reject } = Promise.withResolvers<void>()
  const exchange: Exchange = {
    requestId: randomUUID(),
    outcome: promise,
    quiesced: false,
    end(error) {
      clearTimeout(timer)
      exchanges.delete(pageId)
      onEnd?.(exchange)
      if (error === undefined) resolve()
      else reject(error)
    },
  }
  const timer = setTimeout(() => exchange.end(timedOut(exchange)), CANVAS_FLUSH_TIMEOUT_MS)
  exchanges.set(pageId, exchange)
  return exchange
}

const isGone = (window: DesktopWindow) => window.isDestroyed() || window.contents.isDestroyed()

const asError = (error: unknown) => (error instanceof Error ? error : new Error(String(error)))
