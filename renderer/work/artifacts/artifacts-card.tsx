/*
 * Draws the artifacts of a node as a card on the canvas: their number at a glance, and a row for
 * each with its day and name, newest first as in the library.
 */
import { handedInAt } from '../../../shared/work/handed-in.ts'
import type { EntityBodyProps } from '../../cards/card-contract.ts'
import { dayOf } from '../../ui/time.ts'
import { SinkCard } from '../items/sink-card.tsx'
import { artifactName, newestFirst } from './artifact-text.ts'

export function ArtifactsCard({ node }: EntityBodyProps) {
  const artifacts = node.devev?.artifacts?.items ?? []
  return (
    <SinkCard
      node={node}
      caption="artifacts"
      glance={`${artifacts.length}`}
      rows={newestFirst(artifacts).map((artifact) => {
        // Without a known time the row has no day and no separator, just its name.
        const at = handedInAt(artifact)
        return { id: artifact.artifactId, from: at && `${dayOf(at)} · `, text: artifactName(artifact) }
      })}
      hint={artifacts.length === 0 ? 'connected agents hand in results here' : undefined}
    />
  )
}
