import type { OpenSubsystem, Shell } from '../base/subsystem.ts'
import { HostsService, HostsServiceLive } from './hosts-service.ts'

/** The machines that the operator has. */
export const hosts = {
  services: HostsServiceLive,

  open: ({ run }: Shell<HostsService>): OpenSubsystem => ({
    // Whoever looks for a route asks the snapshot, which knows the machines once the service stands.
    start: [{ name: 'hosts', run: () => run(HostsService).then(() => {}) }],
  }),
}
