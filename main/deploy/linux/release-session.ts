/*
 * Holds one release conversation over an SSH lease, in a fixed order of writes and awaited
 * answers. `converse` sends the stage request and the bytes of the files, then the password, then
 * the prepare and commit requests, and reads an answer before each next step. The bridge nonce,
 * the helper challenge and the fence id are learned from answers and carried into later requests
 * and comparisons. A refusal before the commit becomes an outcome once the bridge's cleanup record
 * has been checked; an answer that does not fit throws.
 */
import { isDeepStrictEqual } from 'node:util'
import { deploymentStream } from '../../ssh/index.ts'
import type { RemoteCommand, SshLease, SshRoute, SshTransport } from '../../ssh/index.ts'
import type { Decoder } from '../../../shared/work/strict-decoder.ts'
import type { LinuxArtifactAdmission } from './artifact.ts'
import {
  decodeLinuxReleaseBridgeAuthArmed,
  encodeLinuxReleaseBridgeStageRequest,
  decodeLinuxReleaseBridgeStageCleared,
} from './bridge-records.ts'
import type { AuthArmed, StageCleared, StageRequest } from './bridge-records.ts'
import {
  encodeLinuxReleaseInstallerRequest,
  decodeLinuxReleaseInstallerReceipt,
  LINUX_RELEASE_INSTALLER_PROTOCOL,
} from './installer-records.ts'
import type { InstallerReady, InstallerRefusal, RootArmed, RootReady } from './installer-records.ts'
import { readRecord } from './release-records.ts'
import { fail, ReleaseTranscript } from './release-transcript.ts'

const MAX_SSH_WRITE_BYTES = 1024 * 1024

/**
 * A refusal that arrives after the commit is not among these: it throws, since the machine may no
 * longer be as it was.
 */
export type LinuxReleaseSessionOutcome =
  | { readonly kind: 'ready'; readonly receipt: InstallerReady }
  | { readonly kind: 'refused'; readonly receipt: InstallerRefusal }
  | { readonly kind: 'authorization-failed' }

interface Release {
  /**
   * Must describe the same files as `admission`: the announcement is written from here, the bytes
   * come from there.
   */
  readonly stage: StageRequest
  readonly admission: LinuxArtifactAdmission
  /**
   * Undefined when nothing is installed; receipts say null for that.
   */
  readonly installedVersion: string | undefined
  /** Whoever takes the line must overwrite it. */
  readonly takePasswordLine: () => Buffer
}

/**
 * Sends a release to the bridge on the other machine, lets it arm the installer with the password, and has the
 * installer first prepare and then commit. Each answer must fit everything that was said before it. Until the commit is
 * sent, a failure leaves the machine as it was.
 */
export const runReleaseSession = (
  ssh: SshTransport,
  route: SshRoute,
  bridge: RemoteCommand,
  release: Release,
): Promise<LinuxReleaseSessionOutcome> =>
  ssh.transact(deploymentStream(route, bridge), (lease) => converse(lease, release))

