import { BROWSER_MAX_METADATA_BYTES } from '../limits.ts'
import { exactBrowserOrigin, exactBrowserUrl } from '../rules.ts'
import type {
  BrowserAuthorizationSnapshot,
  BrowserPageTarget,
  BrowserSessionInfo,
  BrowserSessionRecord,
  BrowserViewHandle,
} from '../types.ts'
import { clampUtf8Bytes } from '../utf8.ts'

/** One live page, which shows a page node to one owner. */
export interface Session {
  readonly owner: string
  /** Another one for each document, so that nobody acts on a page that is not the one it saw. */
  id: string
  /** As it was when the page opened. */
  readonly target: BrowserPageTarget
  address: PageAddress
  record: BrowserSessionRecord
  wantsToOpen?: string
  notOpened?: string
  /** Whether the operator sees it. */
  attached: boolean
  lastActiveAt: number
  readonly view: BrowserViewHandle
  /** The one thing that the page is busy with. */
  operation?: SessionOperation
}

export interface SessionOperation {
  readonly kind: 'navigation' | 'eval' | 'screenshot'
  timer: NodeJS.Timeout | undefined
  readonly forgetSignal: () => void
  /** Rejects with what ended the session under it. A load that went well gives the session. */
  readonly over: PromiseWithResolvers<BrowserSessionInfo | undefined>
}

export interface PageAddress {
  readonly shown: string
  readonly url?: string
  readonly origin?: string
}

export const addressOf = (url: string): PageAddress => ({
  shown: clampUtf8Bytes(url, BROWSER_MAX_METADATA_BYTES),
  url: exactBrowserUrl(url),
  origin: exactBrowserOrigin(url),
})

export const isNavigating = ({ operation }: Session): boolean => operation?.kind === 'navigation'

export const infoOf = ({
  id,
  target,
  address,
  record,
  attached,
  wantsToOpen,
  notOpened,
}: Session): BrowserSessionInfo => ({
  sessionId: id,
  ref: target.ref,
  nodeId: target.nodeId,
  hostId: target.hostId,
  url: address.shown,
  profile: target.profile,
  attached,
  state: record.state,
  ...(record.title && { title: record.title }),
  ...(record.lastError && { lastError: record.lastError }),
  ...(wantsToOpen && { wantsToOpen }),
  ...(notOpened && { notOpened }),
})

export const authorizationOf = (session: Session): BrowserAuthorizationSnapshot => ({
  owner: session.owner,
  sessionId: session.id,
  generation: session.id,
  ref: session.target.ref,
  hostId: session.target.hostId,
  profile: session.target.profile,
  ...(session.address.origin && { origin: session.address.origin }),
  navigationInFlight: isNavigating(session),
})
