/*
 * Joins the agent seats to the rest of the program. Opening yields the calls that pages may make
 * and one start step; nothing is wired until that step runs. The step gives the terminal host a
 * keeper that creates seats through the router, then connects states, prompts and page messages.
 */
import type { SeatApi } from '../../shared/ipc/page-api.ts'
import type { OpenSubsystem, Shell } from '../base/subsystem.ts'
import { CanvasesService } from '../canvas/index.ts'
import type { CallsOf } from '../ipc/calls.ts'
import { termPlane } from '../terminal/index.ts'
import { enumerateManagedModels, enumerateManagedProfiles } from './managed-lists.ts'
import { setSeatResourcesPath } from './seat-environment.ts'
import { createSeatKeeper } from './seat-keeper.ts'
import { wireSeats } from './seats.ts'

/** The agents in their terminals. */
export const seats = {
  open: ({ installation, messages, push, run }: Shell<CanvasesService>): OpenSubsystem => {
    // A canvas that cannot be read comes back as undefined, so the keeper gets no rejection from
    // here.
    const readCanvas = (name: string) =>
      run(CanvasesService.use((canvases) => canvases.read(name))).then(
        ({ doc }) => doc,
        () => undefined,
      )
    const calls: CallsOf<SeatApi> = {
      managedTerminalModels: (_page, harness) => enumerateManagedModels(harness),
      managedTerminalProfiles: () => enumerateManagedProfiles(),
    }
    const start = () => {
      setSeatResourcesPath(installation.resourcesPath)
      termPlane.host.seats = createSeatKeeper({
        readCanvas,
        open: (seat) => termPlane.router.createAgentSeat(seat),
      })
      wireSeats(termPlane, messages, push)
    }
    return { calls, start: [{ name: 'seats', run: start }] }
  },
}
