/*
 * Turns what was observed of one Remote, and its deployment receipt, into a state, a severity, a
 * line of text and metadata. Problems are gathered first, from the receipt and from the
 * observation, and the gravest kind among them names the state. Observations are checked from the
 * outside in: a Remote that cannot be reached, must update or gives no status is not examined
 * further, since the later checks need its status.
 */
import type { StationProtocolObservation } from '../../../shared/ipc/records/hosts.ts'
import type { RemoteHostObservation } from '../host-check.ts'
import type { StationDeployRecord, StationFacts, StatusResponse } from '../../station/index.ts'
import { isStale } from './deployments.ts'
import { cursorsText, oneLine, readinessTexts } from './texts.ts'

interface Problem {
  readonly text: string
  /** The Remote cannot be worked with as it is; or nobody can see how it is, or has seen it for long. */
  readonly kind?: 'error' | 'fleet-blind' | 'stale'
}

/** One Remote, as its Ruvoded Center sees it. */
export function judgeRemote(
  remote: RemoteHostObservation,
  own: StationFacts,
  deployment: StationDeployRecord | undefined,
) {
  const { hostId, endpoint, protocol, station } = remote
  // The receipt's problems come first, and so lead the list of errors in the line. They are
  // gathered even when the Remote cannot be reached.
  const problems = [...deploymentProblems(deployment), ...problemsOf(remote, own)]
  const kinds = problems.map(({ kind }) => kind)
  // The order of the list is the ranking, and a problem without a kind makes a warning. A wrong
  // package state and a receipt last seen 36 hours ago give the kinds undefined and stale: the
  // state is stale, the severity below is warning, and errorCount is 2.
  const state =
    (['error', 'fleet-blind', 'stale'] as const).find((kind) => kinds.includes(kind)) ??
    (problems.length > 0 ? 'warning' : 'ok')
  const line = [
    `Remote ${hostId} (${endpoint}): Station API ${station?.state ?? 'unavailable'}`,
    `installation ${station?.installationId ?? 'unknown'}`,
    ...(protocol ? [`protocol ${protocolText(protocol)}`] : []),
    `projection ${station?.projection?.generation ?? 'absent'}`,
    `received ${station?.receivedThrough.length ?? 0}`,
    `peer-acked ${station?.peerAcknowledgedThrough.length ?? 0}`,
    `errors ${problems.map(({ text }) => text).join('; ') || 'none'}`,
  ].join(' · ')
  // The count covers problems of whatever kind, mere warnings included.
  const metadata = Object.entries({ state, ...textsOf(remote), errorCount: String(problems.length) })
  // The host id goes into the metadata names, so that the entries of several Remotes can be merged
  // into one table without replacing each other.
  return {
    state,
    severity: state === 'error' || state === 'ok' ? state : 'warning',
    line,
    metadata: Object.fromEntries(metadata.map(([name, text]) => [`remote.${hostId}.${name}`, text])),
  } as const
}

function deploymentProblems(deployment: StationDeployRecord | undefined): readonly Problem[] {
  // Without a receipt there is nothing more to check, and the Remote gets a warning.
  if (!deployment) return [{ text: 'registered but no managed deployment receipt' }]
  const { outcome, packageState, lastSeen } = deployment
  // An indeterminate deployment is an error, because nobody knows what is installed there; another
  // outcome than ready is told as a warning. The three checks are independent, so one receipt can
  // yield three problems.
  const found: readonly (Problem | false)[] = [
    outcome === 'indeterminate'
      ? { text: `deploy indeterminate (last seen ${lastSeen ?? 'never'})`, kind: 'error' }
      : outcome !== 'ready' && { text: `deploy ${outcome}` },
    packageState !== 'present' && { text: `package state ${packageState}` },
    isStale(deployment) && { text: 'deployment observation stale', kind: 'stale' },
  ]
  return found.filter((problem) => problem !== false)
}

