/*
 * Asks a machine over SSH whether it answers and whether it is free to become a Remote, and turns
 * the outcome into a result for the operator. The route and platform come first, then the status
 * of its station, then the question of who owns it. An error at the station passes through
 * `stepAtDoor`, which picks the step that helps. `ownerOf` needs no connection: it judges by a
 * configuration that was already read.
 */
import type { HostConnectionResult, RemoteHost } from '../../shared/ipc/records/hosts.ts'
import type { InstallationId } from '../../shared/work/types.ts'
import { describeSshError, parseHostSshRoute, resolveRemotePackagedPlatform } from '../ssh/index.ts'
import type { RemotePackagedPlatform, SshRoute, SshTransport } from '../ssh/index.ts'
import { STATION_API_PROTOCOL } from '../station/index.ts'
import type { StatusResponse } from '../station/index.ts'
import { HOW_TO_RENEW } from './failures.ts'
import { bootstrapOpenSshStationStatus, isPairedWithOther } from './peer/bootstrap-status.ts'
import { OpenSshStationBootstrapError } from './session/failures.ts'

export interface OwnStation {
  readonly installationId: InstallationId
  readonly appVersion: string
}

/** Whether a machine that is no Remote of this one answers, and what it takes to make it one. Never rejects. */
export async function testUnenrolledHost(
  ssh: SshTransport,
  host: RemoteHost,
  own: OwnStation,
): Promise<HostConnectionResult> {
  // The result is not `ok` even when nothing stands in the way, since the machine still has to be
  // set up. The facts are spread last, so that 'unreachable' can replace the default.
  const said = (what: string, facts: Partial<HostConnectionResult>): HostConnectionResult => ({
    ok: false,
    detail: `${host.label}: ${what}`,
    reachability: 'reachable',
    ...facts,
  })
  // Both are needed after the first `try`. There are two, because the place of the failure decides
  // what is said: before this point the machine counts as unreachable, after it as reachable.
  let route: SshRoute
  let platform: RemotePackagedPlatform
  try {
    route = parseHostSshRoute(host)
    platform = await resolveRemotePackagedPlatform(ssh, route)
  } catch (error) {
    return said(describeSshError(error), { reachability: 'unreachable' })
  }
  try {
    const { state, configuration, installationId } = await bootstrapOpenSshStationStatus(ssh, route, platform)
    // Another one has begun with it, and never finished.
    const isTaken =
      state === 'paired' &&
      (await isPairedWithOther(ssh, route, platform, {
        protocol: STATION_API_PROTOCOL,
        op: 'pair',
        commandCenterInstallationId: own.installationId,
        stationInstallationId: installationId,
        stationLabel: host.label,
        appVersion: own.appVersion,
      }))
    // What the pairing question found goes first, since the configuration may not name an owner
    // yet.
    const owner = isTaken ? OF_ANOTHER : ownerOf(configuration, own.installationId)
    return owner ? said(owner, { next: 'release' }) : said('not set up yet', { next: 'configure' })
  } catch (error) {
    const next = stepAtDoor(error)
    return said(describeSshError(error), next ? { next } : {})
  }
}

/** What it takes before the station of a machine can be spoken with. */
export const stepAtDoor = (error: unknown): HostConnectionResult['next'] =>
  error instanceof OpenSshStationBootstrapError ? NEXT[error.reason] : undefined

/**
 * A reason without an entry gives no step, and the result then has no `next` at all.
 */
const NEXT: Partial<Record<OpenSshStationBootstrapError['reason'], HostConnectionResult['next']>> = {
  'not-installed': 'install',
  'not-running': 'start',
  busy: 'release',
}

/** Why the machine cannot become a Remote of this one. */
export function ownerOf(
  configuration: StatusResponse['configuration'],
  ownInstallationId: InstallationId,
): string | undefined {
  if (configuration?.role === 'command-center') return 'it is a Ruvoded Center itself'
  // Without a configuration, or with this installation's own id in it, nobody else owns the
  // machine and the result is `undefined`.
  const isOthers = configuration && configuration.commandCenterInstallationId !== ownInstallationId
  return isOthers ? OF_ANOTHER : undefined
}

export const OF_ANOTHER = `it belongs to another Ruvoded Center. If that one is gone for good, ${HOW_TO_RENEW}`
