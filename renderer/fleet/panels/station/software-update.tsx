/*
 * Shows which release a Remote runs beside the one it could move to, and says what has to happen
 * next. The installed version comes from the Remote's last probe; the feed version and this
 * application's own version come from the update store. Those are first reconciled into one
 * available version, which is then compared with the installed one. The resulting status decides
 * whether the notes below the facts appear, and `nextStep` picks their main text from the deploy
 * answer and the settings.
 */
import { useStore } from 'zustand'
import {
  deriveRemoteUpdateStatus,
  remoteUpdateStatusLabel,
  resolveRemoteAvailableForStatus,
  shouldAutoWalkRemoteUpdate,
} from '../../../../shared/station/remote-update.ts'
import type { FleetProbe } from '../../../app/state.ts'
import { usePageState } from '../../../app/state.ts'
import { updateState$ } from '../../../app/update.ts'
import { DetailNote, DetailSection, Facts } from '../detail-parts.tsx'
import type { DeployAnswer } from './use-deploy-answer.ts'

/** Which release a Remote runs, beside the one that it could run. */
export function SoftwareUpdate({ probe, deploy }: { probe: FleetProbe | undefined; deploy: DeployAnswer }) {
  const center = useStore(updateState$, ({ status }) => status.currentVersion)
  const feed = useStore(updateState$, ({ status }) => status.available?.version)
  const remoteManagedInstalls = usePageState((state) => state.settings.fleet.remoteManagedInstalls)
  // Not every probe state carries `protocol`, hence the `in` check. Without a reported version
  // this stays undefined, and the rows below read "unknown".
  const installed = probe && 'protocol' in probe ? probe.protocol?.peer?.appVersion : undefined
  // Two results with different uses: `availableForStatus` feeds the comparison with the installed
  // version, `availableRemoteReleaseVersion` the decision on automatic updates.
  const { feedAhead, feedVersion, availableForStatus, availableRemoteReleaseVersion } =
    resolveRemoteAvailableForStatus(feed, center)
  const { installedVersion, availableVersion, updateStatus } = deriveRemoteUpdateStatus(
    installed,
    availableForStatus,
  )
  const walks = shouldAutoWalkRemoteUpdate(availableRemoteReleaseVersion, center, remoteManagedInstalls)
  return (
    <DetailSection title="Software update">
      <Facts
        facts={[
          ['Installed version', installedVersion ?? 'unknown'],
          ['Available version', feedAhead ? `waiting for CC ${feedVersion}` : (availableVersion ?? '—')],
          ['Update status', installedVersion ? remoteUpdateStatusLabel(updateStatus) : 'unknown'],
        ]}
      />
      {updateStatus === 'update-available' && (
        <DetailNote>{nextStep(deploy, walks, remoteManagedInstalls)}</DetailNote>
      )}
      {updateStatus === 'update-available' && !deploy.isEnabled && (
        <DetailNote>
          Once it is installed there, <code>systemctl --user restart orlend-remote</code> starts the new
          version.
        </DetailNote>
      )}
    </DetailSection>
  )
}

/**
 * The order matters: a disabled deployment outranks everything, even when `walks` is true. An
 * empty refusal also falls back to the general sentence, because of `||`.
 */
function nextStep({ isEnabled, refusal }: DeployAnswer, walks: boolean, remoteManagedInstalls: boolean) {
  if (!isEnabled) return refusal || 'Managed Remote package deployment is disabled in this release.'
  if (walks) return 'Eligible for automatic managed update when idle (one Remote at a time).'
  return remoteManagedInstalls
    ? 'Update available. Ruvoded Center must match this release before Remotes auto-update.'
    : 'Update available. Enable “Allow remote managed installs” for fleet auto-update, or Deploy when ready.'
}
