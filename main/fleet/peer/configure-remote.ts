/*
 * Enrols another machine as a Remote in a fixed order: learn its platform, ask its station who it
 * is, let the caller admit it, then pair and configure it within one session. What can be judged
 * locally is judged before that session opens, so that bad input changes nothing over there. The
 * acknowledged configuration is compared with the one sent before success is reported. Failures
 * leave as RemoteHostsError, with a code that tells bad input or state from trouble on the line.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { isValidStationHostId } from '../../../shared/canvas/station-hosts.ts'
import type { HostConfigureResult, HostsErrorCode, RemoteHost } from '../../../shared/ipc/records/hosts.ts'
import { decode } from '../../../shared/work/strict-decoder.ts'
import type { InstallationId } from '../../../shared/work/types.ts'
import { RemoteHostsError, hermesKeyFor } from '../../hosts/index.ts'
import { describeSshError, parseHostSshRoute, resolveRemotePackagedPlatform } from '../../ssh/index.ts'
import type { RemotePackagedPlatform, SshRoute, SshTransport } from '../../ssh/index.ts'
import { STATION_API_PROTOCOL, stationApiRequest, stationControlErr } from '../../station/index.ts'
import type {
  RemoteHostRegistration,
  StationApiRequest,
  StationProtocolPeerDiagnostics,
  StatusResponse,
} from '../../station/index.ts'
import { OpenSshStationBootstrapError, StationPeerRejectedError } from '../session/failures.ts'
import { OF_ANOTHER } from '../unenrolled-host.ts'
import { bootstrapOpenSshStationStatus } from './bootstrap-status.ts'
import { StationPeerExchange } from './peer-exchange.ts'

/**
 * Four attempts have three pauses between them, so a busy station costs at most 2100 ms of waiting
 * on top of the attempts themselves.
 */
const STATUS_ATTEMPTS = 4
const STATUS_PAUSE_MS = 700

interface Options {
  readonly commandCenterInstallationId: InstallationId
  readonly diagnostics: StationProtocolPeerDiagnostics
  /** Asked before anything is changed over there. Answers as which host the machine is taken up, or throws. */
  readonly admit?: (status: StatusResponse) => Promise<RemoteHost>
}

/**
 * Adds the installation that answered, so that the caller can tie the host to that very station.
 */
export interface RemoteConfigured extends HostConfigureResult {
  readonly stationInstallationId: InstallationId
}

/** Makes the station of another machine a Remote of this one. What it has accepted by then stays when a step fails. */
export async function configureRemoteHost(
  ssh: SshTransport,
  given: RemoteHost,
  { commandCenterInstallationId, diagnostics, admit = () => Promise.resolve(given) }: Options,
): Promise<RemoteConfigured> {
  const { label } = given
  const route = routeTo(given)
  // The agent key can differ from the host id, so both have to be valid before a connection is
  // made.
  for (const key of [given.id, hermesKeyFor(given)]) {
    if (!isValidStationHostId(key)) throw refusal('validation', `invalid host id: ${JSON.stringify(key)}`)
  }

  ssh.knockAgain(route.endpoint)
  try {
    const platform = await resolveRemotePackagedPlatform(ssh, route)
    const status = await statusOnceFree(ssh, route, platform)
    const { installationId } = status
    // The station has only been asked for its status so far. If admit throws, neither pair nor
    // configure has been sent.
    const host = await admit(status)
    const { id, capabilities, hermesId } = host
    const configuration = {
      role: 'remote',
      hostId: id,
      agentHostId: hermesKeyFor(host),
      commandCenterInstallationId,
      supervisedPreferred: true,
    } as const
    // The label is that of the host as given, whereas id, capabilities and hermesId come from the
    // host that admit answered. The two differ if admit takes the machine up under another id.
    const registration: RemoteHostRegistration = {
      id,
      label,
      kind: 'remote',
      capabilities,
      ...(hermesId && { hermesId }),
    }
    const protocol = STATION_API_PROTOCOL
    const pair = checked({
      protocol,
      op: 'pair',
      commandCenterInstallationId,
      stationInstallationId: installationId,
      stationLabel: label,
      appVersion: diagnostics.appVersion,
    })
    // Built and checked before pairing, as a configure request found invalid later would leave the
    // station paired but not configured.
    const configure = checked({
      protocol,
      op: 'configure',
      installationId,
      configuration,
      host: registration,
    })

    const exchange = new StationPeerExchange(ssh, commandCenterInstallationId, diagnostics)
    // A station that was a Remote before may report as soon as the session opens. Such reports are
    // denied here, since the machine is not enrolled yet.
    const notYet = stationControlErr(
      'authorization_denied',
      'Remote reports are not admitted during enrollment',
      false,
    )
    const peer = { peerInstallationId: installationId, route, platform }
    const session = await exchange.open(peer, () => Promise.resolve(notYet))
    try {
      // Pairing comes first because it shows whether the station is free for this Center. A state
      // conflict means that it belongs to another one, and is told in the words that the test of
      // an unenrolled host uses too.
      await session.request(pair).catch((error: unknown) => {
        const isTaken = error instanceof StationPeerRejectedError && error.code === 'state_conflict'
        throw isTaken ? refusal('conflict', `${label}: ${OF_ANOTHER}`) : error
      })
      const answer = await session.request(configure)
      const { role, hostId, agentHostId, supervisedPreferred } = answer.configuration
      // The station answers with what it has stored. Any difference from what was sent is a
      // conflict, even though the request itself succeeded.
      const isAsSent =
        hostId === configuration.hostId &&
        agentHostId === configuration.agentHostId &&
        supervisedPreferred &&
        identity(answer.host) === identity(registration)
      if (!isAsSent) {
        throw refusal('conflict', `${label}: Station API acknowledged a different Remote configuration`)
      }
      return {
        ok: true,
        detail: `${label} (${host.sshEndpoint}): configured through Station API (role=${role} · hostId=${hostId} · agentHostId=${agentHostId} · supervisedPreferred=${supervisedPreferred})`,
        station: { role, hostId, agentHostId, supervisedPreferred },
        stationInstallationId: installationId,
      }
    } finally {
      // Runs after success and failure alike. A station has one session at a time, so one left
      // open would block the next caller.
      await session.close()
    }
  } catch (error) {
    // Refusals from above, and those that admit throws as RemoteHostsError, keep their own code
    // and message. Wrapping them again would put the label in twice.
    if (error instanceof RemoteHostsError) throw error
    throw refusal(stationErrorCode(error), `${label}: ${describeSshError(error)}`)
  }
}

