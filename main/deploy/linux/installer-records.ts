/*
 * Describes the two requests the installer takes and the four receipts it gives, with strict
 * decoders for both. The `kind` of a request and the `state` of a receipt select the decoder.
 * `root-armed` carries a challenge that `prepare`, `root-ready`, `commit` and `ready` all have a
 * field for, and `prepare` brings the transaction and its files, which `commit` refers to by
 * digest. Rules that span several fields, such as file sizes against the total or the fence
 * against its receipt, are checked in addition to the single fields.
 */
import {
  choice,
  exactly,
  Fault,
  matching,
  nullable,
  oneOf,
  record,
  rule,
  sha256,
} from '../../../shared/work/strict-decoder.ts'
import type { Decoder } from '../../../shared/work/strict-decoder.ts'
import { decodeLinuxReleaseFence } from '../../terminal/index.ts'
import type { LinuxReleaseFence } from '../../terminal/index.ts'
import {
  checkFiles,
  encoder,
  files,
  hex32,
  host,
  posixId,
  target,
  totalBytes,
  version,
  whole,
} from './release-records.ts'
import type { ReleaseCandidate, ReleaseFile, ReleaseTarget } from './release-records.ts'

/** What is said to and by the installer, which runs as root on the other machine. */
export const LINUX_RELEASE_INSTALLER_PROTOCOL = 'orlend/linux-release-installer/v3'
/**
 * Differs from the name used in requests, so a request that is sent back can't pass for a receipt.
 */
export const LINUX_RELEASE_INSTALLER_RECEIPT = 'orlend/linux-release-installer-receipt/v3'

/** How far an earlier transaction had come. */
export const LINUX_RELEASE_INSTALLER_JOURNAL_PHASES = [
  'fence-intent',
  'fence-prepared',
  'fence-published',
  'fence-acknowledged',
  'prepared',
  'incumbent-quarantine-started',
  'incumbent-quarantined',
  'state-preflight-started',
  'state-preflight-passed',
  'dpkg-started',
  'dpkg-installed',
  'activation-started',
  'verified',
  'aborted-acknowledged',
  'aborted-fence-clear-started',
  'aborted-fence-cleared',
  'postrestart-acknowledged',
  'fence-clear-started',
  'fence-cleared',
] as const

/**
 * Carries everything the installer has to know of the release before it answers with `root-ready`:
 * who it is for, its digests, and each file with its size.
 */
interface Prepare {
  readonly schema: typeof LINUX_RELEASE_INSTALLER_PROTOCOL
  readonly kind: 'prepare'
  readonly transactionId: string
  readonly providerNonce: string
  readonly bridgeNonce: string
  readonly helperChallenge: string
  readonly target: ReleaseTarget
  readonly candidate: ReleaseCandidate
  readonly totalBytes: number
  readonly files: readonly ReleaseFile[]
}

/**
 * Sends no target, candidate or files a second time. The fence id and the inventory digest say
 * which prepared release is meant, and the ids and nonces say in which exchange.
 */
interface Commit {
  readonly schema: typeof LINUX_RELEASE_INSTALLER_PROTOCOL
  readonly kind: 'commit'
  readonly transactionId: string
  readonly providerNonce: string
  readonly bridgeNonce: string
  readonly helperChallenge: string
  readonly fenceId: string
  readonly inventorySha256: string
}

type Operation = 'install' | 'adopt'

/** The password was accepted. */
export interface RootArmed {
  readonly schema: typeof LINUX_RELEASE_INSTALLER_RECEIPT
  readonly ok: true
  readonly state: 'root-armed'
  readonly helperChallenge: string
  /**
   * The station is left out at this point; it appears in the target of `prepare` and `root-ready`.
   */
  readonly target: Omit<ReleaseTarget, 'stationId'>
  readonly machineIdSha256: string
  readonly bootId: string
}

/** Everything is checked, nothing is changed yet. */
export interface RootReady {
  readonly schema: typeof LINUX_RELEASE_INSTALLER_RECEIPT
  readonly ok: true
  readonly state: 'root-ready'
  readonly transactionId: string
  readonly providerNonce: string
  readonly bridgeNonce: string
  readonly helperChallenge: string
  readonly target: ReleaseTarget
  readonly candidate: ReleaseCandidate
  readonly fence: LinuxReleaseFence
  readonly machineIdSha256: string
  readonly bootId: string
  readonly operation: Operation
  readonly fromVersion: string | null
  readonly currentVersion: string | null
  /** An unfinished transaction, which this one brings to its end. */
  readonly journalPredecessor: {
    /**
     * The id of the earlier transaction, not the one in the receipt's own `transactionId`.
     */
    readonly transactionId: string
    readonly operation: Operation
    /**
     * Taken from the list of phases that the decoder uses too, so a phase added there is known to
     * both.
     */
    readonly phase: (typeof LINUX_RELEASE_INSTALLER_JOURNAL_PHASES)[number]
  } | null
  /**
   * The type allows a number, but the decoder admits 0 alone: a receipt that counts even one
   * active terminal session is not a valid `root-ready`.
   */
  readonly maintenance: { readonly activeTerminalSessions: number; readonly observationId: string }
  readonly totalBytes: number
}

