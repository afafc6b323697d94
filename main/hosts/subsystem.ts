import type { OpenSubsystem, Shell } from '../app/subsystem.ts'
import { tailscalePeerCache } from '../herdr/tailscale-peers.ts'
import { NOT_YET } from '../ipc/calls.ts'
import type { SettingsService } from '../state/settings-service.ts'
import type { StationFleetTargetRepository } from '../station/state/fleet-targets.ts'
import { hostCalls } from './hosts-calls.ts'
import { HostsService, HostsServiceLive } from './hosts-service.ts'
import { HostOperationGate } from './operation-gate.ts'

/** The machines that the operator has. */
export const hosts = {
  services: HostsServiceLive,

  open: ({ run }: Shell<HostsService | SettingsService | StationFleetTargetRepository>): OpenSubsystem => {
    const gate = new HostOperationGate()
    return {
      calls: hostCalls({
        run,
        gate,
        networkPeers: async () => (await tailscalePeerCache.refresh())?.peers,
        test: () => Promise.resolve({ ok: false, detail: NOT_YET }),
        configure: () => Promise.resolve({ ok: false, detail: NOT_YET }),
      }),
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
