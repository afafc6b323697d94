/*
 * Brings what a pane serves into the meta entries of the nodes bound to it. News comes in two
 * ways: events from the bridge, matched against the nodes of the document, and the answer to a
 * probe, which goes straight to the asking node if that has meta.
 */
import type { DevevHerdr } from '../../shared/canvas/types.ts'
import type { HerdrServiceProjection } from '../../shared/ipc/records/herdr.ts'
import { getOrlendApi } from '../app/bridge.ts'
import { state$ } from '../app/state.ts'
import { metaEntryOf, setMetaEntry } from './herdr-store.ts'

/** Tells every node of the open canvas that is bound to that pane what the pane serves. */
export function applyHerdrServiceMap(service: HerdrServiceProjection): void {
  for (const { id, devev } of state$.getState().doc.nodes) {
    if (devev?.herdr && isBoundTo(devev.herdr, service)) setService(id, service)
  }
}

/**
 * A missing session and a null one count as the same. A projection without a pane id matches no
 * node, not even one that has no pane id itself.
 */
const isBoundTo = (herdr: DevevHerdr, { hostId, session, paneId }: HerdrServiceProjection): boolean =>
  Boolean(paneId) &&
  herdr.host === hostId &&
  herdr.paneId === paneId &&
  (herdr.session ?? null) === (session ?? null)

function setService(nodeId: string, service: HerdrServiceProjection): void {
  const entry = metaEntryOf(nodeId)
  if (entry?.meta) setMetaEntry(nodeId, { ...entry, meta: { ...entry.meta, service } })
  else setMetaEntry(nodeId, { status: 'ok', meta: { paneId: service.paneId, service } })
}

/** Has the host look anew at what the pane serves. */
export async function probeHerdrServiceMap(nodeId: string, herdr: DevevHerdr): Promise<void> {
  const { host, session = null, paneId } = herdr
  if (!paneId) return
  const answer = await getOrlendApi()
    ?.herdrServiceMapProbe?.(host, session, paneId)
    .catch(() => undefined)
  if (!answer?.ok || !answer.data) return
  // A node without meta may have been bound anew during the wait, so the answer is matched by
  // binding instead.
  if (metaEntryOf(nodeId)?.meta) setService(nodeId, answer.data)
  else applyHerdrServiceMap(answer.data)
}

let subscription: (() => void) | undefined

/** Once for the whole page; answers how to stop. */
export function subscribeHerdrServiceMap(): () => void {
  // Later callers get the same stop function, so one call of it ends the subscription for all of
  // them.
  if (subscription) return subscription
  const unsubscribe = getOrlendApi()?.onHerdrServiceMapEvent?.(applyHerdrServiceMap)
  // Nothing is remembered here, so a later call tries again.
  if (!unsubscribe) return () => undefined
  subscription = () => {
    subscription = undefined
    unsubscribe()
  }
  return subscription
}
