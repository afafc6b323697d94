/*
 * Shows one artifact in a side panel. Name, kind and time come at once from the artifact passed
 * in, while the contents wait for useWhole to fetch the full record by canvas, library and
 * artifact id. Metadata is shown from the start and is replaced when the full record arrives.
 */
import { useEffect, useState } from 'react'
import { handedInAt, metadataOfAgent } from '../../../shared/work/handed-in.ts'
import type { Artifact } from '../../../shared/work/types.ts'
import { getOrlendApi } from '../../app/bridge.ts'
import { Chip } from '../../ui/captions.tsx'
import { timeOf } from '../../ui/time.ts'
import { AgentText } from '../items/agent-text.tsx'
import { PartView } from '../items/part-view.tsx'
import { PanelSection, SidePanel } from '../items/side-panel.tsx'
import { canvasName } from '../items/work-calls.ts'
import css from './artifact-detail.module.css'
import { artifactKind, artifactName, artifactTaskReferenceLabel } from './artifact-text.ts'

interface Props {
  readonly artifact: Artifact
  readonly libraryId: string
  readonly onClose: () => void
}

export function ArtifactDetail({ artifact, libraryId, onClose }: Props) {
  // Serves as the file name too: a single part keeps "totals.csv", while two parts become
  // "totals.csv-1" and "totals.csv-2".
  const name = artifactName(artifact)
  // May be undefined, in which case the panel shows no time.
  const at = handedInAt(artifact)
  // While this is undefined the contents section stays empty; only null brings the message that
  // they cannot be read.
  const whole = useWhole(artifact, libraryId)
  // `??` covers both loading and failure, so the metadata of the given artifact stays visible in
  // either case.
  const metadata = Object.entries(metadataOfAgent(whole ?? artifact))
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
          {at !== undefined && <span>{timeOf(at)}</span>}
        </>
      }
    >
      <PanelSection title="Contents">
        {whole === null && <p className={css.missing}>The contents cannot be read.</p>}
        {whole?.parts.map((part, index) => (
          // A number after “totals.csv” would hide from all programs what the file is.
          <PartView
            key={index}
            part={part}
            filename={whole.parts.length === 1 ? name : `${name}-${index + 1}`}
          />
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

/** The canvas has no contents of results. Nothing until they are there, null when they cannot be read. */
function useWhole({ artifactId }: Artifact, libraryId: string): Artifact | null | undefined {
  const [whole, setWhole] = useState<Artifact | null>()
  useEffect(() => {
    // Without the bridge or its method this is undefined, which ends as null below, just like an
    // artifact that is not found.
    const asking = getOrlendApi()?.workArtifact?.(canvasName(), libraryId, artifactId)
    // Promise.resolve lets that undefined take the same path as a real answer; a rejected request
    // becomes null as well, so no error escapes.
    Promise.resolve(asking).then(
      (found) => setWhole(found ?? null),
      () => setWhole(null),
    )
  }, [libraryId, artifactId])
  return whole
}
