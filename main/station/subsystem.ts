import type { OpenSubsystem, Shell } from '../app/subsystem.ts'
import type { StateEngine } from '../state/state-engine.ts'
import { ensureInstallation } from './installation.ts'
import { StationFleetTargetRepositoryLive } from './state/fleet-targets.ts'

/** Who this installation is among others. */
export const station = {
  services: StationFleetTargetRepositoryLive,

  open: ({ run }: Shell<StateEngine>): OpenSubsystem => ({
    start: [{ name: 'installation', run: () => run(ensureInstallation) }],
  }),
}
