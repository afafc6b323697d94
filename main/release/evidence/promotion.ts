/*
 * Checks that a promotion receipt speaks about exactly the release that the signed manifest
 * describes. The member sets are checked first, so a surplus or missing field throws before any
 * value is read. The values are then compared with the manifest, and any difference throws.
 * Nothing is returned: coming back without an error is the whole result.
 */
import { holds, must, requireInteger, requireMembers } from '../field-rules.ts'
import type { Fields } from '../field-rules.ts'
import type { LinuxReleaseManifest } from '../manifest.ts'
import { signedFile } from './signed-file.ts'

/** Says which checks the release has passed. It never grants the release itself. */
export function validatePromotionReceipt(receipt: Fields, manifest: LinuxReleaseManifest): void {
  const promotion = requireMembers(receipt, 'release promotion receipt', [
    'schema',
    'ok',
    'publishable',
    'releaseAuthorization',
    'sourceCommit',
    'qualifications',
    'ciEvidence',
    'stationQualification',
    'package',
    'workflowRun',
  ])
  const { ciEvidence, stationQualification } = promotion
  const qualifications = requireMembers(promotion.qualifications, 'release qualifications', [
    'macosVerification',
    'ubuntu2404X64Package',
  ])
  const ci = requireMembers(ciEvidence, 'promotion CI evidence', ['file', 'sha256'])
  const station = requireMembers(stationQualification, 'promotion Station qualification', ['file', 'sha256'])
  const promoted = requireMembers(promotion.package, 'promotion package', ['file', 'bytes', 'sha256'])
  const run = requireMembers(promotion.workflowRun, 'promotion workflow run', [
    'repository',
    'runId',
    'runAttempt',
  ])

  // The receipt repeats the name and hash of two evidence files. Both are compared with the
  // manifest's own entries, and signedFile throws if the manifest does not list one.
  const signedCi = signedFile(manifest, 'ci-evidence-manifest.json')
  const signedStation = signedFile(manifest, 'station-qualification-receipt.json')
  const { file, bytes, sha256 } = manifest.package
  // A receipt that claims to be publishable or to have granted the release is refused, since only
  // false and 'not-granted' match.
  must(
    holds(promotion, {
      schema: 'orlend/release-promotion-gate/v2',
      ok: true,
      publishable: false,
      releaseAuthorization: 'not-granted',
      sourceCommit: manifest.source.revision,
    }) &&
      holds(qualifications, { macosVerification: 'passed', ubuntu2404X64Package: 'passed' }) &&
      holds(ci, { file: signedCi.file, sha256: signedCi.sha256 }) &&
      holds(station, { file: signedStation.file, sha256: signedStation.sha256 }) &&
      holds(promoted, { file, bytes, sha256 }) &&
      typeof run.repository === 'string' &&
      /^[\w.-]+\/[\w.-]+$/.test(run.repository),
    'promotion receipt does not bind the signed release',
  )
  // The manifest holds no run to compare with, so these two need only be whole numbers from 1 up.
  requireInteger(run.runId, 'promotion workflow run ID')
  requireInteger(run.runAttempt, 'promotion workflow run attempt')
}
