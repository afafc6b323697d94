/*
 * Finds out whether machines can be worked with, and puts the answer into words for the operator.
 * A Remote is asked through the fleet, which brings it up to date over the session it already
 * supervises, and only a Remote that answered is then asked for its tools over ssh. Outcomes
 * become probes, which serve both the test of a single machine and the doctor's report on all of
 * them. Failures travel as values with a text, a reachability and perhaps a next step, and nothing
 * is kept between calls.
 */
import type { DoctorResult } from '../../shared/ipc/records/application.ts'
import type { HostStep, HostConnectionResult, RemoteHost } from '../../shared/ipc/records/hosts.ts'
import { messageOf } from '../../shared/message-of.ts'
import { inTime } from '../base/deadlines.ts'
import { hermesKeyFor, hostHasCapability } from '../hosts/index.ts'
import { isExecutableFile, runCli } from '../process/index.ts'
import { describeSshError, oneShot, parseHostSshRoute, remoteProductVersion } from '../ssh/index.ts'
import type { SshTransport } from '../ssh/index.ts'
import type { StatusResponse } from '../station/index.ts'
import { cannotWrite, describeFleetFailure, StationPropagationInvariantError } from './failures.ts'
import type { StationFleetPeerUnavailable } from './failures.ts'
import type { FleetSupervisor } from './fleet-supervisor.ts'
import type { StationFleetResult } from './fleet-worker.ts'
import { StationPeerExchangeError } from './session/failures.ts'
import { stepAtDoor, testUnenrolledHost } from './unenrolled-host.ts'
import type { OwnStation } from './unenrolled-host.ts'

const VERSION_TIMEOUT_MS = 5000
/**
 * Has to stay above the 15 seconds that the supervisor grants a synchronization. Otherwise this
 * general message would replace the failure that the worker knows, and no time would be left for
 * the tools.
 */
const HOST_PROBE_TOTAL_TIMEOUT_MS = 20_000

type Tool = 'herdr' | 'hermes'
type Fleet = Pick<FleetSupervisor, 'synchronize'>

interface Finding {
  readonly ok: boolean
  readonly detail: string
}

/**
 * Knows a warning besides success and error, which the test of a single machine reports as not ok.
 */
interface HostProbe extends Omit<HostConnectionResult, 'ok'> {
  readonly status: 'ok' | 'warning' | 'error'
  /** What the Remote says of itself, or why nobody knows. */
  readonly station?: StatusResponse
  /**
   * Set only when the Remote could not be brought up to date. One that was reached but has
   * problems tells them in its detail alone.
   */
  readonly failure?: string
}

export interface RemoteHostObservation extends Pick<
  HostProbe,
  'reachability' | 'protocol' | 'station' | 'failure'
> {
  readonly hostId: string
  readonly endpoint: string
}

export interface RemoteHostsDoctorSnapshot {
  readonly check: DoctorResult
  readonly observations: readonly RemoteHostObservation[]
}

/** Whether the operator can work with the machine now, and what he should know of it. Never rejects. */
export async function testHostConnection(
  ssh: SshTransport,
  fleet: Fleet,
  host: RemoteHost,
  own: OwnStation,
): Promise<HostConnectionResult> {
  if (host.kind === 'local') {
    const findings = await localFindings()
    // One missing tool is enough to make the local machine not ok, though in the doctor's report
    // it is only a warning.
    return { ok: findings.every(({ ok }) => ok), detail: findings.map(({ detail }) => detail).join(' · ') }
  }
  const { status, detail, reachability, next, protocol } = await probeSshHost(ssh, fleet, host)
  // The fleet knows nothing of the machine: ask the machine itself.
  if (reachability === 'unknown' && host.sshEndpoint) return testUnenrolledHost(ssh, host, own)
  // A warning is not ok either: a Remote with a legacy preface comes back as reachable and not ok.
  return { ok: status === 'ok', detail, reachability, ...(next && { next }), ...(protocol && { protocol }) }
}

