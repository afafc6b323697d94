/*
 * Matches a connecting process to the actor node that represents it. A process that names its
 * canvas is looked up there alone; otherwise each live canvas is searched and exactly one may give
 * an answer. Both paths go through the search on a single document, which relies on one matching
 * rule for all nodes. Failures are returned as values, with a code that separates no match from
 * several.
 */
import { roleOfNode } from './kinds.ts'
import type { CanvasDoc, CanvasNode } from './types.ts'

/** What is known of a connecting agent process. */
export interface ProcessPrincipal {
  readonly agentKey?: string
  readonly bindingId?: string
  readonly canvasName?: string
  readonly nodeId?: string
}

/**
 * Carries the node together with the document it was found in, so that both come from the same
 * state of the canvas.
 */
export interface ResolvedCaller {
  readonly canvasName: string
  readonly nodeId: string
  readonly node: CanvasNode
  readonly doc: CanvasDoc
}

export type CallerResolution =
  | { readonly ok: true; readonly caller: ResolvedCaller }
  | { readonly ok: false; readonly code: 'not_found' | 'ambiguous'; readonly message: string }

interface LiveDocument {
  readonly canvasName: string
  readonly doc: CanvasDoc
}

/** Finds the one actor node of all live canvases that stands for the process. */
export function resolveCallerAcrossCanvases(
  documents: readonly LiveDocument[],
  principal: ProcessPrincipal,
): CallerResolution {
  // A bound process never falls back to other canvases: if its canvas is gone, the lookup fails
  // even when the same node id exists elsewhere.
  if (principal.canvasName !== undefined) {
    const bound = documents.find(({ canvasName }) => canvasName === principal.canvasName)
    return bound === undefined
      ? failure('not_found', 'bound canvas is missing from live authority')
      : resolveCallerOnDoc(bound.doc, bound.canvasName, principal)
  }
  // An ambiguous canvas is dropped here just like one without a match. Two twins on one canvas and
  // a single match on another therefore resolve to the other.
  const found = documents
    .map(({ doc, canvasName }) => resolveCallerOnDoc(doc, canvasName, principal))
    .filter(({ ok }) => ok)
  if (found.length > 1) {
    return failure(
      'ambiguous',
      'connecting process matches multiple canvas nodes — keep one actor card per process',
    )
  }
  // `found` is empty at this point or holds exactly one success.
  return found[0] ?? failure('not_found', `no agent node for ${nameOf(principal)} on any live canvas`)
}

export function resolveCallerOnDoc(
  doc: CanvasDoc,
  canvasName: string,
  principal: ProcessPrincipal,
): CallerResolution {
  const succeed = (node: CanvasNode): CallerResolution => ({
    ok: true,
    caller: { canvasName, nodeId: node.id, node, doc },
  })

  // Matters to direct callers only, since the search across canvases passes the very name the
  // process is bound to.
  if (principal.canvasName !== undefined && principal.canvasName !== canvasName) {
    return failure('not_found', `process is bound to canvas "${principal.canvasName}", not "${canvasName}"`)
  }
  // A process bound to this very node is that node, even when the document holds its id twice.
  if (principal.canvasName !== undefined && principal.nodeId !== undefined) {
    // Takes the first node with that id. If this one does not fit the rest of the principal, the
    // general search below still runs and may find a second node with the same id.
    const bound = doc.nodes.find(({ id }) => id === principal.nodeId)
    if (bound !== undefined && matchesProcessPrincipal(bound, principal)) return succeed(bound)
  }
  const matches = doc.nodes.filter((node) => matchesProcessPrincipal(node, principal))
  if (matches.length > 1) {
    return failure(
      'ambiguous',
      `multiple canvas nodes match the connecting process on canvas "${canvasName}"`,
    )
  }
  return matches[0] === undefined
    ? failure('not_found', `no agent node for ${nameOf(principal)} on canvas "${canvasName}"`)
    : succeed(matches[0])
}

/** All that the principal tells must fit, and it must tell more than a canvas. */
export function matchesProcessPrincipal(
  node: CanvasNode,
  { nodeId, agentKey, bindingId }: ProcessPrincipal,
): boolean {
  // Without this guard a principal with no details would match every actor, as each condition
  // below lets an undefined member pass.
  if (nodeId === undefined && agentKey === undefined && bindingId === undefined) return false
  // The name and binding come from optional parts of the node. A node that lacks them does not
  // match a principal that states them.
  return (
    roleOfNode(node) === 'actor' &&
    (nodeId === undefined || node.id === nodeId) &&
    (agentKey === undefined || node.devev?.entity?.name === agentKey) &&
    (bindingId === undefined || node.devev?.terminal?.bindingId === bindingId)
  )
}

/**
 * Serves messages only. A principal known by its node id alone appears as "unknown".
 */
const nameOf = ({ agentKey, bindingId }: ProcessPrincipal): string => agentKey ?? bindingId ?? 'unknown'

const failure = (code: 'not_found' | 'ambiguous', message: string): CallerResolution => ({
  ok: false,
  code,
  message,
})
