import type { Artifact } from './types.ts'

/** As canvases list an artifact. Agents hand in pictures by the hundred: whoever opens one asks for it. */
export const withoutBytes = (artifact: Artifact): Artifact =>
  holdsBytes(artifact) ? { ...artifact, parts: artifact.parts.map(emptied) } : artifact

export const holdsBytes = ({ parts }: Artifact): boolean => parts.some(({ kind }) => kind === 'raw')

const emptied = (part: Artifact['parts'][number]) =>
  part.kind === 'raw' ? { ...part, bytesBase64: '' } : part
