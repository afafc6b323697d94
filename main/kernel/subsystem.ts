import type { PauseApi } from '../../shared/ipc/page-api.ts'
import type { OpenSubsystem, Shell } from '../app/subsystem.ts'
import type { CallsOf } from '../ipc/calls.ts'
import { PausePlane, PausePlaneLive } from './pause-plane.ts'

/** Who may act, and who has to rest. */
export const pause = {
  services: PausePlaneLive,

  open: ({ run }: Shell<PausePlane>): OpenSubsystem => {
    const calls: CallsOf<PauseApi> = {
      factoryPauseState: async (_page, canvas) => (await run(PausePlane)).stateFor(canvas),
      factoryPauseSet: (_page, canvas, scope, paused) =>
        run(PausePlane.use(({ setScopePaused }) => setScopePaused(canvas, scope, paused))).then(
          (state) => ({ ok: true, state }),
          (error: Error) => ({ ok: false, error: error.message }),
        ),
    }
    return { calls }
  },
}
