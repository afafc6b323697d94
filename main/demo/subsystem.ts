import { Effect } from 'effect'
import { SEED_CANVAS_NAME } from '../../shared/canvas/canvas-name.ts'
import { DEFAULT_STATION_HOST_ID } from '../../shared/canvas/station-hosts.ts'
import type { DemoApi } from '../../shared/ipc/page-api.ts'
import { DEMO_HOST } from '../../shared/ipc/records/demo.ts'
import type { OpenSubsystem, Shell } from '../base/subsystem.ts'
import { CanvasesService } from '../canvas/index.ts'
import { HostsService } from '../hosts/index.ts'
import type { CallsOf } from '../ipc/calls.ts'
import { PausePlane } from '../kernel/index.ts'
import { SettingsService } from '../state/index.ts'
import { applyDemoCommand } from './commands.ts'
import { isDemoMode } from '../base/demo-mode.ts'
import { writeDemoEdl } from './take-record.ts'

const OFF = { ok: false, error: 'demo mode off' } as const

/** Plays a film with the real application, for those who do not know it yet. */
export const demo = {
  open: ({ run }: Shell<SettingsService | HostsService | CanvasesService | PausePlane>): OpenSubsystem => {
    const active = isDemoMode()
    const calls: CallsOf<DemoApi> = {
      demoState: () => ({ active, autoroll: active && process.env.ORLEND_DEMO_AUTOROLL === '1' }),
      demoCommand: (_page, command) => (active ? applyDemoCommand(command) : OFF),
      demoWriteEdl: (_page, edl) => (active ? writeDemoEdl(edl) : OFF),
    }
    return { calls, start: active ? [{ name: 'demo', run: () => run(setTheStage) }] : [] }
  },
}

/** No question of a first start stands before the film. */
const setTheStage = Effect.gen(function* () {
  const settings = yield* SettingsService
  yield* settings.setStationTopology({
    role: 'command-center',
    hostId: DEFAULT_STATION_HOST_ID,
    supervisedPreferred: false,
  })
  // A new canvas rests until somebody plays it.
  const canvases = yield* CanvasesService
  yield* canvases.ensureSeed
  const pause = yield* PausePlane
  yield* pause.setPlaying(SEED_CANVAS_NAME, true)
  // Without an address nobody ever tries to reach it.
  const hosts = yield* HostsService
  yield* hosts.upsert({ id: DEMO_HOST, label: DEMO_HOST, kind: 'remote', capabilities: ['herdr'] })
})