/** A station has one session at a time, and one from before the host was removed may be just ending. */
async function statusOnceFree(ssh: SshTransport, route: SshRoute, platform: RemotePackagedPlatform) {
  for (let attempt = 1; ; attempt++) {
    try {
      return await bootstrapOpenSshStationStatus(ssh, route, platform)
    } catch (error) {
      const isBusy = error instanceof OpenSshStationBootstrapError && error.reason === 'busy'
      // Other errors end the loop at once, and the last busy answer is thrown as it is.
      if (!isBusy || attempt === STATUS_ATTEMPTS) throw error
      await sleep(STATUS_PAUSE_MS)
    }
  }
}

/**
 * Makes no connection: a local host, an absent endpoint and one that does not parse are each
 * refused as validation errors.
 */
function routeTo({ id, kind, ...ways }: RemoteHost): SshRoute {
  if (kind !== 'remote') {
    throw refusal('validation', `host ${id} is local — only remote hosts can be configured as Remote`)
  }
  if (!ways.sshEndpoint) throw refusal('validation', `remote host ${id} missing endpoint`)
  try {
    return parseHostSshRoute(ways)
  } catch (error) {
    throw refusal('validation', `Invalid endpoint: ${(error as Error).message}`)
  }
}

function checked<Request extends StationApiRequest>(request: Request): Request {
  // Decoding serves only as a check. The request goes out as it was built, not as the decoder
  // returns it.
  const decoded = decode(stationApiRequest, request)
  if (decoded.ok) return request
  throw refusal('validation', `Station ${request.op} request is invalid: ${decoded.message}`)
}

/**
 * Capabilities are sorted, so ["b","a"] equals ["a","b"]. An absent hermesId becomes null in the
 * JSON array, so it matches only another absent one.
 */
const identity = ({ id, label, kind, capabilities, hermesId }: RemoteHostRegistration) =>
  JSON.stringify([id, label, kind, capabilities.toSorted(), hermesId])

/**
 * An entry is either a bare tag, which covers the error whatever its reason, or a tag with one
 * reason or code after a slash.
 */
const VALIDATION = new Set([
  'RemotePlatformProbeError',
  'StationPeerSessionProtocolError',
  'StationPeerSessionCapacityError',
  'SshInputError',
  'StationSessionTransportError/malformed-frame',
  'StationSessionTransportError/frame-too-large',
  'StationPeerRejectedError/protocol_error',
  'StationPeerRejectedError/request_rejected',
  'StationPeerRejectedError/integrity_error',
  'StationPeerRejectedError/authorization_denied',
])

/** Whether the operator, the state of the stations, or the line is to blame. */
export function stationErrorCode(error: unknown): HostsErrorCode {
  // Works on the shape and not on the class, so a thrown null or string is also accepted and ends
  // as "io".
  const { _tag, reason, code } = (error ?? {}) as Readonly<Record<string, unknown>>
  if (_tag === 'StationPeerRejectedError' && code === 'state_conflict') return 'conflict'
  if (_tag === 'OpenSshStationBootstrapError') return reason === 'timeout' ? 'io' : 'validation'
  // A StationSessionTransportError with reason "malformed-frame" is tried as its bare tag, which
  // is not in the set, then as "StationSessionTransportError/malformed-frame", which is: the
  // result is "validation".
  return [String(_tag), `${_tag}/${reason}`, `${_tag}/${code}`].some((name) => VALIDATION.has(name))
    ? 'validation'
    : 'io'
}

const refusal = (code: HostsErrorCode, message: string) => new RemoteHostsError({ code, message })
