import type { Application } from '../../platform/index.ts'
import type { StationSettings } from '../../shared/settings/types.ts'
import { loadStationSupervisor } from './load-supervisor.ts'
import type { StationSupervisor } from './supervisor.ts'

interface Options {
  readonly app: Pick<Application, 'requestSingleInstanceLock' | 'releaseSingleInstanceLock' | 'quit'>
  readonly station: () => Promise<Pick<StationSettings, 'role' | 'supervisedPreferred'>>
  readonly exit: (reason: string) => Promise<void>
  readonly supervisor?: StationSupervisor
}

/** Leaves the run to the service of the system, where there is one that waits for it. Answers whether to go on here. */
export async function ensureSupervised({
  app,
  station,
  exit,
  supervisor = loadStationSupervisor(),
}: Options): Promise<boolean> {
  const { provider, recovery } = supervisor.metadata
  if (provider === 'systemd-user' && !(await isWantedService(station))) return true
  const state = await supervisor.observe()
  if (state !== 'stopped' && state !== 'other') return true
  app.releaseSingleInstanceLock()
  if (await supervisor.requestHandoff()) {
    await exit(`${provider}-handoff`)
    return false
  }
  if (!app.requestSingleInstanceLock()) {
    app.quit()
    return false
  }
  console.error(`[${provider}] handoff failed — running unsupervised this session`)
  console.error(`${recovery.title}: ${recovery.detail}`)
  return true
}

/** On Linux only a Remote is a service. */
const isWantedService = (station: Options['station']): Promise<boolean> =>
  station().then(
    ({ role, supervisedPreferred }) => role === 'remote' && supervisedPreferred,
    () => false,
  )
