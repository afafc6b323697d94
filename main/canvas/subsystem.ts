/*
 * Joins the canvas store and its control server to the rest of the app. Opening it starts neither
 * of them: it hands back the page's calls, the checks, and the steps for the shell to run at start
 * and at the end. The steps share one variable for the control server, filled once its start
 * succeeds and read by each way of stopping it.
 */
import { Effect } from 'effect'
import { messageOf } from '../../shared/message-of.ts'
import { inPlainWords } from '../base/plain-words.ts'
import type { OpenSubsystem, Shell } from '../base/subsystem.ts'
import { SnapshotsService } from '../kernel/index.ts'
import { SettingsService, tellsDamage } from '../state/index.ts'
import { runMainAuthoring } from './authoring-gate.ts'
import { canvasCalls } from './canvas-calls.ts'
import { CanvasesLive } from './canvases-live.ts'
import { CanvasesService } from './canvases-service.ts'
import { type CanvasControlServer, startCanvasControlServer } from './control-server.ts'
import { checkRegionRollups, readRegionRollups } from './region-rollups.ts'

/** The canvases, for the page and for other programs that look at them. */
export const canvases = {
  services: CanvasesLive,

  open: ({
    run,
    push,
    controlHome,
    memberActivity,
  }: Shell<CanvasesService | SettingsService | SnapshotsService>): OpenSubsystem => {
    // Stays undefined until the control server is up, so the stopping steps below do nothing when
    // its start failed or never ran.
    let control: CanvasControlServer | undefined
    const snapshots = {
      current: () => run(Effect.flatMap(SnapshotsService, ({ current }) => current)),
      refresh: () => run(SnapshotsService.use(({ refresh }) => refresh())),
    }

    const regionRollups = readRegionRollups({ run, memberActivity })

    const startStore = async () => {
      const store = await run(CanvasesService)
      const settings = await run(Effect.flatMap(SettingsService, ({ get }) => get))
      // Subscribed before the seed and the start, so that a change reported during either still
      // reaches the page.
      store.subscribeChanges((name) => push('canvasChanged', name))
      if (settings.station.role !== 'remote') {
        await runMainAuthoring('startup.canvas.ensure-seed', () => run(store.ensureSeed)).catch(
          (error: unknown) => {
            // No canvas would open, and what can be done is told where the start fails.
            if (tellsDamage(messageOf(error))) throw error
            // Any other failure is only logged, and the store is started all the same.
            console.error('[canvases] the first canvas could not be made:', inPlainWords(error))
          },
        )
      }
      await run(store.start)
    }

    const startControl = async () => {
      control = await startCanvasControlServer({
        home: controlHome,
        run,
        currentSnapshots: snapshots.current,
      })
    }

    return {
      calls: canvasCalls({ run, snapshots, regionRollups }),
      checks: [
        { name: 'canvases', run: async () => run((await run(CanvasesService)).doctor) },
        { name: 'region-rollup', run: () => checkRegionRollups(run, regionRollups) },
      ],
      start: [
        { name: 'canvases', run: startStore },
        {
          name: 'canvas control',
          run: startControl,
          onQuit: () => control?.beginShutdown(),
          failure: {
            message: '[canvas-control] failed to start:',
            exitReason: 'canvas-control-startup-failure',
          },
        },
      ],
      end: [
        {
          name: 'canvas control',
          drain: async () => {
            const receipt = await control?.close()
            if (receipt === undefined || receipt.clean) return undefined
            // Labels "a" and "b" are told as "a, b"; an empty list falls back to the fixed words.
            const retained = receipt.retainedLabels.join(', ') || 'transport state'
            return { message: `canvas control shutdown retained ${retained}` }
          },
        },
      ],
      // Begins the shutdown without waiting for it; the drain above is what awaits the receipt.
      detach: () => control?.beginShutdown(),
    }
  },
}
