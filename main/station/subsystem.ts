import type { OpenSubsystem, Shell } from '../app/subsystem.ts'
import type { StateEngine } from '../state/state-engine.ts'
import { ensureInstallation } from './installation.ts'

/** Who this installation is among others. */
export const station = {
  open: ({ run }: Shell<StateEngine>): OpenSubsystem => ({
    start: [{ name: 'installation', run: () => run(ensureInstallation) }],
  }),
}
