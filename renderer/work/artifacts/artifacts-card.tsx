import type { EntityBodyProps } from '../../cards/card-contract.ts'
import { SinkCard } from '../items/sink-card.tsx'
import { artifactName } from './artifact-text.ts'

export function ArtifactsCard({ node }: EntityBodyProps) {
  const artifacts = node.devev?.artifacts?.items ?? []
  return (
    <SinkCard
      node={node}
      caption="artifacts"
      glance={`${artifacts.length}`}
      rows={artifacts.map((artifact) => ({ id: artifact.artifactId, text: artifactName(artifact) }))}
      hint={artifacts.length === 0 ? 'connected agents hand in results here' : undefined}
    />
  )
}