/** All machines side by side, so that the report takes as long as the slowest of them. */
export async function runRemoteHostsDoctorSnapshot(
  ssh: SshTransport,
  fleet: Fleet,
  hosts: readonly RemoteHost[],
): Promise<RemoteHostsDoctorSnapshot> {
  const remotes = hosts.filter(({ kind }) => kind === 'remote')
  // Every probe would fail for the same reason, so none is started. Without Remotes the client is
  // not needed and its absence goes unmentioned.
  if (remotes.length > 0 && !isExecutableFile(ssh.client)) return withoutClient(ssh.client, remotes)
  // A bounded probe turns its failure into a result, so one bad machine does not cost the report
  // the others.
  const [local, probes] = await Promise.all([
    localFindings(),
    Promise.all(remotes.map((host) => boundedProbe(ssh, fleet, host))),
  ])
  // Local findings give a warning at most, and the worst entry decides the row: ok, warning and
  // error together make an error.
  const severities = [
    ...local.map(({ ok }) => (ok ? 'ok' : 'warning')),
    ...probes.map(({ status }) => status),
  ]
  const browsers = hosts.filter((host) => hostHasCapability(host, 'browser'))
  const observations = remotes.map((host, index) => {
    // Probes stand in the order of the Remotes, whichever finished first, so the index pairs them.
    const { reachability, protocol, station, failure } = probes[index]!
    return { hostId: host.id, endpoint: host.sshEndpoint ?? '', reachability, protocol, station, failure }
  })
  const row: DoctorResult = {
    id: 'remote-hosts',
    label: 'Remote hosts',
    status: severities.includes('error') ? 'error' : severities.includes('warning') ? 'warning' : 'ok',
    detail: [
      ...local.map(({ detail }) => `local: ${detail}`),
      ...(remotes.length === 0 ? ['no remote ssh hosts configured'] : probes.map(({ detail }) => detail)),
    ].join(' · '),
    metadata: {
      trouble: remotes
        .flatMap(({ label }, index) => {
          const { status, failure } = probes[index]!
          // Only a Remote that was not reached has a failure to quote. One with mere warnings is
          // listed by its label.
          return status === 'ok' ? [] : [failure ? `${label}: ${failure}` : label]
        })
        .join(' · '),
      hostCount: String(hosts.length),
      remoteHostCount: String(remotes.length),
      hermesKeys: hosts
        .filter((host) => hostHasCapability(host, 'hermes'))
        .map(hermesKeyFor)
        .join(', '),
      browserHostCount: String(browsers.length),
      browserHostIds: browsers.map(({ id }) => id).join(', '),
    },
  }
  return { check: row, observations }
}

/**
 * The machines are unknown and not unreachable, because nobody has tried them.
 */
function withoutClient(client: string, remotes: readonly RemoteHost[]): RemoteHostsDoctorSnapshot {
  const failure = `OpenSSH client not executable at ${client} — install the client`
  return {
    check: { id: 'remote-hosts', label: 'Remote hosts', status: 'error', detail: failure },
    observations: remotes.map(({ id, sshEndpoint = '' }) => ({
      hostId: id,
      endpoint: sshEndpoint,
      reachability: 'unknown',
      failure,
    })),
  }
}

/**
 * The browser entry is a fixed statement and can never fail, while the two tools are really run.
 */
const localFindings = (): Promise<readonly Finding[]> =>
  Promise.all([{ ok: true, detail: 'browser capability declared' }, localTool('herdr'), localTool('hermes')])

async function localTool(tool: Tool): Promise<Finding> {
  const answer = await runCli(tool, versionArgs(tool), VERSION_TIMEOUT_MS)
  if (answer.ok) return { ok: true, detail: `${tool} ${firstLine(answer.stdout)}` }
  // An empty error becomes "not found", which the next line matches, so it ends in the advice to
  // install the tool. Any other failure, such as a timeout, keeps its own words.
  const why = answer.error || 'not found'
  const isMissing = /ENOENT|not found/i.test(why)
  const missing = `missing ${tool} on PATH — install the ${tool} CLI for this machine`
  return { ok: false, detail: isMissing ? missing : `${tool}: ${why}` }
}

async function remoteTool(ssh: SshTransport, host: RemoteHost, tool: Tool): Promise<Finding> {
  // Building the command is inside the try as well, so that a route that cannot be parsed becomes
  // a finding. A rejection would discard all that is known of a Remote already reached.
  try {
    const program = oneShot(parseHostSshRoute(host), remoteProductVersion(tool), { budget: 'status' })
    return { ok: true, detail: `${tool} ${firstLine((await ssh.run(program)).stdout)}` }
  } catch (error) {
    return { ok: false, detail: `${tool}: ${describeSshError(error)}` }
  }
}

const versionArgs = (tool: Tool) => [tool === 'herdr' ? '--version' : 'version']
/**
 * Trimming comes first, so "\n1.4\nbuilt today" gives "1.4". A tool that succeeds without a word
 * gives "ok".
 */
const firstLine = (text: string) => text.trim().split('\n', 1)[0] || 'ok'

async function boundedProbe(ssh: SshTransport, fleet: Fleet, host: RemoteHost): Promise<HostProbe> {
  const message = `${host.label}: probe timed out after ${HOST_PROBE_TOTAL_TIMEOUT_MS}ms`
  const probe = probeSshHost(ssh, fleet, host)
  // Only the waiting ends at the limit. The probe gets no signal to stop and may go on unheeded.
  return inTime(probe, HOST_PROBE_TOTAL_TIMEOUT_MS, () => new Error(message)).catch(() => ({
    status: 'error',
    detail: message,
    reachability: 'unreachable',
    failure: message,
  }))
}

