import type { OpenSubsystem, Shell } from '../app/subsystem.ts'
import { termPlane } from '../terminal/term-plane.ts'
import { setSeatResourcesPath } from './seat-environment.ts'
import { wireSeats } from './seats.ts'

/** The agents in their terminals. */
export const seats = {
  open: ({ installation, messages, push }: Shell<never>): OpenSubsystem => ({
    start: [
      {
        name: 'seats',
        run: () => {
          setSeatResourcesPath(installation.resourcesPath)
          wireSeats(termPlane, messages, push)
        },
      },
    ],
  }),
}
