import { createDarwinStationSupervisor } from './launchd.ts'
import type { StationSupervisor } from './supervisor.ts'
import { createSystemdUserStationSupervisor } from './systemd-user.ts'

export function loadStationSupervisor(): StationSupervisor | undefined {
  if (process.platform === 'darwin') return createDarwinStationSupervisor()
  return process.platform === 'linux' ? createSystemdUserStationSupervisor() : undefined
}