async function probeSshHost(ssh: SshTransport, fleet: Fleet, host: RemoteHost): Promise<HostProbe> {
  const { id, label, sshEndpoint } = host
  // Reported as unknown, yet the direct test of an unenrolled machine needs an endpoint too, so
  // this text is what the operator gets.
  if (!sshEndpoint) {
    const failure = 'remote host missing endpoint'
    return { status: 'error', detail: `${id}: ${failure}`, reachability: 'unknown', failure }
  }
  let result: StationFleetResult
  // Ordinary failures come back as a result. What rejects is, for instance, the reading of the
  // enrolled targets before any worker is asked.
  try {
    result = await fleet.synchronize(id)
  } catch (error) {
    const failure = messageOf(error)
    return { status: 'error', detail: `${label}: ${failure}`, reachability: 'unreachable', failure }
  }
  if (!result.ok) return unavailable(label, result)

  const { remoteStatus, status } = result
  // Tools that the host does not declare are not looked for, so their absence is no warning.
  const tools = (['herdr', 'hermes'] as const).filter((tool) => host.capabilities.includes(tool))
  const findings = await Promise.all(tools.map((tool) => remoteTool(ssh, host, tool)))
  const { parts, problems } = judge(host, remoteStatus, status.protocol)
  // A tool that fails makes a warning of an otherwise good Remote, but does not outweigh a wrong
  // configuration.
  const severity = problems.error
    ? 'error'
    : problems.warning || findings.some(({ ok }) => !ok)
      ? 'warning'
      : 'ok'
  return {
    status: severity,
    detail: `${label} (${sshEndpoint}): ${[...parts, ...findings.map(({ detail }) => detail)].join(' · ')}`,
    reachability: 'reachable',
    station: remoteStatus,
    ...(status.protocol && { protocol: status.protocol }),
  }
}

/**
 * Reasons that are not listed count as unreachable. The unknown of a machine that is not enrolled
 * is what sends the single test to the machine itself.
 */
const REACHABILITY: Partial<Record<StationFleetPeerUnavailable['reason'], HostProbe['reachability']>> = {
  'update-required': 'reachable',
  'not-enrolled': 'unknown',
}

/** A machine that answers, and is not what this Ruvoded Center knows, needs no better line. */
const STEPS: Partial<Record<StationPropagationInvariantError['reason'], HostStep>> = {
  'remote-configuration-required': 'configure',
  'command-center-mismatch': 'release',
  'remote-restored': 'renew',
}

/** What the operator can do for a machine that answers. */
export function stepAfter(error: StationFleetPeerUnavailable): HostStep | undefined {
  // The order matters. A machine set up anew comes from the worker without a cause and is known by
  // its reason alone, and a full disk is looked for before the cause is told apart by its class.
  const { reason, cause } = error
  if (reason === 'set-up-anew') return 'configure'
  if (cannotWrite(error)) return 'make-room'
  // The exchange error only says that no session came about. Its own cause holds what was met at
  // the door.
  if (cause instanceof StationPeerExchangeError) return stepAtDoor(cause.cause)
  // A command-center-mismatch leads to release, for example, while database-unavailable has no
  // entry and so no step.
  return cause instanceof StationPropagationInvariantError ? STEPS[cause.reason] : undefined
}

function unavailable(
  label: string,
  { error, status }: Extract<StationFleetResult, { ok: false }>,
): HostProbe {
  const { reason } = error
  const text = describeFleetFailure(error)
  const next = stepAfter(error)
  // Having a step proves that the machine answered, so it outranks the table: a failed
  // synchronization is unreachable without a step and reachable with one. The status is absent
  // when the supervisor refused before asking a worker.
  return {
    status: reason === 'update-required' ? 'warning' : 'error',
    detail: `${label}: ${text}`,
    failure: text,
    reachability: next ? 'reachable' : (REACHABILITY[reason] ?? 'unreachable'),
    ...(next && { next }),
    ...(status?.protocol && { protocol: status.protocol }),
  }
}

/** What a connected Remote says of itself, and what is not as it should be. */
function judge(host: RemoteHost, remote: StatusResponse, protocol: HostConnectionResult['protocol']) {
  const { configuration, readiness, projection } = remote
  // Both flags may be set at once, and the caller lets the error win.
  const problems = { error: false, warning: false }
  const parts = [`Station API ${remote.state}`, `installation ${remote.installationId}`]
  if (protocol) {
    const { negotiatedProtocol, compatibility, legacy } = protocol
    parts.push(`protocol ${negotiatedProtocol} ${compatibility}${legacy ? ' · legacy preface' : ''}`)
    // The old preface is recorded as compatible with protocol 2, so the legacy flag has to be
    // checked separately to get a warning.
    if (legacy || compatibility === 'deprecated') problems.warning = true
  }
  if (!configuration) {
    parts.push('configuration absent')
    problems.warning = true
  } else {
    parts.push(`role ${configuration.role} · hostId ${configuration.hostId}`)
    // Either difference is an error: the station is no Remote, or it believes itself to be another
    // host than the one registered here.
    if (configuration.role !== 'remote' || configuration.hostId !== host.id) {
      parts.push(`registered host ${host.id} does not match Station configuration`)
      problems.error = true
    }
  }
  // Looks at all values of the readiness, also at any that the line below does not print.
  if (Object.values(readiness).includes(false)) problems.warning = true
  const { database, workControl, simulation } = readiness
  parts.push(`readiness database=${database} work=${workControl} simulation=${simulation}`)
  // A Remote without a projection merely lacks this part and is not marked down for it.
  if (projection) parts.push(`projection ${projection.generation}`)
  if (host.capabilities.includes('browser')) parts.push('browser capability declared')
  return { parts, problems }
}
