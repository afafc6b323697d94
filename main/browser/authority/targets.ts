import { parseNodeRef } from '../../../shared/canvas/node-ref.ts'
import { isValidStationHostId } from '../../../shared/canvas/station-hosts.ts'
import { byCodeUnits } from '../../../shared/canvas/text-order.ts'
import { BROWSER_CAPABILITY_MAX_ORIGINS_PER_TARGET } from '../limits.ts'
import { exactBrowserOrigin, isValidBrowserSessionId, isValidProfileId } from '../rules.ts'
import type { CapabilityTarget, CapabilityUseTarget } from './types.ts'

/** The page in the one form in which pages are compared, or nothing if it is not well-formed. */
export function normalizeTarget(page: CapabilityTarget): CapabilityTarget | undefined {
  const { ref, hostId, profile, exactOrigins } = page
  const isWellFormed =
    parseNodeRef(ref).ok &&
    isValidStationHostId(hostId) &&
    isValidProfileId(profile) &&
    areOrigins(exactOrigins)
  return isWellFormed
    ? Object.freeze({ ref, hostId, profile, exactOrigins: Object.freeze(exactOrigins.toSorted(byCodeUnits)) })
    : undefined
}

export function normalizeUseTarget(page: CapabilityUseTarget): CapabilityUseTarget | undefined {
  const target = normalizeTarget(page)
  const { generation } = page
  if (!target || generation === undefined) return target
  return isValidBrowserSessionId(generation) ? Object.freeze({ ...target, generation }) : undefined
}

const areOrigins = (origins: readonly string[]): boolean =>
  origins.length > 0 &&
  origins.length <= BROWSER_CAPABILITY_MAX_ORIGINS_PER_TARGET &&
  new Set(origins).size === origins.length &&
  origins.every((origin) => exactBrowserOrigin(origin) === origin)
