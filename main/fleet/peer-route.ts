/*
 * Turns the identity of a fleet target into what a peer session needs: the parsed SSH route, the
 * platform over there and the installation expected at its end. The registry is read anew on each
 * call, so a changed endpoint counts from the next one. A failure on the way gets a reason of its
 * own.
 */
import { findHostById } from '../hosts/index.ts'
import { parseHostSshRoute, resolveRemotePackagedPlatform } from '../ssh/index.ts'
import type { SshRoute, SshTransport } from '../ssh/index.ts'
import type { StationPeerRoute } from './peer/peer-exchange.ts'
import type { StationFleetTargetIdentity } from '../station/index.ts'
import { StationPeerRouteResolutionError } from './failures.ts'

/** The way to a Remote as the registry knows it now, and what kind of machine stands there. */
export async function resolvePeerRoute(
  ssh: SshTransport,
  { hostId, stationInstallationId }: StationFleetTargetIdentity,
): Promise<StationPeerRoute> {
  const refuse = (reason: StationPeerRouteResolutionError['reason'], message: string, cause?: unknown) =>
    new StationPeerRouteResolutionError({ hostId, reason, message, cause })
  const host = findHostById(hostId)
  if (host?.kind !== 'remote' || host.sshEndpoint === undefined) {
    throw refuse('missing-route', 'Station host has no enrolled SSH route')
  }
  let route: SshRoute
  try {
    route = parseHostSshRoute(host)
  } catch {
    throw refuse('invalid-route', 'Station SSH route is invalid')
  }
  // This step goes over SSH, so it comes after the checks that need no connection. Its error is
  // kept as the cause.
  const platform = await resolveRemotePackagedPlatform(ssh, route).catch((error: unknown) => {
    throw refuse('platform-unavailable', 'Station packaged platform is unavailable', error)
  })
  return { peerInstallationId: stationInstallationId, route, platform }
}
