/*
 * Connects the pause plane, the snapshots and the kernel to the shell. Each `open` hands back the
 * calls of the page and a start step, and where needed also checks and what to do at the end.
 * Services are reached through `run`, and changes go to the page through `push`. The start steps
 * of the snapshots and the kernel subscribe before they set their service going, so that the first
 * change is not lost. The kernel's step ends before its kernel runs, because that waits for the
 * tools and the database.
 */
import { isDeepStrictEqual } from 'node:util'
import { Effect, Layer } from 'effect'
import type { KernelApi, PauseApi, SnapshotsApi } from '../../shared/ipc/page-api.ts'
import type { KernelSnapshot } from '../../shared/ipc/records/factory.ts'
import type { OpenSubsystem, Shell } from '../base/subsystem.ts'
import { CanvasesService } from '../canvas/index.ts'
import type { CallsOf } from '../ipc/calls.ts'
import { kernelRecordFromSnapshot, StationStatusService } from '../station/index.ts'
import { toolHelpSettled } from '../harness/index.ts'
import { spawnEnvSettled } from '../process/index.ts'
import { StateEngine } from '../state/index.ts'
import { type Kernel, KernelLive, KernelService } from './kernel.ts'
import { KernelStateRepositoryLive } from './kernel-state.ts'
import { PausePlane, PausePlaneLive } from './pause-plane.ts'
import { SchedulerRepositoryLive } from './timer-storage.ts'
import { KernelSeats } from './seats.ts'
import { SnapshotsLive, SnapshotsService } from './snapshots-service.ts'

/** Who may act, and who has to rest. */
export const pause = {
  services: PausePlaneLive,

  open: ({ run, push }: Shell<CanvasesService | PausePlane>): OpenSubsystem => {
    const start = async () => {
      const { subscribe, stateFor, forget } = await run(PausePlane)
      const canvases = await run(CanvasesService)
      canvases.subscribeChanges((canvasName, { previous, next } = {}) => {
        // Just a canvas that appears is forgotten. An edit, a removal or a change without details
        // leaves the pauses as they are.
        if (next && !previous) void run(forget(canvasName))
      })
      // The change brings only the name, so the state is looked up at the moment of the push.
      subscribe((canvasName) => push('factoryPauseChanged', { canvasName, state: stateFor(canvasName) }))
    }
    const calls: CallsOf<PauseApi> = {
      factoryPauseState: async (_page, canvas) => (await run(PausePlane)).stateFor(canvas),
      // A failure becomes an answer with `ok: false`, so the page gets a message to show and not a
      // rejected call.
      factoryPauseSet: (_page, canvas, scope, paused) =>
        run(PausePlane.use(({ setScopePaused }) => setScopePaused(canvas, scope, paused))).then(
          (state) => ({ ok: true, state }),
          (error: Error) => ({ ok: false, error: error.message }),
        ),
    }
    return { calls, start: [{ name: 'pause', run: start }] }
  },
}

/** What is known of the things outside the canvases. */
export const snapshots = {
  services: SnapshotsLive,

  open: ({ run, push }: Shell<SnapshotsService>): OpenSubsystem => {
    const calls: CallsOf<SnapshotsApi> = {
      getSnapshots: () => run(Effect.flatMap(SnapshotsService, ({ current }) => current)),
      refreshSnapshots: (_page, hints) => run(SnapshotsService.use(({ refresh }) => refresh(hints))),
    }
    const start = async () => {
      const service = await run(SnapshotsService)
      // Has to come before `start`, which begins the first fetch at once.
      service.subscribe((state) => push('snapshotsChanged', state))
      await run(service.start())
    }
    const check = () => run(Effect.flatMap(SnapshotsService, ({ doctor }) => doctor))
    return { calls, start: [{ name: 'snapshots', run: start }], checks: [{ name: 'snapshots', run: check }] }
  },
}

/** The factory: work finds agents by itself while a canvas plays. */
export const kernel = {
  services: KernelLive.pipe(
    Layer.provide([KernelStateRepositoryLive, SchedulerRepositoryLive, KernelSeats.layer]),
  ),

  open: ({ run, push }: Shell<KernelService | StateEngine | StationStatusService>): OpenSubsystem => {
    // Empty until the start step has its service. Until then `detach` has nothing to end and
    // `liveWork` reports nothing.
    let started: Kernel | undefined
    /** For whoever examines the state of an installation that does not run. */
    const record = (snapshot: KernelSnapshot) =>
      run(StationStatusService.use(({ recordKernel }) => recordKernel(kernelRecordFromSnapshot(snapshot))))
    const calls: CallsOf<KernelApi> = {
      getKernelState: async () => (await run(KernelService)).getSnapshot(),
      armRegion: async (_page, canvas, region, armed) =>
        (await run(KernelService)).armRegion(canvas, region, armed),
      pulseRegion: async (_page, canvas, region, options) =>
        (await run(KernelService)).pulseRegion(canvas, region, options),
    }
    const start = async () => {
      started = await run(KernelService)
      // The last snapshot the page was told of. It is empty at first, so the first one is pushed
      // in any case.
      let pushed: KernelSnapshot | undefined
      started.subscribe((snapshot) => {
        // Each snapshot is recorded, even one equal to the last. A failed record is ignored, so
        // that it does not keep the page from its news.
        record(snapshot).catch(() => undefined)
        // Most cycles find nothing new: the page is told only of changes.
        if (!isDeepStrictEqual(snapshot, pushed)) push('kernelChanged', (pushed = snapshot))
      })
      // Where the agents' tools are, and what they know, takes a while to find out. No agent works on a database that is not
      // whole: the start ends.
      const checked = spawnEnvSettled().then(() => run(StateEngine.use((state) => state.checked)))
      // Not awaited, so the other subsystems need not wait for this. When either side fails, the
      // second handler takes it and the kernel is not started, while its calls and checks stay in
      // place.
      void Promise.all([toolHelpSettled(), checked]).then(
        () => started!.start(),
        () => undefined,
      )
    }
    return {
      calls,
      start: [{ name: 'kernel', run: start, failure: { message: '[kernel] start() failed:' } }],
      checks: [{ name: 'kernel', run: async () => (await run(KernelService)).doctor }],
      detach: () => started?.end(),
      // Read anew at each call, so the answer shows what is armed and due at that moment.
      liveWork: () => (started ? { armed: started.armed, nextFire: started.nextFire } : {}),
    }
  },
}
