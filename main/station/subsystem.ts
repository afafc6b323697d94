/*
 * Merges the station's repositories, its status service and the registry of connected peers into
 * one layer, and lists the step to run on opening. The registry is the existing
 * `connectedStations` value, so code that imports it directly and code that asks for the service
 * share one object.
 */
import { Layer } from 'effect'
import type { OpenSubsystem, Shell } from '../base/subsystem.ts'
import type { StateEngine } from '../state/index.ts'
import { ensureInstallation } from './installation.ts'
import { StationLivePeerRegistry } from './live-peers.ts'
import { connectedStations } from './live-registry.ts'
import { StationFleetTargetRepositoryLive } from './state/fleet-targets.ts'
import { StationRepositoryLive } from './state/station-repository-live.ts'
import { StationStatusLive } from './state/station-status.ts'

/** Who this installation is among others. */
export const station = {
  services: Layer.mergeAll(
    StationRepositoryLive,
    StationFleetTargetRepositoryLive,
    StationStatusLive,
    Layer.succeed(StationLivePeerRegistry)(connectedStations),
  ),

  open: ({ run }: Shell<StateEngine>): OpenSubsystem => ({
    start: [{ name: 'installation', run: () => run(ensureInstallation) }],
  }),
}
