/*
 * Builds a canvas world for tests in which the session service, the registry and the grant service
 * work together, while the canvas documents and the station's answer are plain values in memory. A
 * test changes the canvas through draw, which stores the document and tells the grant service in
 * one step. open walks the whole path of a request: admission yields a secret, the registry turns
 * it into a lease, and the lease is tied to the session that was opened. hooks and seen are read
 * anew at each call, so a test can swap an answer midway.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { agent, canvas, edge } from '../../../shared/canvas/fixtures.ts'
import { formatNodeRef, parseNodeRef } from '../../../shared/canvas/node-ref.ts'
import type { CanvasDoc, CanvasNode, LinkNode } from '../../../shared/canvas/types.ts'
import { makeProcessIdentityMap } from '../../process/identity-map.ts'
import type { BrowserStationAdmission } from '../profiles/types.ts'
import type { BrowserPageTarget, BrowserResult } from '../types.ts'
import { openSessions, pageTarget, succeeded } from '../sessions/sessions.fixture.ts'
import { makeBrowserCapabilityRegistry } from './capability-registry.ts'
import { makeEdgeGrantService } from './edge-grants.ts'

export const refOf = (nodeId: string) => formatNodeRef({ canvasName: 'factory', nodeId })

export const page = (id: string, changes: Partial<LinkNode> = {}, profile = 'personal'): CanvasNode => ({
  id,
  type: 'link',
  x: 0,
  y: 0,
  width: 1,
  height: 1,
  url: `https://${id}.example.com/`,
  devev: { entity: { kind: 'page' }, browser: { profile } },
  ...changes,
})

/**
 * The order matters, as tests cut this list by position: slice(1) leaves ann out, and slice(0, 2)
 * leaves only the two agents.
 */
export const NODES = [agent('ann'), agent('bob'), page('shop'), page('news'), page('bank')]
export const SHOP = edge('ann', 'shop')
/**
 * Names its ends in the other order than SHOP, so that an edge is seen to count whichever end the
 * agent is on.
 */
export const NEWS = edge('news', 'ann')
export const ann = { agentKey: 'local:ann', canvasName: 'factory', nodeId: 'ann' }

/** A canvas where ann is joined to two of three pages and bob to none, with real sessions and capabilities. */
export function openCanvas(first: CanvasDoc = canvas(NODES, [SHOP, NEWS])) {
  const { service: sessions, views, profileGate } = openSessions({ maxWarmSessions: 10 })
  const registry = makeBrowserCapabilityRegistry({
    profileGate,
    // open uses the audit id as the owner of its sessions, so a capability that ends takes them
    // along, and a destroyed view shows it.
    onTerminate: ({ auditId }) => sessions.destroyOwnerSessions(auditId),
  })
  const documents = new Map([['factory', first]])
  const processes = makeProcessIdentityMap()
  const seen = { reads: 0, station: { ok: true } as BrowserStationAdmission }
  // beforeTarget runs inside the page lookup, in the middle of an admission, where a test can
  // change the canvas or unbind the process. read is what liveDocuments hands out.
  const hooks = { beforeTarget: async () => {}, read: async () => [...documents] }
  const resolvePageTarget = async (ref: unknown): Promise<BrowserResult<BrowserPageTarget>> => {
    await hooks.beforeTarget()
    const found = parseNodeRef(String(ref))
    const node = found.ok && documents.get('factory')?.nodes.find(({ id }) => id === found.value.nodeId)
    if (!node || node.type !== 'link') return { ok: false, code: 'not_found', message: '' }
    const { url, devev } = node
    return { ok: true, data: pageTarget(node.id, { url, profile: devev!.browser!.profile! }) }
  }
  const grants = makeEdgeGrantService({
    capabilities: registry,
    sessions,
    profileGate,
    processes,
    station: () => sessions.stationIdentity(),
    admitBrowserHost: (hostId) => sessions.admitAutomationHost(hostId),
    admitStation: async () => seen.station,
    liveDocuments: async () => {
      seen.reads++
      return (await hooks.read()).map(([canvasName, doc]) => ({ canvasName, doc }))
    },
    resolvePageTarget,
  })

  /** The operator changes the canvas, or removes it. */
  const draw = (next?: CanvasDoc) => {
    const previous = documents.get('factory')
    if (next) documents.set('factory', next)
    else documents.delete('factory')
    // Even with next undefined a detail object is passed, so a removal is applied at once and is
    // not taken for a mere change of tasks.
    return grants.invalidateCanvas('factory', { previous, next })
  }

  const admit = async (who = ann) => {
    const admission = await grants.admitPrincipal(who)
    if (!admission.ok) throw new Error(`${admission.denial}: ${admission.message}`)
    return admission
  }

  /** Ann opens a page, or comes back to it. Answers its session. */
  const open = async (nodeId: string) => {
    const { secret, expectedPrincipal } = await admit()
    const context = { requestId: crypto.randomUUID(), expectedPrincipal }
    const lease = registry.authorize(secret, { action: 'open' }, context)
    const target = pageTarget(nodeId)
    const { ref, hostId, profile, url } = target
    // A capability accepts an open only with the session it has on record for the page, which is
    // undefined on a first visit.
    const held = lease.boundGenerationInScope(ref)
    lease.checkTarget({ ref, hostId, profile, exactOrigins: [new URL(url).origin], generation: held })
    const { sessionId } = await succeeded(sessions.openForOwner(lease.auditId, target, lease.signal))
    await nextTurn()
    // Takes the view made last. Two opens at once may see the same one here, so tests that look at
    // the view open their pages one after the other.
    views.at(-1)!.finishLoad()
    if (held === undefined) lease.bindGeneration(ref, sessionId)
    else if (held !== sessionId) lease.rollGeneration(ref, held, sessionId)
    lease.release()
    return { sessionId, owner: lease.auditId, view: views.at(-1)! }
  }

  return {
    grants,
    registry,
    sessions,
    views,
    processes,
    profileGate,
    seen,
    hooks,
    resolvePageTarget,
    draw,
    admit,
    open,
  }
}
