/*
 * Runs once at the start: it forwards canvas changes to the page, lets a station that is not
 * remote ensure its first canvas, and then starts the canvases.
 */
import { Effect } from 'effect'
import { IPC_CHANNELS } from '../../shared/ipc/channels.ts'
import { runMainAuthoring } from '../canvas/authoring-gate.ts'
import { CanvasesService } from '../canvas/canvases-service.ts'
import type { Broadcast } from '../ipc/broadcast.ts'
import { SettingsService } from '../state/settings-service.ts'
import type { AppRuntime } from './runtime.ts'
import { inPlainWords } from './plain-words.ts'

/** Connects the services to each other and to the page, and gives a new installation its first canvas. */
export async function wireServices(runtime: AppRuntime, broadcast: Broadcast): Promise<void> {
  const canvases = await runtime.runPromise(CanvasesService)
  const settings = await runtime.runPromise(Effect.flatMap(SettingsService, ({ get }) => get))

  // Subscribed before the seed and the start, so that changes made by either can reach the page.
  canvases.subscribeChanges((name) => broadcast(IPC_CHANNELS.canvasChanged, name))
  if (settings.station.role !== 'remote') {
    // A failed seed is logged and the start goes on.
    await runMainAuthoring('startup.canvas.ensure-seed', () => runtime.runPromise(canvases.ensureSeed)).catch(
      (error: unknown) =>
        console.error('[canvases] the first canvas could not be made:', inPlainWords(error)),
    )
  }
  await runtime.runPromise(canvases.start)
}
