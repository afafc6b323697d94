import type { Artifact } from '../../../shared/work/types.ts'
import { Chip } from '../../ui/captions.tsx'
import { AgentText } from '../items/agent-text.tsx'
import { PartView } from '../items/part-view.tsx'
import { PanelSection, SidePanel } from '../items/side-panel.tsx'
import css from './artifact-detail.module.css'
import { artifactKind, artifactName, artifactTaskReferenceLabel } from './artifact-text.ts'

export function ArtifactDetail({ artifact, onClose }: { artifact: Artifact; onClose: () => void }) {
  const name = artifactName(artifact)
  const metadata = Object.entries(artifact.metadata ?? {})
  return (
    <SidePanel
      label={`Artifact details for ${name}`}
      chips={<Chip tone="violet">{artifactKind(artifact)}</Chip>}
      title={name}
      closeLabel="Close artifact details"
      onClose={onClose}
      identity={
        <>
          <span>#{artifact.artifactId}</span>
          <span>{artifactTaskReferenceLabel(artifact)}</span>
        </>
      }
    >
      <PanelSection title="Contents">
        {artifact.parts.map((part, index) => (
          <PartView key={index} part={part} filename={`${name}-${index + 1}`} />
        ))}
      </PanelSection>
      {metadata.length > 0 && (
        <PanelSection title="Metadata">
          <dl className={css.metadata}>
            {metadata.map(([key, value]) => (
              <div key={key}>
                <dt>{key}</dt>
                <dd>
                  <AgentText>{typeof value === 'string' ? value : JSON.stringify(value)}</AgentText>
                </dd>
              </div>
            ))}
          </dl>
        </PanelSection>
      )}
    </SidePanel>
  )
}
