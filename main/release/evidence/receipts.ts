/*
 * Picks the check for an evidence file by its name, parses the text as JSON and throws unless the
 * receipt fits the signed manifest. The small receipts are checked here, while the larger ones go
 * to validators in neighbouring modules through the same table. The checks return nothing and
 * signal refusal by throwing, so a receipt is handed back only after its check has passed. The
 * source revision receipt has its own entry point, because it is compared with its text as well as
 * its values.
 */
import { releaseJson } from '../release-json.ts'
import { holds, must, requireMembers, requireRecord, sameJsonText } from '../field-rules.ts'
import type { Fields } from '../field-rules.ts'
import type { LinuxReleaseManifest } from '../manifest.ts'
import { EVIDENCE_TARGET, validateCiEvidenceManifest } from './ci-evidence.ts'
import { validatePromotionReceipt } from './promotion.ts'
import { validateStationQualificationReceipt } from './station-qualification.ts'
import { validateDependencyLicenseInventory, validateSbom } from './supply-chain.ts'

/**
 * Keys are exact file names. The licence inventory needs only the revision, so a small wrapper
 * picks it from the manifest to fit the common signature.
 */
const CHECKS: ReadonlyMap<string, (receipt: Fields, manifest: LinuxReleaseManifest) => void> = new Map([
  ['build-receipt.json', validateBuildReceipt],
  ['test-receipt.json', validateTestReceipt],
  ['package-audit.json', validatePackageAudit],
  ['packaged-pty-smoke.json', validatePtySmoke],
  ['packaged-runtime-smoke.json', validateRuntimeSmoke],
  ['ci-evidence-manifest.json', validateCiEvidenceManifest],
  ['station-qualification-receipt.json', validateStationQualificationReceipt],
  ['release-promotion-receipt.json', validatePromotionReceipt],
  [
    'dependency-license-inventory.json',
    (receipt, manifest) => validateDependencyLicenseInventory(receipt, manifest.source.revision),
  ],
  ['sbom.cdx.json', validateSbom],
])

/** The receipt in the text. Nothing for a file that is not a receipt. */
export function validateEvidenceReceipt(
  file: string,
  text: string,
  manifest: LinuxReleaseManifest,
): Fields | undefined {
  const check = CHECKS.get(file)
  // Undefined means that no check is known for this name, not that the content was refused;
  // refusal is always an exception.
  if (check === undefined) return undefined
  const receipt = parseEvidenceJson(text, file)
  check(receipt, manifest)
  return receipt
}

function parseEvidenceJson(text: string, label: string): Fields {
  // Stays undefined when parsing fails, so broken JSON ends in the same "malformed" error as an
  // array, a number or null.
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch {
    // The check below refuses it, as it does every value that is no record.
  }
  return requireRecord(value, label)
}

export function validateSourceRevisionReceipt(text: string, revision: string): void {
  const label = 'source revision receipt'
  const receipt = requireMembers(parseEvidenceJson(text, label), label, ['schema', 'revision'])
  // Equal values are not enough: the text must also be exactly what releaseJson writes for them. A
  // member given twice, for example, parses to one value but no longer reproduces the text.
  const exact =
    holds(receipt, { schema: 'orlend/source-revision/v1', revision }) && releaseJson(receipt) === text
  must(exact, 'source revision receipt mismatch')
}

/**
 * Gives false for a target with other values, but throws when the target is no record at all.
 */
const hasReleaseTarget = (value: unknown): boolean =>
  holds(requireRecord(value, 'release evidence target'), EVIDENCE_TARGET)

/**
 * Looks only at the schema, the target and the commit; further members of the receipt may hold
 * anything.
 */
function validateBuildReceipt(receipt: Fields, manifest: LinuxReleaseManifest): void {
  const source = requireRecord(receipt.source, 'build receipt source')
  must(
    receipt.schema === 'orlend/linux-ci-inventory/v1' &&
      hasReleaseTarget(receipt.target) &&
      source.commit === manifest.source.revision,
    'build receipt does not match the signed release',
  )
}

/** In the order in which they run. */
export const REQUIRED_CI_GATES = [
  'frozen-install',
  'target-inventory',
  'typecheck',
  'complete-unit-suite',
  'shell-and-cli-compile',
  'native-package',
  'package-audit',
  'deb-install',
  'packaged-pty-smoke',
  'packaged-runtime-smoke',
]

function validateTestReceipt(receipt: Fields): void {
  // A missing or malformed list becomes an empty one, which then fails the comparison with
  // REQUIRED_CI_GATES below.
  const gates = Array.isArray(receipt.gates) ? receipt.gates : []
  const names = gates.map((value) => {
    const { name, status } = requireRecord(value, 'test gate')
    // One gate that has not passed refuses the receipt at once, before the list as a whole is
    // compared.
    must(status === 'passed' && typeof name === 'string', 'release test receipt contains a failed gate')
    return name
  })
  // The names are compared as JSON text, so a gate that is left out, repeated, added or moved
  // refuses the receipt. A new gate must therefore stand at the same place in REQUIRED_CI_GATES
  // and in the receipt.
  must(
    holds(receipt, { schema: 'orlend/linux-ci-test-receipt/v1', ok: true }) &&
      hasReleaseTarget(receipt.target) &&
      sameJsonText(names, REQUIRED_CI_GATES),
    'test receipt does not prove every release gate',
  )
}

function validatePackageAudit(receipt: Fields, { release }: LinuxReleaseManifest): void {
  // Only the version comes from the manifest. The other values are fixed and are compared
  // strictly, so the mode must be the string '0755' and not a number.
  const audited = {
    ok: true,
    package: 'orlend',
    version: release.version,
    architecture: 'amd64',
    chromeSandboxMode: '0755',
    appArmor: 'userns',
  }
  must(holds(receipt, audited), 'package audit receipt does not match the signed deb')
}

/**
 * Both smoke receipts must show this ending, so it is spread into each list of expected values.
 */
const CLEAN_END = { cleanShutdown: true, tempRootRemoved: true }

function validatePtySmoke(receipt: Fields): void {
  const qualified = { ok: true, backend: 'pty', packagedPlacement: true, ...CLEAN_END }
  must(holds(receipt, qualified), 'packaged PTY receipt is not release-qualified')
}

function validateRuntimeSmoke(receipt: Fields): void {
  const sandbox = requireRecord(receipt.rendererSandbox, 'renderer sandbox receipt')
  const qualified = {
    ok: true,
    display: 'xvfb',
    workCli: 'ok',
    browserCli: 'ok',
    appArmor: 'orlend',
    tcpListeners: 0,
    debugAuthority: false,
    secretBearingOutput: false,
    ...CLEAN_END,
  }
  // At least one renderer must have been seen: with a count of 0 the two sandbox flags would
  // describe no process.
  const sandboxed =
    holds(sandbox, { noNewPrivs: true, seccomp: true }) &&
    Number.isSafeInteger(sandbox.renderers) &&
    (sandbox.renderers as number) >= 1
  must(holds(receipt, qualified) && sandboxed, 'packaged runtime receipt is not release-qualified')
}
