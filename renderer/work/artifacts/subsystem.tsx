import { later } from '../../app/later.tsx'
import type { PageSubsystem } from '../../app/subsystem.ts'
import { ArtifactsCard } from './artifacts-card.tsx'

/** What agents hand in. */
export const artifacts: PageSubsystem = {
  name: 'artifacts',
  nodes: {
    artifacts: {
      Card: ArtifactsCard,
      Detail: later(async () => (await import('./artifact-library.tsx')).ArtifactLibrary),
    },
  },
}
