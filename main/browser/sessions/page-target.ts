/*
 * Resolves a page ref to the target that a session is opened with, and later checks and compares
 * such targets. The resolver answers its refusals as results, while validateTarget throws.
 * Comparing two targets is how an open notices that the node was changed in the meantime.
 */
import { Effect } from 'effect'
import { addressNotAllowed } from '../../../shared/browser/refused-address.ts'
import { parseNodeRef } from '../../../shared/canvas/node-ref.ts'
import { resolveNodeHostId } from '../../../shared/canvas/station-hosts.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { resolveNodeRef } from '../../canvas/index.ts'
import type { CanvasesService } from '../../canvas/index.ts'
import { BROWSER_MAX_REF_BYTES, BROWSER_MAX_URL_BYTES } from '../limits.ts'
import { isValidProfileId } from '../rules.ts'
import type { BrowserFailure, BrowserPageTarget, BrowserResult } from '../types.ts'
import { isUtf8WithinLimit } from '../utf8.ts'
import { BrowserOperationFailure, refuse } from './failure.ts'

/** Finds what a page node asks for. Its address is judged when the page opens. */
export type PageTargetResolver = (candidate: unknown) => Promise<BrowserResult<BrowserPageTarget>>

export const makePageTargetResolver =
  (canvases: Pick<CanvasesService['Service'], 'list' | 'read'>): PageTargetResolver =>
  async (candidate) => {
    if (typeof candidate !== 'string') return refuse('invalid', 'canonical page ref required')
    const ref = parseNodeRef(candidate)
    if (!ref.ok) return refuse('invalid', ref.error.message)
    // Both outcomes end as a plain result: targetOf may itself refuse a node that was found, and
    // the known errors are turned into refusals. What is left for the catch below are unexpected
    // defects.
    const found = resolveNodeRef(canvases, ref.value, { expectedEntityKind: 'page' }).pipe(
      Effect.map(({ key, node }) => targetOf(key, node)),
      Effect.catch((error) => Effect.succeed(notFound(error))),
    )
    return Effect.runPromise(found).catch(() => refuse('failed', 'page ref resolution failed'))
  }

function targetOf(ref: string, node: CanvasNode): BrowserResult<BrowserPageTarget> {
  // Being found as a page is not enough. This check also narrows the node to the type whose url is
  // read below.
  if (node.type !== 'link') return refuse('invalid', 'page node must be a link node')
  // A node without browser settings gives undefined here. No default profile is put in its place.
  const profile = node.devev?.browser?.profile
  if (!isValidProfileId(profile)) return refuse('invalid', 'page node must bind a valid browser profile')
  return {
    ok: true,
    data: { ref, nodeId: node.id, hostId: resolveNodeHostId(node), url: node.url, profile },
  }
}

/**
 * What is missing answers 'not_found', an unreadable canvas 'failed', and a ref that fits no
 * single page 'invalid'. There is no default case, so under strict checks a new error tag fails to
 * compile until it gets an answer.
 */
function notFound(error: Effect.Error<ReturnType<typeof resolveNodeRef>>): BrowserFailure {
  switch (error._tag) {
    case 'CanvasNotFound':
      return refuse('not_found', `canvas not found for ${error.ref.canvasName}`)
    case 'NodeNotFound':
      return refuse('not_found', `page node not found for ${error.ref.nodeId}`)
    case 'CanvasReadError':
      return refuse('failed', 'canvas could not be read')
    case 'DuplicateNodeId':
      return refuse('invalid', `page ref resolves to ${error.count} nodes`)
    case 'NodeKindMismatch':
      return refuse('invalid', 'node ref does not identify a page')
    case 'InvalidNodeRef':
      return refuse('invalid', 'node ref is invalid')
  }
}

/**
 * The strings are compared as they are: two URLs that differ only in a trailing slash make
 * different targets, and a warm page is then opened afresh.
 */
export const sameTarget = (a: BrowserPageTarget, b: BrowserPageTarget): boolean =>
  a.ref === b.ref &&
  a.nodeId === b.nodeId &&
  a.hostId === b.hostId &&
  a.url === b.url &&
  a.profile === b.profile

/** Throws what is wrong with it. */
export function validateTarget(target: BrowserPageTarget, isAllowedUrl: (url: string) => boolean): void {
  const { ref, nodeId, url, profile } = target
  const invalid = (message: string) => new BrowserOperationFailure('invalid', message)
  // The size comes first, so an oversized ref is never parsed.
  if (!isUtf8WithinLimit(ref, BROWSER_MAX_REF_BYTES)) {
    throw invalid('resolved page target ref exceeds the hard limit')
  }
  const parsed = parseNodeRef(ref)
  // The node id is held twice, in the ref and beside it, and the two must agree.
  if (!parsed.ok || parsed.value.nodeId !== nodeId) {
    throw invalid('resolved page target does not match its canonical ref')
  }
  if (!isUtf8WithinLimit(url, BROWSER_MAX_URL_BYTES)) {
    throw invalid('resolved page target URL exceeds the hard limit')
  }
  // The one check here that answers 'forbidden' rather than 'invalid': the target is well formed,
  // but its address is refused.
  if (!isAllowedUrl(url)) throw urlNotAllowed(url)
  if (!isValidProfileId(profile)) throw invalid('resolved page target has an invalid browser profile')
}

export const urlNotAllowed = (url: string) => new BrowserOperationFailure('forbidden', addressNotAllowed(url))
