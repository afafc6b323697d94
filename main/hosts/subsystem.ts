import { homedir } from 'node:os'
import type { OpenSubsystem, Shell } from '../base/subsystem.ts'
import { tailscalePeerCache } from '../herdr/tailscale-peers.ts'
import { appProcessPlane } from '../process/app-process-plane.ts'
import { resolvedSpawnEnv } from '../process/spawn-environment.ts'
import { Ssh } from '../ssh/ssh-service.ts'
import type { StateEngine } from '../state/state-engine.ts'
import type { SettingsService } from '../state/settings-service.ts'
import { ownDiagnostics } from '../station/own-diagnostics.ts'
import { testHostConnection } from '../fleet/host-check.ts'
import { StationFleet } from '../fleet/station-fleet.ts'
import { configureRemoteHost } from '../fleet/peer/configure-remote.ts'
import type { StationFleetTargetRepository } from '../station/state/fleet-targets.ts'
import { StationRepository } from '../station/state/station-repository.ts'
import { StationStatusService } from '../station/state/station-status.ts'
import type { StationDeployRecord } from '../station/state/station-status.ts'
import { boxCalls } from '../fleet/box/box-calls.ts'
import { BoxFleet } from '../fleet/box/box-fleet.ts'
import { BoxTool } from '../fleet/box/box-tool.ts'
import { hostCalls } from '../fleet/hosts-calls.ts'
import { HostsService, HostsServiceLive } from './hosts-service.ts'
import { HostOperationGate } from '../fleet/operation-gate.ts'

type Services =
  | HostsService
  | SettingsService
  | Ssh
  | StateEngine
  | StationFleet
  | StationFleetTargetRepository
  | StationRepository
  | StationStatusService

/** The machines that the operator has. */
export const hosts = {
  services: HostsServiceLive,

  open: ({ run, installation }: Shell<Services>): OpenSubsystem => {
    const gate = new HostOperationGate()
    const boxes = new BoxFleet({
      run,
      home: homedir(),
      tool: new BoxTool({ processes: appProcessPlane, home: homedir(), environment: resolvedSpawnEnv }),
    })
    return {
      calls: {
        ...boxCalls(boxes, gate),
        ...hostCalls({
          run,
          gate,
          networkPeers: async () => (await tailscalePeerCache.refresh())?.peers,
          test: async (host) =>
            testHostConnection(await run(Ssh), (await run(StationFleet)).supervisor, host),
          configure: async (host) => {
            const [ssh, { installationId }] = [await run(Ssh), await run(StationRepository)]
            return (await run(StationFleet)).supervisor.lend(host.id, () =>
              configureRemoteHost(ssh, host, {
                commandCenterInstallationId: installationId,
                diagnostics: ownDiagnostics(installation.version),
              }),
            )
          },
          deploy: async (request, ways) => {
            // Most installations never need it.
            const { deployRemote } = await import('../deploy/deploy-remote.ts')
            const status = await run(StationStatusService)
            const recordDeployment = (receipt: StationDeployRecord) => run(status.recordDeployment(receipt))
            return deployRemote(request, { ...ways, ssh: await run(Ssh), recordDeployment })
          },
        }),
      },
      // Whoever looks for a route asks the snapshot, which knows the machines once the service stands.
      start: [{ name: 'hosts', run: () => run(HostsService).then(() => {}) }],
      end: [
        {
          name: 'hosts',
          beginShutdown: () => gate.beginShutdown(),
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