async function converse(
  lease: SshLease,
  { stage, admission, installedVersion, takePasswordLine }: Release,
): Promise<LinuxReleaseSessionOutcome> {
  // Made before the first write, so that answers are already being read while the files go out.
  const transcript = new ReleaseTranscript(lease)
  const { transactionId, providerNonce, target, candidate, totalBytes } = stage

  await send(lease, encodeLinuxReleaseBridgeStageRequest(stage))
  // Nothing separates one file from the next on the wire. The sizes announced in the request are
  // what marks their ends, which is why `bundleFrame` insists on them.
  for await (const bytes of bundleFrame(admission)) await writeBounded(lease, bytes)
  const armed = hear(
    await transcript.next(),
    decodeLinuxReleaseBridgeAuthArmed,
    'bridge returned a malformed authorization record',
  )
  if (!isOfStage(armed, stage)) fail('Linux release bridge authorization changed the admitted target')
  const { bridgeNonce } = armed

  // Taken only now, after the bridge has repeated the right target and candidate. If that check
  // fails, the password is never asked for.
  const passwordLine = takePasswordLine()
  try {
    await lease.writeSensitive(passwordLine)
  } finally {
    // Runs when the write fails too, and not before it has settled, so the password does not stay
    // behind in this buffer.
    passwordLine.fill(0)
  }

  const hearReceipt = async () =>
    hear(
      await transcript.next(),
      decodeLinuxReleaseInstallerReceipt,
      'installer returned a malformed receipt',
    )
  // The cleanup record closes every path that returns an outcome. `line` is for a caller who has
  // already read it. The reason must be the one that belongs to the path taken, and after the
  // record nothing more may come.
  const end = async (reason: StageCleared['reason'], line?: string) => {
    const cleared = hear(
      line ?? (await transcript.next()),
      decodeLinuxReleaseBridgeStageCleared,
      'bridge returned malformed cleanup evidence',
    )
    if (!isOfStage(cleared, stage) || cleared.bridgeNonce !== bridgeNonce || cleared.reason !== reason) {
      fail('Linux release bridge cleanup changed the admitted stage authority')
    }
    await transcript.end()
  }

  const answer = await transcript.next()
  // Two kinds of record can stand here: cleanup if the password was not accepted, otherwise a
  // receipt. `readRecord` does not throw, so the line can be tried as the first and then read as
  // the second.
  if (readRecord(decodeLinuxReleaseBridgeStageCleared, answer)) {
    // Closed before waiting for the cleanup and the end of the output, so that the other side
    // learns that no request will follow.
    await lease.closeInput()
    await end('authorization-failed', answer)
    return { kind: 'authorization-failed' }
  }
  const rootArmed = hear(answer, decodeLinuxReleaseInstallerReceipt, 'installer returned a malformed receipt')
  if (rootArmed.state === 'refused') {
    await lease.closeInput()
    await end('installer-refused')
    return { kind: 'refused', receipt: rootArmed }
  }
  if (rootArmed.state !== 'root-armed') fail('Linux installer omitted the root authorization barrier')
  // The installer's target has no station id. With it left in, the strict comparison would fail
  // even for the right machine.
  const { stationId: _stationId, ...sudoTarget } = target
  if (!isDeepStrictEqual(rootArmed.target, sudoTarget)) {
    fail('root-armed receipt changed the sudo-derived Linux target')
  }

  const bound = {
    schema: LINUX_RELEASE_INSTALLER_PROTOCOL,
    transactionId,
    providerNonce,
    bridgeNonce,
  } as const
  const { helperChallenge } = rootArmed
  const { files } = stage
  await send(
    lease,
    encodeLinuxReleaseInstallerRequest({
      ...bound,
      kind: 'prepare',
      helperChallenge,
      target,
      candidate,
      totalBytes,
      files,
    }),
  )
  const rootReady = await hearReceipt()
  if (rootReady.state === 'refused') {
    // The prepare request has named the transaction, so a refusal must now name it too; null is no
    // longer enough.
    if (rootReady.transactionId !== transactionId) {
      fail('Linux installer returned an unbound pre-commit refusal')
    }
    await lease.closeInput()
    await end('installer-terminal')
    return { kind: 'refused', receipt: rootReady }
  }
  if (rootReady.state !== 'root-ready') fail('Linux installer committed before the provider barrier')
  if (!isPreparedAsAsked(rootReady, { stage, bridgeNonce, rootArmed, installedVersion })) {
    fail('root-ready receipt changed the admitted Linux release authority')
  }

  // Known only from the root-ready receipt, so a commit cannot be put together before the
  // preparation has been answered.
  const { fenceId } = rootReady.fence
  const { inventorySha256 } = candidate
  // From here on the machine may have changed, and a refusal can no longer be returned as a
  // harmless outcome.
  await send(
    lease,
    encodeLinuxReleaseInstallerRequest({
      ...bound,
      kind: 'commit',
      helperChallenge,
      fenceId,
      inventorySha256,
    }),
  )
  await lease.closeInput()
  const receipt = await hearReceipt()
  if (receipt.state === 'refused') {
    await end('installer-terminal')
    fail(
      'Linux installer crossed COMMIT without final readiness; forward repair requires a newer signed release',
    )
  }
  if (receipt.state !== 'ready') fail('Linux release transaction omitted final readiness')
  if (!isCommittedAsPrepared(receipt, rootReady, admission)) {
    fail('final Linux readiness receipt changed the committed release authority')
  }
  // The receipt is handed out only after this: a wrong cleanup record, an extra line or any
  // diagnostics turn even a good receipt into a failure.
  await end('installer-terminal')
  return { kind: 'ready', receipt }
}

function hear<T extends object>(line: string, decoder: Decoder<T>, otherwise: string): T {
  return readRecord(decoder, line) ?? fail(`Linux release ${otherwise}`)
}

const send = (lease: SshLease, record: string): Promise<void> => writeBounded(lease, Buffer.from(record))

