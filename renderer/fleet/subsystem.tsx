import { startMachineLinks } from '../app/machines.ts'
import type { PageSubsystem } from '../app/subsystem.ts'
import { IdleBoxes } from './idle-boxes.tsx'
import { Fleet } from './open-fleet.tsx'

/** The operator's machines: their map over the whole window, and a word about rented ones that nobody uses. */
export const fleet: PageSubsystem = {
  name: 'fleet',
  start: startMachineLinks,
  places: { top: IdleBoxes, stage: Fleet },
}
