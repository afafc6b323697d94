import { Layer } from 'effect'
import type { OpenSubsystem, Shell } from '../base/subsystem.ts'
import { workControlReadiness } from '../work/control-readiness.ts'
import type { WorkRepository } from '../records/work-repository.ts'
import type { StateEngine } from '../state/state-engine.ts'
import { StationApiLive } from '../fleet/api/station-api-live.ts'
import type { StationApiService } from '../fleet/api/types.ts'
import { startStationControlServer } from '../fleet/control/control-server.ts'
import type { StationControlServer } from '../fleet/control/control-server.ts'
import { startStationRemoteReportPump } from '../fleet/control/report-pump.ts'
import type { StationRemoteReportPump } from '../fleet/control/report-pump.ts'
import { checkStation, type DoctorServices, remoteHostsNow } from '../fleet/doctor/station-check.ts'
import { connectedStations } from '../fleet/live-registry.ts'
import { StationFleet, StationFleetLive } from '../fleet/station-fleet.ts'
import { ensureInstallation } from './installation.ts'
import { StationLivePeerRegistry } from './live-peers.ts'
import { ownDiagnostics } from './own-diagnostics.ts'
import type { StationApiRequest } from './protocol/api-records.ts'
import { StationFleetTargetRepositoryLive } from './state/fleet-targets.ts'
import { StationRepositoryLive } from './state/station-repository-live.ts'
import { StationRepository } from './state/station-repository.ts'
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

/** The Remotes of this installation, once it is a Ruvoded Center. */
export const fleet = {
  services: StationFleetLive,

  open: ({ run }: Shell<DoctorServices>): OpenSubsystem => {
    let running: StationFleet['Service'] | undefined
    const start = async () => {
      running = await run(StationFleet)
    }
    return {
      start: [{ name: 'fleet', run: start, onQuit: () => void running?.stop() }],
      end: [
        {
          name: 'fleet',
          drain: async () => {
            await running?.stop()
            return undefined
          },
        },
      ],
      checks: [
        {
          name: 'remote-hosts',
          run: async () => (await remoteHostsNow(run)).row,
        },
      ],
    }
  },
}

const ENROLMENT: ReadonlySet<StationApiRequest['op']> = new Set(['status', 'pair', 'configure'])

/** The door for the Ruvoded Center of this station, and what a Remote tells it. */
export const stationControl = {
  services: StationApiLive,

  open: ({
    run,
    installation,
    controlHome,
    startAgain,
  }: Shell<StationApiService | WorkRepository | DoctorServices>): OpenSubsystem => {
    let control: StationControlServer | undefined
    let pump: StationRemoteReportPump | undefined
    let pumpEnd: Promise<void> | undefined

    const start = async () => {
      const station = await run(StationRepository)
      const role = async () => (await run(station.configuration))?.configuration.role
      const isNew = (await role()) === undefined
      control = await startStationControlServer({
        home: controlHome,
        diagnostics: ownDiagnostics(installation.version),
        run,
        readiness: () => ({ database: true, workControl: workControlReadiness.ready(), simulation: !isNew }),
        admitRequest: ({ op }) => !isNew || ENROLMENT.has(op),
      })
      pump = await startStationRemoteReportPump({ run, control })
      if (!isNew) return
      let wasConnected = false
      control.subscribeSession((isConnected) => {
        const hasLeft = wasConnected && !isConnected
        wasConnected = isConnected
        // Everything else finds its place as a Remote at its start.
        if (hasLeft) void role().then((now) => now === 'remote' && startAgain('enrolled-as-remote'))
      })
    }

    const beginShutdown = () => {
      // A report in flight ends with the session.
      pumpEnd ??= pump?.close()
      control?.beginShutdown()
    }
    return {
      checks: [{ name: 'station', run: () => checkStation(run, () => control?.sessionReady() ?? false) }],
      start: [
        {
          name: 'station control',
          run: start,
          onQuit: beginShutdown,
          failure: {
            message: '[station-control] failed to start:',
            exitReason: 'station-control-startup-failure',
          },
        },
      ],
      end: [
        {
          name: 'station control',
          beginShutdown,
          drain: async () => {
            beginShutdown()
            await pumpEnd
            const receipt = await control?.close()
            if (!receipt || receipt.clean) return undefined
            return { message: `station control shutdown retained ${receipt.retainedLabels.join(', ')}` }
          },
        },
      ],
    }
  },
}
