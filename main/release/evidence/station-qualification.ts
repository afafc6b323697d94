/*
 * Decides whether a qualification run between two installations counts for this release. The
 * receipt is first decoded against a strict shape, then checked for agreement with itself, then
 * compared with the signed manifest: its witnesses, its completion time and its package, versions
 * and platforms. The order matters, because the later steps read typed values that only the
 * decoder has established. The types are derived from the decoders, so a change to a decoder
 * changes the type that the checks see.
 */
import { installationId } from '../../../shared/work/decoders.ts'
import {
  boundedText,
  decode,
  exactly,
  Fault,
  matching,
  oneOf,
  record,
  sha256,
} from '../../../shared/work/strict-decoder.ts'
import type { Decoder } from '../../../shared/work/strict-decoder.ts'
import { negotiateStationProtocol, stationProtocolSupport } from '../../station/index.ts'
import { routeCursor } from '../../records/index.ts'
import type { RouteCursor } from '../../records/index.ts'
import { holds, must, requireIsoTimestamp } from '../field-rules.ts'
import type { Fields } from '../field-rules.ts'
import { LINUX_RELEASE_CLOCK_SKEW_MS, LINUX_RELEASE_TARGET } from '../manifest.ts'
import type { LinuxReleaseManifest } from '../manifest.ts'

/** An operator has run this very package between two installations, and each step left a witness. */
export function validateStationQualificationReceipt(receipt: Fields, manifest: LinuxReleaseManifest): void {
  const decoded = decode(passedQualification, receipt)
  // The value exists only on a successful decode, so ok is tested first. After this call the
  // compiler also knows that decoded.value is there.
  must(
    decoded.ok && isConsistent(decoded.value),
    'release requires passed two-installation Station qualification',
  )
  const qualification = decoded.value
  // Each witness must match one manifest entry in name, kind and hash together. A file that is
  // signed under another kind does not count.
  for (const { file, evidenceSha256 } of witnessesOf(qualification)) {
    const signed = manifest.files.some((entry) =>
      holds(entry, { file, kind: 'station-qualification-evidence', sha256: evidenceSha256 }),
    )
    must(signed, 'Station qualification witness does not bind signed operator evidence')
  }
  // The decoder has only bounded the length of this text. It must be a real timestamp before
  // bindsRelease compares it with the release time.
  requireIsoTimestamp(qualification.completedAt, 'Station qualification completion time')
  must(
    bindsRelease(qualification, manifest),
    'two-installation Station qualification does not bind the signed release',
  )
}

/**
 * Takes the value type out of a decoder type, which lets the types below follow the decoders
 * without being written twice.
 */
type Decoded<D> = D extends Decoder<infer T> ? T : never

/** A record whose type follows from its members. */
const exact = <Members extends Readonly<Record<string, (value: unknown) => unknown>>>(members: Members) =>
  record<{ readonly [Name in keyof Members]: Decoded<Members[Name]> }>(members as never)

/**
 * One to 180 characters without a slash, backslash or control character. The lookahead refuses
 * just "." and "..", so a name such as "..a" still passes.
 */
const fileName = matching(/^(?!\.{1,2}$)[^/\\\u0000-\u001f\u007f]{1,180}$/, 'a file name')
const shortText = boundedText(1, 64)
/**
 * Starts with a letter or digit and has at most 64 characters; dots are allowed so that a version
 * such as 24.04 fits.
 */
const platformWord = matching(/^[A-Za-z0-9][\w.-]{0,63}$/, 'a word')

/**
 * The time of observation is bounded in length but is not parsed as a time.
 */
const witness = exact({ file: fileName, evidenceSha256: sha256, observedAt: shortText })
type Witness = Decoded<typeof witness>

const installation = exact({
  installationId,
  appVersion: shortText,
  nativePlatform: exact({
    os: platformWord,
    distribution: platformWord,
    version: platformWord,
    architecture: platformWord,
  }),
})

/** What each end has received of the other, and what the other says that it has. */
const convergence = exact({
  commandCenterReceived: routeCursor,
  remoteAcknowledgedByCommandCenter: routeCursor,
  remoteReceived: routeCursor,
  commandCenterAcknowledgedByRemote: routeCursor,
})

/**
 * Accepts the number 2 and nothing else. As bindsRelease compares it with the manifest's preferred
 * protocol, a manifest that prefers another number cannot be qualified by such a receipt.
 */
const baselineProtocol: Decoder<number> = (value) => {
  if (value !== 2) throw new Fault('expected 2')
  return value
}

const witnessed = exact({ witness })
const healthy = exact({ status: oneOf('ok'), witness })

/**
 * Most phases need only a witness. Where a phase also states an outcome, one value is accepted, so
 * a run that ended otherwise already fails to decode.
 */
