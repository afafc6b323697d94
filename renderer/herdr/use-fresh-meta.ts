/*
 * Follows the shared mirror and service map, then asks for a refresh of one card's pane, and polls
 * it only while the mirror of its host does not count as fresh.
 */
import { useEffect } from 'react'
import { useStore } from 'zustand'
import type { DevevHerdr } from '../../shared/canvas/types.ts'
import { useIsConnected } from '../app/machines.ts'
import { herdr$ } from './herdr-store.ts'
import { refreshHerdrMetaAtRest, registerHerdrMetaPoll } from './meta-refresh.ts'
import { subscribeHerdrMirror } from './mirror.ts'
import { subscribeHerdrServiceMap } from './service-map.ts'

/** Keeps what is known of the pane fresh while a card shows it. */
export function useFreshMeta(nodeId: string, herdr: DevevHerdr): void {
  const { host, session, paneId } = herdr
  // Only the default session of a host is followed.
  const canBeTold = Boolean(host && paneId && !session)
  const isTold = useStore(herdr$, ({ mirrorByHost }) => canBeTold && mirrorByHost[host]?.fresh === true)
  const isConnected = useIsConnected(host)

  useEffect(() => {
    subscribeHerdrMirror()
    subscribeHerdrServiceMap()
  }, [])

  useEffect(() => {
    if (!paneId) return
    const stopWaiting = refreshHerdrMetaAtRest(nodeId, herdr)
    // When the mirror turns fresh, isTold changes, the cleanup ends the poll and the effect runs
    // again without one; a stale mirror brings the poll back.
    const stopPolling = isTold ? undefined : registerHerdrMetaPoll(nodeId, herdr)
    return () => {
      stopWaiting()
      stopPolling?.()
    }
  }, [isTold, isConnected, nodeId, paneId, herdr])
}
