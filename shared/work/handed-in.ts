import type { Artifact, WorkMetadata } from './types.ts'

const HANDED_IN_AT = 'handedInAt'

/** Of a result that is read from a library. Its agent says nothing of the kind. */
export const withHandedInAt = (artifact: Artifact, at: number): Artifact => ({
  ...artifact,
  metadata: { ...artifact.metadata, [HANDED_IN_AT]: at },
})

/** Nothing when nobody has kept it. */
export function handedInAt({ metadata }: Artifact): number | undefined {
  const at = metadata?.[HANDED_IN_AT]
  return typeof at === 'number' && at > 0 ? at : undefined
}

/** What its agent has added. */
export const metadataOfAgent = ({ metadata = {} }: Artifact): WorkMetadata =>
  Object.fromEntries(Object.entries(metadata).filter(([key]) => key !== HANDED_IN_AT))
