import type { FleetMachineModel } from '../catalog.ts'
import { FLEET_MACHINE_MODELS } from '../catalog.ts'

/** Small still pictures of the machines, as image addresses. */
export const FLEET_MACHINE_AVATARS = Object.fromEntries(
  FLEET_MACHINE_MODELS.map((id) => [id, 'data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg"/>']),
) as Record<FleetMachineModel, string>
