/*
 * Looks up a node by canvas name and node id and gives each way of failing its own tagged error.
 * The reference is checked first, then the list of canvases, then the document itself, so the
 * error tells how far the lookup came. On success the caller gets the node together with its
 * canonical key.
 */
import { Data, Effect } from 'effect'
import { nodeKind } from '../../shared/canvas/kinds.ts'
import { nodeRefKey } from '../../shared/canvas/node-ref.ts'
import type { CanvasNode, NodeRef } from '../../shared/canvas/types.ts'
import type { CanvasesService } from './canvases-service.ts'

interface ResolvedNode {
  readonly ref: NodeRef
  /** The canonical address of the node. */
  readonly key: string
  readonly canvasName: string
  /** With its current work lists. */
  readonly node: CanvasNode
}

class InvalidNodeRef extends Data.TaggedError('InvalidNodeRef')<{
  readonly ref: NodeRef
  readonly message: string
}> {}

class CanvasReadError extends Data.TaggedError('CanvasReadError')<{
  readonly ref: NodeRef
  readonly message: string
}> {}

class CanvasNotFound extends Data.TaggedError('CanvasNotFound')<{ readonly ref: NodeRef }> {}

class NodeNotFound extends Data.TaggedError('NodeNotFound')<{ readonly ref: NodeRef }> {}

class DuplicateNodeId extends Data.TaggedError('DuplicateNodeId')<{
  readonly ref: NodeRef
  readonly count: number
}> {}

class NodeKindMismatch extends Data.TaggedError('NodeKindMismatch')<{
  readonly ref: NodeRef
  readonly expected: string
  readonly actual?: string
}> {}

/** Finds the one node that a reference names. */
export const resolveNodeRef = Effect.fnUntraced(function* (
  canvases: Pick<CanvasesService['Service'], 'list' | 'read'>,
  ref: NodeRef,
  { expectedEntityKind }: { readonly expectedEntityKind?: string } = {},
) {
  // `nodeRefKey` throws on a reference it does not accept. Caught here, that becomes a typed
  // failure before any canvas is listed or read.
  const key = yield* Effect.try({
    try: () => nodeRefKey(ref),
    catch: (error) => new InvalidNodeRef({ ref, message: (error as Error).message }),
  })
  const readError = ({ message }: Error) => new CanvasReadError({ ref, message })
  const summaries = yield* canvases.list.pipe(Effect.mapError(readError))
  // Asking the list first keeps a canvas that does not exist apart from one that cannot be read.
  if (!summaries.some(({ name }) => name === ref.canvasName)) return yield* new CanvasNotFound({ ref })

  const { doc } = yield* canvases.read(ref.canvasName).pipe(Effect.mapError(readError))
  const nodes = doc.nodes.filter(({ id }) => id === ref.nodeId)
  const [node] = nodes
  if (!node) return yield* new NodeNotFound({ ref })
  // Ids can repeat in a document. Two nodes with the id `x` fail with a count of 2 rather than the
  // first one winning.
  if (nodes.length > 1) return yield* new DuplicateNodeId({ ref, count: nodes.length })

  const actual = nodeKind(node)
  // Without an expected kind any node will do. With one, a node that has no kind is a mismatch
  // too.
  if (expectedEntityKind !== undefined && actual !== expectedEntityKind) {
    return yield* new NodeKindMismatch({ ref, expected: expectedEntityKind, actual })
  }
  return { ref, key, canvasName: ref.canvasName, node } satisfies ResolvedNode
})
