/*
 * Plugs web pages into the app: the card for link nodes, the surface body with its label and its
 * closing, and the subscriptions that run while the subsystem is started. Restoring surfaces is
 * not awaited, so session events are followed from the start, and the returned function ends all
 * three subscriptions.
 */
import { useStore } from 'zustand'
import { getOrlendApi } from '../app/bridge.ts'
import { dock$ } from '../app/dock.ts'
import type { PageSubsystem } from '../app/subsystem.ts'
import { withoutKey } from '../app/without-key.ts'
import { browser$, browserSessionIdForRef, subscribeBrowserSessionEvents } from './browser-sessions.ts'
import { openPage, PageCard } from './page-card.tsx'
import { BrowserSurfaceSlot } from './page-slot.tsx'
import {
  closeWithCards,
  forgetWithAddresses,
  reconcileDockFromLiveSessions,
  stopDockBrowser,
} from './page-surfaces.ts'

const LABEL_CHARS = 24

/** Web pages that the station's own browser holds open. */
export const webPages: PageSubsystem = {
  name: 'web pages',
  start() {
    void reconcileDockFromLiveSessions()
    const stops = [subscribeBrowserSessionEvents(), closeWithCards(), forgetWithAddresses()]
    return () => stops.forEach((stop) => stop())
  },
  nodes: {
    page: {
      Card: ({ node }) => node.type === 'link' && <PageCard node={node} />,
      open: (node) => node.type === 'link' && openPage(node),
    },
  },
  surfaces: { browser: { Body: BrowserSurfaceSlot, useLabel, close } },
  owners: { pages: { stopDockBrowser } },
}

function useLabel(ref: string): string {
  // The title of the live session comes first, then the title and url from the payload, then the
  // start of the ref. Empty titles fall through as well.
  const title = useStore(browser$, ({ sessionByRef }) => sessionByRef[ref]?.title)
  const page = useStore(dock$, ({ browserByRef }) => browserByRef[ref])
  return title || page?.title || page?.url || ref.slice(0, LABEL_CHARS)
}

function close(ref: string): void {
  dock$.setState(({ browserByRef }) => ({ browserByRef: withoutKey(browserByRef, ref) }))
  // After a successful stop the session has already left the cache, so nothing is called here.
  // Otherwise the page is detached, and a rejection is ignored because the surface closes anyway.
  const sessionId = browserSessionIdForRef(ref)
  if (!sessionId) return
  getOrlendApi()
    ?.browserClose?.(sessionId)
    .catch(() => undefined)
}
