/*
 * Works out whether packages may be deployed to other machines, from the release flags, the
 * platform, the operator's setting and the role of the station. The conditions stand in an ordered
 * list, and the first that refuses gives the single reason in the answer. The inputs are returned
 * next to the verdict.
 */
import type { DeployCapabilities } from '../../shared/ipc/records/hosts.ts'
import type { StationRole } from '../../shared/settings/types.ts'

/** Which roads to other machines this release opens. */
export const RELEASE_CAPABILITIES = {
  freshRemoteEnrollment: true,
  managedRemoteDeploy: false,
  darwinRemoteDeploy: false,
  commandCenterTransfer: false,
}

export const MANAGED_REMOTE_DEPLOY_DISABLED_DETAIL =
  'Managed Remote package deployment is disabled in this release. Install the signed .deb on the target manually, then use Enroll fresh Remote.'
export const DARWIN_REMOTE_DEPLOY_DISABLED_DETAIL = 'Darwin Remote deployment is disabled in this release.'
const REMOTE_INSTALLS_OPERATOR_DISABLED_DETAIL =
  'Remote installs are turned off in Settings → Hosts. Enable “Allow remote managed installs” to deploy Orlend to enrolled Remotes.'
const NOT_COMMAND_CENTER_DETAIL = 'Only the Ruvoded Center may configure Remotes or deploy packages.'

interface Asked {
  readonly stationRole: StationRole | ''
  readonly remoteManagedInstalls: boolean
  /**
   * Left out, this falls back to `RELEASE_CAPABILITIES`, and `platform` to that of the running
   * process.
   */
  readonly release?: Pick<typeof RELEASE_CAPABILITIES, 'managedRemoteDeploy' | 'darwinRemoteDeploy'>
  readonly platform?: NodeJS.Platform
}

export function computeDeployCapabilities({
  stationRole,
  remoteManagedInstalls,
  release: { managedRemoteDeploy, darwinRemoteDeploy } = RELEASE_CAPABILITIES,
  platform = process.platform,
}: Asked): Extract<DeployCapabilities, { ok: true }> {
  // The order decides which reason is shown. With `managedRemoteDeploy` false, the first row wins
  // even if the operator's setting is off as well. With it true on Linux and the setting off, the
  // third row is the first to refuse.
  const refusals: readonly (readonly [refused: boolean, detail: string])[] = [
    [!managedRemoteDeploy, MANAGED_REMOTE_DEPLOY_DISABLED_DETAIL],
    [platform === 'darwin' && !darwinRemoteDeploy, DARWIN_REMOTE_DEPLOY_DISABLED_DETAIL],
    [!remoteManagedInstalls, REMOTE_INSTALLS_OPERATOR_DISABLED_DETAIL],
    [stationRole !== 'command-center', NOT_COMMAND_CENTER_DETAIL],
  ]
  // Undefined when no row refuses, and that alone makes `deployRemote` true.
  const detail = refusals.find(([refused]) => refused)?.[1]
  return {
    ok: true,
    stationRole,
    release: { managedRemoteDeploy, darwinRemoteDeploy },
    operator: { remoteManagedInstalls },
    effective: { deployRemote: detail === undefined },
    detail: detail === undefined ? {} : { deployRemote: detail },
  }
}