/** The new version runs. */
export interface InstallerReady {
  readonly schema: typeof LINUX_RELEASE_INSTALLER_RECEIPT
  readonly ok: true
  readonly state: 'ready'
  readonly transactionId: string
  readonly providerNonce: string
  readonly bridgeNonce: string
  readonly helperChallenge: string
  readonly fenceId: string
  readonly inventorySha256: string
  readonly operation: Operation
  readonly fromVersion: string | null
  /**
   * Must equal `readiness.packageVersion`. A receipt that names 1.4.0 here and 1.3.9 there is
   * rejected, as the version found running would not be the one installed.
   */
  readonly toVersion: string
  readonly manifestSha256: string
  readonly debSha256: string
  readonly sourceRevision: string
  readonly recoveredTransactionId: string | null
  readonly readiness: {
    readonly state: 'ready'
    readonly generation: string
    readonly packageVersion: string
    readonly receiptSha256: string
  }
}

/**
 * Reason and advice come from closed lists, and there is no field for free text. A code or action
 * added here has to be added to the decoder below as well.
 */
export interface InstallerRefusal {
  readonly schema: typeof LINUX_RELEASE_INSTALLER_RECEIPT
  readonly ok: false
  readonly state: 'refused'
  readonly code:
    | 'identity'
    | 'protocol'
    | 'busy'
    | 'unsafe-state'
    | 'verification'
    | 'policy'
    | 'install-failed'
    | 'internal'
  /**
   * Null where no transaction can be named, as the id first arrives with `prepare`.
   */
  readonly transactionId: string | null
  readonly action:
    | 'invoke-with-fixed-sudo-command'
    | 'send-a-new-bounded-frame'
    | 'retry-after-current-installer'
    | 'repair-root-installer-state-manually'
    | 'obtain-a-valid-signed-release'
    | 'repair-installed-package-manually'
}

/**
 * `state` tells the four apart, and `ok` is false for the refusal alone.
 */
export type InstallerReceipt = RootArmed | RootReady | InstallerReady | InstallerRefusal

/** Not in the order in which the bridge says it. */
const candidate = record<ReleaseCandidate>({
  version,
  debSha256: sha256,
  manifestSha256: sha256,
  inventorySha256: sha256,
})

const requestSchema = oneOf(LINUX_RELEASE_INSTALLER_PROTOCOL)
const receiptSchema = oneOf(LINUX_RELEASE_INSTALLER_RECEIPT)
const operation = oneOf('install', 'adopt')
/**
 * Three middle groups make the usual 8-4-4-4-12 digits. Capital letters are refused, which matters
 * because the value is later compared with the fence's as plain text.
 */
const bootId = matching(/^[0-9a-f]{8}-(?:[0-9a-f]{4}-){3}[0-9a-f]{12}$/, 'a UUID')

/**
 * Wraps a decoder that reports failure by a falsy return. Without the throw, that return would
 * enter the receipt as if it were a decoded fence.
 */
const fence: Decoder<LinuxReleaseFence> = (value) => {
  const decoded = decodeLinuxReleaseFence(value)
  if (!decoded) throw new Fault('is not a release fence')
  return decoded
}

/**
 * An unknown `kind` matches neither entry and is rejected. For `prepare`, the files are checked
 * against the total size; `commit` has no files and needs no such rule.
 */
export const decodeLinuxReleaseInstallerRequest = choice<Prepare | Commit, 'kind'>('kind', {
  prepare: record<Prepare>(
    {
      schema: requestSchema,
      kind: oneOf('prepare'),
      transactionId: hex32,
      providerNonce: hex32,
      bridgeNonce: hex32,
      helperChallenge: hex32,
      target,
      candidate,
      totalBytes,
      files,
    },
    (request) => checkFiles(request.files, request.totalBytes),
  ),
  commit: record<Commit>({
    schema: requestSchema,
    kind: oneOf('commit'),
    transactionId: hex32,
    providerNonce: hex32,
    bridgeNonce: hex32,
    helperChallenge: hex32,
    fenceId: hex32,
    inventorySha256: sha256,
  }),
})
/**
 * Built from the choice, so this one encoder serves both `prepare` and `commit`.
 */
