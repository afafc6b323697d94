import type { Artifact } from '../work/types.ts'
import type { CanvasDoc } from './types.ts'

/** A step that an actor has proved by publishing an artifact. */
export interface ProofStamp {
  readonly step: string
  /** The node of the actor. */
  readonly seat: string
  /** The process that published. */
  readonly occupant: string
  readonly inputsHash: string
  readonly evidenceRefs: readonly string[]
  readonly ts: number
}

/** The stamps of one canvas by the sink on which they were recorded, oldest first. */
export type StampView = ReadonlyMap<string, readonly ProofStamp[]>

export interface Approval {
  readonly step: string
  readonly principal: 'human'
}

/** The approvals of one canvas by step. */
export type ApprovalView = ReadonlyMap<string, Approval>

/** What a stamp may be recorded on: an artifact whose publication was admitted. */
export interface ArtifactPublishAuthority {
  readonly kind: 'admitted-artifact-publish'
  readonly canvasName: string
  readonly seat: string
  readonly occupant: string
  readonly sinkNodeId: string
}

export interface OperatorGrantAuthority {
  readonly kind: 'operator-human-grant'
}

export const artifactPublishAuthority = (
  publication: Omit<ArtifactPublishAuthority, 'kind'>,
): ArtifactPublishAuthority => ({ kind: 'admitted-artifact-publish', ...publication })

export const findMatchingStamp = (
  stamps: readonly ProofStamp[],
  step: string,
  expectedInputsHash?: string,
): ProofStamp | undefined =>
  stamps.find(
    (stamp) =>
      stamp.step === step && (expectedInputsHash === undefined || stamp.inputsHash === expectedInputsHash),
  )

export const findApproval = (approvals: ApprovalView | undefined, step: string): Approval | undefined =>
  approvals?.get(step)

/** The proof edges that recorded stamps clear, each with its stamp. */
export function clearingStampsForDoc(
  doc: CanvasDoc,
  stamps: StampView | undefined,
): readonly { readonly edgeId: string; readonly stamp: ProofStamp }[] {
  const nodeIds = new Set(doc.nodes.map(({ id }) => id))
  return doc.edges.flatMap(({ id: edgeId, fromNode, devev }) => {
    const criteria = devev?.criteria
    if (criteria?.mode !== 'proof' || !nodeIds.has(fromNode)) return []
    const stamp = findMatchingStamp(stamps?.get(fromNode) ?? [], criteria.step, criteria.inputsHash)
    return stamp === undefined ? [] : [{ edgeId, stamp }]
  })
}

/** An artifact is a proof when its metadata names a step and the hash of the inputs that it was made from. */
export function extractProofStamp(
  authority: ArtifactPublishAuthority,
  { artifactId, metadata }: Pick<Artifact, 'artifactId' | 'metadata'>,
  ts: number = Date.now(),
): ProofStamp | undefined {
  const step = textOf(metadata?.['proofStep'] ?? metadata?.['step'])
  const inputsHash = textOf(metadata?.['inputsHash'])
  if (step === undefined || inputsHash === undefined) return undefined

  const listed: unknown = metadata?.['evidenceRefs']
  const evidenceRefs = Array.isArray(listed) ? listed.map(textOf).filter((ref) => ref !== undefined) : []
  if (!evidenceRefs.includes(artifactId)) evidenceRefs.push(artifactId)
  return { step, seat: authority.seat, occupant: authority.occupant, inputsHash, evidenceRefs, ts }
}

const textOf = (value: unknown): string | undefined =>
  typeof value === 'string' ? value.trim() || undefined : undefined
