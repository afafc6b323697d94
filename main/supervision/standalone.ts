import type { StationSupervisor } from './supervisor.ts'

/** For systems on which the application is no service. */
export const createStandaloneStationSupervisor = (): StationSupervisor => ({
  metadata: {
    provider: 'standalone',
    displayName: 'Standalone',
    recovery: {
      title: 'Supervised startup is unavailable',
      detail: 'Run Orlend Ruvoded as a regular desktop app on this platform.',
    },
  },
  observe: async () => 'absent',
  requestHandoff: async () => false,
})