const passedQualification = exact({
  schema: oneOf('orlend/station-two-installation-qualification/v1'),
  ok: exactly(true),
  sourceCommit: matching(/^[0-9a-f]{40}$/, '40 lowercase hex digits'),
  package: exact({ file: fileName, sha256 }),
  stationProtocol: baselineProtocol,
  installations: exact({ commandCenter: installation, remote: installation }),
  phases: exact({
    pair: witnessed,
    configure: witnessed,
    project: witnessed,
    report: exact({ witness, convergence }),
    status: witnessed,
    commandCenterOfflineClaimedTask: exact({
      witness,
      taskId: boundedText(1, 256),
      advancedState: oneOf('completed'),
    }),
    projectResponseRetry: exact({
      interruptionWitness: witness,
      retryWitness: witness,
      outcome: oneOf('idempotent'),
    }),
    reportResponseRetry: exact({ interruptionWitness: witness, retryWitness: witness, convergence }),
    doctor: exact({ commandCenter: healthy, remote: healthy }),
    syntheticNoOverlap: exact({
      synthetic: exactly(true),
      witness,
      commandCenterSupport: stationProtocolSupport,
      remoteSupport: stationProtocolSupport,
      outcome: oneOf('update-required'),
    }),
  }),
  completedAt: shortText,
})
type Qualification = Decoded<typeof passedQualification>

/**
 * Written out by hand: a witness that is added to the phases must be added here too, or it is
 * never compared with the signed files. The retry phases and the doctor phase give two each.
 */
const witnessesOf = ({ phases }: Qualification): readonly Witness[] => [
  phases.pair.witness,
  phases.configure.witness,
  phases.project.witness,
  phases.report.witness,
  phases.status.witness,
  phases.commandCenterOfflineClaimedTask.witness,
  phases.projectResponseRetry.interruptionWitness,
  phases.projectResponseRetry.retryWitness,
  phases.reportResponseRetry.interruptionWitness,
  phases.reportResponseRetry.retryWitness,
  phases.doctor.commandCenter.witness,
  phases.doctor.remote.witness,
  phases.syntheticNoOverlap.witness,
]

/**
 * Checks what the shape alone cannot show: relations between values in different places of the
 * receipt.
 */
function isConsistent({ installations, phases }: Qualification): boolean {
  const commandCenter = installations.commandCenter.installationId
  const remote = installations.remote.installationId
  const { commandCenterSupport, remoteSupport } = phases.syntheticNoOverlap

  // What one end received must come from the other end, and must agree with what that other end
  // holds as acknowledged. So commandCenterReceived needs the remote's id as its eventHome, while
  // the entity itself may be at home on either side.
  const converged = (received: RouteCursor, acknowledged: RouteCursor, origin: string) =>
    received.eventHome === origin &&
    [commandCenter, remote].includes(received.entityHome) &&
    holds(received, acknowledged)

  // Equal ids would mean one installation talking to itself. The last condition negotiates again
  // with the two recorded supports, so 'update-required' is accepted only where they really have
  // no protocol in common.
  return (
    commandCenter !== remote &&
    [phases.report.convergence, phases.reportResponseRetry.convergence].every(
      (ends) =>
        converged(ends.commandCenterReceived, ends.remoteAcknowledgedByCommandCenter, remote) &&
        converged(ends.remoteReceived, ends.commandCenterAcknowledgedByRemote, commandCenter),
    ) &&
    negotiateStationProtocol(commandCenterSupport, remoteSupport)._tag === 'no-common'
  )
}

function bindsRelease(qualification: Qualification, manifest: LinuxReleaseManifest): boolean {
  const { commandCenter, remote } = qualification.installations
  // The target says distributionVersion where an installation says version, so it is renamed here
  // for the comparison by member name.
  const { os, distribution, distributionVersion: version, architecture } = LINUX_RELEASE_TARGET
  const releaseTarget = { os, distribution, version, architecture }
  const center = commandCenter.nativePlatform
  // The command center may run on a Mac of either architecture, whatever its system version. The
  // remote gets no such choice and must match the release target.
  const isMac =
    holds(center, { os: 'darwin', distribution: 'macos' }) && ['arm64', 'x64'].includes(center.architecture)
  // The run may end at most five minutes after the release was created, to allow for differing
  // clocks. With a release at 12:00:00, completion at 12:05:00 passes and one millisecond later
  // fails.
  return (
    qualification.sourceCommit === manifest.source.revision &&
    holds(qualification.package, { file: manifest.package.file, sha256: manifest.package.sha256 }) &&
    qualification.stationProtocol === manifest.stationProtocol.preferred &&
    [commandCenter, remote].every(({ appVersion }) => appVersion === manifest.release.version) &&
    holds(remote.nativePlatform, releaseTarget) &&
    (isMac || holds(center, releaseTarget)) &&
    Date.parse(qualification.completedAt) <=
      Date.parse(manifest.release.createdAt) + LINUX_RELEASE_CLOCK_SKEW_MS
  )
}
