/*
 * Takes an event that names a node on a canvas, checks it, reads that canvas and shows it with the
 * node selected and in focus. The coordinator holds the order of the steps and gets its effects
 * through `deps`; the page's own one shares `navigationClock` with opening and creating canvases,
 * so a newer navigation of either sort silences an older one. `followNodeRef` wraps it for the
 * page: it checks admission, saves pending edits, and passes failures on to its caller.
 */
import { nodeRefKey, parseNodeRef } from '../../shared/canvas/node-ref.ts'
import type { OpenedNodeRef } from '../../shared/ipc/page-api.ts'
import type { CanvasRead } from '../../shared/ipc/records/canvas.ts'
import { getOrlendApi } from './bridge.ts'
import { runCanvasAuthoringOperation } from './document/admission.ts'
import { readCanvasToShow } from './document/document.ts'
import { flushCanvasEdits } from './document/flush-edits.ts'
import { assertCanvasNavigationAdmitted, navigationClock, showWholeCanvas } from './navigation.ts'
import type { NavigationClock } from './navigation.ts'
import { state$ } from './state.ts'

const MESSAGES = {
  event: 'This node reference is invalid.',
  read: 'The referenced canvas could not be read.',
  canvas: 'The referenced canvas changed during navigation.',
  missing: 'The referenced node no longer exists.',
  duplicate: 'The referenced node identity is ambiguous.',
  apply: 'The referenced node could not be focused.',
} as const

export class NodeRefNavigationError extends Error {
  override readonly name = 'NodeRefNavigationError'
  readonly code: keyof typeof MESSAGES
  readonly causeValue: unknown

  constructor(code: keyof typeof MESSAGES, causeValue?: unknown) {
    super(MESSAGES[code])
    this.code = code
    this.causeValue = causeValue
  }
}

export interface NodeRefNavigationDeps {
  readonly clock: NavigationClock
  readonly readCanvas: (name: string) => Promise<CanvasRead>
  /**
   * Refuses by throwing, which reaches the caller as an `apply` failure.
   */
  readonly assertCanApply?: () => void
  readonly apply: (event: OpenedNodeRef, result: CanvasRead) => void
  readonly onFailure?: (error: NodeRefNavigationError) => void
}

export interface NodeRefNavigation {
  /** Also ends quietly when a newer navigation began meanwhile. */
  readonly navigate: (untrustedEvent: unknown) => Promise<void>
  readonly hasReceived: () => boolean
}

export function makeNodeRefNavigationCoordinator(deps: NodeRefNavigationDeps): NodeRefNavigation {
  let received = false

  async function follow(untrustedEvent: unknown, isCurrent: () => boolean): Promise<void> {
    const event = decodeEvent(untrustedEvent)
    if (!event) throw new NodeRefNavigationError('event')
    let result: CanvasRead
    try {
      result = await deps.readCanvas(event.canvasName)
    } catch (cause) {
      // A failed read counts only for the newest navigation: if request 1 fails after request 2
      // began, it ends without an error.
      if (!isCurrent()) return
      throw new NodeRefNavigationError('read', cause)
    }
    if (!isCurrent()) return
    if (result.name !== event.canvasName) throw new NodeRefNavigationError('canvas')
    // The node must occur exactly once: 0 matches give `missing`, 2 or more `duplicate`, and
    // nothing is applied.
    const matches = result.doc.nodes.filter((node) => node.id === event.nodeId).length
    if (matches !== 1) throw new NodeRefNavigationError(matches === 0 ? 'missing' : 'duplicate')
    try {
      // Asked again here because quitting may have begun during the read.
      deps.assertCanApply?.()
      deps.apply(event, result)
    } catch (cause) {
      throw new NodeRefNavigationError('apply', cause)
    }
  }

  return {
    hasReceived: () => received,
    async navigate(untrustedEvent) {
      // Set before decoding, so an invalid event counts as received too.
      received = true
      const request = deps.clock.begin()
      try {
        await follow(untrustedEvent, () => deps.clock.isCurrent(request))
      } catch (error) {
        deps.onFailure?.(error as NodeRefNavigationError)
        throw error
      }
    },
  }
}

export function decodeEvent(value: unknown): OpenedNodeRef | undefined {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return undefined
  // Exactly these three keys, in whatever order; one more or one fewer refuses the event.
  if (Object.keys(value).toSorted().join(',') !== 'canvasName,nodeId,ref') return undefined
  const { ref, canvasName, nodeId } = value as Record<string, unknown>
  if (typeof ref !== 'string') return undefined
  const parsed = parseNodeRef(ref)
  // Only the spelling that `nodeRefKey` itself produces passes, so one node cannot arrive under
  // two different refs.
  if (!parsed.ok || nodeRefKey(parsed.value) !== ref) return undefined
  if (parsed.value.canvasName !== canvasName || parsed.value.nodeId !== nodeId) return undefined
  return { ref, ...parsed.value }
}

/** The page's own coordinator. */
export const nodeRefNavigation = makeNodeRefNavigationCoordinator({
  clock: navigationClock,
  readCanvas: async (name) => {
    const read = getOrlendApi()?.readCanvas
    if (!read) throw new Error('the application bridge is not available')
    return readCanvasToShow(name, read)
  },
  assertCanApply: assertCanvasNavigationAdmitted,
  // The selection goes in with the canvas, over the cleared one that `showWholeCanvas` would
  // otherwise set.
  apply: ({ nodeId }, result) =>
    showWholeCanvas(result, { selectedNodeId: nodeId, focusNodeId: nodeId, canvasLoading: false }),
  onFailure: (error) => state$.setState({ canvasLoading: false, error: `node reference / ${error.message}` }),
})

/** A failure goes back to the bridge, which then keeps the reference for another try. */
export async function followNodeRef(event: OpenedNodeRef): Promise<void> {
  assertCanvasNavigationAdmitted()
  await runCanvasAuthoringOperation(async () => {
    state$.setState({ canvasLoading: true, error: '' })
    try {
      await flushCanvasEdits()
      // Saving takes time, and quitting may have begun meanwhile.
      assertCanvasNavigationAdmitted()
      await nodeRefNavigation.navigate(event)
    } catch (error) {
      // Saving and admission fail outside the coordinator, where `onFailure` does not run, so
      // loading has to end here too. The error text stays untouched, or it would wipe what
      // `onFailure` wrote.
      state$.setState({ canvasLoading: false })
      throw error
    }
  })
}
