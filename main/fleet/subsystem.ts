/*
 * Binds the station's connections to the start, the checks and the end of the process. One part
 * runs the fleet of Remotes, one the control server that a center connects to, and one the
 * operator's calls on machines. Each keeps what it has started in variables shared by its hooks;
 * these are undefined until the start has got that far, so the hooks must cope with an early end.
 * The parts meet in the fleet service, which the operator's calls ask for as well, and in
 * machineLinks, where the first two tell their links and the third pushes them on.
 */
import { homedir } from 'node:os'
import { Effect } from 'effect'
import type { OpenSubsystem, Shell } from '../base/subsystem.ts'
import type { CanvasesService } from '../canvas/index.ts'
import { tailscalePeerCache } from '../herdr/index.ts'
import { hostsSnapshot, RELEASE_CAPABILITIES, subscribeHostsSnapshot } from '../hosts/index.ts'
import type { HostsService } from '../hosts/index.ts'
import { appProcessPlane, resolvedSpawnEnv } from '../process/index.ts'
import type { WorkRepository } from '../records/index.ts'
import { Ssh } from '../ssh/index.ts'
import type { SettingsService, StateEngine } from '../state/index.ts'
import {
  StationRepository,
  StationStatusService,
  StationFleetTargetRepository,
  connectedStations,
  ownDiagnostics,
} from '../station/index.ts'
import type { StationApiRequest, StationDeployRecord } from '../station/index.ts'
import { workControlReadiness } from '../work/index.ts'
import { StationApiLive } from './api/station-api-live.ts'
import type { StationApiService } from './api/types.ts'
import { boxCalls } from './box/box-calls.ts'
import { BoxFleetService } from './box/box-fleet-service.ts'
import { BoxCli } from './box/box-cli.ts'
import { startStationControlServer } from './control/control-server.ts'
import type { StationControlServer } from './control/control-server.ts'
import { startStationRemoteReportPump } from './control/report-pump.ts'
import type { StationRemoteReportPump } from './control/report-pump.ts'
import { checkStation, type DoctorServices, remoteHostsNow } from './doctor/station-check.ts'
import { workOf } from './farewell.ts'
import { testHostConnection } from './host-check.ts'
import { hostCalls } from './hosts-calls.ts'
import { linksToRemotes, linkToCenter, machineLinks } from './machine-links.ts'
import { HostOperationGate } from './operation-gate.ts'
import { configureRemoteHost } from './peer/configure-remote.ts'
import { StationFleetPropagation, StationFleetPropagationLive } from './station-fleet-propagation.ts'

