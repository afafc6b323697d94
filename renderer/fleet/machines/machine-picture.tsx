import type { FleetMachineModel } from '../catalog.ts'
import { FLEET_MACHINE_AVATARS } from './files.ts'
import css from './machine-picture.module.css'

/** A machine that does not move, in one colour, six wide for five high. */
export const MachinePicture = ({ model, color }: { model: FleetMachineModel; color: string }) => (
  <i
    data-picture={model}
    className={css.picture}
    style={{ color, maskImage: `url("${FLEET_MACHINE_AVATARS[model]}")` }}
  />
)
