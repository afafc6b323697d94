import { randomUUID } from 'node:crypto'
import { Effect } from 'effect'
import type { RemoteHost } from '../../shared/ipc/records/hosts.ts'
import { allSettledBefore } from '../socket/bounds.ts'
import type { SettingsServiceShape } from '../state/settings-service.ts'
import type { StateEngineShape } from '../state/state-engine.ts'
import { isAllowedBrowserTarget } from './browser-target.ts'
import { BROWSER_COMPOSITION_SHUTDOWN_DRAIN_TIMEOUT_MS } from './limits.ts'
import { prepareBrowserHostCapabilityAuthority } from './profiles/host-admission.ts'
import { makeBrowserProfileGate } from './profiles/profile-gate.ts'
import { makeBrowserProfileService } from './profiles/profile-service.ts'
import {
  type BrowserProfileStoragePlatform,
  makeBrowserProfileStorageLifecycle,
} from './profiles/storage-lifecycle.ts'
import type { ProfileSessions } from './profiles/types.ts'
import { BrowserSessionService } from './sessions/browser-session-service.ts'
import type { BrowserDrainReceipt, BrowserSessionInfo, BrowserViewAdapter } from './types.ts'

interface Options {
  readonly state: StateEngineShape
  readonly settings: Pick<SettingsServiceShape, 'get' | 'subscribe'>
  readonly findHost: (hostId: string) => RemoteHost | undefined
  readonly viewAdapter: BrowserViewAdapter
  readonly storagePlatform: BrowserProfileStoragePlatform
  /** Tells the operator's page what has become of his web pages. */
  readonly push: (info: BrowserSessionInfo) => void
}

export type BrowserComposition = Awaited<ReturnType<typeof startBrowserComposition>>

/** Builds the parts that pages live in, and finishes the wipe of a profile that an earlier run has begun. */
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
    // Only the operator opens pages yet.
    capabilities: { revokeByProfile: () => 0 },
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
  })
  await profiles.recoverPendingWipe()

  /** Nothing new begins from here on. Called again without harm. */
  const beginShutdown = () => {
    sessions.beginUiShutdown()
    storage.beginShutdown()
    hostAuthority.close()
  }
  return {
    profileGate,
    profiles,
    sessions,
    storage,
    beginShutdown,

    /** Ends every page. Answers what it had to leave: the operator's pages, or the storage of a profile. */
    async drainOnQuit(reason: string): Promise<{ readonly clean: boolean; readonly timedOut: boolean }> {
      beginShutdown()
      const deadline = performance.now() + BROWSER_COMPOSITION_SHUTDOWN_DRAIN_TIMEOUT_MS
      const drains: Promise<BrowserDrainReceipt>[] = [storage.drainOnQuit(), sessions.drainUiOnQuit(reason)]
      const receipts = await allSettledBefore(drains, deadline)
      const isClean = receipts?.every((receipt) => receipt.status === 'fulfilled' && receipt.value.clean)
      return { clean: isClean === true, timedOut: receipts === undefined }
    },
  }
}
