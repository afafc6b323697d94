/*
 * Decides how a canvas write that the page asks for passes the authoring gate. Without metadata it
 * runs as ordinary authoring. With metadata it must carry a well-formed envelope for this very
 * operation, and then runs as a final write under the sender and request id. In the refusals made
 * here the task is never started.
 */
import { exactRecord } from '../../shared/ipc/exact-record.ts'
import { mainAuthoringGate, MainAuthoringTransitionError, runMainAuthoring } from './authoring-gate.ts'

type FinalWriteKind = 'canvas.write' | 'canvas.create'

interface FinalWrite {
  readonly requestId: string
  readonly operation: FinalWriteKind
}

/** The bridge adds it to the page's writes while a quit waits for them. */
function decodeRendererFinalWriteMetadata(value: unknown): FinalWrite | undefined {
  const inner = exactRecord(
    exactRecord(value, '__orlendFinalWrite')?.__orlendFinalWrite,
    'requestId',
    'operation',
  )
  if (typeof inner?.requestId !== 'string') return undefined
  const { requestId, operation } = inner
  return operation === 'canvas.write' || operation === 'canvas.create' ? { requestId, operation } : undefined
}

/** Runs a canvas write of the page through the authoring gate, or through its last opening during a quit. */
export function runRendererCanvasAuthoring<A>(
  operation: FinalWriteKind,
  senderId: number,
  metadata: unknown,
  task: () => Promise<A>,
): Promise<A> {
  const label = `ipc.${operation}`
  // Only `undefined` means an ordinary write. Other values, `null` included, have to decode first.
  if (metadata === undefined) return runMainAuthoring(label, task)
  const finalWrite = decodeRendererFinalWriteMetadata(metadata)
  if (finalWrite === undefined) {
    return refuse(
      'invalid_final_permit',
      'renderer final-write metadata must be the exact envelope that the bridge issues',
    )
  }
  // An envelope for `canvas.create` does not let a `canvas.write` through.
  if (finalWrite.operation !== operation) {
    const message = `renderer final-write metadata for ${finalWrite.operation} cannot authorize ${operation}`
    return refuse('unsupported_final_operation', message)
  }
  return mainAuthoringGate.runFinalWrite(
    { senderId, requestId: finalWrite.requestId },
    operation,
    label,
    task,
  )
}

/**
 * Rejects instead of throwing, so callers meet a refusal as a failed promise.
 */
const refuse = (code: MainAuthoringTransitionError['code'], message: string) =>
  Promise.reject(new MainAuthoringTransitionError({ code, message }))