function problemsOf(
  { hostId, reachability, protocol, station, failure }: RemoteHostObservation,
  own: StationFacts,
): readonly Problem[] {
  // Comes before the other checks, and is graver than a missing status: an error, where a machine
  // that is not known to be unreachable but gives no status is fleet-blind.
  if (reachability === 'unreachable') {
    const text = `fleet-blind: ${oneLine(failure ?? '') || 'Remote unreachable'}`
    return [{ text, kind: 'error' }]
  }
  // Checked before the status, so a Remote that must update is told as such and not as one whose
  // status is missing.
  if (protocol?.compatibility === 'update-required') {
    return [{ text: 'running locally — update required', kind: 'fleet-blind' }]
  }
  if (!station) {
    // The fallback is taken for an empty failure text as well as for none.
    const text = `fleet-blind: ${oneLine(failure ?? '') || 'Station API status unavailable'}`
    return [{ text, kind: 'fleet-blind' }]
  }
  const { configuration, readiness, state, projection } = station
  const isRemote = configuration?.role === 'remote'
  // Only a Ruvoded Center can claim a Remote, so elsewhere this holds. It also holds for a station
  // that is no Remote, because the registry mismatch below already covers that case.
  const isOurs =
    own.configuration?.role !== 'command-center' ||
    !isRemote ||
    configuration.commandCenterInstallationId === own.installationId
  // Keeps the names that are not ready, in this order, so that one problem can list them together.
  const notReady = (['database', 'workControl', 'simulation', 'session'] as const).filter(
    (name) => !readiness[name],
  )
  // Used only where a protocol was observed; both places that take it check for that first.
  const version = `Station protocol ${protocol?.negotiatedProtocol}`
  // A deprecated protocol hides the remark on the legacy preface, so at most one problem speaks of
  // the protocol.
  const found: readonly (Problem | false | undefined)[] = [
    protocol?.compatibility === 'deprecated'
      ? { text: `${version} deprecated` }
      : protocol?.legacy && { text: `${version} uses legacy preface` },
    (!isRemote || configuration.hostId !== hostId) && {
      text: 'Station API configuration does not match registry',
      kind: 'error',
    },
    !isOurs && { text: 'Station API configuration names another Ruvoded Center', kind: 'error' },
    notReady.length > 0 && { text: `not ready: ${notReady.join(', ')}` },
    state === 'degraded' && { text: 'Station API degraded' },
    !projection && { text: 'projection absent' },
  ]
  // Tests for an object because a check that does not apply can leave undefined as well as false,
  // for instance when no protocol was observed.
  return found.filter((problem) => typeof problem === 'object')
}

/**
 * A deprecated protocol 3 with legacy preface reads deprecated/3/legacy. When an update is
 * required, the version is left out.
 */
const protocolText = ({ compatibility, negotiatedProtocol, legacy }: StationProtocolObservation) =>
  compatibility === 'update-required'
    ? compatibility
    : `${compatibility}/${negotiatedProtocol}${legacy ? '/legacy' : ''}`

/**
 * The names listed here are there even when nothing was observed, with an empty text or a word
 * such as unknown, so a reader need not tell a missing entry from an empty one.
 */
const textsOf = ({ reachability, protocol, station }: RemoteHostObservation) => ({
  reachability: reachability ?? 'unknown',
  apiState: station?.state ?? 'unavailable',
  protocolCompatibility: protocol?.compatibility ?? 'unknown',
  protocolNegotiated: String(protocol?.negotiatedProtocol ?? ''),
  protocolLegacy: String(protocol?.legacy ?? false),
  ...versionTexts('local', protocol?.local),
  ...versionTexts('peer', protocol?.peer),
  ...stationTexts(station),
})

/**
 * The prefix keeps the two sides apart: the same field becomes localAppVersion or peerAppVersion.
 */
const versionTexts = (whose: 'local' | 'peer', version: StationProtocolObservation['local']) => ({
  [`${whose}AppVersion`]: version?.appVersion ?? '',
  [`${whose}StateSchemaVersion`]: String(version?.stateSchemaVersion ?? ''),
  [`${whose}ProtocolPreferred`]: String(version?.support.preferred ?? ''),
  [`${whose}ProtocolCompatibleFrom`]: String(version?.support.compatibleFrom ?? ''),
  [`${whose}ProtocolWarnBelow`]: String(version?.support.warnBelow ?? ''),
})

/**
 * Without a station the cursor counts are 0, the same as for a station that has received nothing;
 * apiState tells the two apart.
 */
const stationTexts = (station: StatusResponse | undefined) => ({
  installationId: station?.installationId ?? '',
  role: station?.configuration?.role ?? 'unknown',
  projectionGeneration: station?.projection?.generation ?? '',
  receivedCursorCount: String(station?.receivedThrough.length ?? 0),
  receivedThrough: cursorsText(station?.receivedThrough ?? []),
  peerAcknowledgedCursorCount: String(station?.peerAcknowledgedThrough.length ?? 0),
  peerAcknowledgedThrough: cursorsText(station?.peerAcknowledgedThrough ?? []),
  ...readinessTexts(station?.readiness),
})