async function writeBounded(lease: SshLease, bytes: Uint8Array): Promise<void> {
  // With 2.5 MiB this makes writes of 1, 1 and 0.5 MiB, each awaited before the next; `subarray`
  // stops at the end by itself. Empty input writes nothing.
  for (let start = 0; start < bytes.length; start += MAX_SSH_WRITE_BYTES) {
    await lease.write(bytes.subarray(start, start + MAX_SSH_WRITE_BYTES))
  }
}

/** The files as they were announced: these, in this order, and not one byte more or less. */
async function* bundleFrame({ files, openBundle }: LinuxArtifactAdmission): AsyncGenerator<Uint8Array> {
  const expected = files.values()
  for await (const { name, bytes, sha256, stream } of openBundle()) {
    // An entry beyond the admitted ones is compared with undefined and so fails here as well.
    if (!isDeepStrictEqual(expected.next().value, { name, bytes, sha256 })) {
      fail('signed Linux bundle stream diverged from its admitted inventory')
    }
    let sent = 0
    for await (const piece of stream as AsyncIterable<Buffer>) {
      sent += piece.length
      // Checked before the piece is passed on. With 5 bytes announced and two pieces of 3, the
      // second makes 6 and is never sent.
      if (sent > bytes) fail('signed Linux bundle entry exceeded its receipt')
      yield piece
    }
    if (sent < bytes) fail('signed Linux bundle entry ended before its receipt')
  }
  if (!expected.next().done) fail('signed Linux bundle stream omitted admitted entries')
}

/**
 * The bridge nonce is not compared here, because the authorization record is what introduces it;
 * `end` compares it for the cleanup.
 */
const isOfStage = (record: AuthArmed | StageCleared, stage: StageRequest): boolean =>
  record.transactionId === stage.transactionId &&
  record.providerNonce === stage.providerNonce &&
  record.totalBytes === stage.totalBytes &&
  isDeepStrictEqual(record.target, stage.target) &&
  isDeepStrictEqual(record.candidate, stage.candidate)

interface Asked {
  readonly stage: StageRequest
  readonly bridgeNonce: string
  readonly rootArmed: RootArmed
  readonly installedVersion: string | undefined
}

function isPreparedAsAsked(receipt: RootReady, { stage, bridgeNonce, rootArmed, installedVersion }: Asked) {
  const { journalPredecessor, fromVersion, operation } = receipt
  const installed = installedVersion ?? null
  // Without a journal predecessor the release must start from the installed version. With one,
  // `fromVersion` may differ from it, but the predecessor has to be another transaction. For
  // candidate 1.2.9, a `fromVersion` of 1.2.9 demands `adopt`, while 1.2.8 or null forbids it.
  return (
    receipt.transactionId === stage.transactionId &&
    receipt.providerNonce === stage.providerNonce &&
    receipt.bridgeNonce === bridgeNonce &&
    receipt.helperChallenge === rootArmed.helperChallenge &&
    receipt.machineIdSha256 === rootArmed.machineIdSha256 &&
    receipt.bootId === rootArmed.bootId &&
    receipt.totalBytes === stage.totalBytes &&
    isDeepStrictEqual(receipt.target, stage.target) &&
    isDeepStrictEqual(receipt.candidate, stage.candidate) &&
    receipt.currentVersion === installed &&
    (journalPredecessor === null
      ? fromVersion === installed
      : journalPredecessor.transactionId !== stage.transactionId) &&
    // The same version is taken over as it is; any other is installed.
    (operation === 'adopt') === (fromVersion === stage.candidate.version)
  )
}

/**
 * `prepared` was already checked against the stage, so equality with it ties the final receipt to
 * the request. Version, digests and source revision are compared with the admission itself.
 */
const isCommittedAsPrepared = (
  receipt: InstallerReady,
  prepared: RootReady,
  admission: LinuxArtifactAdmission,
): boolean =>
  receipt.transactionId === prepared.transactionId &&
  receipt.providerNonce === prepared.providerNonce &&
  receipt.bridgeNonce === prepared.bridgeNonce &&
  receipt.helperChallenge === prepared.helperChallenge &&
  receipt.fenceId === prepared.fence.fenceId &&
  receipt.inventorySha256 === prepared.candidate.inventorySha256 &&
  receipt.operation === prepared.operation &&
  receipt.fromVersion === prepared.fromVersion &&
  receipt.toVersion === admission.version &&
  receipt.manifestSha256 === admission.manifestSha256 &&
  receipt.debSha256 === admission.sha256 &&
  receipt.sourceRevision === admission.sourceRevision &&
  receipt.recoveredTransactionId === (prepared.journalPredecessor?.transactionId ?? null)
