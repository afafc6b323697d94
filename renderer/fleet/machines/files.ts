import { FLEET_MACHINE_MODELS } from '../catalog.ts'
import type { FleetMachineModel } from '../catalog.ts'

const files = import.meta.glob<string>('../models/*', {
  query: '?url&no-inline',
  import: 'default',
  eager: true,
})

const located = (type: 'glb' | 'png') =>
  Object.fromEntries(
    FLEET_MACHINE_MODELS.map((model) => [model, files[`../models/${model}.${type}`]]),
  ) as Record<FleetMachineModel, string>

/** Models in binary glTF. Another file may take the place of each: it may have any size, and stand anywhere. */
export const FLEET_MACHINE_ASSETS = located('glb')

/** Pictures of the same machines. Their colour does not matter, only how dense they are. */
export const FLEET_MACHINE_AVATARS = located('png')
