/*
 * Takes in the mirror events of the hosts, records in the store how fresh each host is, and passes
 * the events on to listeners. The first listener starts the one subscription, which later callers
 * share.
 */
import type { HerdrMirrorEvent } from '../../shared/ipc/records/herdr.ts'
import { getOrlendApi } from '../app/bridge.ts'
import { herdr$ } from './herdr-store.ts'
import type { HerdrMirrorFreshness } from './herdr-store.ts'

// The main process follows the session of each host. While it does, cards need not ask.

const listeners = new Set<(event: HerdrMirrorEvent) => void>()
let subscription: (() => void) | undefined

/** Once for the whole page; answers how to stop. */
export function subscribeHerdrMirror(): () => void {
  if (subscription) return subscription
  const api = getOrlendApi()
  const unsubscribe = api?.onHerdrMirrorEvent?.((event) => {
    setFreshness(event.hostId, { fresh: event.fresh, lastSyncAt: Date.now() })
    for (const listener of listeners) {
      try {
        listener(event)
      } catch (error) {
        console.error('[herdr] a card could not follow its host', error)
      }
    }
  })
  // Nothing is remembered without a bridge, so a later call tries again.
  if (!unsubscribe) return () => undefined
  subscription = () => {
    subscription = undefined
    unsubscribe()
  }
  // Fills in the hosts' present state, which need not wait for an event. A failed or unsupported
  // read leaves the store as it is.
  void readFreshness()
  return subscription
}

async function readFreshness(): Promise<void> {
  const states = await getOrlendApi()
    ?.herdrMirrorState?.()
    .catch(() => undefined)
  for (const { hostId, fresh, lastSyncAt } of states ?? []) setFreshness(hostId, { fresh, lastSyncAt })
}

function setFreshness(hostId: string, freshness: HerdrMirrorFreshness): void {
  herdr$.setState(({ mirrorByHost }) => ({ mirrorByHost: { ...mirrorByHost, [hostId]: freshness } }))
}

export function onHerdrMirrorChange(listener: (event: HerdrMirrorEvent) => void): () => void {
  subscribeHerdrMirror()
  // Being a set, it holds the same function once, however often it is added.
  listeners.add(listener)
  return () => void listeners.delete(listener)
}