export const encodeLinuxReleaseInstallerRequest = encoder(decodeLinuxReleaseInstallerRequest)

/**
 * The literal `ok` of each entry ties it to the state: a `ready` with `ok` false or a `refused`
 * with `ok` true doesn't decode. `root-ready` and `ready` have a further rule across their fields,
 * while the other two are checked field by field.
 */
export const decodeLinuxReleaseInstallerReceipt = choice<InstallerReceipt, 'state'>('state', {
  'root-armed': record<RootArmed>({
    schema: receiptSchema,
    ok: exactly(true),
    state: oneOf('root-armed'),
    helperChallenge: hex32,
    target: record<RootArmed['target']>({ uid: posixId, gid: posixId, host }),
    machineIdSha256: sha256,
    bootId,
  }),
  'root-ready': record<RootReady>(
    {
      schema: receiptSchema,
      ok: exactly(true),
      state: oneOf('root-ready'),
      transactionId: hex32,
      providerNonce: hex32,
      bridgeNonce: hex32,
      helperChallenge: hex32,
      target,
      candidate,
      fence,
      machineIdSha256: sha256,
      bootId,
      operation,
      fromVersion: nullable(version),
      currentVersion: nullable(version),
      journalPredecessor: nullable(
        record<NonNullable<RootReady['journalPredecessor']>>({
          transactionId: hex32,
          operation,
          phase: oneOf(...LINUX_RELEASE_INSTALLER_JOURNAL_PHASES),
        }),
      ),
      maintenance: record<RootReady['maintenance']>({
        activeTerminalSessions: whole(0, 0),
        observationId: matching(/^tm_[0-9a-f]{16}$/, 'an observation'),
      }),
      totalBytes,
    },
    (receipt) => rule(fenceIsOf(receipt), 'installer root-ready receipt is inconsistent'),
  ),
  ready: record<InstallerReady>(
    {
      schema: receiptSchema,
      ok: exactly(true),
      state: oneOf('ready'),
      transactionId: hex32,
      providerNonce: hex32,
      bridgeNonce: hex32,
      helperChallenge: hex32,
      fenceId: hex32,
      inventorySha256: sha256,
      operation,
      fromVersion: nullable(version),
      toVersion: version,
      manifestSha256: sha256,
      debSha256: sha256,
      sourceRevision: matching(/^[0-9a-f]{40}$/, 'a source revision'),
      recoveredTransactionId: nullable(hex32),
      readiness: record<InstallerReady['readiness']>({
        state: oneOf('ready'),
        generation: hex32,
        packageVersion: version,
        receiptSha256: sha256,
      }),
    },
    ({ readiness, toVersion }) =>
      rule(readiness.packageVersion === toVersion, 'installer final readiness version is inconsistent'),
  ),
  refused: record<InstallerRefusal>({
    schema: receiptSchema,
    ok: exactly(false),
    state: oneOf('refused'),
    code: oneOf(
      'identity',
      'protocol',
      'busy',
      'unsafe-state',
      'verification',
      'policy',
      'install-failed',
      'internal',
    ),
    transactionId: nullable(hex32),
    action: oneOf(
      'invoke-with-fixed-sudo-command',
      'send-a-new-bounded-frame',
      'retry-after-current-installer',
      'repair-root-installer-state-manually',
      'obtain-a-valid-signed-release',
      'repair-installed-package-manually',
    ),
  }),
})

/**
 * Covers all four receipts, as the decoder it is built from does.
 */
export const encodeLinuxReleaseInstallerReceipt = encoder(decodeLinuxReleaseInstallerReceipt)

/**
 * A fence can be well formed and still belong to another transaction, user or boot. The values
 * that receipt and fence both state must therefore agree: a target uid of 1000 with a fence for
 * 1001 makes the receipt invalid. The fence's `candidateDigest` is compared with the digest of the
 * inventory, not with that of the manifest or the package.
 */
function fenceIsOf(receipt: RootReady): boolean {
  const { fence, target, candidate, transactionId, operation, machineIdSha256, bootId } = receipt
  return (
    fence.transactionId === transactionId &&
    fence.operation === operation &&
    fence.targetUid === target.uid &&
    fence.targetGid === target.gid &&
    fence.stationId === target.stationId &&
    fence.machineIdSha256 === machineIdSha256 &&
    fence.bootId === bootId &&
    fence.candidateDigest === candidate.inventorySha256
  )
}
