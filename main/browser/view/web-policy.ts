import type { EmbeddedView, NetworkPolicy, Partition, ViewEvents } from '../../../platform/index.ts'
import { type BrowserTargetDenial, classifyBrowserTarget, classifyIpAddress } from '../browser-target.ts'
import { BROWSER_MAX_URL_BYTES } from '../limits.ts'
import type { BrowserExactOriginGrant } from '../types.ts'
import { isUtf8WithinLimit } from '../utf8.ts'
import { isAllowedByBrowserExactOriginGrant } from './origins.ts'

type BlockedNavigation = BrowserTargetDenial | 'origin_mismatch'

const hardened = new WeakSet<Partition>()

/** Pages reach the public internet and nothing else. A partition keeps the first policy that it gets. */
export function hardenBrowserPartition(partition: Partition, grant?: BrowserExactOriginGrant): void {
  if (hardened.has(partition)) return
  partition.setNetworkPolicy(publicWeb(grant))
  hardened.add(partition)
}

export const publicWeb = (grant?: BrowserExactOriginGrant): NetworkPolicy => ({
  networkDecision: (url) => networkDecision(url, grant),
  allowsAddress: (address) => classifyIpAddress(address) === 'public',
})

/** Whether a host may be reached; "resolve" leaves it to the addresses that its name leads to. */
export function networkDecision(url: string, grant?: BrowserExactOriginGrant): 'allow' | 'deny' | 'resolve' {
  if (grant && isAllowedByBrowserExactOriginGrant(url, grant)) return 'allow'
  const target = classifyBrowserTarget(url)
  if (!target.allowed) return 'deny'
  return classifyIpAddress(stripIpv6Brackets(target.hostname)) === 'public' ? 'allow' : 'resolve'
}

interface WebPolicy {
  readonly grant?: BrowserExactOriginGrant
  /** Where the top-level page may go, if not everywhere. */
  readonly admitsTopLevel: (url: string) => boolean
  readonly onBlockedTopLevelNavigation: (reason: BlockedNavigation, url: string) => void
}

/** Judges where a page and its frames want to go, and where servers send them. */
export function installBrowserWebPolicy(view: EmbeddedView, policy: WebPolicy): void {
  const judge = (...[event, url, isMainFrame]: ViewEvents['will-navigate']) => {
    const reason =
      isMainFrame && !policy.admitsTopLevel(url) ? 'origin_mismatch' : refusalOf(url, policy.grant)
    if (!reason) return
    event.preventDefault()
    if (isMainFrame) policy.onBlockedTopLevelNavigation(reason, url)
  }
  view.on('will-navigate', judge)
  view.on('will-redirect', judge)
}

function refusalOf(url: string, grant?: BrowserExactOriginGrant): BrowserTargetDenial | undefined {
  if (!isUtf8WithinLimit(url, BROWSER_MAX_URL_BYTES)) return 'invalid_url'
  if (grant && isAllowedByBrowserExactOriginGrant(url, grant)) return undefined
  const target = classifyBrowserTarget(url)
  return target.allowed ? undefined : target.reason
}

const stripIpv6Brackets = (host: string): string => host.replace(/^\[(.*)\]$/, '$1')
