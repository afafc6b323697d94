/*
 * Decides whether a page's host is the machine this process runs on and may show pages, and names
 * the reason where it is not. The check is synchronous: it asks an authority for the registered
 * host and for the station's identity at the moment of the call. That authority keeps the latest
 * settings in memory through a subscription, which lasts until its owner calls close.
 */
import { Effect } from 'effect'
import { DEFAULT_STATION_HOST_ID, isValidStationHostId } from '../../../shared/canvas/station-hosts.ts'
import type { RemoteHost } from '../../../shared/ipc/records/hosts.ts'
import type { Settings } from '../../../shared/settings/types.ts'
import type { SettingsServiceShape } from '../../state/index.ts'
import type { BrowserHostAdmission, BrowserHostCapabilityAuthority, StationIdentity } from './types.ts'

/** A page runs only on the machine that its node names. Says whether that is this one. */
export function admitBrowserHostCapability(
  hostId: string,
  authority: BrowserHostCapabilityAuthority,
): BrowserHostAdmission {
  // The order settles which reason is given when several apply: an unregistered host on a machine
  // without a role is reported as 'host-not-registered'.
  if (!isValidStationHostId(hostId)) return refuse('invalid-host')
  const host = authority.findHost(hostId)
  if (!host) return refuse('host-not-registered')
  if (!declaresBrowser(host)) return refuse('browser-not-declared')
  const station = authority.station()
  if (!station) return refuse('station-identity-unavailable')
  return isThisMachine(host, station) && station.hostId === hostId
    ? { ok: true, host }
    : refuse('physical-host-mismatch')
}

/** The machine itself can do everything. */
export const declaresBrowser = ({ kind, capabilities }: RemoteHost): boolean =>
  kind === 'local' || capabilities.includes('browser')

/**
 * Role, id and kind have to fit together: a command center matches the default station id with
 * kind 'local', a remote any other id with kind 'remote'. Every remote host would pass on a remote
 * station, so the caller also compares the exact id.
 */
function isThisMachine(host: RemoteHost, { role }: StationIdentity): boolean {
  const isLocal = host.id === DEFAULT_STATION_HOST_ID
  return role === 'command-center' ? isLocal && host.kind === 'local' : !isLocal && host.kind === 'remote'
}

const REFUSALS = {
  'invalid-host': 'resolved page target has an invalid host',
  'host-not-registered': 'page host is not registered for browser work',
  'browser-not-declared': 'page host does not declare browser capability',
  'station-identity-unavailable': "this machine's identity is not ready for browser work",
  'physical-host-mismatch': 'page host does not match this machine',
}

/**
 * Only a malformed id has the code 'invalid'. The other refusals share one code and are told apart
 * by their reason.
 */
const refuse = (reason: keyof typeof REFUSALS): BrowserHostAdmission => ({
  ok: false,
  code: reason === 'invalid-host' ? 'invalid' : 'unsupported_capability',
  reason,
  message: REFUSALS[reason],
})

/** Follows the settings until it is closed. */
export async function prepareBrowserHostCapabilityAuthority(
  settings: Pick<SettingsServiceShape, 'get' | 'subscribe'>,
  findHost: (hostId: string) => RemoteHost | undefined,
): Promise<{ readonly authority: BrowserHostCapabilityAuthority; readonly close: () => void }> {
  let latest: Settings | undefined
  // Subscribing comes before the read; the other way round, a change between the two would go
  // unnoticed.
  const close = settings.subscribe((changed) => (latest = changed))
  try {
    const first = await Effect.runPromise(settings.get)
    // What was changed during the read is newer.
    latest ??= first
  } catch (error) {
    // The caller gets no close function when the read fails, so the subscription has to end here.
    close()
    throw error
  }
  return { authority: { findHost, station: () => latest && identityOf(latest) }, close }
}

/**
 * An empty role means that none has been chosen yet, and admission then answers
 * 'station-identity-unavailable'.
 */
const identityOf = ({ station: { role, hostId } }: Settings): StationIdentity | undefined =>
  role === '' ? undefined : { role, hostId }