/** The Remotes of this installation, once it is a Ruvoded Center. */
export const fleet = {
  services: StationFleetPropagationLive,

  open: ({ run }: Shell<DoctorServices>): OpenSubsystem => {
    let running: StationFleetPropagation['Service'] | undefined
    const start = async () => {
      // Set only when the service is there, so a quit before that finds nothing to stop.
      const { supervisor } = (running = await run(StationFleetPropagation))
      // Only a Ruvoded Center has Remotes to report on.
      const tell = () => {
        if (!supervisor.isRunning) return
        const links = linksToRemotes(hostsSnapshot(), supervisor)
        const unusable = links.filter(({ away }) => away?.isUnusable)
        // The whole set is handed over each time, so a host that has become usable again is simply
        // no longer in it.
        connectedStations.setUnusable(new Set(unusable.map(({ hostId }) => hostId)))
        machineLinks.tell(links)
      }
      supervisor.subscribe(tell)
      subscribeHostsSnapshot(tell)
      // The supervisor may already have started while the service was being built, before anyone
      // had subscribed, so the present state is told once by hand.
      tell()
    }
    return {
      start: [{ name: 'fleet', run: start, onQuit: () => void running?.stop() }],
      end: [
        {
          name: 'fleet',
          // The quit hook starts the same stop without waiting for it; only here is it awaited.
          // Stopping therefore has to bear being called twice.
          drain: async () => {
            await running?.stop()
            return undefined
          },
        },
      ],
      checks: [
        {
          name: 'remote-hosts',
          run: async () => (await remoteHostsNow(run)).check,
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
  }: Shell<CanvasesService | StationApiService | WorkRepository | DoctorServices>): OpenSubsystem => {
    let control: StationControlServer | undefined
    let pump: StationRemoteReportPump | undefined
    let pumpEnd: Promise<void> | undefined

    const start = async () => {
      const station = await run(StationRepository)
      // Asks the stored configuration anew at each call, because enrolment can change the role
      // while the server is open. Without a configuration it gives undefined.
      const role = async () => (await run(station.configuration))?.configuration.role
      // Taken once and kept for this run: a station that is enrolled meanwhile still counts as new
      // until it starts again.
      const isNew = (await role()) === undefined
      control = await startStationControlServer({
        home: controlHome,
        diagnostics: ownDiagnostics(installation.version),
        run,
        // A function, so that the readiness of work control is asked for at the time and not
        // frozen at the start.
        readiness: () => ({ database: true, workControl: workControlReadiness.ready(), simulation: !isNew }),
        // A new station admits only the enrolment requests: 'pair' passes, while 'report' is
        // turned away. One that had a role at the start admits every op here.
        admitRequest: ({ op }) => !isNew || ENROLMENT.has(op),
      })
      pump = await startStationRemoteReportPump({ run, control })
      // Asked again, since a center may have configured this station after the server opened. The
      // link is told as down first, and the subscription then corrects it.
      if ((await role()) === 'remote') {
        machineLinks.tell([linkToCenter(false)])
        control.subscribeSession((isConnected) => machineLinks.tell([linkToCenter(isConnected)]))
      }
      if (!isNew) return
      let wasConnected = false
      control.subscribeSession((isConnected) => {
        // Only the step from connected to not connected counts: a first false does nothing, while
        // true and then false is a leaving. The restart waits for that, so the center's session is
        // not cut off, and it happens only if the role has become 'remote' by then.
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
      checks: [
        {
          name: 'station',
          run: () =>
            checkStation(run, () => ({
              isReady: control?.sessionReady() ?? false,
              lastFailure: pump?.lastFailure(),
            })),
        },
      ],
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
            // The pump uses the control server, so its end is awaited before the server is closed.
            await pumpEnd
            const receipt = await control?.close()
            // A server that never started gives no receipt, which counts as nothing to report.
            // Otherwise the labels of what was retained go into the message.
            if (!receipt || receipt.clean) return undefined
            return { message: `station control shutdown retained ${receipt.retainedLabels.join(', ')}` }
          },
        },
      ],
    }
  },
}

type Services =
  | CanvasesService
  | HostsService
  | SettingsService
  | Ssh
  | StateEngine
  | StationFleetPropagation
  | StationFleetTargetRepository
  | StationRepository
  | StationStatusService
  | WorkRepository

/** For releases that open this road. A new package takes its files away while this version runs. */
const deployment = () => import('../deploy/index.ts')
/**
 * A module is loaded once per process, so after this the import inside deploy gets the loaded one
 * without reading its files again. Releases without the capability load nothing ahead.
 */
const keepDeployment = () => void (RELEASE_CAPABILITIES.managedRemoteDeploy && deployment())

/** What the operator does with machines: lists, tries, enrols and rents them. */
export const machines = {
  open: ({ run, push, installation }: Shell<Services>): OpenSubsystem => {
    machineLinks.subscribe((links) => push('machineLinksChanged', links))
    // Shared by the box calls and the host calls, so that the shutdown below closes and drains the
    // operations of both.
    const gate = new HostOperationGate()
    const home = homedir()
    const tool = new BoxCli({ processes: appProcessPlane, home, environment: resolvedSpawnEnv })
    // Work is kept by installation and not by host, so the target has to be found first; a host
    // without one has no work to look up.
    const workAt = async (hostId: string) => {
      const target = await run(Effect.flatMap(StationFleetTargetRepository, (targets) => targets.get(hostId)))
      return target ? workOf(run, target.stationInstallationId) : ''
    }
    const boxes = new BoxFleetService({ run, home, tool, workAt })
    return {
      calls: {
        machineLinks: async () => machineLinks.current,
        ...boxCalls(boxes, gate),
        ...hostCalls({
          run,
          gate,
          networkPeers: async () => (await tailscalePeerCache.refresh())?.peers,
          test: async (host, byItself) => {
            const ssh = await run(Ssh)
            // Only for a test that was not started by itself, and before the connection is tried,
            // so that the test gets the benefit of it.
            if (!byItself && host.sshEndpoint) ssh.knockAgain(host.sshEndpoint)
            const { installationId } = await run(StationRepository)
            const { supervisor } = await run(StationFleetPropagation)
            const own = { installationId, appVersion: installation.version }
            return testHostConnection(ssh, supervisor, host, own)
          },
          isConnected: ({ hostId, stationInstallationId }) =>
            connectedStations.isLive(hostId, stationInstallationId),
          isRented: async (id) => (await boxes.list()).some(({ hostId }) => hostId === id),
          dismiss: async (target) => (await run(StationFleetPropagation)).dismiss(target),
          settleLostCards: async (target, answer) =>
            (await run(StationFleetPropagation)).settleLostCards(target, answer),
          keep: async (target) => (await run(StationFleetPropagation)).keep(target),
          configure: async (host, admit) => {
            const [ssh, { installationId }] = [await run(Ssh), await run(StationRepository)]
            const { supervisor, welcome } = await run(StationFleetPropagation)
            // The supervisor lends out the host for as long as the configuring takes.
            const configured = await supervisor.lend(host.id, () =>
              configureRemoteHost(ssh, host, {
                commandCenterInstallationId: installationId,
                diagnostics: ownDiagnostics(installation.version),
                admit,
              }),
            )
            // Reached only when configuring did not throw. The installation comes from the result,
            // since the machine may answer with another one than before; if it had been dismissed,
            // its rest ends here.
            welcome(configured.stationInstallationId)
            return configured
          },
          deploy: async (request, ways) => {
            const { deployRemote } = await deployment()
            const status = await run(StationStatusService)
            const recordDeployment = (receipt: StationDeployRecord) => run(status.recordDeployment(receipt))
            // The given ways are spread first, so the ssh service and the recording from here win
            // over entries of the same name.
            return deployRemote(request, { ...ways, ssh: await run(Ssh), recordDeployment })
          },
        }),
      },
      start: [{ name: 'fleet', run: keepDeployment }],
      end: [
        {
          name: 'hosts',
          // Both are told to begin before drain waits, and what the gate still holds after that is
          // named in a message marked as harmless.
          beginShutdown: () => {
            gate.beginShutdown()
            tool.beginBoxProcessShutdown()
          },
          drain: async () => {
            const retained = await gate.drain()
            if (retained.length === 0) return undefined
            return { message: `hosts shutdown retained ${retained.join(', ')}`, harmless: true }
          },
        },
      ],
    }
  },
}
