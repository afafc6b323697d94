import { randomUUID } from 'node:crypto'
import { Effect } from 'effect'
import type { BrowserOverview } from '../../shared/ipc/records/browser.ts'
import type { CanvasesService } from '../canvas/index.ts'
import { allSettledBefore } from '../base/deadlines.ts'
import type { SettingsServiceShape, StateEngineShape } from '../state/index.ts'
import { makeBrowserCapabilityRegistry } from './authority/capability-registry.ts'
import { makeEdgeGrantService } from './authority/edge-grants.ts'
import { isAllowedBrowserTarget } from './browser-target.ts'
import { startBrowserControlServer } from './control/control-server.ts'
import { BROWSER_COMPOSITION_SHUTDOWN_DRAIN_TIMEOUT_MS } from './limits.ts'
import { prepareBrowserHostCapabilityAuthority } from './profiles/host-admission.ts'
import { makeBrowserProfileGate } from './profiles/profile-gate.ts'
import { makeBrowserProfileService } from './profiles/profile-service.ts'
import {
  prepareBrowserStationAdmissionAuthority,
  type StationAdmissionSources,
} from './profiles/station-admission.ts'
import {
  type BrowserProfileStoragePlatform,
  makeBrowserProfileStorageLifecycle,
} from './profiles/storage-lifecycle.ts'
import type { ProfileSessions } from './profiles/types.ts'
import { BrowserSessionService } from './sessions/browser-session-service.ts'
import type { PageTargetResolver } from './sessions/page-target.ts'
import { endPagesWithCards } from './sessions/pages-of-cards.ts'
import type { BrowserSessionInfo, BrowserViewAdapter } from './types.ts'

interface Options extends StationAdmissionSources {
  readonly state: StateEngineShape
  readonly settings: Pick<SettingsServiceShape, 'get' | 'subscribe'>
  readonly canvases: Pick<CanvasesService['Service'], 'liveDocuments' | 'subscribeChanges'>
  readonly resolvePageTarget: PageTargetResolver
  /** Whether agents may drive pages with this release at all. */
  readonly isRuntimeHealthy: () => boolean
  /** Holds `.orlend/browser`, where agents find their way in. */
  readonly controlHome: string
  readonly viewAdapter: BrowserViewAdapter
  readonly storagePlatform: BrowserProfileStoragePlatform
  /** Tells the operator's page what has become of his web pages. */
  readonly push: (info: BrowserSessionInfo) => void
  readonly pushOverview: (overview: BrowserOverview) => void
}

export type BrowserComposition = Awaited<ReturnType<typeof startBrowserComposition>>

/** Builds the parts that pages live in, finishes the wipe of a profile that an earlier run has begun, and lets agents in. */
export async function startBrowserComposition(options: Options) {
  const hostAuthority = await prepareBrowserHostCapabilityAuthority(options.settings, options.findHost)
  const profileGate = makeBrowserProfileGate()
  // The sessions stand on the profiles, and the wipe of a profile ends sessions.
  const profileSessions: ProfileSessions = {
    beginProfileQuiescence: (profile, reason) => sessions.beginProfileQuiescence(profile, reason),
  }
  const storage = makeBrowserProfileStorageLifecycle({
    platform: options.storagePlatform,
    sessions: profileSessions,
    capabilities: { revokeByProfile: (profile, reason) => capabilities.revokeByProfile(profile, reason) },
    profileGate,
  })
  const profiles = makeBrowserProfileService({ state: options.state, storage, profileGate })
  const sessions = new BrowserSessionService({
    adapter: options.viewAdapter,
    hostAuthority: hostAuthority.authority,
    profiles,
    profileGate,
    isAllowedUrl: isAllowedBrowserTarget,
    generateSessionId: randomUUID,
    now: Date.now,
    poolLimits: async () => (await Effect.runPromise(options.settings.get)).browser,
    push: options.push,
    pushOverview: options.pushOverview,
  })
  const stopHearing = options.settings.subscribe(() => sessions.poolLimitsChanged())
  const capabilities = makeBrowserCapabilityRegistry({
    profileGate,
    primaryCredentialHealth: options.isRuntimeHealthy,
    onTerminate: ({ auditId }) => sessions.destroyOwnerSessions(auditId, 'browser authority ended'),
  })
  const stationAdmission = prepareBrowserStationAdmissionAuthority(options)
  const edgeGrant = makeEdgeGrantService({
    capabilities,
    sessions,
    profileGate,
    liveDocuments: () => Effect.runPromise(options.canvases.liveDocuments),
    resolvePageTarget: options.resolvePageTarget,
    station: () => sessions.stationIdentity(),
    admitBrowserHost: (hostId) => sessions.admitAutomationHost(hostId),
    admitStation: stationAdmission.admit,
  })
  const thisMachine = () => {
    const station = sessions.stationIdentity()
    return JSON.stringify(station && options.findHost(station.hostId))
  }
  let machine = thisMachine()
  stationAdmission.subscribe(() => {
    const before = machine
    machine = thisMachine()
    // The agents here lose nothing when another machine joins or changes.
    if (machine !== before) edgeGrant.clear()
  })
  const followers = [edgeGrant.invalidateCanvas, endPagesWithCards(sessions)]
  const stopWatching = followers.map((follow) => options.canvases.subscribeChanges(follow))

  await profiles.recoverPendingWipe()
  const control = await startBrowserControlServer({
    sessions,
    capabilities,
    edgeGrant,
    resolvePageTarget: options.resolvePageTarget,
    home: options.controlHome,
  })

  /** Nothing new begins from here on. Called again without harm. */
  const beginShutdown = () => {
    sessions.beginUiShutdown()
    storage.beginShutdown()
    hostAuthority.close()
    stopHearing()
    for (const stop of stopWatching) stop()
    stationAdmission.close()
    control.beginShutdown()
    capabilities.close()
  }
  return {
    profileGate,
    profiles,
    sessions,
    storage,
    capabilities,
    beginShutdown,

    /** Ends every page. Answers whether it had to leave anything: a page, the storage of a profile, a request. */
    async drainOnQuit(reason: string): Promise<{ readonly clean: boolean; readonly timedOut: boolean }> {
      beginShutdown()
      const deadline = performance.now() + BROWSER_COMPOSITION_SHUTDOWN_DRAIN_TIMEOUT_MS
      const drains: Promise<{ readonly clean: boolean }>[] = [
        control.drainOnQuit(),
        storage.drainOnQuit(),
        sessions.drainUiOnQuit(reason),
      ]
      const receipts = await allSettledBefore(drains, deadline)
      const isClean = receipts?.every((receipt) => receipt.status === 'fulfilled' && receipt.value.clean)
      return { clean: isClean === true, timedOut: receipts === undefined }
    },
  }
}
