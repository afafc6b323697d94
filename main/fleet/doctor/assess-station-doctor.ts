/*
 * Puts together the doctor's result for this station: one status, one line of detail and a flat
 * table of texts. Lines about the station itself come first, then outdated deployment receipts,
 * then a line for each Remote as judged by judgeRemote. The worst severity among these lines sets
 * the status. The lines about the station are kept apart, because the trouble entry is drawn from
 * them alone.
 */
import type { DoctorResult } from '../../../shared/ipc/records/application.ts'
import type { SupervisedAssessment } from '../../supervision/index.ts'
import type { RemoteHostObservation } from '../host-check.ts'
import type {
  StationFacts,
  StationKernelRecord,
  StationReadiness,
  StationStatusDocument,
} from '../../station/index.ts'
import { deploymentTexts, sortDeployments } from './deployments.ts'
import { judgeRemote } from './remote-line.ts'
import { cursorsText, oneLine, readinessTexts } from './texts.ts'

interface Input {
  readonly facts: StationFacts
  readonly supervision: SupervisedAssessment
  readonly readiness: StationReadiness
  readonly kernel: StationKernelRecord
  readonly status: StationStatusDocument
  readonly remotes: readonly RemoteHostObservation[]
  /** Why the Ruvoded Center does not take what this Remote reports. */
  readonly undelivered?: string | undefined
}

type Severity = DoctorResult['status']
/**
 * A line without a severity is a plain statement: it does not affect the status and does not count
 * as trouble.
 */
type Line = readonly [text: string, severity?: Severity]

/** What this station knows of itself and of its Remotes. */
export function assessStationDoctor({
  facts,
  supervision,
  readiness,
  kernel,
  status,
  remotes,
  undelivered,
}: Input): DoctorResult {
  const { configuration, projection, receivedThrough } = facts
  // Sorted before the Remotes are judged, since a Remote is judged only by a receipt that matches
  // its present endpoint. With an outdated receipt it counts as having none.
  const deployments = sortDeployments(status, remotes)
  // Ordered by host id, so the detail does not change with the order in which the Remotes were
  // observed.
  const judged = remotes
    .toSorted((a, b) => a.hostId.localeCompare(b.hostId))
    .map((remote) => judgeRemote(remote, facts, deployments.active.get(remote.hostId)))
  // The severity applies to the bad text only; a condition that holds gives a line without one.
  const either = (holds: boolean, good: string, bad: string, severity: Severity = 'warning'): Line =>
    holds ? [good] : [bad, severity]

  // Kept in a constant because the trouble filter recognises this line by identity. An equal line
  // built anew would not be matched.
  const session = either(readiness.session, 'Station session ready', 'Station session disconnected')
  // Optional lines are spread in as empty or one-element lists, so an absent fact leaves no gap in
  // the detail. The projection is mentioned on a Remote only, where its absence is a warning.
  const ownLines: readonly Line[] = [
    [`installation ${facts.installationId}`],
    configurationLine(configuration),
    [supervision.detail, supervision.status],
    either(readiness.database, 'database ready', 'database unavailable', 'error'),
    either(readiness.workControl, 'work control ready', 'work control not ready'),
    either(readiness.simulation, 'simulation ready', 'simulation degraded'),
    session,
    ...(undelivered === undefined
      ? []
      : [[`last report not delivered: ${oneLine(undelivered)}`, 'warning'] as const]),
    ...(configuration?.role === 'remote' ? [projectionLine(projection)] : []),
    [`logical cursors ${cursorsText(receivedThrough) || 'none'}`],
    ...kernelLines(kernel),
  ]
  const lines: readonly Line[] = [
    ...ownLines,
    ...deployments.outdated.map((line): Line => [line, 'warning']),
    ...judged.map(({ line, severity }): Line => [line, severity]),
  ]
  // Holds undefined for plain lines, which neither check below matches. With undefined, warning
  // and error in it, the status is error; without the error it is warning.
  const severities = lines.map(([, severity]) => severity)
  // Counts by state and not by severity, since fleet-blind and stale Remotes both have the
  // severity warning. The result is a string like the other metadata.
  const count = (state: string) => String(judged.filter((remote) => remote.state === state).length)
  // In the metadata a later entry replaces an earlier one of the same name, so the station's own
  // entries win over those of the supervision. The entries of the Remotes carry their host id in
  // the name and so stay apart from one another.
  return {
    id: 'station',
    label: 'Station',
    status: severities.includes('error') ? 'error' : severities.includes('warning') ? 'warning' : 'ok',
    detail: lines.map(([text]) => text).join(' · '),
    metadata: {
      ...supervision.metadata,
      trouble: ownLines
        .filter(([, severity = 'ok']) => severity !== 'ok')
        // No other station connects to a Ruvoded Center, so the missing session is no fault.
        .filter((line) => line !== session || configuration?.role === 'remote')
        .map(([text]) => text)
        .join(' · '),
      installationId: facts.installationId,
      configurationState: configuration ? 'configured' : 'unconfigured',
      hostId: configuration?.hostId ?? 'unconfigured',
      configuredAt: facts.configuredAt ?? '',
      projectionGeneration: projection?.generation ?? '',
      projectionContentSha256: projection?.contentSha256 ?? '',
      receivedCursorCount: String(receivedThrough.length),
      receivedThrough: cursorsText(receivedThrough),
      ...readinessTexts(readiness),
      kernelObservedAt: kernel.observedAt,
      kernelArmedCount: String(kernel.armedRegionCount),
      kernelLastFireAt: kernel.lastFireAt ?? '',
      ...deploymentTexts(deployments),
      remoteCount: String(judged.length),
      remoteFleetBlindCount: count('fleet-blind'),
      remoteStaleCount: count('stale'),
      remoteErrorCount: count('error'),
      ...Object.assign({}, ...judged.map(({ metadata }) => metadata)),
    },
  }
}

function configurationLine(configuration: StationFacts['configuration']): Line {
  // A station that is not configured yet gets a warning, not an error.
  if (!configuration) return ['configuration absent', 'warning']
  if (configuration.role === 'command-center') return [`Ruvoded Center · host ${configuration.hostId}`]
  return [`Remote · host ${configuration.hostId} · CC ${configuration.commandCenterInstallationId}`]
}

const projectionLine = (projection: StationFacts['projection']): Line =>
  projection
    ? [`projection ${projection.generation} · received ${projection.receivedAt}`]
    : ['projection absent', 'warning']

function kernelLines({
  armedRegionCount,
  lastFireAt,
  fault,
  orphanedArmingCount,
}: StationKernelRecord): Line[] {
  // The first line is there even for a kernel that never fired. A fault is an error, whereas
  // orphaned regions are a warning and appear only when there are some.
  return [
    [`kernel armed ${armedRegionCount} · last fire ${lastFireAt ?? 'never'}`],
    ...(fault === undefined ? [] : [[`kernel fault ${oneLine(fault)}`, 'error'] as const]),
    ...(orphanedArmingCount === 0
      ? []
      : [[`${orphanedArmingCount} orphaned armed region(s)`, 'warning'] as const]),
  ]
}
