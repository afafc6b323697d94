/*
 * Builds a real session service for tests, on top of fake views, one local host and a profile
 * service with canned answers. What the service pushes lands in arrays that are handed back beside
 * it, so a test drives the views, calls the service and then reads those arrays. Ids and time come
 * from counters rather than from chance or the system clock, which makes runs repeatable.
 */
import { formatNodeRef } from '../../../shared/canvas/node-ref.ts'
import type { BrowserOverview } from '../../../shared/ipc/records/browser.ts'
import type { RemoteHost } from '../../../shared/ipc/records/hosts.ts'
import { isAllowedBrowserTarget } from '../browser-target.ts'
import { makeBrowserProfileGate } from '../profiles/profile-gate.ts'
import type { BrowserProfileService } from '../profiles/types.ts'
import { partitionNameForProfile } from '../rules.ts'
import { fakeViews } from '../testing/fake-view.ts'
import type { BrowserPageTarget, BrowserResult, BrowserSessionInfo } from '../types.ts'
import { BrowserSessionService } from './browser-session-service.ts'

const local: RemoteHost = { id: 'local', label: 'local', kind: 'local', capabilities: [] }

/** A Ruvoded Center with the real sessions, on views without a browser. */
export function openSessions({
  maxWarmSessions = 3,
  ...profiles
}: { readonly maxWarmSessions?: number } & Partial<BrowserProfileService> = {}) {
  const { adapter, views } = fakeViews()
  const pushed: BrowserSessionInfo[] = []
  const overviews: BrowserOverview[] = []
  const profileGate = makeBrowserProfileGate()
  let ids = 0
  // An object rather than a number, so that a test can move the time that the service reads: after
  // `clock.now = 1000` the next reading is 1001.
  const clock = { now: 0 }
  const service = new BrowserSessionService({
    adapter,
    hostAuthority: {
      // Any other id has no host, which lets a test try a target on an unknown machine.
      findHost: (id) => (id === 'local' ? local : undefined),
      station: () => ({ hostId: 'local', role: 'command-center' }),
    },
    profiles: {
      readState: async () => ({
        defaultProfile: 'personal',
        profiles: [{ id: 'personal', label: 'Personal', createdAt: '' }],
      }),
      partitionName: async (id) => partitionNameForProfile(id),
      touchProfile: async () => undefined,
      wipeProfile: async () => ({ status: 'restart_required' }),
      ...profiles,
    },
    profileGate,
    isAllowedUrl: isAllowedBrowserTarget,
    // Ids count up from `s1`, so a test can name one in advance.
    generateSessionId: () => `s${++ids}`,
    // Each reading is one later than the last, so two moments never tie when pages are ordered by
    // age.
    now: () => ++clock.now,
    poolLimits: async () => ({ maxVisibleSurfaces: 2, maxWarmSessions }),
    push: (info) => pushed.push(info),
    pushOverview: (overview) => overviews.push(overview),
  })
  return { service, views, pushed, overviews, profileGate, clock }
}

/**
 * The node id goes into the host name as well, so pages of different nodes have different origins.
 * `more` is spread last and overrides single fields, but `ref` and the default `url` still follow
 * the `nodeId` argument.
 */
export const pageTarget = (nodeId: string, more: Partial<BrowserPageTarget> = {}): BrowserPageTarget => ({
  ref: formatNodeRef({ canvasName: 'factory', nodeId }),
  nodeId,
  hostId: 'local',
  url: `https://${nodeId}.example.com/`,
  profile: 'personal',
  ...more,
})

/**
 * Unwraps an answer that the test expects to be good. A refusal throws with its code and message,
 * so the test fails at that call and not later on missing data.
 */
export async function succeeded<Data>(
  answer: BrowserResult<Data> | Promise<BrowserResult<Data>>,
): Promise<Data> {
  const result = await answer
  if (!result.ok) throw new Error(`${result.code}: ${result.message}`)
  return result.data
}
