/*
 * Defines the three messages of the bridge's protocol with a decoder and an encoder each, and the
 * text by which a list of files is hashed. A stage request announces the files, `AUTH_ARMED`
 * follows when they have arrived, and `STAGE_CLEARED` when they are gone. Both answers repeat the
 * transaction, nonce, target, candidate and size, by which the receiver can match them to its
 * request. The decoders look at one message at a time and don't do that matching.
 */
import { createHash } from 'node:crypto'
import { oneOf, record, rule, sha256 } from '../../../shared/work/strict-decoder.ts'
import { checkFiles, encoder, files, hex32, target, totalBytes, version } from './release-records.ts'
import type { ReleaseCandidate, ReleaseFile, ReleaseTarget } from './release-records.ts'

/**
 * What is said to and by the bridge, the program on the other machine that takes a release and hands it to the
 * installer.
 */
export const LINUX_RELEASE_BRIDGE_STAGE_PROTOCOL = 'orlend/linux-release-bridge-stage/v1'
/**
 * Each message has a schema name of its own, which its decoder demands, so one kind can't be read
 * as another.
 */
export const LINUX_RELEASE_BRIDGE_AUTH_PROTOCOL = 'orlend/linux-release-bridge-auth/v1'
export const LINUX_RELEASE_BRIDGE_CLEAN_PROTOCOL = 'orlend/linux-release-bridge-clean/v1'

/** Files of the bridge's own. */
const RESERVED_NAMES = new Set(['stage.json', 'auth.json'])

/**
 * The part that all three messages share.
 */
interface Stage {
  readonly transactionId: string
  readonly providerNonce: string
  readonly target: ReleaseTarget
  readonly candidate: ReleaseCandidate
  readonly totalBytes: number
}

/** Announces the files, which follow at once. */
export interface StageRequest extends Stage {
  readonly schema: typeof LINUX_RELEASE_BRIDGE_STAGE_PROTOCOL
  readonly kind: 'stage'
  readonly files: readonly ReleaseFile[]
}

/** The files have arrived; now the password is due. */
export interface AuthArmed extends Stage {
  readonly schema: typeof LINUX_RELEASE_BRIDGE_AUTH_PROTOCOL
  readonly kind: 'AUTH_ARMED'
  /**
   * Absent from the stage request, and repeated in the message about the clearing and in the
   * installer's requests.
   */
  readonly bridgeNonce: string
}

/** The bridge has removed what it was sent. */
export interface StageCleared extends Stage {
  readonly schema: typeof LINUX_RELEASE_BRIDGE_CLEAN_PROTOCOL
  readonly kind: 'STAGE_CLEARED'
  readonly bridgeNonce: string
  readonly reason: 'authorization-failed' | 'installer-refused' | 'installer-terminal' | 'interrupted'
  /**
   * Both values are literals, so a partial clearing can't be expressed as a valid message.
   */
  readonly cleanup: { readonly files: 'cleared'; readonly directory: 'removed' }
}

/**
 * Kept apart from the installer's candidate, which has the same four fields in another order.
 */
const candidate = record<ReleaseCandidate>({
  version,
  manifestSha256: sha256,
  debSha256: sha256,
  inventorySha256: sha256,
})

export const decodeLinuxReleaseBridgeStageRequest = record<StageRequest>(
  {
    schema: oneOf(LINUX_RELEASE_BRIDGE_STAGE_PROTOCOL),
    kind: oneOf('stage'),
    transactionId: hex32,
    providerNonce: hex32,
    target,
    candidate,
    totalBytes,
    files,
  },
  (request) => {
    const isFree = request.files.every(({ name }) => !RESERVED_NAMES.has(name))
    // A release file named `stage.json` would collide with the bridge's own, so the whole request
    // is refused, not just that file.
    rule(isFree, 'release bridge file name is unsafe')
    checkFiles(request.files, request.totalBytes)
  },
)

/**
 * The files aren't listed again; the digests in the candidate and the total size stand for them.
 */
export const decodeLinuxReleaseBridgeAuthArmed = record<AuthArmed>({
  schema: oneOf(LINUX_RELEASE_BRIDGE_AUTH_PROTOCOL),
  kind: oneOf('AUTH_ARMED'),
  transactionId: hex32,
  providerNonce: hex32,
  bridgeNonce: hex32,
  target,
  candidate,
  totalBytes,
})

export const decodeLinuxReleaseBridgeStageCleared = record<StageCleared>({
  schema: oneOf(LINUX_RELEASE_BRIDGE_CLEAN_PROTOCOL),
  kind: oneOf('STAGE_CLEARED'),
  transactionId: hex32,
  providerNonce: hex32,
  bridgeNonce: hex32,
  target,
  candidate,
  totalBytes,
  reason: oneOf('authorization-failed', 'installer-refused', 'installer-terminal', 'interrupted'),
  cleanup: record<StageCleared['cleanup']>({ files: oneOf('cleared'), directory: oneOf('removed') }),
})

/**
 * Made from the decoders, so that each message has one description for both directions.
 */
export const encodeLinuxReleaseBridgeStageRequest = encoder(decodeLinuxReleaseBridgeStageRequest)
export const encodeLinuxReleaseBridgeAuthArmed = encoder(decodeLinuxReleaseBridgeAuthArmed)
export const encodeLinuxReleaseBridgeStageCleared = encoder(decodeLinuxReleaseBridgeStageCleared)

interface Inventory {
  readonly version: string
  readonly manifestSha256: string
  readonly debSha256: string
  readonly totalBytes: number
  readonly files: readonly ReleaseFile[]
}

/** The exact files of a release, in one text. */
export function encodeLinuxReleaseBridgeInventory({
  version,
  manifestSha256,
  debSha256,
  totalBytes,
  files,
}: Inventory): string {
  // Each entry is rebuilt from three fields in a fixed order. JSON.stringify writes properties in
  // the order they were added, so an extra or moved property would otherwise change the digest.
  const listed = files.map(({ name, bytes, sha256 }) => ({ name, bytes, sha256 }))
  // The order of the files counts as well: the same files listed differently give another text.
  return `${JSON.stringify({ version, manifestSha256, debSha256, totalBytes, files: listed })}\n`
}

/**
 * Hashes the text with its closing newline, which anyone computing the digest elsewhere has to
 * include.
 */
export const inventoryDigest = (inventory: Inventory): string =>
  createHash('sha256').update(encodeLinuxReleaseBridgeInventory(inventory)).digest('hex')
