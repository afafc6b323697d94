/*
 * Chooses the supervisor by platform: launchd on macOS, the systemd user manager on Linux, and
 * elsewhere one that reports 'absent' and declines every handoff.
 */
import { createDarwinStationSupervisor } from './launchd.ts'
import { createStandaloneStationSupervisor } from './standalone.ts'
import type { StationSupervisor } from './supervisor.ts'
import { createSystemdUserStationSupervisor } from './systemd-user.ts'

export function loadStationSupervisor(platform = process.platform): StationSupervisor {
  if (platform === 'darwin') return createDarwinStationSupervisor()
  return platform === 'linux' ? createSystemdUserStationSupervisor() : createStandaloneStationSupervisor()
}
